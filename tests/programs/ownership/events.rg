# Handlers end with either object.

Bell:
    name = string
    event rung(times=int, text=string)
    event still()

    init(name=string):
        self.name = name

    ring(times=int):
        if on rung:
            emit rung(times, self.name + "!")
        else:
            print(self.name, "is not heard")
        emit still()

    destroy():
        print("end of", self.name)

Ear:
    heard = 0
    last = "nothing"
    friend = null(&Bell)

    listen(bell=&Bell):
        count = 0
        prefix = "[" + bell.name + "]"
        on bell.rung(times=int, text=string):
            count += times
            self.heard += times
            text += "."
            self.last = prefix + text
        on bell.still():
            print(count, self.heard, self.last)

    replace(bell=&Bell):
        self.friend = bell
        on bell.rung():
            self.friend = null
            print("heard", bell.name)

    # The handler ends while it runs, with all that it captured.
    once(bell=&Bell):
        note = &Bell("note")
        on bell.rung():
            off bell.rung
            print("once", note.name)

    destroy():
        print("end of an ear")

Events:
    pair():
        bell = &Bell("first")
        ear = &Ear()
        ear.listen(bell)
        bell.ring(2)
        bell.ring(3)
        ear.replace(bell)
        bell.ring(1)
        off bell.rung
        bell.ring(1)
        ear.once(bell)
        bell.ring(1)
        bell.ring(1)

    late():
        bell = &Bell("lonely")
        for _ in range(1):
            ear = &Ear()
            ear.listen(bell)
        bell.ring(7)

    early():
        ear = &Ear()
        for _ in range(1):
            bell = &Bell("short")
            ear.listen(bell)
            bell.ring(1)
        ear.listen(&Bell("shorter"))

    run():
        self.pair()
        self.late()
        self.early()
