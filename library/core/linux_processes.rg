when (comptime.is_linux or comptime.is_android) and not comptime.virtual_machine

# Starting another program: a copy of this process becomes it. What keeps it from starting comes back
# through a pipe that closes by itself when the program begins.

extend RuntimeServices:
    process_run(words=string) -> int:
        self.leave_input()
        Runtime.flush_output()
        parts = words.split("\0")
        parts.pop()
        if length(parts) == 0 or parts[0] == "":
            return Reason.missing
        arguments = self.word_addresses(parts)
        pipe = Runtime.rt_memory_alloc(8)
        result = Runtime.service_result(Kernel.call_2(KernelCall.make_pipe, pipe, 0x80000))
        if result == 0:
            result = self.run_program(self.program_candidates(parts[0]), arguments, Memory.load_u32(pipe), Memory.load_u32(pipe + 4))
        Runtime.rt_memory_free(pipe)
        Runtime.rt_memory_free(arguments)
        return result

    # Whoever started this program may ignore the end of others. Then the system keeps no exit codes, here
    # neither; a library leaves that to its host.
    ask_for_exit_codes():
        if not self.is_in_library():
            action = Runtime.rt_memory_alloc(32)
            Kernel.call_4(KernelCall.signal_action, 17, 0, action, 8)
            if Runtime.load_pointer(action) == 1:
                Runtime.store_pointer(action, 0)
                Kernel.call_4(KernelCall.signal_action, 17, action, 0, 8)
            Runtime.rt_memory_free(action)

    # Reads from one end of the pipe what the copy writes to the other. Closes both.
    run_program(paths=[string], arguments=0, reader=0, writer=0) -> int:
        self.ask_for_exit_codes()
        held = self.hold_keyboard()
        process = Kernel.call_5(KernelCall.clone, 17, 0, 0, 0, 0)
        if process == 0:
            Runtime.set_held_signals(self.held_by_program(held))
            Memory.store_64(arguments, self.replace_program(paths, arguments))
            Kernel.call_3(KernelCall.write, writer, arguments, 8)
            Kernel.call_1(KernelCall.exit_group, 127)
        Kernel.call_1(KernelCall.close, writer)
        result = Runtime.service_result(process)
        if process > 0:
            reason = self.read_number(reader)
            code = self.wait_for_process(process)
            result = reason if reason < 0 else code
        self.release_keyboard(held, result)
        Kernel.call_1(KernelCall.close, reader)
        return result

    # Comes back only with the reason why none of the files could be started.
    replace_program(paths=[string], arguments=0) -> int:
        result = Reason.missing
        for path in paths:
            place = Runtime.rt_string_data(path)
            failed = 0
            if self.is_in_library():
                failed = Runtime.outside_replace_program(place, arguments)
            else:
                failed = Kernel.call_3(KernelCall.execute, place, arguments, self.environment())
            reason = Runtime.failure_reason(failed)
            result = reason if reason != Reason.missing else result
        return result

    # A bare name is looked for in the directories of PATH.
    program_candidates(program=string) -> [string]:
        if "/" in program:
            return [program]
        candidates = [string]
        for directory in self.environment_variable("PATH").or_default("/usr/bin:/bin").split(":"):
            candidates.push(f"{directory}/{program}" if directory != "" else program)
        return candidates

    # 0 at the end of what comes.
    read_number(handle=int) -> int:
        place = Runtime.rt_memory_alloc(8)
        Memory.store_64(place, 0)
        self.read_bytes(handle, place, 8)
        result = Memory.load_i64(place)
        Runtime.rt_memory_free(place)
        return result

    wait_for_process(process=int) -> int:
        status = Runtime.rt_memory_alloc(8)
        Memory.store_64(status, 0)
        Runtime.go_outside()
        result = Kernel.call_4(KernelCall.wait_process, process, status, 0, 0)
        while result == -4:
            result = Kernel.call_4(KernelCall.wait_process, process, status, 0, 0)
        Runtime.come_back()
        code = Memory.load_u32(status)
        Runtime.rt_memory_free(status)
        return self.exit_code_of(code) if result >= 0 else Reason.other
