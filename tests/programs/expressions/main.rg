enum Color:
    red
    green = 10
    blue

interface Shape:
    area() -> float

interface Solid(Shape):
    volume() -> float

Cube(Solid):
    side = 2.0
    init(side=2.0):
        self.side = side
    area() -> float:
        return self.side * self.side * 6.0
    volume() -> float:
        return self.side ** 3.0
    equals(other=Cube) -> bool:
        return self.side == other.side
    less_than(other=Cube) -> bool:
        return self.side < other.side
    add(other=Cube) -> Cube:
        return Cube(self.side + other.side)
    negate() -> Cube:
        return Cube(0.0 - self.side)
    to_text() -> string:
        return f"cube {self.side}"

Node:
    public value = 0
    next = @Node
    link(next=&Node):
        self.next = next
    follow() -> null(&Node):
        if next := self.next:
            return next
        return null

Sorter:
    walk(items=[int], position=0):
        if position < length(items):
            print(items[position])
            self.walk(items, position + 1)

Limits:
    size = 3
    half = 1.5
    letter = char("x")
    mask = 0xff & 0x0f

Work:
    factor = 2
    run(value=int) -> int:
        return value * self.factor
    total(values=[int]) -> int:
        sum = 0
        for value in values:
            sum += value
        return sum

Pair:
    first = u8
    second = null(string)
    init(first=u8, second=null(string)):
        self.first = first
        self.second = second

Main:
    cells = [0; 4]
    names = ["a": [1, 2]]
    letters = [char; 2]

    sum(a=int, b=2, c=3) -> int:
        return a + b + c

    parts() -> (int, string):
        return 1, "a"

    maybe(flag=bool):
        return 1 if flag else null

    either(flag=bool):
        if flag:
            return 3
        return null

    check(value=int) -> outcome(int):
        if value < 0:
            return failure("negative")
        return success(value)

    init(args=[string]):
        small = u8(3)
        wide = 4
        small, wide = 5, 6
        _, text = self.parts()
        print(small, wide, text)
        print(self.sum(1, c=4), self.sum(b=1, a=2))
        print(self.maybe(true), self.either(false).or_default(3))
        cube = Cube()
        shape = Shape
        shape = cube
        solid = Solid
        solid = Cube(3.0)
        shape = solid
        shape = &Cube(4.0)
        if back := shape as Cube:
            print(back)
        print(cube + Cube(1.0), -cube, cube == Cube(2.0), cube < Cube(), cube in [cube])
        cube += Cube(2.0)
        mixed = [Shape]
        mixed.push(cube)
        mixed.push(&cube)
        for color in Color:
            match color:
                case Color.red, Color.green:
                    print("a")
                case 11..12:
                    print("b")
        table = shared([2, 3, 5])
        print(table[0], length(table), 3 in table, *table)
        for value in table:
            print(value)
        for index, value in table.indexed():
            print(index, value)
        node = &Node()
        node.link(&Node())
        weak = @Node
        weak = node
        print(weak == node, node == weak, node.follow() is null)
        for i in range(small):
            print(i + 1)
        for a, b in [(1, "a"), (2, "b")]:
            print(a, b)
        for key, value in self.names.entries():
            print(key, value)
        Sorter().walk([1, 2], 0)
        print(Limits.size, Limits.half, Limits.letter, Limits.mask, Color.blue)
        pair = Pair(200)
        pair = Pair(first=200, second="a")
        print(pair.first, pair.second)
        work = Work()
        print(parallel work.run(3), parallel [work.run(x) for x in range(3)])
        print(parallel [work.total(part) for part in [1, 2, 3].chunks(2)])
        result = self.check(3)
        print(result.succeeded(), result.value(), result.error())
        numbers = [null(int), 1, null]
        bytes = [u8(1), 2, 3]
        grid = [[1, 2], [3, 4]]
        grid[0][1] = 5
        self.cells[2] = 7
        print(numbers, bytes, grid, self.cells, self.letters, max(1, 2.5), clamp(3, 1, 2))
        print(1 << 3, 7 // 2, 2 ** 3, 0xff, -5 % 3, ~1)
