when comptime.is_windows

# Sockets of Windows, whose library is opened for the first one.

SocketLibrary:
    startup = 0
    socket = 8
    bind = 16
    listen = 24
    connect = 32
    accept = 40
    receive = 48
    send = 56
    close = 64
    option = 72
    control = 80
    poll = 88
    last_error = 96
    own_address = 104
    peer_address = 112
    size = 120

extend Runtime:
    # 0 when the system has no sockets.
    socket_function(place=int) -> int:
        table = Memory.load_i64(self.main_block() + ThreadBlock.socket_functions)
        return Memory.load_i64((table if table != 0 else self.open_socket_library()) + place)

    open_socket_library() -> int:
        table = self.rt_memory_alloc(SocketLibrary.size)
        at = table
        for name in "WSAStartup socket bind listen connect accept recv send closesocket getsockopt ioctlsocket WSAPoll WSAGetLastError getsockname getpeername".split(" "):
            Memory.store_64(at, self.system_function("ws2_32.dll", name))
            at += 8
        startup = Memory.load_i64(table + SocketLibrary.startup)
        if startup != 0:
            report = self.rt_memory_alloc(512)
            Platform.call_2(startup, 0x202, report)
            self.rt_memory_free(report)
        Memory.store_64(self.main_block() + ThreadBlock.socket_functions, table)
        return table

    socket_result(result=int) -> int:
        return result if result >= 0 else self.socket_state(self.socket_error())

    socket_state(error=int) -> int:
        match error:
            case 10035, 10036:
                return SocketState.must_wait
            case 10061:
                return SocketState.refused
            case 10051, 10065:
                return SocketState.unreachable
            case 10024:
                return SocketState.too_many
            case _:
                return SocketState.failed

    socket_error() -> int:
        return self.short_result(Platform.call_0(self.socket_function(SocketLibrary.last_error)))

    # A socket whose calls never wait, and which programs that this one starts do not get.
    with_short_calls(socket=int) -> int:
        if socket >= 0:
            Kernel.set_handle_information(socket, 1, 0)
            value = self.rt_memory_alloc(8)
            Memory.store_64(value, 1)
            Platform.call_3(self.socket_function(SocketLibrary.control), socket, 0x8004667e, value)
            self.rt_memory_free(value)
        return socket

    new_socket() -> int:
        function = self.socket_function(SocketLibrary.socket)
        if function == 0:
            return SocketState.failed
        return self.with_short_calls(self.socket_result(Platform.call_3(function, 2, 1, 0)))

    bind_socket(socket=int, record=int) -> bool:
        return self.short_result(Platform.call_3(self.socket_function(SocketLibrary.bind), socket, record, 16)) == 0

    begin_listening(socket=int) -> bool:
        return self.short_result(Platform.call_2(self.socket_function(SocketLibrary.listen), socket, 128)) == 0

    begin_connection(socket=int, address=int, port=int) -> int:
        record = self.socket_address(address, port)
        result = self.short_result(Platform.call_3(self.socket_function(SocketLibrary.connect), socket, record, 16))
        self.rt_memory_free(record)
        return self.socket_result(result)

    connection_state(socket=int) -> int:
        place = self.rt_memory_alloc(32)
        Memory.store_64(place, 16)
        state = self.short_result(Platform.call_3(self.socket_function(SocketLibrary.peer_address), socket, place + 8, place))
        if state != 0:
            self.has_failed(socket, place)
            state = self.socket_state(Memory.load_u32(place))
        self.rt_memory_free(place)
        return state

    # Asking takes the failure from the socket. The place has 16 bytes.
    has_failed(socket=int, place=int) -> bool:
        Memory.store_64(place, 0)
        Memory.store_64(place + 8, 4)
        result = Platform.call_5(self.socket_function(SocketLibrary.option), socket, 0xffff, 0x1007, place, place + 8)
        return self.short_result(result) != 0 or Memory.load_u32(place) != 0

    # A caller who has given up meanwhile is none.
    accept_connection(socket=int) -> int:
        result = Platform.call_3(self.socket_function(SocketLibrary.accept), socket, 0, 0)
        if result < 0 and self.socket_error() == 10054:
            return SocketState.must_wait
        return self.with_short_calls(self.socket_result(result))

    receive_bytes(socket=int, address=int, limit=int) -> int:
        count = min(limit, 0x40000000)
        return self.socket_result(self.short_result(Platform.call_4(self.socket_function(SocketLibrary.receive), socket, address, count, 0)))

    send_bytes(socket=int, address=int, count=int) -> int:
        size = min(count, 0x40000000)
        return self.socket_result(self.short_result(Platform.call_4(self.socket_function(SocketLibrary.send), socket, address, size, 0)))

    close_socket(socket=int):
        Platform.call_1(self.socket_function(SocketLibrary.close), socket)

    # Requests are the system's own records: socket, wanted events, events.
    set_request(requests=int, index=int, socket=int, writing=int):
        size = self.pointer_size()
        record = requests + index * size * 2
        self.store_pointer(record, socket)
        Memory.store_32(record + size, 0x10 if writing != 0 else 0x100)

    # Older systems never report a connection that could not be made: while somebody waits for one, the
    # sockets are asked every second.
    poll_requests(requests=int, count=int, time=int):
        rest = self.milliseconds_of(time)
        step = 1000 if self.waits_for_connection(requests, count) else rest
        ready = 0
        while ready == 0:
            if step < 0 or rest >= 0 and rest < step:
                step = rest
            ready = self.short_result(Platform.call_3(self.socket_function(SocketLibrary.poll), requests, count, step))
            if ready == 0:
                ready = self.mark_failed_connections(requests, count)
                if rest >= 0:
                    rest -= step
                    if rest <= 0:
                        return

    waits_for_connection(requests=int, count=int) -> bool:
        size = self.pointer_size()
        for i in range(count):
            if Memory.load_u16(requests + i * size * 2 + size) == 0x10:
                return true
        return false

    mark_failed_connections(requests=int, count=int) -> int:
        size = self.pointer_size()
        found = 0
        for i in range(count):
            record = requests + i * size * 2
            if Memory.load_u16(record + size) == 0x10 and self.has_failed(self.load_pointer(record), Machine.thread_block() + ThreadBlock.last_message):
                Memory.store_16(record + size + 2, 8)
                found += 1
        return found

    request_is_ready(requests=int, index=int) -> bool:
        size = self.pointer_size()
        return Memory.load_u16(requests + index * size * 2 + size + 2) != 0
