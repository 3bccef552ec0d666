# Parallel calls, loops and objects. Without threads they run one after the other, with the same
# results.

from console import Console

Part:
    public low = 0
    public text = ""
    init(low=int, text=string):
        self.low = low
        self.text = text

Reading:
    public value = 1
    public labels = ["l"]

Work:
    depth(n=int) -> int:
        return 0 if n == 0 else Work.depth(n - 1) + 1

    square(n=int) -> int:
        return n * n
    describe(part=Part, times=int) -> string:
        return f"{part.text}{part.low * times}"
    total(values=[int]) -> int:
        sum = 0
        for value in values:
            sum += value
        return sum
    double_all(values=[int]):
        for i in range(length(values)):
            values[i] *= 2
    sort_all(values=[int]):
        values.sort()
    sort_floats(values=[float]):
        values.sort()
    labels(reading=&Reading) -> string:
        return reading.labels[1]
    write(n=int) -> int:
        Console.write(f"<{n}")
        return n
    halves(n=int) -> [float]:
        return [float(n) / 2.0, float(n) / 4.0]

Cell:
    public value = 0
    init(value=int):
        self.value = value
    grow(by=int):
        self.value += by

# Its passes find the very object that it refers to.
Follower:
    public leader = @Reading

    value() -> int:
        if leader := self.leader:
            return leader.value
        return 0

Tally:
    count = 0
    names = [string]
    init(start=int):
        self.count = start
    record(name=string, by=int) -> int:
        self.count += by
        self.names.push(name)
        return self.count
    report() -> string:
        return f"{self.count} {self.names}"

interface Body:
    distance(x=float) -> float

Wall(Body):
    place = 2.0

    distance(x=float) -> float:
        return abs(x - self.place)

Door(Body):
    distance(x=float) -> float:
        return x

Scene:
    bodies = [Body]

    init():
        self.bodies.push(Wall())
        self.bodies.push(Door())

    nearest(x=float) -> float:
        result = 100.0
        for body in self.bodies:
            result = min(result, body.distance(x))
        return result

Mark:
    public x = 0.5
    public found = [string]
    measure(scene=Scene) -> float:
        self.x += scene.nearest(self.x)
        self.found.push(f"at {self.x}")
        return self.x

Main:
    init(args=[string]):
        print(parallel Work.square(12), parallel Work.describe(Part(3, "p"), 5), parallel Work.halves(5))
        numbers = [1, 2, 3, 4, 5]
        print(parallel [Work.square(n) for n in numbers])
        print(parallel [Work.square(i) for i in range(2, 10, 3)])
        factor = 10
        parts = [Part(1, "a"), Part(2, "b")]
        print(parallel [Work.describe(part, factor) for part in parts])
        print(parallel [Work.total(chunk) for chunk in numbers.chunks(2)])
        parallel [Work.double_all(chunk) for chunk in numbers.chunks(2)]
        print(numbers)
        mixed = [int]
        halves = [float]
        for i in range(80):
            mixed.push(i * 37 % 80)
            halves.push(float(i * 37 % 80) / 2.0)
        parallel [Work.sort_all(chunk) for chunk in mixed.chunks(40)]
        parallel [Work.sort_floats(chunk) for chunk in halves.chunks(40)]
        print(mixed[0], mixed[39], mixed[40], mixed[79], halves[0], halves[39], halves[40], halves[79])
        print(parallel [Work.total(group) for group in numbers.groups([[0, 4], [1]])])
        cells = [Cell(1), Cell(2), Cell(3)]
        parallel [cell.grow(i) for i, cell in cells.indexed()]
        print(cells[0].value, cells[1].value, cells[2].value)

        # Far deeper than the stack that a thread begins with.
        print(parallel [Work.depth(i) for i in range(10000, 50001, 10000)])

        tally = parallel Tally(10)
        print(tally.record("x", 5), tally.record("y", 1), tally.report())
        table = shared([2, 3, 5])
        print(table[0], length(table))
        reading = shared(Reading())
        labels = (*reading).labels
        labels.push("m")
        print(labels, reading.labels, (*reading).value)

        leader = &Reading()
        leader.value = 7
        followers = [Follower(), Follower()]
        followers[1].leader = leader
        print(parallel [follower.value() for follower in followers], leader.value)
        array = [3; 4]
        array[2] = 5
        print(parallel [Work.square(n) for n in array])

        scene = Scene()
        print(parallel [scene.nearest(x) for x in [0.5, 1.5, 5.0]])
        marks = [Mark(), Mark(), Mark()]
        marks[1].x = 3.0
        for _ in range(2):
            print(parallel [mark.measure(scene) for mark in marks], marks[1].found)
        readings = pool(Reading)
        for i in range(4):
            readings.get().labels.push(f"label {i}")
        print(parallel [Work.labels(other) for other in readings])

        # What a call writes stands before what its caller writes next.
        for n in range(3):
            Console.write(f"{parallel Work.write(n)}>")
            once = [n]
            Console.write(f"{parallel [Work.write(i) for i in once]}>")
        print("")

        # The threads take the same jobs again and again.
        letters = 0
        for _ in range(5000):
            letters += length(parallel [Work.square(n) for n in numbers])
        print(letters)

        # Parallel calls are waits: another task gets its turn.
        done = channel(int, 1)
        start:
            done.send(1)
        while length(done) == 0:
            letters += parallel Work.square(1)
        print("a task ran beside the calls")
