#!/usr/bin/env python3
"""places.py, used as `programs.py`: writes programs that take arrays, and records with arrays, out of lists, other records
and references, and that change the places they came from before or after the last look at them."""

import sys

from writer import Writer, main

# An element made of a number, and the number in an element.
ELEMENTS = {"int": ("({})", "{}"), "f32": ("f32(({}) % 999)", "int({})"), "float": ("float(({}) % 999)", "int({})"),
            "u8": ("u8(({}) & 255)", "int({})"), "string": ("to_text({})", "length({})"),
            "[int]": ("[{}, 2]", "({0}[0] + length({0}))"), "Pair": ("Pair({})", "({0}.a * 3 + {0}.b)")}
START = """Pair:
    public a = 0
    public b = 1

    init(a=0):
        self.a = a

Cell:
    public m = [{zero}; {size}]
    public k = 1
    {extra}

    total() -> int:
        sum = self.k
        for i in range({size}):
            sum = sum * 5 + {own}
        return sum % 1000003

    near(o=Cell) -> int:
        sum = 0
        for i in range({size}):
            sum = sum * 3 + {own} - {other}
        return sum % 1000003

    turned(o=Cell) -> Cell:
        r = Cell()
        for i in range({size}):
            r.m[{size} - 1 - i] = o.m[i]
        r.k = self.k + o.k
        return r

Holder:
    public cells = [Cell]
    public one = Cell()
    public rows = [[{type}; {size}]]
    public n = 0

    init():
        for i in range(3):
            c = Cell()
            c.k = i
            c.m[i % {size}] = {make}
            self.cells.push(c)
            self.rows.push(c.m)

    mark() -> int:
        self.n += 1
        self.cells[self.n % 3].m[self.n % {size}] = {marked}
        return self.n

    total() -> int:
        sum = self.n + self.one.total()
        for c in self.cells:
            sum = sum * 7 + c.total()
        return sum % 1000003

Main:
    held = Holder()
    shared = &Holder()

    sum_of(row=[{type}; {size}]) -> int:
        sum = 0
        for i in range({size}):
            sum = sum * 3 + {row}
        return sum % 1000003

    change(h=&Holder, c=Cell, n=int) -> int:
        h.cells[n % 3].m[1] = {changed}
        h.cells[1] = Cell()
        return c.total()
"""


class PlaceWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.type = self.pick(*ELEMENTS)
        self.make, self.read = (form.format for form in ELEMENTS[self.type])
        if self.type == "Pair":
            self.type = "Pair()"  # in an array, a record is known by its value
        self.size = self.pick(2, 3, 5, 12, 16)
        self.counters, self.cells, self.rows = [], [], []

    def index(self, size):
        if self.chance(0.004):
            return "n"
        return self.pick(str(self.random.randrange(size)), f"n % {size}", *(f"{i} % {size}" for i in self.counters))

    def holder(self):
        return self.pick("h", "h", "h", "self.held", "self.shared", "ref")

    def cell(self):
        """One that can be changed."""
        holder = self.holder()
        return self.pick(f"{holder}.cells[{self.index(3)}]", f"{holder}.cells[{self.index(3)}]", f"{holder}.one", *self.cells * 2)

    def row(self):
        return self.pick(f"{self.cell()}.m", f"{self.cell()}.m", f"{self.holder()}.rows[{self.index(3)}]", *self.rows * 3)

    def number(self):
        return self.pick("n", "s % 97", str(self.random.randrange(9)), f"{self.cell()}.k", *([self.look()] * 4))

    def look(self):
        form = self.random.randrange(9)
        if form < 5:
            return self.read(f"{self.row()}[{self.index(self.size)}]")
        return self.pick(f"{self.cell()}.total()", f"{self.cell()}.near({self.cell()})", f"self.sum_of({self.row()})",
                         f"{self.cell()}.turned({self.cell()}).total()", f"self.change(ref, {self.cell()}, n)",
                         f"{self.cell()}.near({self.cell()})", f"{self.holder()}.mark()")

    def change(self, depth):
        holder, cell = self.holder(), self.cell()
        self.line(depth, self.pick(
            *[f"{self.row()}[{self.index(self.size)}] = {self.make(self.number())}"] * 4,
            f"{cell}.m = {self.row()}", f"{cell} = {self.cell()}", f"{cell} = {self.cell()}.turned({self.cell()})", f"{cell}.k += 1",
            f"{holder}.cells.push({self.cell()})", f"{holder}.cells.insert(0, {self.cell()})", f"{holder}.cells.reverse()",
            f"{holder}.cells = {self.holder()}.cells", f"{holder}.cells = [Cell(), {self.cell()}, Cell()]",
            f"{holder}.rows[{self.index(3)}] = {self.row()}", f"{holder}.rows.push({self.row()})",
            self.pick("h = Holder()", "h = self.held", "self.held = h", "h = *ref", "ref = &Holder()", "ref = self.shared"),
            f"{cell}, {holder}.one = {holder}.one, {cell}"))

    def take(self, depth, level):
        """A name for what stands somewhere, which is read later."""
        name, known = self.fresh("x"), (self.cells, self.rows)
        is_row = self.chance(0.6)
        place = self.row if is_row else self.cell
        value = f"{place()} if {self.pick('n & 1 == 0', 's % 3 > 0')} else {place()}" if self.chance(0.15) else place()
        self.line(depth, f"{name} = {value}")
        # Most of them stay as they are.
        names = self.rows if is_row else self.cells
        if self.chance(0.25):
            names.append(name)
        sight = self.read(f"{name}{'' if is_row else '.m'}[{self.index(self.size)}]")
        for _ in range(self.random.randrange(3)):
            self.statement(depth, level)
        self.line(depth, f"s = (s * 31 + {sight}) % 1000003")
        if self.chance(0.6):
            self.statement(depth, level)
            whole = f"self.sum_of({name})" if is_row else self.pick(f"{name}.total()", f"{self.cell()}.near({name})")
            self.line(depth, f"s = (s * 7 + {self.pick(sight, whole)}) % 1000003")
        self.cells, self.rows = ([row for row in rows if row != name] for rows in known)

    def statement(self, depth, level):
        form = self.random.randrange(10)
        if form < 3:
            self.line(depth, f"s = (s * 3 + {self.look()}) % 1000003")
        elif form < 5 or level == 0:
            self.change(depth)
        elif form < 8:
            self.take(depth, level - 1)
        else:
            self.block(depth, level - 1)

    def block(self, depth, level):
        known, counters = (list(self.cells), list(self.rows)), len(self.counters)
        form = self.random.randrange(4)
        if form < 2:
            self.counters.append(self.fresh("_i"))
            self.line(depth, f"for {self.counters[-1]} in range({self.pick(2, 3, 5)}):")
        elif form == 2:
            name, holder = self.fresh("x"), self.holder()
            self.line(depth, f"for {name} in {holder}.cells:", f"    s = (s * 3 + {name}.total()) % 1000003", "    if s % 7 == 0:", "        break")
        else:
            self.line(depth, f"if {self.number()} > {self.number()}:")
        for _ in range(self.random.randrange(1, 4)):
            if form == 2:
                # Lists that grow while a loop goes through them would never end.
                self.line(depth + 1, f"s = (s * 3 + {self.look()}) % 1000003")
            else:
                self.statement(depth + 1, level)
        (self.cells, self.rows), self.counters = known, self.counters[:counters]

    def write(self):
        own, other = self.read("self.m[i]"), self.read("o.m[i]")
        self.lines = START.format(type=self.type, size=self.size, zero=self.make(0), own=own, other=other, row=self.read("row[i]"),
                                  make=self.make("i + 5"), marked=self.make("self.n * 3"), changed=self.make("n + 7"),
                                  extra=self.pick("public name = 0.5", 'public name = "cell"', "public more = [int]")).splitlines()
        functions = [self.fresh("f") for _ in range(3)]
        for name in functions:
            self.line(1, f"{name}(n=int, given=Cell, line=[{self.type}; {self.size}]) -> int:")
            self.line(2, "s = n * 7", f"h = {self.pick('Holder()', 'Holder()', 'self.held')}", f"ref = {self.pick('&Holder()', 'self.shared')}")
            self.cells, self.rows = ["given"], ["line"]
            for _ in range(self.random.randrange(3, 8)):
                self.statement(2, 2)
            self.line(2, "return (s + h.total() + ref.total()) % 1000003")
        self.line(1, "init(args=[string]):")
        for turn in range(6):
            cell = self.pick("self.held.one", "self.held.cells[1]", "self.shared.cells[0]", "Cell()")
            self.line(2, f"print(self.{self.pick(*functions)}(length(args) + {turn}, {cell}, {cell}.m))")
            self.line(2, "print(self.held.total(), self.shared.total())")


sys.exit(main(PlaceWriter))
