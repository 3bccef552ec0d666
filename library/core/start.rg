extend Runtime:
    # Makes the thread's block usable and gives the program's arguments.
    rt_start(text_description=int, arguments=int) -> int:
        block = Machine.thread_block()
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

    # A program whose output did not arrive has not succeeded.
    rt_exit(code=int):
        self.flush_at_end()
        is_lost = Memory.load_i64(self.main_block() + ThreadBlock.output_lost) != 0
        if is_lost:
            builder = self.output_builder()
            self.append_text(builder, "failure: the output could not be written\n")
            self.write_error(builder)
        self.end_process(1 if code & 0xff == 0 and is_lost else code)
