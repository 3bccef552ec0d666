when (comptime.is_linux or comptime.is_android) and not comptime.virtual_machine

# Starting another program: a copy of this process becomes it. What keeps it from starting comes back
# through a pipe that closes by itself when the program begins.

extend RuntimeServices:
    process_run(words=string) -> int:
        Runtime.flush_output()
        parts = words.split("\0")
        parts.pop()
        if length(parts) == 0 or length(parts[0]) == 0:
            return -1
        candidates = self.program_candidates(parts[0])
        arguments = self.word_addresses(parts)
        pipe = Runtime.rt_memory_alloc(8)
        if Kernel.call_2(KernelCall.make_pipe, pipe, 0x80000) != 0:
            return -1
        process = Kernel.call_5(KernelCall.clone, 17, 0, 0, 0, 0)
        if process == 0:
            for path in candidates:
                Kernel.call_3(KernelCall.execute, Runtime.rt_string_data(path), arguments, self.environment())
            Kernel.call_3(KernelCall.write, Memory.load_u32(pipe + 4), pipe, 1)
            Runtime.end_process(127)
        Kernel.call_1(KernelCall.close, Memory.load_u32(pipe + 4))
        failed = process < 0
        result = -1
        if not failed:
            failed = self.read_byte(Memory.load_u32(pipe), pipe + 4)
            result = self.wait_for_process(process)
        Kernel.call_1(KernelCall.close, Memory.load_u32(pipe))
        Runtime.rt_memory_free(pipe)
        Runtime.rt_memory_free(arguments)
        return -1 if failed else result

    # A bare name is looked for in the directories of PATH.
    program_candidates(program=string) -> [string]:
        if "/" in program:
            return [program]
        candidates = [string]
        for directory in self.environment_variable("PATH").or_default("/usr/bin:/bin").split(":"):
            candidates.push(f"{directory}/{program}" if directory != "" else program)
        return candidates

    read_byte(handle=int, place=int) -> bool:
        size = Kernel.call_3(KernelCall.read, handle, place, 1)
        while size == -4:
            size = Kernel.call_3(KernelCall.read, handle, place, 1)
        return size == 1

    wait_for_process(process=int) -> int:
        status = Runtime.rt_memory_alloc(8)
        Memory.store_64(status, 0)
        result = Kernel.call_4(KernelCall.wait_process, process, status, 0, 0)
        while result == -4:
            result = Kernel.call_4(KernelCall.wait_process, process, status, 0, 0)
        code = Memory.load_u32(status)
        Runtime.rt_memory_free(status)
        return self.exit_code_of(code)
