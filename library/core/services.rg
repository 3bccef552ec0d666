# Services of the same form on every system. Results below 0 are reasons.

extend RuntimeServices:
    # A path with a zero byte would mean another file to the system.
    is_path(path=string) -> bool:
        return not (char("\0") in path) and length(path) > 0

    is_variable_name(name=string) -> bool:
        return self.is_path(name) and not ("=" in name)

    output_flush():
        Runtime.flush_output()

    wall_clock() -> float:
        return Runtime.wall_time()

    monotonic_clock() -> int:
        return Runtime.monotonic_time()

    # A pipe opens when both ends do.
    file_open(path=string, mode=int) -> int:
        if not self.is_path(path):
            return Reason.invalid_name
        Runtime.count_file_call()
        handle = self.open_file(path, mode)
        Runtime.count_file_call()
        return handle

    file_read(handle=int, bytes=[u8], limit=0) -> int:
        if handle == 0:
            return self.read_input(bytes, limit)
        room = self.room_in_list(bytes, limit)
        Runtime.count_file_call()
        size = self.read_bytes(handle, room, limit)
        Runtime.count_file_call()
        self.add_to_list(bytes, max(size, 0))
        if size <= 0:
            self.give_up_room(bytes)
        return size

    file_write(handle=int, bytes=[u8], start=0, end=0) -> int:
        first = clamp(start, 0, length(bytes))
        last = clamp(end, first, length(bytes))
        return self.write_part(handle, Machine.list_data(bytes) + first, last - first)

    file_write_text(handle=int, text=string) -> int:
        return self.write_part(handle, Runtime.rt_string_data(text), Runtime.rt_string_byte_length(text))

    # What goes to the output keeps its place among what was printed.
    write_part(handle=int, address=int, size=int) -> int:
        if handle == 1:
            output = Runtime.output_builder()
            Runtime.append_bytes(output, address, size)
            Runtime.end_piece(output, false)
            return size
        if handle == 2:
            Runtime.flush_output()
        Runtime.count_file_call()
        code = self.write_file(handle, address, size)
        Runtime.count_file_call()
        return size if code == 0 else code

    # Bytes that come from outside, as a text.
    text_of_bytes(bytes=[u8]) -> string:
        return Machine.text_at(Runtime.text_from_outside(Machine.list_data(bytes), length(bytes)))

    # Makes room for `limit` more bytes behind those of the list, and gives its address.
    room_in_list(bytes=[u8], limit=0) -> int:
        list = Machine.list_address(bytes)
        count = length(bytes)
        if count + limit > Memory.load_i64(list + ListObject.capacity):
            Runtime.set_capacity(list, max(count + limit, count * 2))
        return Memory.load_i64(list + ListObject.data) + count

    add_to_list(bytes=[u8], count=0):
        Memory.store_64(Machine.list_address(bytes) + ListObject.count, length(bytes) + count)

    # A list keeps little more than twice what it holds, however much could have come.
    give_up_room(bytes=[u8]):
        list = Machine.list_address(bytes)
        count = length(bytes)
        if Memory.load_i64(list + ListObject.capacity) > count * 2 + 64:
            data = Runtime.rt_memory_alloc(count)
            Memory.copy_memory(data, Memory.load_i64(list + ListObject.data), count)
            Runtime.rt_memory_free(Memory.load_i64(list + ListObject.data))
            Memory.store_64(list + ListObject.data, data)
            Memory.store_64(list + ListObject.capacity, count)

    directory_delete_tree(path=string) -> int:
        if not self.is_path(path):
            return Reason.invalid_name
        return self.delete_tree(path)

    socket_listen(address=int, port=int) -> int:
        if port < 0 or port > 65535:
            return Reason.invalid_name
        socket = Runtime.new_listener(address, port)
        return socket if socket >= 0 else self.listener_reason(address)

    # The systems have many names for what keeps a listener from its place. What works elsewhere tells
    # whether it is the port, the address or neither.
    listener_reason(address=int) -> int:
        if self.can_listen(address):
            return Reason.refused
        return Reason.missing if self.can_listen(0x7f000001) else Reason.other

    can_listen(address=int) -> bool:
        socket = Runtime.new_listener(address, 0)
        if socket >= 0:
            Runtime.close_socket(socket)
        return socket >= 0

    socket_connect(address=int, port=int) -> int:
        if port < 0 or port > 65535:
            return Reason.invalid_name
        if not Runtime.begin_socket_call(-1):
            return Reason.other
        socket = Runtime.new_socket()
        if socket < 0:
            return Runtime.socket_failure(socket)
        state = Runtime.begin_connection(socket, address, port)
        if state == SocketState.must_wait and Runtime.wait_for_socket(socket, true):
            state = Runtime.connection_state(socket)
        if state == 0:
            Runtime.count_socket_call()
            return socket
        Runtime.close_socket(socket)
        return Runtime.socket_failure(state)

    socket_accept(socket=int) -> int:
        if not Runtime.begin_socket_call(socket):
            return Reason.other
        result = Runtime.accept_connection(socket)
        while result == SocketState.must_wait and Runtime.wait_for_socket(socket, false):
            result = Runtime.accept_connection(socket)
        if result < 0:
            return Runtime.socket_failure(result)
        Runtime.count_socket_call()
        return result

    # Adds what has arrived, up to a MiB at a time; 0 when the peer has closed.
    socket_receive(socket=int, bytes=[u8], limit=0) -> int:
        if not Runtime.begin_socket_call(socket):
            return Reason.other
        result = self.receive_now(socket, bytes, limit)
        while result == SocketState.must_wait and Runtime.wait_for_socket(socket, false):
            result = self.receive_now(socket, bytes, limit)
        if result < 0:
            return Runtime.socket_failure(result)
        if result == 0:
            Runtime.share_time_at_end()
        else:
            Runtime.count_socket_call()
        return result

    receive_now(socket=int, bytes=[u8], limit=0) -> int:
        most = min(limit, 0x100000)
        result = Runtime.receive_bytes(socket, self.room_in_list(bytes, most), most)
        self.add_to_list(bytes, max(result, 0))
        self.give_up_room(bytes)
        return result

    # A task that must end still sends what goes out at once.
    socket_send(socket=int, bytes=[u8], start=0, end=0) -> int:
        writer = 0
        if Runtime.first_writer(socket) != 0:
            writer = Runtime.join_writers(socket)
            if not Runtime.wait_for_writers(writer):
                return Reason.other
        first = clamp(start, 0, length(bytes))
        at = first
        last = clamp(end, first, length(bytes))
        state = 0
        while at < last and state == 0:
            sent = Runtime.send_bytes(socket, Machine.list_data(bytes) + at, last - at)
            at += max(sent, 0)
            if sent < 0 and sent != SocketState.must_wait:
                state = sent
            elif at < last:
                writer = writer if writer != 0 else Runtime.join_writers(socket)
                if not Runtime.wait_for_socket(socket, true):
                    state = SocketState.failed
            last = min(last, length(bytes))
        if writer != 0:
            Runtime.leave_writers(writer)
        if state != 0:
            return Runtime.socket_failure(state)
        Runtime.share_time()
        return at - first

    socket_close(socket=int):
        Runtime.end_waits_for(socket)
        Runtime.close_socket(socket)

# Standard input comes in large pieces, of which each reader takes what it wants.
InputPiece:
    size = 0x10000

extend RuntimeServices:
    read_input(bytes=[u8], limit=0) -> int:
        self.begin_input()
        size = min(self.waiting_input(), limit)
        self.take_input(bytes, max(size, 0))
        self.end_input()
        return size

    # Adds the next line with its end, and gives the number of bytes. When nobody wants it any more, the line
    # stays for the next reader.
    input_line(bytes=[u8]) -> int:
        self.begin_input()
        start = length(bytes)
        size = self.waiting_input()
        if Runtime.is_call_given_up():
            size = 0
        while size > 0:
            line = self.line_size(size)
            self.take_input(bytes, line)
            size = self.waiting_input() if bytes[length(bytes) - 1] != 10 else 0
        self.end_input()
        return length(bytes) - start

    # One thread reads, and others wait until it has done.
    begin_input():
        Runtime.go_outside()
        Runtime.lock(Runtime.main_block() + ThreadBlock.input_lock)

    end_input():
        Runtime.unlock(Runtime.main_block() + ThreadBlock.input_lock)
        Runtime.come_back()

    # The program that is started next goes on where the last reader stopped: what was read too early goes
    # back. Who reads just now takes it anyway.
    leave_input():
        block = Runtime.main_block()
        if Runtime.try_lock(block + ThreadBlock.input_lock):
            place = Memory.load_i64(block + ThreadBlock.input_place)
            size = Memory.load_i64(block + ThreadBlock.input_end) - place
            if size > 0 and self.unread_input(size):
                Memory.store_64(block + ThreadBlock.input_end, place)
            Runtime.unlock(block + ThreadBlock.input_lock)

    # The number of bytes that are there; 0 at the end of the input.
    waiting_input() -> int:
        block = Runtime.main_block()
        size = Memory.load_i64(block + ThreadBlock.input_end) - Memory.load_i64(block + ThreadBlock.input_place)
        if size == 0:
            Runtime.flush_output()
            if Memory.load_i64(block + ThreadBlock.input) == 0:
                Memory.store_64(block + ThreadBlock.input, Runtime.rt_memory_alloc(InputPiece.size))
            piece = Memory.load_i64(block + ThreadBlock.input)
            size = self.read_bytes(0, piece, InputPiece.size)
            Memory.store_64(block + ThreadBlock.input_place, piece)
            Memory.store_64(block + ThreadBlock.input_end, piece + max(size, 0))
        return size

    take_input(bytes=[u8], size=0):
        place = Runtime.main_block() + ThreadBlock.input_place
        target = self.room_in_list(bytes, size)
        Memory.copy_memory(target, Memory.load_i64(place), size)
        Memory.store_64(place, Memory.load_i64(place) + size)
        self.add_to_list(bytes, size)

    # How many of the waiting bytes belong to the first line.
    line_size(waiting=int) -> int:
        start = Memory.load_i64(Runtime.main_block() + ThreadBlock.input_place)
        for i in range(waiting):
            if Memory.load_u8(start + i) == int(char("\n")):
                return i + 1
        return waiting

when not comptime.virtual_machine:
    extend RuntimeServices:
        output_is_terminal() -> bool:
            return not comptime.is_web and Runtime.flush_each_line()
