# Nullables and outcomes of every layout: pointers, scalars, records, tuples, interface values.

interface Named:
    name() -> string

Cat(Named):
    title = ""
    init(title=string):
        self.title = title
    name() -> string:
        return self.title

Pair:
    count = 0
    text = ""
    init(count=int, text=string):
        self.count = count
        self.text = text

Crate:
    public sizes = [f32]

    to_text() -> string:
        return f"{self.sizes}"

Finder:
    scalar(n=int) -> null(int):
        return n if n > 0 else null
    small(n=int) -> null(u8):
        return u8(n) if n > 0 else null
    text(n=int) -> null(string):
        return f"text {n}" if n > 0 else null
    record(n=int) -> null(Pair):
        return Pair(n, "pair") if n > 0 else null
    list(n=int) -> null([int]):
        return [n, n] if n > 0 else null
    named(n=int) -> null(Named):
        if n > 0:
            return Cat("Tom")
        return null
    tuple(n=int) -> null((int, string)):
        return (n, "t") if n > 0 else null

    parse(text=string) -> outcome(int):
        if value := text.to_int():
            return success(value)
        return failure(f"'{text}' is no number")
    check(n=int) -> outcome(string):
        return success("fine") if n > 0 else failure("too small")
    pair(n=int) -> outcome(Pair):
        return success(Pair(n, "ok")) if n > 0 else failure("no pair")

Drawer:
    public sizes = [int]

    destroy():
        print("drawer of", length(self.sizes))

Main:
    kept = null(string)
    chosen = null(Pair)

    sum_of_small(first=int, behind=int) -> int:
        sum = 0
        for n in range(first, behind):
            if value := Finder.small(n):
                sum += int(value)
        return sum

    # A list that stands inside of an object which may be missing.
    refill(drawer=&Drawer, other=null(&Drawer)):
        for _ in range(length(drawer.sizes) + 1):
            if emptied := other:
                emptied.sizes.clear()
        for n in range(2):
            drawer.sizes.push(n)

    init(args=[string]):
        for n in [1, -1]:
            print(Finder.scalar(n), Finder.small(n), Finder.text(n), Finder.list(n), Finder.tuple(n))
            if pair := Finder.record(n):
                print(pair.count, pair.text)
            if named := Finder.named(n):
                print(named.name())
            print(Finder.scalar(n).or_default(9), Finder.text(n).or_default("none"))
        print(Finder.scalar(1) == Finder.scalar(1), Finder.scalar(1) == null, Finder.text(1) == Finder.text(1))
        print(Finder.text(-1) == Finder.text(-2), Finder.scalar(3).or_fail("missing"))

        for text in ["12", "x"]:
            result = Finder.parse(text)
            print(result.succeeded(), result.value(), "[" + result.error() + "]")
        print(Finder.check(1).value(), Finder.check(0).error(), Finder.check(0).value())
        if pair := Finder.pair(4).value():
            print(pair.text, pair.count)
        print(Finder.pair(0).error())

        self.kept = Finder.text(5)
        self.chosen = Finder.record(6)
        copy = self.chosen
        self.chosen = null
        self.kept = null
        if pair := copy:
            print(pair.text, self.kept, self.chosen is null)
        values = [null(string), "a", null]
        values.push(Finder.text(7))
        print(values, [null(string), "b"] == values, values == values.copy())
        while value := values.pop():
            print("popped", value)
        print(length(values))

        # Never there, and yet its references are counted.
        if crate := null(Crate):
            if text := Finder.text(8):
                text += f"{crate}"
                if length(text) > 60:
                    text.truncate(20)

        change = null(i16)
        step = i16(length(values))
        change = -(step if length(args) > 0 else step + 5)
        print(change, change.or_default(0) + 1)
        print(self.sum_of_small(-3, 256))

        drawer = &Drawer()
        self.refill(drawer, null)
        self.refill(&Drawer(), drawer)
        print(length(drawer.sizes))
