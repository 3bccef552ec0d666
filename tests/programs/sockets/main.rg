# A server and its clients in one program.

from sockets import Connection, Listener, Sockets
from time import Clock

Work:
    heavy(n=int) -> int:
        return n * 2

# Works for a millisecond after each call, until its last reference goes.
Visitor:
    work():
        end = Clock.ticks() + 1000
        while Clock.ticks() < end:
            _now = end

    read(connection=&Connection, bytes=[u8]):
        start:
            while true:
                for byte in connection.read(1).value().or_default([u8]):
                    bytes.push(byte)
                self.work()

    accept(listener=&Listener, guests=[&Connection]):
        start:
            while true:
                if guest := listener.accept().value():
                    guests.push(guest)
                self.work()

Main:
    calls = 0

    init(args=[string]):
        port = 20000 + Clock.ticks() % 10000
        made = Sockets.listen("127.0.0.1", port)
        while not made.succeeded() and port < 32000:
            port += 1
            made = Sockets.listen("127.0.0.1", port)
        if listener := made.value():
            for address, other_port in [("127.0.0.1", port), ("192.0.2.1", port), ("127.0.0.1", 65536)]:
                message = Sockets.listen(address, other_port).error()
                message.replace(to_text(port), "PORT")
                print(message)
            start:
                for _ in range(3):
                    if connection := listener.accept().value():
                        start:
                            while true:
                                bytes = connection.read(1000).value().or_default([u8])
                                if length(bytes) == 0:
                                    break
                                _ = connection.write(bytes)
                            connection.close()
            total = 0
            for i in range(3):
                if client := Sockets.connect("localhost", port).value():
                    data = [u8]
                    for k in range(200000):
                        data.push(u8(k * (i + 1)))
                    start:
                        _ = client.write(data)
                    got = 0
                    same = true
                    while got < length(data):
                        for byte in client.read(5000).value().or_default([u8]):
                            same = same and byte == data[got]
                            got += 1
                    total += got
                    print(got, same, parallel Work.heavy(got))
                    client.close()
                    print(client.read(5).error(), client.write(data).error())
            print(total)
            listener.close()
            print(listener.accept().error(), Sockets.connect("localhost", port).succeeded())
            self.refused(port)
            self.closing(port)
            self.closed_in_time(port)
            self.full_queue(port)
            self.restless(port)
            self.busy(port)
            self.given_up(port)
            self.long_texts(port)

    refused(port=int):
        message = Sockets.connect("localhost", port).error()
        message.replace(to_text(port), "PORT")
        print(message)
        print(Sockets.connect("localhost", -1).error())

    # Who waits for a socket that is closed gets a failure, not what the next socket of that number gets.
    closing(port=int):
        if listener := Sockets.listen("127.0.0.1", port).value():
            answers = channel(string, 2)
            start:
                answers.send(listener.accept().error())
            pause
            listener.close()
            if other := Sockets.listen("127.0.0.1", port).value():
                client = Sockets.connect("127.0.0.1", port)
                print(answers.receive(), client.succeeded(), other.accept().succeeded())

    # The same when something has come already, and the socket is closed before the task could go on.
    closed_in_time(port=int):
        if listener := Sockets.listen("127.0.0.1", port).value():
            client = Sockets.connect("127.0.0.1", port).value().or_fail("nobody listens")
            server = listener.accept().value().or_fail("nobody calls")
            other = Sockets.connect("127.0.0.1", port).value().or_fail("nobody listens")
            _ = other.write("for another".bytes())
            answers = channel(string, 2)
            start:
                sleep(0.01)
                server.close()
                next = listener.accept()
                sleep(0.01)
                answers.send(f"the other one: {next.succeeded()}")
            start:
                answers.send(server.read(100).error())
            pause
            _ = client.write("late".bytes())
            end = Clock.ticks() + 20000
            while Clock.ticks() < end:
                _now = end
            pause
            print(answers.receive(), answers.receive())

    # The queue of a listener holds fewer callers. The others wait, each for itself, and so do several
    # tasks that want the next caller.
    full_queue(port=int):
        if listener := Sockets.listen("127.0.0.1", port).value():
            connected = channel(bool, 200)
            accepted = channel(bool, 200)
            for _ in range(150):
                start:
                    connected.send(Sockets.connect("127.0.0.1", port).succeeded())
            while length(connected) < 50:
                sleep(0.01)
            for _ in range(3):
                start:
                    for _ in range(50):
                        accepted.send(listener.accept().succeeded())
            count = 0
            for _ in range(150):
                if connected.receive() and accepted.receive():
                    count += 1
            print(count)

    # Calls that never wait keep nobody else from running: not at the end of what comes, not once the
    # connection is closed.
    restless(port=int):
        if listener := Sockets.listen("127.0.0.1", port).value():
            client = Sockets.connect("127.0.0.1", port).value().or_fail("nobody listens")
            if server := listener.accept().value():
                stop = channel(bool, 1)
                ended = channel(string, 1)
                start:
                    while length(stop) == 0:
                        _ = server.read(10)
                        self.calls += 1
                    ended.send("many calls")
                client.close()
                while self.calls < 10:
                    sleep(0.001)
                server.close()
                while self.calls < 20:
                    sleep(0.001)
                stop.send(true)
                print(ended.receive())

    # Nor do calls that always find something.
    busy(port=int):
        if listener := Sockets.listen("127.0.0.1", port).value():
            client = Sockets.connect("127.0.0.1", port).value().or_fail("nobody listens")
            server = listener.accept().value().or_fail("nobody calls")
            stop = channel(bool, 1)
            ended = channel(int)
            start:
                calls = 0
                while length(stop) == 0 and calls < 100000:
                    _ = client.write([u8(1)])
                    _ = server.read(1)
                    calls += 1
                ended.send(calls)
            for _ in range(5):
                sleep(0.001)
            stop.send(true)
            calls = ended.receive()
            print("few calls" if calls < 100000 else f"{calls} calls")

    # What has come stays for others when a task ends.
    given_up(port=int):
        if listener := Sockets.listen("127.0.0.1", port).value():
            clients = [&Connection]
            for _ in range(60):
                clients.push(Sockets.connect("127.0.0.1", port).value().or_fail("nobody listens"))
            guests = [&Connection]
            for _ in range(10):
                visitor = &Visitor()
                visitor.accept(listener, guests)
                sleep(0.003)
            start:
                sleep(5.0)
                listener.close()
            while length(guests) < 60:
                guests.push(listener.accept().value().or_fail("a caller was lost"))
            listener.close()
            numbers = [u8]
            for i in range(100):
                numbers.push(u8(i))
            _ = clients[0].write(numbers)
            clients[0].close()
            bytes = [u8]
            for _ in range(10):
                visitor = &Visitor()
                visitor.read(guests[0], bytes)
                sleep(0.003)
            while length(bytes) < 100:
                byte = guests[0].read(1).value().or_default([u8])
                bytes.push(byte.get(0).or_fail("a byte was lost"))
            print(bytes == numbers)

    # Those of several tasks do not mix, however slowly somebody reads. Who waits behind another one hears that
    # the connection is closed.
    long_texts(port=int):
        if listener := Sockets.listen("127.0.0.1", port).value():
            client = Sockets.connect("127.0.0.1", port).value().or_fail("nobody listens")
            server = listener.accept().value().or_fail("nobody calls")
            results = channel(bool, 5)
            for letter in ["a", "b", "c", "d", "e"]:
                text = letter
                size = 60000000 if letter == "d" else 6000000  # more than any system keeps
                while length(text) < size:
                    text += text
                bytes = text.bytes()
                start:
                    results.send(server.write(bytes).succeeded())
            pause
            order = ""
            rest = 3 * 8388608  # three of them
            while rest > 0:
                part = client.read(1000000).value().or_fail("the connection ended")
                letter = to_text(char(part[length(part) - 1]))
                order += letter if not order.ends_with(letter) else ""
                rest -= length(part)
            while length(results) < 3:
                sleep(0.001)
            server.close()
            sent = [results.receive(), results.receive(), results.receive()]
            print("abcde".starts_with(order), sent, results.receive(), results.receive())
