# TCP connections over IPv4. Addresses are written in the dotted form, or "localhost". Only the task
# that waits stands still.

from files import _Reason

foreign Services("runtime"):
    socket_listen(address=int, port=int) -> int
    socket_connect(address=int, port=int) -> int
    socket_accept(socket=int) -> int
    socket_receive(socket=int, bytes=[u8], limit=int) -> int
    socket_send(socket=int, bytes=[u8], start=int, end=int) -> int
    socket_close(socket=int)

# Closes the socket at the latest when nobody refers to it any more.
_OpenSocket:
    number = int

    init(number=int):
        self.number = number

    close():
        if self.number >= 0:
            Services.socket_close(self.number)
            self.number = -1

    destroy():
        self.close()

Connection:
    socket = &_OpenSocket

    init(number=int):
        self.socket = &_OpenSocket(number)

    # Waits for 1 to `limit` bytes; gives an empty list when the other side has closed.
    read(limit=int) -> outcome([u8]):
        bytes = [u8]
        if Services.socket_receive(self.socket.number, bytes, max(limit, 1)) < 0:
            return failure("cannot read from the connection")
        return success(bytes)

    # Waits until all bytes are handed over.
    write(bytes=[u8]) -> outcome(int):
        sent = Services.socket_send(self.socket.number, bytes, 0, length(bytes))
        if sent < 0:
            return failure("cannot write to the connection")
        return success(sent)

    close():
        self.socket.close()

Listener:
    socket = &_OpenSocket

    init(number=int):
        self.socket = &_OpenSocket(number)

    # Waits for a caller.
    accept() -> outcome(&Connection):
        number = Services.socket_accept(self.socket.number)
        if number == _Reason.too_many_files:
            return failure(f"cannot accept a connection: {_Reason.text(number)}")
        if number < 0:
            return failure("cannot accept a connection")
        return success(&Connection(number))

    close():
        self.socket.close()

Sockets:
    listen(address=string, port=int) -> outcome(&Listener):
        if number := _SocketSteps.parse_address(address):
            socket = Services.socket_listen(number, port)
            if socket >= 0:
                return success(&Listener(socket))
            when comptime.is_web:
                return failure(f"cannot listen on {address}:{port}: not available on this platform")
            else:
                return failure(f"cannot listen on {address}:{port}: {_SocketSteps.listener_reason(socket)}")
        return failure(f"{address} is not an IPv4 address, and names are not looked up")

    connect(address=string, port=int) -> outcome(&Connection):
        if number := _SocketSteps.parse_address(address):
            socket = Services.socket_connect(number, port)
            if socket >= 0:
                return success(&Connection(socket))
            when comptime.is_web:
                return failure(f"cannot connect to {address}:{port}: not available on this platform")
            else:
                return failure(f"cannot connect to {address}:{port}{_SocketSteps.connection_reason(socket)}")
        return failure(f"{address} is not an IPv4 address, and names are not looked up")

# What the functions of Sockets have in common.
_SocketSteps:
    listener_reason(code=int) -> string:
        match code:
            case _Reason.missing:
                return "not an address of this machine"
            case _Reason.refused:
                return "access denied or in use"
            case _Reason.invalid_name:
                return "not a port"
            case _:
                return "no socket is free"

    # Not every system says why.
    connection_reason(code=int) -> string:
        match code:
            case _Reason.missing:
                return ": no way leads there"
            case _Reason.refused:
                return ": nobody listens there"
            case _Reason.invalid_name:
                return ": not a port"
            case _Reason.too_many_files:
                return f": {_Reason.text(code)}"
            case _:
                return ""

    # The four parts of a dotted address, the first in the highest byte.
    parse_address(address=string) -> null(int):
        if address == "localhost":
            return 0x7f000001
        parts = address.split(".")
        if length(parts) != 4:
            return null
        number = 0
        for part in parts:
            value = part.to_int().or_default(-1)
            if value < 0 or value > 255 or to_text(value) != part:
                return null
            number = number << 8 | value
        return number
