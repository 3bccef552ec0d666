# Functions of the host that wait, and functions that the host calls back. Node.js is the host here.

foreign Host("host", module="const make_text = (count) => 'x'.repeat(count), rows = []; console.log('one host')"):
    handle Thing
    callback Each(number=int, text=string)
    callback Label(number=int) -> string
    callback IsOdd(number=int) -> bool
    later(value=int) -> int = "await new Promise((resolve) => setTimeout(resolve, 5)); return value * 2"
    greet_later(name=string) -> string = "await null; return `hello ${name}`"
    count_later(values=[int]) -> int = "await new Promise((resolve) => setTimeout(resolve, 30)); return values.length"
    thing(name=string) -> Thing = "(globalThis.things ??= {})[name] ??= {name}"
    name_of(thing=Thing) -> string = "thing.name"
    each(limit=int, each=Each) -> registration = "for (let i = 0; i < limit; i++) each(i, `item ${i}`)"
    sum(values=[float]) -> float = "values.reduce((a, b) => a + b, 0)"
    last_of(values=[int]) -> int = "values.at(-1)"
    fill(values=[u8]) = "values.fill(7)"
    parts(text=string) -> int = "text.split(';').length; // not \"text\""
    doubled() -> int = "[1, 2].map((x) => { return x * 2; })[1]"
    last() -> string = "1 + 1, 'last'"
    has_digit(text=string) -> bool = "text.match(/[0-9']/)"
    named(each=Each) -> registration(string) = "each(7, 'named'), 'its name'"
    labels(label=Label, is_odd=IsOdd) -> string = "[1, 2].map((n) => `${label(n)} ${is_odd(n)}`).join()"
    hide() = "if (globalThis.document) document.body.hidden = true"
    callback Done(number=int)
    callback Echo(text=string, character=char, truth=bool, number=u32, share=f32) -> string
    own_name(count=int) -> string = "make_text(count)"
    own_variable(text=string) -> string = "let text = 'another'; return text"
    lines(text=string) -> string = """
        text.split(',')       // parts
            .map((part) => part + '!')
            .join(' ')
    """
    upper(letter=char) -> char = "String.fromCodePoint(letter).toUpperCase().codePointAt(0)"
    missing(has=bool) -> null(string) = "has ? 'here' : undefined"
    echo(echo=Echo) -> string = "echo('\\ufeffa\\0b', 128512, 'match'.match(/t/), 4294967295, 0.5)"
    keep(row=[int]) = "rows.push(row, row.slice())"
    kept() -> string = "rows.map((row) => row.length).join()"
    squares(results=[i32], done=Done) = "for (let i = 0; i < results.length; i++) { results[i] = i * i; if (i % 2 == 1) done(i); }"
    slow(failing=bool) -> string = "await new Promise((resolve) => setTimeout(resolve, 30)); if (failing) throw new Error('nobody asked'); return 'slow'"

foreign Net("host", thread_safe=true):
    handle Part
    part(number=int) -> Part = "({number})"
    number_of(part=Part) -> int = "part.number"
    twice(number=int) -> int = "await new Promise((resolve) => setTimeout(resolve, 5)); return number * 2"

Point:
    public x = 0
    public y = 0
    public names = ["origin"]

interface Doubler:
    double(value=int) -> int

Later(Doubler):
    double(value=int) -> int:
        return Host.later(value)

AtOnce(Doubler):
    double(value=int) -> int:
        return value + value

# Workers know none of the host's objects that the program has.
Owner:
    part = Net.Part

    init(number=int):
        self.part = Net.part(number)

    add(value=int) -> int:
        return Net.number_of(self.part) + value

# May wait, as functions of its block do: it becomes a task.
Collector(Host.Each):
    public lines = channel(string, 100)

    call(number=int, text=string):
        self.lines.send(f"{text} {Host.later(number)}")

Label(Host.Label):
    call(number=int) -> string:
        return f"größe {number}"

IsOdd(Host.IsOdd):
    call(number=int) -> bool:
        return number % 2 == 1

Echo(Host.Echo):
    call(text=string, character=char, truth=bool, number=u32, share=f32) -> string:
        return f"{length(text)} {text == "\u{feff}a\0b"} {character} {truth} {number} {share}"

# Makes the memory grow, and the list move, while the host works on it.
Grower(Host.Done):
    results = [i32]
    public large = [[u8]]
    public seen = 0

    init(results=[i32]):
        self.results = results

    call(number=int):
        self.seen += int(self.results[number])
        large = [u8]
        for _ in range(5000000):
            large.push(1)
        self.large.push(large)
        self.results[0] = -1
        for _ in range(50):
            self.results.push(i32(number))

# Its tasks end with it, while they wait.
Loader:
    load():
        for failing in [false, true]:
            start:
                print("never printed", Host.slow(failing))

Work:
    run(number=int) -> int:
        return Net.twice(number)

    add(value=int, owners=[&Owner]) -> int:
        return owners[0].add(value)

Main:
    # Values, records and the place in both loops outlive each wait.
    double_all(count=int, doublers=[Doubler]) -> int:
        total = 0
        for i in range(count):
            point = Point()
            point.x = i
            point.names.push(f"{i}")
            for doubler in doublers:
                point.y += doubler.double(point.x + 1)
            total += point.x * 100 + point.y + length(point.names)
        return total

    fill_memory(done=channel(int)):
        lists = [[int]]
        for i in range(40):
            list = [int]
            for j in range(50000):
                list.push(i + j)
            lists.push(list)
            pause
        done.send(length(lists))

    init(args=[string]):
        doublers = [Doubler]
        doublers.push(&Later())
        doublers.push(&AtOnce())
        print(self.double_all(5, doublers))
        print(Host.greet_later("Wörld"), Host.greet_later(""))

        # Memory grows while the host keeps the list.
        done = channel(int)
        start self.fill_memory(done)
        print(Host.count_later([1, 2, 3, 4, 5]), done.receive())

        thing = Host.thing("one")
        print(thing == Host.thing("one"), thing == Host.thing("two"), Host.name_of(thing))
        print(Host.sum([0.5, 1.25, 3.0]), Host.last_of([1, 2]))
        bytes = [u8(1), u8(2)]
        Host.fill(bytes)
        print(bytes)

        collector = &Collector()
        _calls = Host.each(3, collector)
        for _ in range(3):
            print(collector.lines.receive())

        print(Host.parts("a;b"), Host.doubled(), Host.last(), Host.has_digit("a0"), Host.has_digit("a"))
        Host.hide()
        print(Host.named(collector).result, collector.lines.receive())
        print(Host.labels(Label(), IsOdd()))
        print(Host.own_name(3), Host.own_variable("text"), Host.lines("a,b"), Host.upper(char("ö")), Host.missing(true), Host.missing(false))
        print(Host.echo(Echo()))
        Host.keep([1, 2, 3])
        print(Host.kept())
        results = [i32(0), i32(0), i32(0), i32(0), i32(0), i32(0)]
        grower = &Grower(results)
        Host.squares(results, grower)
        print(length(results), results[0], results[4], results[5], results[6], results[155], grower.seen)
        print(parallel Work.run(5))
        owner = Owner(40)
        owners = [&Owner(50)]
        print(parallel [owner.add(i) for i in range(3)], parallel [Work.add(i, owners) for i in range(3)])

        loader = &Loader()
        loader.load()
        pause
        loader = &Loader()
        print(Host.later(10), Host.slow(false))
