# Tasks, what they capture and what they leave.

Worker:
    inbox = channel(string)
    log = [string]

    wait_for(name=string) -> string:
        text = self.inbox.receive()
        self.log.push(name + text)
        return text + name

    work():
        start self.wait_for("one ")
        start self.wait_for("two ")
        shared = "shared"
        start:
            text = self.inbox.receive()
            shared = shared + text
            pause
            self.log.push(self.wait_for("inner "))
        for i in range(4):
            self.inbox.send(f"text {i}")
        pause
        pause
        print(shared, self.log)

    leave():
        start self.wait_for("never ")
        start:
            kept = "kept" + self.log[0]
            print(self.wait_for(kept))
        pause

    destroy():
        print("end of a worker")

Source:
    prefix = "p"

    count(end=int, to=channel(string)):
        for i in range(end):
            to.send(self.prefix + to_text(i))

Taker:
    texts = channel(string)
    taken = [string]
    init(texts=channel(string), taken=[string]):
        self.texts = texts
        self.taken = taken

    work():
        start:
            while true:
                self.taken.push(self.texts.receive())

interface Titled:
    title() -> string

# Others know it before its `init` ends.
Early(Titled):
    public text = ""

    init(seen=[Titled]):
        self.text = f"early {length(seen)}"
        seen.push(&self)
        pause
        self.text = f"late {length(seen)}"

    title() -> string:
        return self.text

Tasks:
    make_early(seen=[Titled]):
        early = &Early(seen)
        print(early.text)

    early():
        seen = [Titled]
        start self.make_early(seen)
        pause
        if early := seen[0] as &Early:
            text = early.text
            pause
            print(text, early.text, seen[0].title())

    # What was handed to a task that ends before its turn keeps its place in the channel.
    shifts(room=int) -> [string]:
        texts = channel(string, room)
        taken = [string]
        start Source.count(9, texts)
        for i in range(8):
            taker = &Taker(texts, taken)
            taker.work()
            if i % 3 != 0:
                pause
        last = &Taker(texts, taken)
        last.work()
        for _ in range(20):
            pause
        return taken

    # Several such texts keep their order, also for who comes right behind.
    shift_of_three(texts=channel(string)):
        takers = [&Taker]
        for _ in range(3):
            takers.push(&Taker(texts, [string]))
            takers[length(takers) - 1].work()
        pause
        start Source.count(6, texts)
        pause

    rest_of_shift(room=int) -> [string]:
        texts = channel(string, room)
        self.shift_of_three(texts)
        rest = [string]
        for _ in range(6):
            rest.push(texts.receive())
        return rest

    channels():
        texts = channel(string, 2)
        source = Source()
        start source.count(3, texts)
        start Source.count(2, texts)
        received = [string]
        while length(received) < 5:
            received.push(texts.receive())
        texts.send("last")
        print(received, texts.get(), texts.get(), source.prefix)
        pause

    run():
        worker = &Worker()
        worker.work()
        self.channels()
        self.early()
        for room in range(4):
            print(self.shifts(room), self.rest_of_shift(room))
        for _ in range(1):
            left = &Worker()
            left.log.push("!")
            left.leave()
        pause
        pause
