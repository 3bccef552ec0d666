# A small web server with routes and state, and clients that call it at the same time.

from http import Message, Stream
from sockets import Listener, Sockets
from time import Clock

interface Route:
    answer(request=Message, path=[string]) -> Message

Echo(Route):
    answer(request=Message, path=[string]) -> Message:
        result = Message("HTTP/1.1 200 OK")
        result.body = request.body.upper()
        return result

Notes(Route):
    notes = [string: string]

    answer(request=Message, path=[string]) -> Message:
        result = Message("HTTP/1.1 200 OK")
        name = path.get(2).or_default("")
        match request.start.split(" ")[0]:
            case "PUT":
                self.notes[name] = request.body
                result.start = "HTTP/1.1 201 Created"
            case "GET":
                if note := self.notes.get(name):
                    result.body = note
                elif name == "":
                    result.body = "\n".join(self.notes.keys())
                else:
                    result.start = "HTTP/1.1 404 Not Found"
            case "DELETE":
                result.body = to_text(self.notes.remove(name))
            case _:
                result.start = "HTTP/1.1 405 Method Not Allowed"
        return result

Server:
    routes = [string: Route]
    public served = 0

    init():
        self.routes["echo"] = Echo()
        self.routes["notes"] = Notes()

    run(listener=&Listener):
        start:
            while connection := listener.accept().value():
                start self.serve(Stream(connection))

    serve(given=Stream):
        stream = given
        while true:
            received = stream.message()
            if request := received.value():
                self.served += 1
                path = request.start.split(" ")[1].split("/")
                answer = Message("HTTP/1.1 404 Not Found")
                if route := self.routes.get(path.get(1).or_default("")):
                    answer = route.answer(request, path)
                answer.headers["x-number"] = request.headers.get("x-number").or_default("none")
                if not stream.send(answer):
                    return
            else:
                if received.error() != "closed":
                    answer = Message("HTTP/1.1 400 Bad Request")
                    answer.body = received.error()
                    _ = stream.send(answer)
                    stream.connection.close()
                return

Client:
    port = 0
    init(port=int):
        self.port = port

    ask(start=string, body="", number=0) -> string:
        opened = Sockets.connect("127.0.0.1", self.port)
        if connection := opened.value():
            stream = Stream(connection)
            request = Message(start + " HTTP/1.1")
            request.headers["Host"] = "localhost"
            request.headers["X-Number"] = to_text(number)
            request.body = body
            _ = stream.send(request)
            answer = stream.message()
            if message := answer.value():
                return f"{message.start.slice(9, 12)} {message.headers["x-number"]} {message.body}"
            return answer.error()
        return opened.error()

    many(count=int, results=channel(string)):
        for i in range(count):
            results.send(self.ask("POST /echo", f"grüße {i}", i))

Main:
    init(args=[string]):
        port = 20000 + Clock.ticks() % 10000
        opened = Sockets.listen("127.0.0.1", port)
        while not opened.succeeded():
            port += 1
            opened = Sockets.listen("127.0.0.1", port)
        server = &Server()
        server.run(opened.value().or_fail("no listener"))
        client = Client(port)
        print(client.ask("PUT /notes/tea", "Buy tea"))
        print(client.ask("PUT /notes/milk", "Bÿ mîlk\nand honey", 7))
        print(client.ask("GET /notes/tea"), "|", client.ask("GET /notes/milk"), "|", client.ask("GET /notes"))
        print(client.ask("DELETE /notes/tea"), client.ask("DELETE /notes/tea"), client.ask("GET /notes/tea"))
        print(client.ask("POST /notes/x"), client.ask("GET /"), client.ask("GET /nothing/here"))

        results = channel(string, 3)
        for _ in range(20):
            start client.many(10, results)
        counts = [string: int]
        for _ in range(200):
            text = results.receive()
            counts[text] = counts.get(text).or_default(0) + 1
        texts = counts.keys()
        texts.sort()
        print(texts, min(counts.values()), max(counts.values()))

        if raw := Sockets.connect("127.0.0.1", port).value():
            _ = raw.write("GET / HTTP/1.1\r\nnonsense\r\n\r\n".bytes())
            print(raw.read(1000).value().or_default([u8]).decode().or_default("?").split("\r\n"))
            print(raw.read(1000).value().or_default([u8(1)]))
        print(server.served)
