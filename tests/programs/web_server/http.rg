# Requests and answers of HTTP/1.1 on a connection.

from sockets import Connection

Message:
    public start = ""
    public headers = [string: string]
    public body = ""

    init(start=""):
        self.start = start

    size() -> int:
        return self.headers.get("content-length").or_default("0").to_int().or_default(-1)

    to_bytes() -> [u8]:
        text = f"{self.start}\r\n"
        for name, value in self.headers.entries():
            text += f"{name}: {value}\r\n"
        bytes = (text + f"content-length: {length(self.body.bytes())}\r\n\r\n").bytes()
        for byte in self.body.bytes():
            bytes.push(byte)
        return bytes

Stream:
    connection = &Connection
    waiting = [u8]

    init(connection=&Connection):
        self.connection = connection

    fill() -> bool:
        if bytes := self.connection.read(700).value():
            for byte in bytes:
                self.waiting.push(byte)
            return length(bytes) > 0
        return false

    take(count=int) -> [u8]:
        result = [u8]
        rest = [u8]
        for i, byte in self.waiting.indexed():
            if i < count:
                result.push(byte)
            else:
                rest.push(byte)
        self.waiting = rest
        return result

    line() -> null(string):
        from_here = 0
        while true:
            for i in range(from_here, length(self.waiting)):
                if self.waiting[i] == 10:
                    return self.take(i + 1).decode().or_default("?").trim()
            from_here = length(self.waiting)
            if not self.fill():
                return null

    message() -> outcome(Message):
        if start := self.line():
            message = Message(start)
            while line := self.line():
                if line == "":
                    break
                if colon := line.find(":"):
                    message.headers[line.slice(0, colon).lower()] = line.slice(colon + 1, length(line)).trim()
                else:
                    return failure(f"bad header '{line}'")
            size = message.size()
            if size < 0 or size > 1_000_000:
                return failure("bad length")
            while length(self.waiting) < size:
                if not self.fill():
                    return failure("the message is cut off")
            if text := self.take(size).decode():
                message.body = text
                return success(message)
            return failure("not UTF-8")
        return failure("closed")

    send(message=Message) -> bool:
        return self.connection.write(message.to_bytes()).succeeded()
