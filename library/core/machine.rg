when comptime.virtual_machine

# The system as the virtual machine offers it.

foreign Host("vm"):
    write(handle=int, address=int, length=int) -> int = "vm_write"
    read(handle=int, address=int, length=int) -> int = "vm_read"
    output_is_terminal() -> int = "vm_output_is_terminal"
    exit(code=int) = "vm_exit"
    allocate(size=int) -> int = "vm_allocate"
    free(address=int) -> int = "vm_free"
    resize(address=int, size=int) -> int = "vm_resize"
    spawn_thread(handle=int, low=int, high=int, start=int) -> int = "vm_spawn_thread"
    switch_thread(fiber=int, next=int) = "vm_switch_thread"
    end_thread(handle=int) -> int = "vm_end_thread"
    wall_clock() -> float = "vm_wall_clock"
    monotonic_clock() -> int = "vm_monotonic_clock"
    sleep(microseconds=int) -> int = "vm_sleep"
    argument_count() -> int = "vm_argument_count"
    argument(index=int) -> int = "vm_argument"
    take_text(address=int) -> int = "vm_take_text"

extend Runtime:
    set_stack_bounds(block=int, arguments=int):
        pass

    program_arguments(text_description=int, arguments=int) -> int:
        list = self.new_list(text_description)
        for i in range(1, Host.argument_count()):
            self.rt_list_push8(list, self.take_host_text(Host.argument(i)))
        return list

    # The text that the host keeps ready after a call with a text result.
    take_host_text(size=int) -> int:
        buffer = self.rt_memory_alloc(size)
        Host.take_text(buffer)
        text = self.text_from_outside(buffer, size)
        self.rt_memory_free(buffer)
        return text

    # Programs in the virtual machine have no C library.
    rt_elf_start(exit=int):
        pass

    end_process(code=int):
        Host.exit(code)

    allocate_pages(size=int) -> int:
        return Host.allocate(size)

    resize_pages(start=int, size=int, new_size=int) -> int:
        return Host.resize(start, new_size)

    release_pages(start=int, size=int) -> bool:
        Host.free(start)
        return true

    # False when not everything could be written.
    write_bytes(handle=int, address=int, length=int) -> bool:
        return Host.write(handle, address, length) == 1

    monotonic_time() -> int:
        return Host.monotonic_clock()

    sleep_thread(microseconds=int):
        Host.sleep(microseconds)

    # The host keeps the output and writes it when the program ends, however it does.
    flush_each_line() -> bool:
        return true
