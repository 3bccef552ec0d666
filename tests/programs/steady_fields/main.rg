# Fields that keep their first value, and others that only seem to.
Limits:
    public low = -3
    public high = 7
    public share = 0.25
    public on = true
    public letter = char("x")
    public small = i8(5)
    width() -> int:
        return self.high - self.low

Counter:
    public step = 2
    public count = 0
    public name = "c"
    add() -> int:
        self.count += self.step
        return self.count

Other:
    public step = 2
    init(step=2):
        self.step = step

Copied:
    public value = 9
    public limits = Limits()

# Fields that are read where elements are written.
Cell:
    public value = 1

Sheet:
    public width = 2
    public cells = [Cell]
    public numbers = [int]
    public slots = [0; 4]
    public first = Cell()
    public flags = [bool]

    number():
        for i in range(length(self.numbers)):
            self.numbers[i] = i * self.width
            self.slots[i & 3] = self.width

    # The elements are records of nothing but a number.
    fill() -> int:
        sum = 0
        for i in range(length(self.cells)):
            self.cells[i].value = i + 5
            sum = sum * 3 + self.cells[1].value
            self.cells[1] = Cell()
            sum = sum * 3 + self.cells[1].value
            self.cells[i] = self.first
            sum = sum * 3 + self.cells[1].value + self.first.value
            self.first.value += 1
        return sum

    # Elements are read where others are written.
    spread(other=[int]) -> int:
        sum = 0
        for i in range(4):
            self.slots[i] = i + self.width
            self.numbers[i] = self.slots[2] + self.width
            self.width += self.numbers[1] - other[0]
            self.flags[i] = self.width > 9
            sum = sum * 5 + self.slots[1] + self.numbers[0] + self.width + (1 if self.flags[1] else 0)
        return sum

    # The receiver is an element itself.
    replace(i=int, sheets=[Sheet]) -> int:
        sum = 0
        for k in range(3):
            sheets[i].width = k + 10
            sum = sum * 7 + self.width + sheets[i].width
        return sum

# All boards get the same numbers but for one.
Board:
    width = int
    height = int
    share = float
    init(width=int, height=int, share=float):
        self.width = width
        if height > 5:
            self.height = 5
        else:
            self.height = height
        self.share = share

    wrap(x=int) -> int:
        return (x + self.width - 1) % self.width * 10 + x % self.height

    sign() -> float:
        return 1.0 / self.share

Main:
    base = 1000
    changed = 5
    swapped = 1
    other = 2
    last = -1
    change(value=int):
        self.changed = value
    # The same prime in each call, but not in each round.
    power(x=int, n=int, prime=int) -> int:
        result = 1
        for _ in range(n):
            result = result * x % prime
            if result == 9:
                prime = 10
        return result

    down(n=int, prime=int, step=int) -> int:
        return step if n == 0 else self.down(n - 1, prime, step + 1) * 2 % prime

    init(args=[string]):
        for x in range(3):
            print(Board(8, 5, -0.0).wrap(x), Board(8, 9, -0.0).wrap(x + 7), Board(8, 5, 0.0).sign(), Board(8, 5, -0.0).sign())
        print(self.power(3, 2, 97), self.power(3, 5, 97), self.power(5, 3, 97), self.down(9, 97, 2))
        print(Limits.width(), Limits().share, Limits().on, Limits().letter, Limits().small)
        counter = Counter()
        counter.add()
        print(counter.add(), counter.name)
        print(Other(7).step, Other().step)
        print(self.base / 7, self.changed)
        self.change(6)
        print(self.changed)
        self.swapped, self.other = self.other, self.swapped
        print(self.swapped, self.other, self.last)
        copy = Copied()
        copy.limits.high = 70
        print(copy.limits.high, copy.limits.low, copy.value)
        shared = &Counter()
        shared.step = 4
        print(shared.add(), shared.step)
        items = [Limits]
        items.push(Limits())
        items[0].low = 1
        for item in items:
            print(item.low, item.high)
        for size in [4, 6]:
            sheet = Sheet()
            for _ in range(size):
                sheet.cells.push(Cell())
                sheet.numbers.push(0)
                sheet.flags.push(false)
            sheet.number()
            print(sheet.fill(), sheet.spread(sheet.numbers), sheet.width, sheet.numbers, sheet.slots, sheet.flags)
            sheets = [Sheet]
            sheets.push(sheet)
            sheets.push(sheet)
            print(sheets[0].fill(), sheets[1].spread([2]), sheets[1].replace(1, sheets), sheets[1].replace(0, sheets))
