when comptime.virtual_machine

foreign HostServices("vm"):
    environment_variable(name=string) -> int = "vm_environment_variable"
    run_command(command_line=string) -> int = "vm_run_command"
    unread_input(size=int) -> int = "vm_unread_input"
    open_file(path=string, write=int, append=int, unused=int) -> int = "vm_open_file"
    close_file(handle=int) -> int = "vm_close_file"
    delete_file(path=string) -> int = "vm_delete_file"
    create_directory(path=string) -> int = "vm_create_directory"
    remove_directory(path=string) -> int = "vm_remove_directory"
    list_directory(path=string) -> int = "vm_list_directory"
    file_information(path=string, what=int) -> int = "vm_file_information"
    create_file(path=string) -> int = "vm_create_file"
    move(path=string, target=string, replace=int) -> int = "vm_move"
    current_directory() -> int = "vm_current_directory"
    executable_path() -> int = "vm_executable_path"
    delete_tree(path=string) -> int = "vm_delete_tree"
    listen(address=int, port=int) -> int = "vm_listen"
    new_socket() -> int = "vm_new_socket"
    connect(socket=int, address=int, port=int) -> int = "vm_connect"
    connection_established(socket=int) -> int = "vm_connection_established"
    accept(socket=int) -> int = "vm_accept"
    receive(socket=int, address=int, length=int) -> int = "vm_receive"
    send(socket=int, address=int, length=int) -> int = "vm_send"
    close_socket(socket=int) -> int = "vm_close_socket"
    wait_for_sockets(pairs=int, count=int, milliseconds=int) -> int = "vm_wait_for_sockets"

extend Runtime:
    new_listener(address=int, port=int) -> int:
        return HostServices.listen(address, port)

    new_socket() -> int:
        return HostServices.new_socket()

    begin_connection(socket=int, address=int, port=int) -> int:
        return HostServices.connect(socket, address, port)

    connection_state(socket=int) -> int:
        state = HostServices.connection_established(socket)
        return 0 if state == 1 else min(state, SocketState.failed)

    accept_connection(socket=int) -> int:
        return HostServices.accept(socket)

    receive_bytes(socket=int, address=int, limit=int) -> int:
        return HostServices.receive(socket, address, limit)

    send_bytes(socket=int, address=int, count=int) -> int:
        return HostServices.send(socket, address, count)

    close_socket(socket=int):
        HostServices.close_socket(socket)

    wall_time() -> float:
        return Host.wall_clock()

    set_request(requests=int, index=int, socket=int, writing=int):
        Memory.store_64(requests + index * 16, socket)
        Memory.store_64(requests + index * 16 + 8, writing)

    # Times for waits are numbers here: microseconds and 1, or 0 for no end.
    time_record(microseconds=int) -> int:
        return max(microseconds + 1, 0)

    drop_time(time=int):
        pass

    poll_requests(requests=int, count=int, time=int):
        HostServices.wait_for_sockets(requests, count, -1 if time == 0 else (time + 998) / 1000)

    request_is_ready(requests=int, index=int) -> bool:
        return Memory.load_i64(requests + index * 16 + 8) & 2 != 0

    host_text(size=int) -> null(string):
        if size < 0:
            return null
        return Machine.text_at(self.take_host_text(size))

extend RuntimeServices:
    output_is_terminal() -> bool:
        return Host.output_is_terminal() == 1

    # Some services of the host give 1 when all went well.
    result_code(result=int) -> int:
        return 0 if result == 1 else result

    open_file(path=string, mode=int) -> int:
        return HostServices.open_file(path, 1 if mode > 0 else 0, 1 if mode == 2 else 0, 0)

    file_close(handle=int) -> int:
        return 0 if HostServices.close_file(handle) == 1 else Reason.other

    read_bytes(handle=int, address=int, limit=int) -> int:
        return Host.read(handle, address, limit)

    # 0 when all was written, or why not.
    write_file(handle=int, address=int, size=int) -> int:
        return self.result_code(Host.write(handle, address, size))

    file_create(path=string) -> int:
        return -HostServices.create_file(path) if self.is_path(path) else Reason.invalid_name

    file_delete(path=string) -> int:
        return self.result_code(HostServices.delete_file(path)) if self.is_path(path) else Reason.invalid_name

    path_information(path=string, what=int) -> int:
        return HostServices.file_information(path, what) if self.is_path(path) else Reason.invalid_name

    path_move(path=string, target=string, replace=bool) -> int:
        if not self.is_path(path) or not self.is_path(target):
            return Reason.invalid_name
        return -HostServices.move(path, target, 1 if replace else 0)

    directory_create(path=string) -> int:
        return self.result_code(HostServices.create_directory(path)) if self.is_path(path) else Reason.invalid_name

    directory_remove(path=string) -> int:
        return self.result_code(HostServices.remove_directory(path)) if self.is_path(path) else Reason.invalid_name

    delete_tree(path=string) -> int:
        return -HostServices.delete_tree(path)

    # The host puts line feeds between the names, and "//" where a name holds one.
    directory_list(path=string) -> null(string):
        if not self.is_path(path):
            return null
        if names := Runtime.host_text(HostServices.list_directory(path)):
            list = names if names == "" else names + "\n"
            list.replace("\n", "\0")
            list.replace("//", "\n")
            return list
        return null

    current_directory() -> null(string):
        return Runtime.host_text(HostServices.current_directory())

    program_path() -> null(string):
        return Runtime.host_text(HostServices.executable_path())

    environment_variable(name=string) -> null(string):
        return Runtime.host_text(HostServices.environment_variable(name)) if self.is_variable_name(name) else null

    unread_input(size=int) -> bool:
        return HostServices.unread_input(size) == 1

    # Program and arguments come each with a zero byte behind it; the host splits one text into words.
    process_run(words=string) -> int:
        self.leave_input()
        Runtime.flush_output()
        parts = words.split("\0")
        return HostServices.run_command(Runtime.command_line(parts, 0, length(parts) - 1))

    random_bytes(bytes=[u8]) -> bool:
        return false
