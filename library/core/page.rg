when comptime.is_web

# The page as the system. Its script has these functions; addresses and sizes are numbers there.

foreign Page("host", object="$host.page"):
    write(handle=int, address=int, length=int)
    clock(which=int) -> float
    random(address=int, length=int)
    exit(code=int)
    argument(index=int) -> null(string)
    grow_memory(bytes=int) -> int
    set_stack(top=int)
    call_sites(address=int, limit=int) -> int
    ready_fiber() -> int
    wait(limit=float) = "await $host.page.wait(limit)"
    end_callback(record=int)
    called_record() -> int

# The stack of the program itself ends at address 0; the last pages are kept for the report of an
# overflow.
PageStack:
    reserve = 0x2000
    save_area = 0x10000

# Who looks at the page sees a failure there, too.
PageOutput:
    failure = 3

extend Runtime:
    set_stack_bounds(block=int, arguments=int):
        Memory.store_64(block + ThreadBlock.stack_limit, PageStack.reserve)

    # Counts the texts behind "arg" in the page's address.
    program_arguments(text_description=int, arguments=int) -> int:
        thread = Machine.thread_block()
        area = self.rt_memory_alloc(PageStack.save_area)
        Memory.store_64(thread + ThreadBlock.save_top, area)
        Memory.store_64(thread + ThreadBlock.save_limit, area + PageStack.save_area)
        list = self.new_list(text_description)
        index = 0
        while text := Page.argument(index):
            address = Machine.text_address(text)
            self.rt_retain(address)
            self.rt_list_push8(list, address)
            index += 1
        return list

    end_process(code=int):
        Page.exit(code)

    # A page's memory only grows.
    resize_pages(start=int, size=int, new_size=int) -> int:
        return 0

    release_pages(start=int, size=int) -> bool:
        return false

    allocate_pages(size=int) -> int:
        return Page.grow_memory(size)

    write_bytes(handle=int, address=int, length=int) -> bool:
        is_failure = handle == 2 and Memory.load_i64(Machine.thread_block() + ThreadBlock.failing) != 0
        Page.write(PageOutput.failure if is_failure else handle, address, length)
        return true

    monotonic_time() -> int:
        return int(Page.clock(1) * 1000000.0)

    wall_time() -> float:
        return Page.clock(0)

    flush_each_line() -> bool:
        return true

    # Finds the first call in a file that is not part of the library. The page knows the places of the
    # calls; the free part of the save area takes them.
    rt_append_caller_position(builder=int):
        thread = Machine.thread_block()
        site = thread + ThreadBlock.call_site
        places = Memory.load_i64(thread + ThreadBlock.save_top)
        room = (Memory.load_i64(thread + ThreadBlock.save_limit) - places) / 8
        for i in range(Page.call_sites(places, room)):
            if self.find_call_site(Memory.load_i64(places + i * 8), site) and self.leave_library(site):
                line = Memory.load_i64(site + CallSite.line)
                column = Memory.load_i64(site + CallSite.column)
                self.append_place(builder, Memory.load_i64(site + CallSite.file), line, column)
                return

    # A text of the script, for a function that takes one.
    rt_web_string(address=int, size=int) -> int:
        return self.text_from_bytes(address, size)

    rt_web_state() -> int:
        return Machine.thread_block()

    # The script calls a callback by the address of its record, which holds the function for it. It
    # knows which of them still lasts.
    enter_callback(registry=int, entry=int, location=int) -> int:
        return entry

    leave_callback(entry=int):
        Page.end_callback(entry)

    rt_callback_find(registry=int, slot=int) -> int:
        entry = Page.called_record()
        self.rt_retain(entry)
        return entry

# A page has no sockets, files and processes for the program.
extend Runtime:
    new_listener(address=int, port=int) -> int:
        return SocketState.failed

    new_socket() -> int:
        return SocketState.failed

    begin_connection(socket=int, address=int, port=int) -> int:
        return SocketState.failed

    connection_state(socket=int) -> int:
        return SocketState.failed

    accept_connection(socket=int) -> int:
        return SocketState.failed

    receive_bytes(socket=int, address=int, limit=int) -> int:
        return SocketState.failed

    send_bytes(socket=int, address=int, count=int) -> int:
        return SocketState.failed

    close_socket(socket=int):
        pass

    set_request(requests=int, index=int, socket=int, writing=int):
        pass

    time_record(microseconds=int) -> int:
        return 0

    drop_time(time=int):
        pass

    poll_requests(requests=int, count=int, time=int):
        pass

    request_is_ready(requests=int, index=int) -> bool:
        return true

extend RuntimeServices:
    open_file(path=string, mode=int) -> int:
        return Reason.unavailable

    file_close(handle=int) -> int:
        return Reason.unavailable

    read_bytes(handle=int, address=int, limit=int) -> int:
        return Reason.unavailable

    write_file(handle=int, address=int, size=int) -> int:
        Page.write(handle, address, size)
        return 0

    file_create(path=string) -> int:
        return Reason.unavailable

    file_delete(path=string) -> int:
        return Reason.unavailable

    path_information(path=string, what=int) -> int:
        return Reason.unavailable

    path_move(path=string, target=string, replace=bool) -> int:
        return Reason.unavailable

    directory_create(path=string) -> int:
        return Reason.unavailable

    directory_remove(path=string) -> int:
        return Reason.unavailable

    delete_tree(path=string) -> int:
        return Reason.unavailable

    directory_list(path=string) -> null(string):
        return null

    current_directory() -> null(string):
        return null

    program_path() -> null(string):
        return null

    environment_variable(name=string) -> null(string):
        return null

    unread_input(size=int) -> bool:
        return false

    process_run(words=string) -> int:
        return Reason.unavailable

    random_bytes(bytes=[u8]) -> bool:
        Page.random(Machine.list_data(bytes), length(bytes))
        return true
