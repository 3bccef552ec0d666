# What the optimiser rewrites gives the same as before: chains of tests, recursion, loops, records.

Point:
    public x = 0
    public y = 0
    public z = 0
    public w = 0

    init(x=int, y=int):
        self.x = x
        self.y = y
        self.w = x * y

    moved(dx=int) -> Point:
        copy = self
        copy.x = self.x + dx
        return copy

Tint:
    public red = f32(0.0)
    public green = f32(0.0)
    public blue = f32(0.0)

Picture:
    tints = [Tint]

    add(red=f32, green=f32):
        tint = Tint()
        tint.red = red
        tint.green = green
        tint.blue = red * green
        self.tints.push(tint)

    at(place=int) -> Tint:
        return self.tints[place % length(self.tints)]

    # The fields go from the list to the sum.
    light(count=int) -> f32:
        sum = f32(0.0)
        for i in range(count):
            tint = self.at(i)
            sum += tint.red + self.at(i + 1).green * 2.0 - tint.blue
        return sum

# Too large to become single values.
Vector:
    public x = 0.0
    public y = 0.0
    rest = [0.0; 8]

    init(x=float, y=float):
        self.x = x
        self.y = y

    plus(other=Vector) -> Vector:
        return Vector(self.x + other.x, self.y + other.y)

    # Both may be the same vector.
    swap_with(other=&Vector):
        x = self.x
        self.x = other.y
        other.y = x

    grow(other=&Vector) -> float:
        before = other.x
        self.x += 1.0
        return before * 100.0 + other.x

# The inner loops are short enough to stand there once for each round.
Matrix:
    public parts = [0.0; 16]

    times(other=Matrix) -> Matrix:
        result = Matrix()
        for i in range(4):
            for j in range(4):
                sum = 0.0
                for k in range(4):
                    sum += self.parts[i * 4 + k] * other.parts[k * 4 + j]
                result.parts[i * 4 + j] = sum
        return result

    last_above(limit=float) -> float:
        for i in range(3, -1, -1):
            for j in range(3, -1, -1):
                if self.parts[i * 4 + j] > limit:
                    return self.parts[i * 4 + j] * 10.0 + float(i)
        return limit

    # More numbers than registers are still needed when others stand in their places.
    turn(by=float):
        a, b, c, d = self.parts[0], self.parts[1], self.parts[2], self.parts[3]
        e, f, g, h = self.parts[4], self.parts[5], self.parts[6], self.parts[7]
        i, j, k, l = self.parts[8], self.parts[9], self.parts[10], self.parts[11]
        m, n, o, p = self.parts[12], self.parts[13], self.parts[14], self.parts[15]
        self.parts[0] = a * p + b * o + c * n + d * m + e * l + f * k + g * j + h * i
        self.parts[1] = a * by + b * c + d * e + f * g + h * i + j * k + l * m + n * o + p

Corner:
    public x = 0.0
    public y = 0.0
    public z = 0.0

    init(x=0.0, y=0.0, z=0.0):
        self.x = x
        self.y = y
        self.z = z

    dot(other=Corner) -> float:
        return self.x * other.x + self.y * other.y + self.z * other.z

# Records that are computed from the variables that they go to.
Triangle:
    public first = Corner(1.0, 2.0, 0.5)
    public second = Corner(-1.0, 0.0, 2.0)
    public third = Corner(0.5, 1.0, -2.0)

    mix(corner=Corner) -> Corner:
        x = self.first.dot(corner) + self.second.dot(self.third)
        y = self.second.dot(corner) - self.first.dot(self.third)
        z = self.third.dot(corner) * corner.x - self.first.dot(self.first)
        return Corner(x, y, z + self.second.dot(self.second) * self.third.dot(self.third))

    times(other=Triangle) -> Triangle:
        result = other
        result.first = result.mix(result.first)
        result.third = self.mix(result.first)
        result.second = result.mix(result.third)
        return result

Ball:
    place = 1.0
    speed = 3.5

    # What the choice leaves in the fields is read no more.
    move(time=float) -> float:
        self.place += self.speed * time
        if self.place > 10.0:
            self.place = 20.0 - self.place
            self.speed = -self.speed
        elif self.place < 0.0:
            self.place = -self.place
            self.speed = -self.speed
        return self.place + self.speed

# Its functions get a copy of the other box, which may be this very one.
Box:
    public x = 1
    public y = 2
    public rest = [0; 9]

    take(other=Box):
        self.x = other.y
        self.y = other.x
        self.rest[3] = other.rest[3] + 1

    raise_x(other=Box) -> int:
        self.x += 1
        return other.x * 10 + self.x

# The last field stands where lists have their length, which is never negative.
Account:
    number = 1
    limit = 2
    interest = 3
    balance = 0

    init(balance=int):
        self.balance = balance

    tenth() -> int:
        return self.balance / 10 + self.balance % 7

Table:
    width = 0
    cells = [float]

    init(width=int):
        self.width = width
        for i in range(width * width):
            self.cells.push(float(i))

    at(row=int, column=int) -> float:
        return self.cells[row * self.width + column]

    add_row(from_row=int, to_row=int, factor=float):
        for column in range(self.width):
            self.cells[to_row * self.width + column] += self.at(from_row, column) * factor

# What its loops read stays the same but in rounds that replace a row.
Rows:
    rows = [[1, 2, 3], [4, 5, 6], [7, 8, 9]]
    replaced = 0

    replace(index=int, depth=int):
        if depth > 0:
            self.replace(index, depth - 1)
        self.replaced += 1
        self.rows[index] = [self.replaced, self.replaced + index, 5]
        if depth == 2:
            self.rows = [self.rows[2], self.rows[0], self.rows[1]]

    search(column=int) -> int:
        sum = 0
        for i in range(12):
            sum = sum * 3 % 1000003 + self.rows[1][column] + self.rows[i % 3][column]
            if sum % 5 == 2:
                self.replace(i % 3, i % 4)
        return sum

interface Shape:
    area() -> int

Square(Shape):
    side = 0

    init(side=int):
        self.side = side

    area() -> int:
        return self.side * self.side

interface Animal:
    legs() -> int

Bird(Animal):
    legs() -> int:
        return 2

Dog(Animal):
    legs() -> int:
        return 4

Board:
    public cells = [0; 40]
    sum() -> int:
        result = 0
        for cell in self.cells:
            result += cell
        return result

# Its stack may be the list of somebody else.
Calculator:
    public stack = [int]
    public most = 0

    run(code=[int], results=[int]) -> int:
        for word in code:
            if word == -1:
                b = self.stack.pop()
                a = self.stack.pop()
                self.stack.push(a * 3 - b)
            elif word == -2:
                results.push(self.stack[length(self.stack) - 1])
            else:
                self.stack.push(word)
            self.most = max(self.most, length(self.stack))
        return length(results)

# Keeps its place in a text.
Scanner:
    text = ""
    at = 0

    init(text=string):
        self.text = text

    peek() -> char:
        return self.text[self.at] if self.at < length(self.text) else char(0)

    next() -> char:
        c = self.peek()
        self.at += 1
        return c

    # Each letter is read once, and its place only before the first one.
    number() -> int:
        value = 0
        while self.peek() >= char("0") and self.peek() <= char("9"):
            value = value * 10 + int(self.next()) - 48
        return value

    sum() -> int:
        total = self.number()
        while self.next() == char("+"):
            total += self.number()
        return total

Branch:
    public key = 0
    public left = -1
    public right = -1

    init(key=int, left=int, right=int):
        self.key = key
        self.left = left
        self.right = right

# Tells what stands at a place of a text, and leaves a mark besides.
Marker:
    public mark = 0
    kind(text=string, at=int, blank=int, other=int) -> int:
        if at < length(text):
            if text[at] == char(" "):
                self.mark = blank
                return 1
            self.mark = other
            return 2
        return 0

# Ranges up to the ends of their types, as one test each.
Ranges:
    place(number=int) -> int:
        match number:
            case -5..3:
                return 1
            case 9223372036854775800..9223372036854775807:
                return 2
            case 4..4, 60..70:
                return 3
            case _:
                return 0

    bits(number=int) -> int:
        small = u8(number)
        signed = i8(number)
        inner = small >= 250 and small <= 255
        outer = signed >= -128 and signed < -126
        none = signed > 5 and signed < 5
        return (1 if inner else 0) + (2 if outer else 0) + (4 if none else 0)

    all() -> [int]:
        found = [int]
        for number in [-6, -5, 0, 3, 4, 5, 59, 60, 70, 71, 9223372036854775799, 9223372036854775800, 9223372036854775807, -9223372036854775807]:
            found.push(self.place(number) * 10 + self.bits(number))
        for number in [127, 128, 129, 130, 249, 250, 255]:
            found.push(self.bits(number))
        return found

    # Many tests of a letter are one look into a table.
    kind(letter=char) -> int:
        match int(letter):
            case 48..57:
                return 1
            case 97..122, 65..90, 95:
                return 2
            case 40, 41, 91, 93:
                return 5
            case _:
                return 0

    # The last test leads back to the first one, of another number.
    halvings(start=i8) -> int:
        rounds = 0
        here = start
        while here == -128 or here == 127 or here == 0 or here == -64 or here == 31:
            here = here / 2 if rounds < 9 else i8(5)
            rounds += 1
        return rounds * 100 + int(here)

    # Far from the table, and where the distance to its start overflows.
    is_special(number=int) -> bool:
        return number == 7 or number == 9 or number >= 11 and number <= 15 or number == 30 or number == 33

    # The largest number, read without a sign.
    missing(number=int) -> int:
        match number:
            case -1:
                return 3
            case -9, -5:
                return 5
            case -3, -4:
                return 7
            case _:
                return 0

    kinds() -> [int]:
        found = [int]
        for code in [0, 39, 40, 41, 47, 48, 57, 58, 64, 65, 90, 95, 96, 122, 123, 127, 128, 296, 304, 65584, 0x10ffff]:
            found.push(self.kind(char(code)))
        for start in [-128, -127, -64, -1, 0, 31, 127]:
            found.push(self.halvings(i8(start)))
        for number in [-9223372036854775807, -10, -9, -2, -1, 0, 6, 7, 8, 10, 11, 15, 16, 33, 34, 263, 4294967303, 9223372036854775807]:
            found.push((1 if self.is_special(number) else 0) + 2 * self.missing(number))
        return found

# Values that calls have to leave alone, behind ends that save nothing: more arguments than registers,
# floats, a truth. The same end comes behind a call and without one.
Climber:
    public items = [3, 1, 2, 3, 0, 5, 6, 7]
    public sum = 0

    climb(left=int, a=int, b=float, c=bool, d=int, e=float, f=int) -> float:
        twice = a * 2 + d
        half = b * 0.5
        small = a < d
        if left == 0:
            return half
        if self.items[left & 7] == 3 and not small:
            return e
        for i in range(left):
            self.sum += i * twice
        if c:
            rest = self.climb(left - 1, d, e, not c, f, b, a)
            self.sum += twice + f + (1 if small else 0)
            return rest + half * e
        if f > a:
            rest = self.climb(left - 1, twice & 15, half, small, a, e, d)
            return half if small else rest + b
        return half

    find(text=string, at=int, letter=char) -> int:
        if at >= length(text):
            return -1
        if text[at] == letter:
            return at
        if text[at] == char("("):
            inner = self.find(text, at + 1, char(")"))
            return at if inner < 0 else self.find(text, inner + 1, letter)
        return self.find(text, at + 1, letter)

    # Each call changes what the sum reads behind it.
    stairs(steps=int) -> int:
        self.sum += steps
        if steps <= 1:
            return 1 + (self.sum & 3)
        return self.stairs(steps - 1) + self.sum + self.stairs(steps - 2) + self.sum * 2 + self.stairs(steps - 3)

    # The next round gets what this one adds, too.
    heights(steps=int, below=int) -> int:
        if steps <= 0:
            return below
        height = self.heights(steps - 2, below) + below
        return height + self.heights(steps - 1, height)

Main:
    # One record stands behind Shape, two behind Animal.
    areas(shapes=[Shape]) -> int:
        sum = 0
        for shape in shapes:
            sum += shape.area()
        return sum

    legs(animals=[Animal]) -> int:
        sum = 0
        for animal in animals:
            sum += animal.legs()
        return sum

    limited(values=[int]) -> int:
        even = 0
        sum = 0
        for value in values:
            part = value
            if value > 5:
                part = 5
            if value % 2 == 0:
                even += 1
            sum += part
        return sum * 100 + even

    # The loop's own test decides the one inside, and the sign of the index.
    halves(values=[int]) -> int:
        sum = 0
        for i in range(length(values)):
            if i < length(values):
                sum += values[i] + i % 8 + i / 2
        return sum

    nearest(value=float, places=[float]) -> float:
        least = 1e9
        best = 0
        for i in range(length(places)):
            distance = (places[i] - value) * (places[i] - value)
            if distance < least:
                least = distance
                best = i
        return places[best]

    # Nobody copies a board to read it.
    deep_sum(depth=int, board=Board) -> int:
        if depth == 0:
            return board.sum()
        return self.deep_sum(depth - 1, board) + self.deep_sum(depth - 1, board)

    corners(boards=[Board]) -> int:
        sum = 0
        for board in boards:
            sum += board.cells[0] + board.cells[39]
        return sum

    walk(steps=int) -> float:
        place = Vector(0.0, 1.0)
        speed = Vector(1.0, 0.5)
        for _ in range(steps):
            place = place.plus(speed)
        return place.x * 1000.0 + place.y

    # Small functions that call themselves more than once, or in the middle.
    fibonacci(n=int) -> int:
        if n < 2:
            return n
        return self.fibonacci(n - 1) + self.fibonacci(n - 2)

    digits(n=int) -> string:
        if n == 0:
            return ""
        return self.digits(n / 2) + to_text(n % 2)

    ackermann(m=int, n=int) -> int:
        if m == 0:
            return n + 1
        if n == 0:
            return self.ackermann(m - 1, 1)
        return self.ackermann(m - 1, self.ackermann(m, n - 1))

    hanoi(n=int, a=int, b=int, c=int, moves=[int]):
        if n == 0:
            return
        self.hanoi(n - 1, a, c, b, moves)
        moves.push(n * 100 + a * 10 + b)
        self.hanoi(n - 1, c, b, a, moves)

    # Whether there is a list has to be known before its length.
    count_found(depth=int, rounds=[int], found=null([int])) -> int:
        if list := found:
            return length(list)
        rounds.push(depth)
        left = self.count_found(depth - 1, rounds, rounds if depth == 2 else null)
        rounds.push(left)
        return left * 2 + self.count_found(depth - 2, rounds, rounds)

    # Signs that a branch or a remainder proves, and some that they do not.
    signs(from_number=int, count=int) -> string:
        text = ""
        number = from_number
        seed = 1
        for _ in range(count):
            seed = (seed * 1103515245 + 12345) % 2147483648
            if number > 0:
                text += f"{number / 4},{number % 4},{seed % 16} "
            else:
                text += f"{number / 4},{number % 4};"
            number -= 3
        return text

    # Two indexes that meet, down to the place where they do.
    turned(low=int, high=int, list=[int]) -> int:
        first = low
        last = high
        while first < last:
            item = list[first]
            list[first] = list[last]
            list[last] = item
            first += 1
            last -= 1
        return first

    # The second list may be missing, while the first one grows.
    grown(count=int, items=[int], maybe=null([int])) -> int:
        sum = 0
        for i in range(count):
            if more := maybe:
                sum += more[i & 1]
            if length(items) < 9:
                items.push(i)
            sum += items[i & 3]
        return sum

    # From a place in a heap down to the last one, always to the smaller of two.
    descend(at=int, heap=[int]) -> int:
        while at * 2 + 2 < length(heap):
            at = at * 2 + 1
            if heap[at + 1] < heap[at]:
                at += 1
        return at

    # Through a search tree whose nodes are linked by their places.
    place_of(key=int, nodes=[Branch]) -> int:
        at = 0
        while at >= 0:
            node = nodes[at]
            if node.key == key:
                return at
            at = node.left if key < node.key else node.right
        return at

    # A search whose end leads at once to the next round of the loop around it.
    searched(start=int, back=int, list=[int]) -> int:
        sum = 0
        i = start
        while i < length(list):
            sum += list[i + 1]
            best = back
            for j in range(start, length(list)):
                if list[j - back] < list[best - back]:
                    best = j - 1
        return sum

    init(args=[string]):
        picture = Picture()
        picture.add(0.5, 3.0)
        picture.add(-2.0, 0.25)
        print(picture.light(1), picture.light(4))
        print(Ranges.all())
        print(Ranges.kinds())
        for code in range(0, 9):
            print(self.name(code), self.small(u8(code + 198)))
        print(self.name(-1), self.name(9223372036854775807))
        print(self.searched(3, 0, [3, 1, 2]))

        print(self.factorial(10), self.sum(10000), self.power(3, 20), self.gcd(1071, 462))
        print(self.below(0), self.below(1))
        print(self.bits(255), self.count_down(20000))

        climber = Climber()
        for i in range(7):
            print(climber.climb(i, i * 3 % 5, 1.5, i % 2 == 0, 4, float(i), 7 - i), climber.sum)
        print(climber.find("ab(c)d", 0, char("c")), climber.find("äb(ü)d", 0, char("d")), climber.find("((x)", 0, char("y")))

        items = [1, 2, 3]
        others = [[4, 5], [6, 7]]
        for i in range(6):
            self.exchanged(i % 2 == 0, items)
            self.perhaps_exchanged(i % 3 == 0, items)
            others.push([length(items), items[length(items) - 2]])
        print(items, others)

        p = Point(3, 4)
        for i in range(0, 5):
            p = p.moved(i)
        print(p.x, p.y, p.z, p.w)

        items = [0, 1, 2, 3, 4, 5, 6]
        for ends in [(0, 6), (1, 4), (3, 3), (5, 2), (-3, -7), (6, 7 - 1), (2, 3)]:
            print(self.turned(ends[0], ends[1], items), items)

        grid = [int]
        for i in range(0, 20):
            grid.push(i * i % 7)
        print(self.first_repeat(grid), self.weigh(3, grid))
        empty = [int]
        print(self.first_repeat(empty), self.weigh(3, empty))
        print(self.distance(grid, [3, 0, 1, 4, 2, 4, 1, 1, 0]), self.distance(empty, grid), self.distance(grid, empty))
        print(self.cleared(3, [51, 37, 47, 54]))
        print(self.gathered(6, 5, 0.5), Climber().stairs(9), Climber().heights(7, 2))
        print(self.states(3), self.states(3, [1]), self.states(3, [1, 2, 4, 0, 1, 1, 2, 0, 3, 0, 3, 3, 1]))
        print(self.states(3, [1, 0, 9, 0, 5, 0, 3, 1, 0, 2, 1, 2]))
        print(self.accepts("ab.c"), self.accepts("ab."), self.accepts("a"), self.accepts(""), self.accepts("a.b.é"))
        print(self.lengthened("abc", 0, ["xyz"]), self.lengthened("abc", 7, ["x", "é*", "*"]))
        square = [[1.0, 2.0, 3.0], [4.0, 5.0, 6.0], [7.0, 8.0, 10.0]]
        print(self.product(square, [[0.5, -1.0, 2.0], [1.5, 0.0, 1.0], [2.5, 3.0, -0.5]], [[0.0, 0.0, 0.0], [0.0, 0.0, 0.0], [0.0, 0.0, 0.0]]))
        print(self.product(square, [[0.5, 0.25, 2.0], [1.5, 0.0, 1.0], [2.5, 3.0, -0.5]], square))
        print(self.product([[1.0, 0.5, 2.0], [1.0, 1.0, 0.0]], square, square))
        numbers = [3, 4]
        print(self.written_twice(0, numbers, numbers), self.written_twice(1, numbers, [8, 9]), numbers)
        print(self.copied_parts(1, [1, 10, 100; 3]), self.copied_parts(2, [5, -7, 9; 3]))
        print(self.parts_of(9, "ab_9.c`{/:^é~x..-7z_A@.[a"), self.parts_of(-1, "é.q"))
        print(self.weights_of("MCDXVIé"), self.weights_of("IVUCM"))
        print(self.checked_places("a_z@09q@_"), self.checked_places("_@q_`a"), self.checked_places("q@é"))
        print(self.sorted_letters("a(b c((dé efghijklmn(é(opqrst uvü w"))
        print(self.marks_of([3, 11, 15, 21, 20, 10, 99]), self.row_after([0, 1, 2, 3]), self.row_after([2, 1, 0]))
        cells = [[1, 0, 0, 1], [0, 1, 1, 0], [1, 1, 0, 0]]
        for size in [3, 1, -1, -3]:
            print(self.nearby(size, 4, cells), self.nearby(3, -size, cells))
        squares = [int]
        for i in range(30):
            squares.push(i * i)
        print(self.stepped(10, 15, 20, [0, -3, 5, -10, 9], squares), self.stepped(0, 29, 7, [0, 0], squares))
        print(self.stepped(3, 4, 5, [-3, 24, 2], squares), self.stepped(-2, 1 << 62, 5, [int], squares), self.stepped(-1, 1, 0, [1, 28, 5], squares))
        print(self.nearby(0, 0, [[int]]), self.corners_of([7, 5, 3, 2, 9]))
        print(self.mixed([3, 90, -7, 33, 60, -99, 8, 8, 9, 2**62, 1, -1]), self.mixed(empty))
        while length(grid) < 25:
            grid.push(length(grid))
        print(length(grid), grid[24])

        calculator = Calculator()
        results = [int]
        code = [1, 2, 3, -1, -2, -1, 4, -2, 5, 6, -1, -1]
        print(calculator.run(code, results), results, calculator.stack, calculator.most)
        print(calculator.run(code, calculator.stack), calculator.stack, calculator.most)
        print(self.grown(20, [7, 7, 7, 7]), self.grown(20, [7, 7, 7, 7], [1, 2]))
        print(self.descend(0, [1, 3, 2, 4, 5, 9, 7, 8]), self.descend(1, [1, 3, 2, 4, 5]), self.descend(2, code))
        branches = [Branch(4, 1, 2), Branch(2, -1, -1), Branch(7, 3, -1), Branch(6, -1, -1)]
        found = [int]
        for key in range(1, 9):
            found.push(self.place_of(key, branches))
        print(found)

        print(self.negated(2.0, 3.0, 10.0, 100.0), self.within(9), self.within(11))
        print(self.climb(20001))
        ages = [int]
        for i in range(600):
            ages.push(i * 7919 % 1000 - 990)
        print(self.oldest(0, ages), self.oldest(590, ages), self.oldest(599, ages), self.oldest(0, grid))
        print(self.ring(1, 0, grid), self.ring(25, 1, grid), self.ring(12, 2, grid), self.ring(3, 8, grid))

        numbers = [3, 8, -4, 6, 5, 0, 11]
        print(self.areas([Square(3), Square(4)]), self.legs([Bird(), Dog(), Dog()]))
        print(self.limited(numbers), self.halves(numbers), self.walk(9), self.signs(7, 6))
        board = Board()
        board.cells[39] = 7
        print(self.deep_sum(3, board), self.corners([board, Board()]))
        places = [4.0, 0.0 / 0.0, -1.5, 1.5, 90.0, 1.0]
        print(self.nearest(0.0, places), self.nearest(50.0, places), self.nearest(-900.0, places))
        times = [9, 30, 8, 45, 9, 15, 9, 20, 9, 20, 7, 0]
        print(self.late(times), times)
        ball = Ball()
        print(ball.move(1.0), ball.move(2.0), ball.move(5.0), ball.move(0.0))
        matrix = Matrix()
        for i in range(16):
            matrix.parts[i] = float(i * 7 % 5) - 1.5
        print(matrix.times(matrix).parts, matrix.last_above(1.0), matrix.last_above(9.0))
        matrix.turn(0.5)
        print(matrix.parts)
        triangle = Triangle()
        triangle = triangle.times(triangle)
        for corner in [triangle.first, triangle.second, triangle.third]:
            print(corner.x, corner.y, corner.z)
        moves = [int]
        self.hanoi(4, 1, 2, 3, moves)
        print(self.fibonacci(20), self.digits(77), self.ackermann(2, 5), moves)
        moves.clear()
        print(self.count_found(4, moves, null), moves)
        box = Box()
        box.take(box)
        box.take(box)
        print(box.x, box.y, box.rest[3], box.raise_x(box))
        row = [0; 4]
        row.fill(5)
        row[1] = 0
        print(row)
        vector = &Vector(1.0, 2.0)
        vector.swap_with(vector)
        print(vector.x, vector.y, vector.grow(vector))
        print(self.divided(numbers[6], numbers[0]), self.divided(numbers[2], numbers[4]), self.divided_late(numbers[6], numbers[0]))

        rows = Rows()
        print(rows.search(0), rows.search(1), rows.search(2), rows.search(0))
        print(Account(-95).tenth(), Account(95).tenth())
        for divisor in [7, -7, 1, -1, 10]:
            print(self.parts(95, divisor), self.parts(-95, divisor), self.around(divisor, 2))
        print(self.blurred(5, "abcdefghijklm".bytes()), self.blurred(6, "nopqrstuvwxyz".bytes()))
        print(self.words(0, "abcdefghijklm".bytes()), self.words(2, "nopqrstuvwxyz".bytes()), self.words(3, "abc".bytes()))
        for by in [0, 3, -2, 7, 12, -9223372036854775807, 9223372036854775807]:
            print(self.wrapped(by, 1, grid), self.wrapped(by, 3, grid), self.wrapped(by, 9223372036854775807, grid))
        print(self.wrapped(7, -2, grid), self.wrapped(1, -1, [5, 6, 7, 8]))
        print(self.diagonals(3, [1, 2, 3, 4, 5, 6, 7, 8, 9]), self.diagonals(1, [5]))
        for text in ["", "a", "banana split"]:
            print(self.counted(text), self.other_counters(text))
        print(self.chain(97, 30), self.chain(-97, 30), self.chain(1, 3))
        table = Table(5)
        table.add_row(1, 3, 0.5)
        table.add_row(3, 3, -1.0)
        table.add_row(4, 0, 2.0)
        print(table.cells)
        print(self.signs_of(["plus", "minus", "plus", "plus or minus", "plum"]))
        bytes = [u8(52), u8(45), u8(50), u8(200), u8(57), u8(58), u8(47), u8(48), u8(129)]
        print(self.digits_of(bytes), self.bright_ones(bytes))
        print(self.gaps("a b c é"), self.gaps("é é é é✓é "), self.gaps("a b"))
        print(Scanner("12+30+5").sum(), Scanner("12+3é+5").sum(), Scanner("é").sum(), Scanner("").sum(), self.marked("a bé c"))
        zero = float(length(empty))
        for a in [zero, -zero, 1.5, zero / zero]:
            print(self.compared(a, zero), self.compared(-a, a), self.compared(1.0, a), self.compared(a, -1.0 / zero))
        print(self.share(3, empty))
        print(self.share(length(empty), empty))

    # Nothing but the loop inside keeps the division from 0: it goes on until the program ends.
    share(parts=int, rounds=[int]) -> int:
        total = 0
        while true:
            while parts == 0:
                self.end_later(rounds)
            total += 1000 / parts
            if total > 900:
                return total

    end_later(rounds=[int]):
        rounds.push(1)
        if length(rounds) == 3:
            print("the end")
            self.end_between(rounds)
        if length(rounds) % 2 == 0:
            self.end_later(rounds)

    # The program ends where one element is out of the list.
    end_between(rounds=[int]):
        for _i in range(length(rounds)):
            last = rounds.pop()
            if last == 3:
                self.end_with(rounds)
            rounds.push(last + 1)
        self.end_with(rounds)

    end_with(rounds=[int]):
        for round in rounds:
            print(round)
        exit(0)

    # Where the characters of a text lie stays the same in all rounds.
    gaps(text=string) -> int:
        count = 0
        for i in range(length(text)):
            if i % 2 == 0:
                if text[i] == char("é"):
                    count += 1
            elif text[i] == char(" "):
                count += 100
        return count

    # Only where all ways have taken something out there is room for one more.
    exchanged(last=bool, items=[int]):
        if last:
            items[0] = items.pop()
        else:
            items[0] += items.pop()
        items.push(7)

    perhaps_exchanged(last=bool, items=[int]):
        if last:
            items[0] = items.pop()
        items.push(8)

    # Short constants are compared as numbers.
    signs_of(words=[string]) -> int:
        sum = 0
        for word in words:
            if word == "plus":
                sum += 1
            elif word == "minus":
                sum -= 1
        return sum

    # Quotients and remainders of the same numbers, in either order.
    parts(value=int, divisor=int) -> int:
        rest = value % divisor
        sum = value / divisor * 1000 + rest
        if rest > 1:
            sum += value / 10
        return sum + value % 10 * 7

    # Each division waits for the last one.
    chain(divisor=int, digits=int) -> int:
        rest = 0
        for digit in range(digits):
            rest = (rest * 10 + digit) % divisor
        return rest

    # The loop counts its letters itself; the other counters miss a step, are late by one, wrap, or
    # differ in a sign.
    counted(text=string) -> int:
        at = 0
        sum = 0
        for letter in text:
            sum = sum * 3 + int(letter) * (at % 7)
            at += 1
        return sum + at

    # Digits are easy to guess, and the other letters need not wait for a multiplication.
    digits_of(letters=[u8]) -> int:
        number = 0
        for letter in letters:
            if letter >= 48 and letter <= 57:
                number = number * 10 + int(letter) - 48
        return number

    # Here nobody can guess.
    bright_ones(values=[u8]) -> int:
        sum = 0
        for value in values:
            if value > 127:
                sum = sum * 31 + int(value)
        return sum

    other_counters(text=string) -> string:
        at = 0
        seen = 0
        late = 0
        short = u8(250)
        wide = 250
        zero = 0.0
        other = -0.0
        sum = 0
        for letter in text:
            sum = sum * 3 + at % 7 - seen % 5 + late
            late = at
            at += 1
            short += 1
            wide += 1
            zero *= 1.0
            other *= 1.0
            if letter == char("a"):
                continue
            seen += 1
        return f"{sum} {at} {seen} {late} {short} {wide} {1.0 / zero} {1.0 / other}"

    # Indexes that wrap around, and a range that may go either way.
    wrapped(by=int, step=int, values=[int]) -> int:
        sum = 0
        size = length(values)
        for i in range(size):
            sum = sum * 3 + values[(i + by) % size] - values[i & 3]
        for i in range(by & 7, size if step > 0 else -1, step):
            sum = sum * 5 + values[i]
        return sum

    brought_back(at=int, size=int) -> int:
        if at < 0:
            return at + size
        if at >= size:
            return at - size
        return at

    # The rows above and below stay the same for all cells of a row.
    diagonals(size=int, cells=[int]) -> int:
        sum = 0
        for y in range(size):
            for x in range(size):
                above = cells[self.brought_back(y - 1, size) * size + self.brought_back(x - 1, size)]
                below = cells[self.brought_back(y + 1, size) * size + self.brought_back(x - 1, size)]
                sum = sum * 3 + above * 2 - below + cells[self.brought_back(y - 1, size) * size + x]
        return sum

    # The second look finds the same, but leaves another mark.
    marked(text=string) -> int:
        marker = Marker()
        sum = 0
        for at in range(length(text) + 1):
            sum = sum * 3 + marker.kind(text, at, 5, 7) + marker.mark
            sum = sum * 3 + marker.kind(text, at, 9, 2) + marker.mark
        return sum

    # It knows the best element so far from the round that chose it.
    oldest(start=int, ages=[int]) -> int:
        best = start
        for i in range(start + 1, length(ages)):
            if ages[i] * 2 > ages[best] * 2:
                best = i
        return best

    # Nine neighbours in a row of bytes, and ten weights that are data of the program.
    blurred(middle=int, cells=[u8]) -> int:
        sum = 0
        for down in range(-1, 2):
            for right in range(-1, 2):
                sum += int(cells[middle + down * 4 + right])
        for weight in [3, 1, 4, 1, 5, 9, 2, 6, 5, 3]:
            sum = sum * weight % 1009
        return sum

    # Four bytes side by side, while there are as many.
    words(start=int, cells=[u8]) -> u32:
        at = start
        sum = u32(7)
        while at + 4 <= length(cells):
            sum = sum * 31 + (u32(cells[at + 1]) << 8 | u32(cells[at]) | u32(cells[at + 3]) << 24 | u32(cells[at + 2]) << 16)
            at += 4
        return sum * 16 + u32(at)

    # The last element is a neighbour of the first.
    ring(rows=int, size=int, values=[int]) -> int:
        sum = 0
        for row in range(rows):
            for i in range(size):
                left = i - 1 if i > 0 else size - 1
                right = i + 1
                if right == size:
                    right = 0
                sum = sum * 3 + values[row * size + left] - values[row * size + right]
                if i < 2 or i != size - 1:
                    sum += values[row * size + i] / 2
        return sum

    is_before(place=int, other=int, times=[int]) -> bool:
        if times[place] != times[other]:
            return times[place] < times[other]
        return times[place + 1] < times[other + 1]

    # Branches on each of the two compares.
    late(times=[int]) -> int:
        count = 0
        for i in range(2, length(times), 2):
            if self.is_before(i, i - 2, times):
                times[i] = times[i - 2]
                count += 1
        return count

    # The steps become numbers.
    around(x=int, y=int) -> int:
        sum = 0
        for step in [(1, 0), (0, 1), (-1, 0), (0, -1)]:
            sum = sum * 3 + (x + step[0]) * (y + step[1])
        for factor in [3, 5, x, 9]:
            sum += factor
        return sum

    divided(a=int, b=int) -> int:
        total = a % b
        total += a / b * 10
        return total + a % b * 100

    divided_late(a=int, b=int) -> int:
        total = a % b + a % b * 100
        if total > 200:
            total += a / b * 10
        return total

    compared(a=float, b=float) -> string:
        text = "=" if a == b else ""
        if a != b:
            text += "!"
        if not a == b or b == 1.0:
            text += "n"
        return f"{text}{min(a, b)}{max(a, b)}{abs(a)}{a if a < b else b}"

    # The table of the function that it calls may not stand on the stack once for each step.
    climb(steps=int) -> int:
        if steps == 0:
            return 0
        return (self.climb(steps - 1) + self.tally(steps)) % 1000

    tally(step=int) -> int:
        table = [1; 100]
        table[step % 100] = 3
        total = 0
        for number in table:
            total += number
        return total

    # A minus that two sums share may not vanish for only one of them.
    negated(x=float, y=float, z=float, w=float) -> float:
        product = -(-((-x) * y))
        return (z + product) * 1000.0 + (w + product)

    within(value=u64) -> string:
        if value > 18446744073709551615 and value <= 10:
            return "above everything"
        return "no"

    name(code=int) -> string:
        if code == 1:
            return "one"
        elif code == 2:
            return "two"
        elif code == 3:
            return "three"
        elif code == 5:
            return "five"
        elif code == 6:
            return "six"
        return "other"

    small(code=u8) -> int:
        if code == 200:
            return 1
        elif code == 201:
            return 2
        elif code == 202:
            return 4
        elif code == 203:
            return 8
        return 0

    factorial(n=int) -> int:
        if n < 2:
            return 1
        return n * self.factorial(n - 1)

    sum(n=int) -> int:
        if n == 0:
            return 0
        return self.sum(n - 1) + n

    power(base=int, exponent=int) -> int:
        if exponent == 0:
            return 1
        if exponent % 2 == 0:
            return self.power(base * base, exponent / 2)
        return base * self.power(base, exponent - 1)

    gcd(a=int, b=int) -> int:
        if b == 0:
            return a
        return self.gcd(b, a % b)

    bits(n=int) -> int:
        if n == 0:
            return 0
        return (n & 1) + self.bits(n >> 1)

    count_down(n=int) -> string:
        if n <= 0:
            return "done"
        return self.count_down(n - 1)

    # Bits that tell which limits the chosen numbers stay below.
    below(i=int) -> int:
        small = u8(100) if i % 2 == 0 else u8(128)
        signed = i8(-100) if i % 2 == 0 else i8(100)
        bits = 0
        if int(small) < 128:
            bits += 1
        if int(small) < 129:
            bits += 2
        if int(signed) < 100:
            bits += 4
        if u8(signed) < 156:
            bits += 8
        return bits

    first_repeat(values=[int]) -> int:
        for i in range(0, length(values)):
            for j in range(i + 1, length(values)):
                if values[i] == values[j]:
                    return i * 100 + j
        return -1

    weigh(factor=int, values=[int]) -> int:
        total = 0
        at = 0
        while at < length(values):
            total += values[at] * (factor * factor + 1)
            values[at] = total % 11
            at += 1
        return total + at

    # What waits for the last round comes last, where one operation takes all terms.
    distance(a=[int], b=[int]) -> int:
        row = [int]
        for j in range(length(b) + 1):
            row.push(j)
        for i in range(length(a)):
            corner = row[0]
            row[0] = i + 1
            for j in range(length(b)):
                change = corner + (0 if a[i] == b[j] else 1)
                corner = row[j + 1]
                row[j + 1] = min(row[j] + 1, corner + 1, change)
        return row[length(b)]

    mixed(values=[int]) -> string:
        low = 5
        high = -5
        wide = u64(3)
        short = i8(7)
        for value in values:
            low = max(min(low + 2, value, 40), value - 9, -30)
            high = min(max(high - 1, value, low), 25)
            wide = max(min(wide + 1, u64(value)), u64(value) >> 60, 2)
            short = min(short + 1, i8(value % 100), i8(90))
        return f"{low} {high} {wide} {short}"

    # One test for three lists behind each other; steps below 0 may lead into another one.
    stepped(first=int, second=int, third=int, steps=[int], values=[int]) -> int:
        sum = 0
        for step in steps:
            sum = sum * 3 + values[first + step] + values[second + step] - values[third + step]
        return sum

    # One test for all places, but none for the last ones before something was printed.
    corners_of(values=[int]) -> int:
        sum = values[0] * values[1] - values[2]
        print(sum)
        return sum + values[3] * values[4]

    # Three rows and columns that are found once, whatever the sizes are.
    nearby(height=int, width=int, board=[[int]]) -> string:
        text = ""
        for y in range(length(board)):
            for x in range(length(board[y])):
                sum = 0
                for dy in range(-1, 2):
                    for dx in range(-1, 2):
                        if dx != 0 or dy != 0:
                            sum = sum * 2 + board[abs((y + dy + height) % height)][abs((x + dx + width) % width)]
                text += f"{sum} "
        return text

    # A constant for the next round comes from the block that it goes to.
    cleared(rounds=int, rows=[int]) -> string:
        most = 2
        least = 10
        bits = 0
        for _ in range(rounds):
            for j in range(length(rows) - 1):
                x = rows[j]
                y = rows[j + 1]
                bits = bits ^ x ^ y
                most = max((least if least <= x else x), x)
                rows[j + 1] = 0
        return f"{most} {least} {bits} {rows}"

    # Between the calls some of what they leave alone changes, and some is not read.
    gathered(depth=int, a=int, weight=float) -> int:
        if depth <= 0:
            return a + int(weight)
        b = a * 2 + depth
        c = a ^ depth
        share = weight * 0.75
        first = self.gathered(depth - 1, b, share)
        second = self.gathered(depth - 2, c, share + 1.0)
        c += second & 15
        share += 0.5
        third = self.gathered(depth - 3, c, share)
        while c > 50:
            c -= self.gathered(depth - 4, b, weight) & 7 | 8
        return first + second * 3 + third * 5 + a + b * 7 + c * 11 + int(share * 16.0)

    # Each arm says where the next round begins: past a loop, by a number above 127, or where it is.
    states(limit=int, marks=[int]) -> string:
        state = u8(201)
        steps = 0
        found = 0
        late = false
        for i in range(length(marks)):
            mark = marks[i]
            match state:
                case 200:
                    state = u8(203) if mark > limit else u8(201)
                case 201:
                    found += i
                    if mark == 0:
                        state = u8(204)
                    elif mark == 1:
                        state = u8(202)
                case 202:
                    for k in range(mark):
                        found += k
                        state = u8(200)
                case 203:
                    late = not late
                    state = u8(7)
                case 204:
                    if late and mark == limit:
                        return f"{i} {found} {state}"
                    state = u8(202)
                case _:
                    found *= 2
                    state = u8(201)
            steps = steps * 3 + int(state)
        return f"{steps} {found} {late} {state}"

    # The function tells the next state, and the round may end with the last one.
    next_state(state=int, c=char) -> int:
        match state:
            case 0:
                return 1 if c >= char("a") and c <= char("z") else 9
            case 1:
                if c == char("."):
                    return 2
                return 1 if c >= char("a") and c <= char("z") else 9
            case 2:
                return 3 if c >= char("a") and c <= char("z") else 9
            case 3:
                return 2 if c == char(".") else 3
            case _:
                return 9

    accepts(text=string) -> string:
        state = 0
        steps = 0
        for c in text:
            state = self.next_state(state, c)
            if state == 9:
                return f"no {steps}"
            steps += state
        return f"{state} {steps}"

    # A text grows in place, but not what others know by another name.
    lengthened(text=string, rounds=int, rows=[string]) -> string:
        line = text
        other = text
        sum = 0
        for i in range(rounds):
            for row in [i % length(rows), 0, length(rows) - 1]:
                if rows[row][0] == char("*"):
                    sum += row
            sum += length(line) * 100 + length(other) * 10 + length(text)
            line += "é" if i == 4 else "-"
            sum += length(line)
            if i == 2:
                other = line
                rows[0] = line
            if line[length(line) - 1] != char("-"):
                sum += 10000
            fresh = f"{i}{text}"
            size = length(fresh)
            for _ in range(i):
                fresh += "+"
            if i % 3 == 1:
                sum += size * 7 + length(fresh)
        return f"{line} {other} {text} {rows[0]} {sum}"

    # Down two columns at once, unless the rows that are written to are still read.
    product(a=[[float]], b=[[float]], to=[[float]]) -> [[float]]:
        for i in range(length(a)):
            for j in range(length(b[0])):
                sum = 0.0
                for k in range(length(b)):
                    sum += a[i][k] * b[k][j]
                to[i][j] = sum
        return to

    # What one name writes, another one may read before it is written again.
    written_twice(at=int, first=[int], second=[int]) -> int:
        first[at] = 5
        sum = second[at]
        first[at] = 7
        sum = sum * 10 + second[at]
        second[at] += 1
        first[at] *= 2
        return sum * 100 + first[at]

    # Short loops over small arrays of which there are copies.
    copied_parts(at=int, parts=[0; 3]) -> string:
        old = parts
        result = parts
        for i in range(3):
            result[i] -= old[(i + 1) % 3]
            if i == at:
                old = result
        kept = result
        for i in range(3):
            kept[i] += old[i] * 10
            result[2 - i] = kept[i]
        kept[at] = 0
        return f"{old} {result} {kept} {parts}"

    # A class of letters, of which some are asked for by jumps and some by choices.
    is_part(c=char) -> bool:
        return (c >= char("a") and c <= char("z")) or (c >= char("0") and c <= char("9")) or c == char("_")

    parts_of(limit=int, text=string) -> string:
        found = ""
        state = 0
        size = 0
        for c in text:
            if state == 0 or state == 3:
                state = 1 if self.is_part(c) else 3
            elif c == char("."):
                state = 0
            else:
                state = 1 if self.is_part(c) else 2
            size += (1 if size < limit else 5) if self.is_part(c) else (limit if c < char("~") else 0)
            found += f"{state}{size % 10}" if self.is_part(c) or c == char("é") else "-"
        return f"{found} {size}"

    # Numbers of one, two and four bytes, with and without signs.
    weight_of(c=char) -> int:
        match c:
            case char("I"):
                return 1
            case char("D"):
                return 500
            case char("M"):
                return 1000
            case char("V"), char("U"):
                return 5
            case char("C"):
                return 100
            case _:
                return -1

    height_of(c=char) -> i32:
        match c:
            case char("I"):
                return -2147483648
            case char("D"), char("M"):
                return 2147483647
            case char("V"):
                return -200
            case char("C"):
                return 0
            case _:
                return 7

    level_of(c=char) -> u8:
        match c:
            case char("I"):
                return 255
            case char("D"), char("M"):
                return 128
            case char("V"):
                return 127
            case char("C"):
                return 0
            case _:
                return 7

    weights_of(text=string) -> string:
        sum = 0
        heights = i32(0)
        levels = u8(1)
        for i in range(length(text)):
            value = self.weight_of(text[i])
            sum += -value if i + 1 < length(text) and value < self.weight_of(text[i + 1]) else value
            heights = heights * 3 + self.height_of(text[i])
            levels = levels * 3 + self.level_of(text[i])
        return f"{sum} {heights} {levels}"

    # Behind the test of its class, the same letter is asked for once more.
    checked_places(text=string) -> int:
        sum = 0
        for i in range(length(text)):
            c = text[i]
            if c == char("@"):
                sum += 1000 * i
            elif not self.is_part(c):
                return -sum - i
            elif c == char("_") or c == char("q"):
                sum += i
        return sum

    # Letters go to two texts; a list keeps what one of them was, and another one has letters that wait.
    sorted_letters(text=string) -> string:
        word = ""
        marks = ""
        waiting = [char]
        words = [string]
        for c in text:
            if c == char(" "):
                words.push(word)
            elif c == char("(") or c == char("é"):
                waiting.push(c)
            else:
                word += to_text(c)
            while length(waiting) > 1:
                marks += to_text(waiting.pop())
        return f"{word} {marks} {words}"

    # Each way stores to the same element, and one of them counts besides.
    marks_of(data=[int]) -> [u8]:
        marks = [u8]
        large = 0
        for _ in data:
            marks.push(9)
        for i in range(length(data)):
            if data[i] > 20:
                marks[i] = 2
                large += 1
            elif data[i] > 10 and data[i] != 15:
                marks[i] = 1
            else:
                marks[i] = 0
        marks.push(u8(large))
        return marks

    # The ways store to two elements, not all in the same order.
    row_after(ways=[int]) -> [int]:
        row = [0, 0, 0]
        for way in ways:
            if way == 0:
                row[way] = way + 5
                row[2] += 3
            elif way == 1:
                row[way] = 6
                row[2] = row[0] + 7
            elif way == 2:
                row[2] = 1
                row[way - 2] = row[2]
            else:
                row[1] = row[2]
                row[2] = 4
        return row
