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

Main:
    base = 1000
    changed = 5
    swapped = 1
    other = 2
    last = -1
    change(value=int):
        self.changed = value
    init(args=[string]):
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
