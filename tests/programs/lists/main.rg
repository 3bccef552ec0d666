# Lists and arrays with elements of every size, and what is shared and what copied.

Point:
    public x = 0
    public y = 0
    label = ""
    init(x=int, y=int, label=""):
        self.x = x
        self.y = y
        self.label = label
    less_than(other=Point) -> bool:
        return self.x < other.x
    to_text() -> string:
        return f"{self.label}({self.x},{self.y})"
    move():
        self.x += 1

Lists:
    sizes():
        small = [u8(1), 2, 3]
        small.push(255)
        shorts = [i16(1), -2]
        shorts.push(3)
        floats = [1.5]
        floats.push(2)
        narrow = [f32(1)]
        narrow.push(f32(0.1))
        truths = [true]
        truths.push(false)
        pairs = [(1, "one")]
        pairs.push((2, "two"))
        optional = [null(int), 5]
        optional.push(null)
        print(small, shorts, floats, narrow, truths, pairs, optional, [char("a"), char("b")])

    numbers(zero=float):
        nan = zero / zero
        for floats in [[2.5, nan, 7], [nan, 1], [-zero, zero], [zero, -zero]]:
            print(min(floats), max(floats), nan in floats, 7.0 in floats, zero in floats, floats == floats.copy())
        narrow = [f32(nan), f32(-2), f32(zero)]
        print(min(narrow), max([f32(-2), 3]), f32(-zero) in narrow, narrow == narrow.copy(), [f32(zero)] == [f32(-zero)])
        print([zero] == [-zero], [[zero, 1; 2]] == [[-zero, 1; 2]], [[zero, 1; 2]] == [[zero, 2; 2]], [nan; 1] == [nan; 1])
        large = [u64(1), 0xffffffffffffffff, 0x7fffffffffffffff]
        print(max(large), min(large), max([i8(-7), -128, -5]), min([i8(7), -128, 5]), i8(-1) in [i8(1), -1], max([9; 1]))
        print(char("é") in [char("e"), char("é")], false in [true], [true, false] == [true, true], [1, 2; 2] in [[1, 3; 2], [1, 2; 2]])
        row = [u8]
        for i in range(20):
            changed = row.copy()
            if i > 0:
                changed[i / 2] += 1
            if (row == changed) != (i == 0) or row != row.copy():
                print("wrong with", i)
            row.push(u8(i))

    functions():
        list = ["c", "a", "b"]
        other = list
        copy = list.copy()
        list.push("d")
        print(list.pop(), length(other), copy == ["c", "a", "b"], list is other, copy is list)
        list.insert(0, "z")
        list.insert(length(list), "y")
        print(list, list.remove_at(1), list, list.get(1), list.get(-1), list.get(99))
        list.sort()
        print(list, "a" in list, "q" in list, min(list), max(list))
        list.reverse()
        list[1] += "!"
        print(list, list == copy, list != copy)
        list.clear()
        print(list, other, length(list))

    records():
        points = [Point(3, 0, "a"), Point(1, 1, "b"), Point(3, 2, "c"), Point(2, 3, "d")]
        points.sort()
        print(points)
        points[0].move()
        points[1].y = 9
        first = points[0]
        first.x = 100
        print(points, first, points.get(0))
        for i, point in points.indexed():
            print(i, point)
        total = 0
        for x, text in [(1, "a"), (2, "bc")]:
            total += x * length(text)
        print(total)

    nested():
        grid = [[1, 2], [3]]
        grid[0].push(4)
        grid[1][0] *= 5
        same = grid[0]
        same.push(6)
        print(grid, grid == [[1, 2, 4, 6], [15]], length(grid[0]))
        growing = [1]
        for n in growing:
            if n < 5:
                growing.push(n + 1)
        print(growing)

    # What ends here leaves its memory to the lists of the next round.
    short_lived():
        kept = [[int]]
        total = 0
        for round in range(30):
            numbers = [int]
            halves = [float]
            bytes = [u8]
            texts = [string]
            for i in range(round * 7 % 40):
                numbers.push(i)
                halves.push(float(i) / 2.0)
                bytes.push(u8(i))
                texts.push(f"{i}")
            if round % 9 == 4:
                kept.push(numbers)
            total += length(numbers.copy()) + length(halves) + length(bytes) + length(texts)
            texts.clear()
            halves.clear()
            halves.push(1.5)
            texts.push("x")
            total += int(halves[0] * 2.0) + length(texts)
        print(total, kept, [int], [float] == [1.5])

    # Elements may read the lists that were just made, and change others.
    literals(n=int):
        first = [n, n + 1, n + 2, n + 3]
        second = [first[0], length(first), first.pop(), length(first), first[2]]
        first.push(second[1])
        nested = [first, [n, 1, 2], second, first, [n,]]
        nested[1].push(7)
        nested.push(nested[0])
        name = f"n{n}"
        names = [name, name + "a", name, to_text(n)]
        names.push(names[0])
        print(nested, names, [u8(n), 200, 3], [0.5, -0.0, float(n), cos(0.0)], [n > 1, true, false])

    long_literal(n=int):
        long = [
            n, -n, n * 3, 7, n, -n, n * 3, 7, n, -n, n * 3, 7, n, -n, n * 3, 7, n, -n, n * 3, 7, n, -n, n * 3, 7, n, -n, n * 3, 7, n, -n, n * 3, 7,
            n, -n, n * 3, 7, n, -n, n * 3, 7, n, -n, n * 3, 7, n, -n, n * 3, 7, n, -n, n * 3, 7, n, -n, n * 3, 7, n, -n, n * 3, 7, n, -n, n * 3, 7,
            n, -n, n * 3, 7, n, -n, n * 3, 7, n, -n, n * 3, 7, n, -n, n * 3, 7, n, -n, n * 3, 7, n, -n, n * 3, 7, n, -n, n * 3, 7, n, -n, n * 3, 7,
        ]
        long.push(long[65])
        print(long, length(long))

Arrays:
    values = [0; 4]
    grid = [[0.5; 2]; 2]

    show():
        copy = self.values
        self.values[1] = 7
        self.values[3] -= 2
        print(self.values, copy, length(copy), self.values == copy, 7 in self.values, 9 in copy)
        print(min(self.values), max(self.values), self.values.get(1), self.values.get(4))
        copy.fill(3)
        print(copy, self.grid)
        texts = ["x", "y"; 2]
        texts[0] += "z"
        other = texts
        other[1] = "w"
        print(texts, other, texts.get(0), max(texts))
        texts.fill("same")
        print(texts, other)
        for i, value in self.values.indexed():
            if value != 0:
                print(i, value)

Moves:
    # What stands behind an element moves down when it leaves, and up again when it comes back.
    faults(size=int) -> int:
        faults = 0
        for place in range(0, size, 1 + size / 9):
            bytes = [u8]
            colours = [(u8, u8, u8)]
            for i in range(size):
                bytes.push(u8(i * 7 + 1))
                colours.push((u8(i), u8(i * 3), u8(i * 5)))
            byte = bytes.remove_at(place)
            colour = colours.remove_at(place)
            for i in range(size - 1):
                old = i if i < place else i + 1
                if bytes[i] != u8(old * 7 + 1) or colours[i] != (u8(old), u8(old * 3), u8(old * 5)):
                    faults += 1
            bytes.insert(place, byte)
            colours.insert(place, colour)
            for i in range(size):
                if bytes[i] != u8(i * 7 + 1) or colours[i] != (u8(i), u8(i * 3), u8(i * 5)):
                    faults += 1
        return faults

    # Elements that go to another place at once, or make room for others.
    order():
        names = [string]
        numbers = [int]
        for i in range(9):
            names.push(f"n{i}")
            numbers.push(i)
        for i in range(40):
            place = i * 7 % 9
            name = names.remove_at(place)
            names.insert(i * i % 9, name)
            _ = names.remove_at(i % 9)
            names.insert(8 - i % 9, name + "x" if length(name) < 4 else f"{i}")
            numbers.insert(i % 5, numbers.remove_at(place))
            old = numbers.remove_at(0)
            numbers.insert(length(numbers) / 2, old + numbers[0])
        print(names, numbers)

    run():
        self.order()
        faults = 0
        for size in range(1, 230):
            faults += self.faults(size)
        print(faults, "faults in moved elements")

Main:
    init(args=[string]):
        Lists.sizes()
        Lists.numbers(float(length(args)))
        Lists.functions()
        Lists.records()
        Lists.nested()
        Lists.short_lived()
        for n in range(3):
            Lists.literals(n)
            Lists.long_literal(n)
        arrays = Arrays()
        arrays.show()
        Moves().run()
