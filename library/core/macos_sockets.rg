when comptime.is_macos

foreign Sockets("/usr/lib/libSystem.B.dylib"):
    new(family=i32, kind=i32, protocol=i32) -> i32 = "socket"
    bind(socket=i32, address=word, size=u32) -> i32
    listen(socket=i32, waiting=i32) -> i32
    connect(socket=i32, address=word, size=u32) -> i32
    accept(socket=i32, address=word, size=word) -> i32
    receive(socket=i32, address=word, size=word, flags=i32) -> word = "recv"
    send(socket=i32, address=word, size=word, flags=i32) -> word
    set_option(socket=i32, level=i32, name=i32, value=word, size=u32) -> i32 = "setsockopt"
    get_option(socket=i32, level=i32, name=i32, value=word, size=word) -> i32 = "getsockopt"
    poll(requests=word, count=u32, milliseconds=i32) -> i32
    close(socket=i32) -> i32
    # The value belongs to a variable list of arguments. Intel processors take it from the third place,
    # Arm processors from the first one on the stack, which is the ninth here.
    control(socket=i32, command=i32, value=word, d=word, e=word, f=word, g=word, h=word, same_value=word) -> i32 = "fcntl"

extend Runtime:
    socket_result(result=int) -> int:
        return result if result >= 0 else self.socket_state(self.error_number())

    socket_state(error=int) -> int:
        match error:
            case 0:
                return 0
            case 35, 36:
                return SocketState.must_wait
            case 61:
                return SocketState.refused
            case 51, 65:
                return SocketState.unreachable
            case 23, 24:
                return SocketState.too_many
            case _:
                return SocketState.failed

    turn_on(socket=int, option=int):
        value = self.rt_memory_alloc(8)
        Memory.store_64(value, 1)
        Sockets.set_option(i32(socket), 0xffff, i32(option), value, 4)
        self.rt_memory_free(value)

    # A socket whose calls never wait. A peer that has gone gives a result, not the end of the program.
    with_short_calls(socket=int) -> int:
        if socket >= 0:
            self.turn_on(socket, 0x1022)
            self.control_handle(socket, 4, 4)
        return socket

    control_handle(handle=int, command=int, value=int):
        Sockets.control(i32(handle), i32(command), value, 0, 0, 0, 0, 0, value)

    new_socket() -> int:
        return self.with_short_calls(self.socket_result(int(Sockets.new(2, 1, 0))))

    # The address may be one that was in use a moment ago.
    bind_socket(socket=int, record=int) -> bool:
        self.turn_on(socket, 4)
        return Sockets.bind(i32(socket), record, 16) == 0

    begin_listening(socket=int) -> bool:
        return Sockets.listen(i32(socket), 128) == 0

    begin_connection(socket=int, address=int, port=int) -> int:
        record = self.socket_address(address, port)
        result = Sockets.connect(i32(socket), record, 16)
        self.rt_memory_free(record)
        return self.socket_result(int(result))

    connection_state(socket=int) -> int:
        place = self.rt_memory_alloc(16)
        Memory.store_64(place, 0)
        Memory.store_64(place + 8, 4)
        result = Sockets.get_option(i32(socket), 0xffff, 0x1007, place, place + 8)
        state = self.socket_state(Memory.load_u32(place)) if result == 0 else SocketState.failed
        self.rt_memory_free(place)
        return state

    # A caller who has given up meanwhile is none.
    accept_connection(socket=int) -> int:
        result = int(Sockets.accept(i32(socket), 0, 0))
        if result < 0 and self.error_number() == 53:
            return SocketState.must_wait
        return self.with_short_calls(self.socket_result(result))

    receive_bytes(socket=int, address=int, limit=int) -> int:
        return self.socket_result(Sockets.receive(i32(socket), address, limit, 0x80))

    send_bytes(socket=int, address=int, count=int) -> int:
        return self.socket_result(Sockets.send(i32(socket), address, count, 0x80))

    close_socket(socket=int):
        Sockets.close(i32(socket))

    poll_requests(requests=int, count=int, time=int):
        milliseconds = -1
        if time != 0:
            milliseconds = min(Memory.load_i64(time) * 1000 + (Memory.load_i64(time + 8) + 999999) / 1000000, 0x7fffffff)
        Sockets.poll(requests, u32(count), i32(milliseconds))
