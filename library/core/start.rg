extend Runtime:
    # Makes the thread's block usable and gives the program's arguments.
    rt_start(text_description=int, arguments=int) -> int:
        block = Machine.runtime_block()
        self.unpack_data()
        self.set_stack_bounds(block, arguments)
        # The virtual machine lists the frames anew each time; its list ends by itself.
        when not comptime.virtual_machine:
            Memory.store_64(block + ThreadBlock.first_frame, Machine.frame_pointer())
        Memory.store_64(block + ThreadBlock.argument_pointer, arguments)
        return self.program_arguments(text_description, arguments)

    rt_start_services():
        self.start_scheduler()

    rt_shutdown():
        self.flush_output()

    rt_exit(code=int):
        self.flush_output()
        self.end_process(code)
