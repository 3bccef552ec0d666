when comptime.is_linux and not comptime.virtual_machine

# How the kernel hands over to a program, and how the program ends.

extend Runtime:
    # Arguments and environment may fill a quarter of the stack above the argument pointer.
    set_stack_bounds(block=int, arguments=int):
        limits = block + ThreadBlock.spare_builder
        size = 0x800000
        if Kernel.call_4(KernelCall.resource_limit, 0, 3, 0, limits) == 0:
            soft = Memory.load_i64(limits)
            if soft > 0 and soft < size:
                size = soft
        Memory.store_64(limits, 0)
        Memory.store_64(limits + 8, 0)
        low = arguments - (size >> 2) * 3
        self.use_stack(block, low, arguments, Machine.stack_pointer())

    # The first file that the program opens would otherwise take the number of an output that is closed,
    # and get what is printed. Programs that this one starts have the same handles.
    fill_standard_handles():
        handle = 0
        while handle >= 0 and handle < 3:
            handle = Kernel.call_4(KernelCall.open, KernelFolder.working, self.rt_string_data("/dev/null"), 0, 0)
        Kernel.call_1(KernelCall.close, handle)

    program_arguments(text_description=int, arguments=int) -> int:
        self.fill_standard_handles()
        list = self.new_list(text_description)
        for i in range(1, self.load_pointer(arguments)):
            start = self.load_pointer(arguments + (i + 1) * self.pointer_size())
            self.rt_list_push8(list, self.text_from_outside(start, self.c_length(start)))
        return list

    # For programs that use the C library: its own exit writes what it still holds.
    rt_elf_start(exit=int):
        Memory.store_64(Machine.thread_block() + ThreadBlock.c_exit, exit)

    end_process(code=int):
        exit = Memory.load_i64(self.main_block() + ThreadBlock.c_exit)
        if exit != 0:
            self.rt_turn_leave()  # what the C library does at the end may call back
            Kernel.call_c(exit, code)
        while true:
            Kernel.call_1(KernelCall.exit_group, code)
