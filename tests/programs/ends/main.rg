# What ends when, and what it can still do while it ends.

Log:
    lines = [string]
    public depth = 0
    note(text=string):
        self.lines.push(text)
    show(title=string):
        print(title, self.lines)
        self.lines.clear()

Part:
    public name = ""
    log = &Log
    init(name=string, log=&Log):
        self.name = name
        self.log = log
    destroy():
        self.log.note(self.name)

Whole:
    first = &Part
    second = &Part
    log = &Log
    rest = [&Part]
    init(log=&Log):
        self.log = log
        self.first = &Part("first", log)
        self.second = &Part("second", log)
        self.rest.push(&Part("rest 0", log))
        self.rest.push(&Part("rest 1", log))
    destroy():
        self.log.note("whole")

Value:
    part = &Part
    count = 0
    init(part=&Part, count=int):
        self.part = part
        self.count = count

# An object that puts another one in its place when it ends.
Heir:
    log = &Log
    number = 0
    init(number=int, log=&Log):
        self.number = number
        self.log = log
    destroy():
        self.log.note(f"heir {self.number}")
        if self.number > 0:
            next = &Heir(self.number - 1, self.log)
            self.log.depth = next.rank()
    rank() -> int:
        return self.number

Scopes:
    locals(log=&Log):
        a = &Part("a", log)
        if a.name == "a":
            b = &Part("b", log)
            c = &Part("c", log)
            log.note(b.name + c.name)
        d = &Part("d", log)
        log.note("end of " + d.name)

    early(log=&Log, stop=int) -> string:
        a = &Part("a", log)
        for i in range(3):
            b = &Part(f"b{i}", log)
            if i == stop:
                return a.name + b.name
        return a.name

    replaced(log=&Log):
        a = &Part("old", log)
        log.note("before " + a.name)
        a = &Part("new", log)
        log.note("after " + a.name)

    collections(log=&Log):
        list = [&Part("0", log), &Part("1", log), &Part("2", log)]
        list[1] = &Part("one", log)
        log.note("|")
        list.remove_at(0)
        log.note("|")
        map = ["x": &Part("x", log), "y": &Part("y", log)]
        map["x"] = &Part("xx", log)
        log.note("|")
        map.remove("y")
        log.note("|")
        log.note(list.pop().name)
        log.note("|")
        pairs = [(1, &Part("p", log))]
        values = [Value(&Part("v", log), 1)]
        copy = values[0]
        values.clear()
        log.note(f"| {length(pairs)} {copy.count}")

    pools(log=&Log):
        parts = pool(Part)
        kept = parts.get("kept", log)
        parts.get("1", log)
        parts.get("2", log)
        for part in parts:
            if part.name == "1":
                parts.discard(part)
        parts.discard(kept)
        log.note("| " + kept.name)

Main:
    init(args=[string]):
        log = &Log()
        Scopes.locals(log)
        log.show("locals")
        print(Scopes.early(log, 1))
        log.show("return")
        Scopes.replaced(log)
        log.show("replaced")
        Scopes.collections(log)
        log.show("collections")
        Scopes.pools(log)
        log.show("pools")
        if log.depth == 0:
            whole = &Whole(log)
            log.note("made")
            if whole is whole:
                log.note("alive")
        log.show("whole")
        if log.depth == 0:
            heir = &Heir(3, log)
            log.note(f"{heir.rank()}")
        log.show("heirs")
        last = &Part("last", log)
        print(last.name)
