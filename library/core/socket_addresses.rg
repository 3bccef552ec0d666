when not comptime.virtual_machine and not comptime.is_web

# Addresses of sockets as the system wants them. macOS puts the size of the record before the family.

when comptime.is_macos:
    SocketAddress:
        family = 0x210
else:
    SocketAddress:
        family = 2

extend Runtime:
    # The address record of a dotted address, whose first part is the highest byte.
    socket_address(address=int, port=int) -> int:
        record = self.rt_memory_alloc(16)
        Memory.store_64(record, SocketAddress.family | (port >> 8 & 255) << 16 | (port & 255) << 24 | self.reversed_bytes(address) << 32)
        Memory.store_64(record + 8, 0)
        return record

    reversed_bytes(value=int) -> int:
        return value >> 24 & 255 | value >> 8 & 0xff00 | (value & 0xff00) << 8 | (value & 255) << 24

    new_listener(address=int, port=int) -> int:
        socket = self.new_socket()
        if socket < 0:
            return SocketState.failed
        record = self.socket_address(address, port)
        listens = self.bind_socket(socket, record) and self.begin_listening(socket)
        self.rt_memory_free(record)
        if not listens:
            self.close_socket(socket)
        return socket if listens else SocketState.failed
