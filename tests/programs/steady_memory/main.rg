# Objects of every kind come and go, and the program needs no more memory at the end than soon after
# its start.

from files import Files

Item:
    public name = ""
    public tags = [string]

    init(name=string):
        self.name = name
        self.tags.push(name + "!")

Button:
    item = Item("button")
    event clicked(item=Item)

    click():
        emit clicked(self.item)

Tools:
    make(n=int) -> outcome(Item):
        if n % 3 == 0:
            return failure(f"no {n}")
        return success(Item(f"item {n}"))

# Its tasks end with it, long before they would wake.
Sleeper:
    begin():
        for _ in range(3):
            start:
                sleep(1000.0)
                print("never")

# The stack of a task consists of pieces, and some are too small for a single call.
Depths:
    count(depth=int) -> int:
        return 0 if depth == 0 else 1 + self.count(depth - 1)

    fill(n=int) -> int:
        many = [n; 7500]
        more = [n; 7500]
        many[n] = more[n + 1]
        return many[n] + more[n]

    run(sums=channel(int)):
        sums.send(self.count(150000))
        pause
        sums.send(self.fill(1) + self.count(150000))

# Its thread makes lists longer that come from another one.
Reader:
    read(lists=channel([int]), sums=channel(int)):
        sum = 0
        while true:
            list = lists.receive()
            if length(list) == 0:
                sums.send(sum)
            for i in range(20):
                list.push(i)
            sum += length(list)

Main:
    total = 0
    inbox = channel(Item, 4)
    nodes = pool(Item)

    feed(count=int):
        for i in range(count):
            self.inbox.send(Item(f"fed {i}"))

    events(n=int):
        button = &Button()
        on button.clicked(item=Item):
            self.total += length(item.name) + n % 2
        button.click()
        off button.clicked

    outcomes(n=int):
        made = Tools.make(n)
        if item := made.value():
            self.total += length(item.tags[0])
        else:
            self.total += length(made.error())

    pools(n=int):
        node = self.nodes.get(f"node {n}")
        weak = @Item
        weak = node
        self.nodes.discard(node)
        if item := weak:
            self.total += length(item.name)

    tasks():
        start self.feed(3)
        for _ in range(3):
            self.total += length(self.inbox.receive().name)

    # Would wake before all others, and so stays the first among them.
    sleep_less():
        sleep(500.0)

    sleepers():
        sleeper = &Sleeper()
        sleeper.begin()
        pause

    collections(n=int):
        for item, list in [(Item(f"{n}"), [Item("x")])]:
            self.total += length(item.name) + length(list[0].tags)
        map = [(n, "a"): [null(Item)]]
        map[(n, "a")].push(Item("m"))
        if list := map.get((n, "a")):
            self.total += length(list)

    work(rounds=int):
        for n in range(rounds):
            self.events(n)
            self.outcomes(n)
            self.pools(n)
            self.tasks()
            self.sleepers()
            self.collections(n)

    squares(count=int) -> int:
        squares = [int]
        for i in range(count):
            squares.push(i * i)
        return squares[count - 1]

    # In pages of the machine.
    memory() -> int:
        text = Files.read_text("/proc/self/statm").value().or_fail("the system does not say")
        return text.split(" ")[1].to_int().or_default(0)

    label(n=int) -> string:
        return f"n{n}"

    init(args=[string]):
        start self.sleep_less()
        self.work(1000)
        before = self.memory()
        self.work(20000)
        grown = self.memory() - before
        if grown >= 512:        # the system may have put a large page in place of small ones
            grown -= 512
        print(grown < 100, self.total)

        # A small file is a small list.
        names = [[u8]]
        before = self.memory()
        for _ in range(4000):
            names.push(Files.read_bytes("/proc/self/comm").value().or_default([u8]))
        print(length(names[0]) > 0, self.memory() - before < 2000)

        sums = channel(int)
        start Depths().run(sums)
        print(sums.receive())
        before = self.memory()
        print(sums.receive(), self.memory() - before < 1000)

        lists = channel([int], 1000)
        reader = parallel Reader()
        start:
            reader.read(lists, sums)
        before = self.memory()
        for i in range(100000):
            lists.send([i])
        lists.send([int])
        print(sums.receive(), self.memory() - before < 2000)

        # Short lists that stay do not take the buffers of the longer ones that go.
        rows = [[int]]
        before = self.memory()
        for i in range(100000):
            rows.push([i, self.squares(30)])
        print(length(rows), self.memory() - before < 5500)

        # Texts that stay have no room to grow.
        labels = [string]
        before = self.memory()
        for i in range(100000):
            labels.push(self.label(i % 10) + self.label(i % 7))
        print(length(labels), self.memory() - before < 3400)
