# What a callback or a loop uses stays while it waits, though others put something else in its place. The
# callback calls no script: that would hide the fault in optimised programs.

foreign Page("host"):
    callback Ticked()
    nap() = "await new Promise(resolve => setTimeout(resolve, 1))"
    later(ticked=Ticked) -> registration = "setTimeout(() => ticked(), 1)"

Lamp:
    name = ""

    init(number=int):
        self.name = f"lamp {number}"

    shine(turns=channel(bool)):
        turns.receive()
        turns.receive()
        print(self.name)

Room(Page.Ticked):
    public names = [string]
    public lamp = &Lamp(1)
    public turns = channel(bool)

    put_names(first=int):
        self.names = [f"name {first}", f"name {first + 1}"]

    call():
        for name in self.names:
            self.turns.receive()
            print(name)
        self.lamp.shine(self.turns)

Main:
    room = &Room()
    words = [string]

    replace():
        self.words = [f"word {length(self.words) + 7}"]

    init(args=[string]):
        self.room.put_names(100)
        _ticking = Page.later(self.room)
        self.room.turns.send(true)
        self.room.put_names(200)
        others = [f"name {length(args)}", "other"]
        for _ in range(2):
            self.room.turns.send(true)
        self.room.lamp = &Lamp(2)
        self.room.turns.send(true)
        self.words = [f"word {length(args) + 1}", "end"]
        start self.replace()
        for word in self.words:
            Page.nap()
            print(word)
        print(self.room.names, others, self.words)
