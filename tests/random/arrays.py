#!/usr/bin/env python3
"""arrays.py, used as `programs.py`: writes programs with short loops over small arrays, which lie in variables, records,
lists and behind references, and which are written again before or after somebody reads them by another name."""

import sys

from writer import Writer, main

ELEMENTS = {"int": ("{}", "{}"), "u8": ("u8({})", "int({})"), "i16": ("i16({})", "int({})"), "i32": ("i32({})", "int({})"),
            "u64": ("u64({})", "int({})"), "float": ("float(({}) % 1000)", "int({})"), "f32": ("f32(({}) % 1000)", "int({})"),
            "bool": ("(({}) % 3 == 1)", "(1 if {} else 0)"), "char": ("char(97 + ({}) % 26)", "int({})"),
            "string": ("to_text({})", "length({})")}
START = """Cell:
    public x = 1
    public y = 2
    public few = [{zero}; {size}]
    public more = [0; 6]
    public row = [{zero}, {one}]
    sum() -> int:
        sum = self.x * 3 + self.y * 5
        for value in self.few:
            sum = sum * 7 + {read}
        for value in self.more:
            sum = sum * 3 + value
        return sum % 1000003
    turn(by=int) -> int:
        self.x, self.y = self.y, self.x + by
        for i in range({size}):
            self.few[{size} - 1 - i] = self.few[i]
        self.more[by & 3] = self.x
        return self.more[1]

Main:
    one = Cell()
    cells = [Cell]
    shared = [&Cell]
    rows = [[{zero}; {size}]]
    numbers = [5, 6, 7, 8]
    spread(n=int, few=[{type}; {size}]) -> int:
        sum = n
        for i in range({size}):
            value = few[i]
            sum = sum * 3 + {read}
        return sum % 1000003
    made(n=int) -> [{type}; {size}]:
        few = [{zero}; {size}]
        for i in range({size}):
            few[i] = {make}
        return few
"""


class ArrayWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.type = self.pick("int", *ELEMENTS)
        self.make, self.read = (form.format for form in ELEMENTS[self.type])
        self.size = self.pick(2, 3, 4, 4, 5, 8)
        self.counters, self.inner = [], []  # `inner`: arrays that end with a block

    def number(self, level=1):
        form = self.random.randrange(12 if level else 5)
        if form < 5:
            return self.pick("n", "s", str(self.random.randrange(9)), *(self.counters * 3 or ["k"]))
        if form < 8:
            return self.read(self.element())
        if form == 8:
            return f"{self.cell()}.{self.pick('x', 'y')}"
        if form == 9:
            return self.pick("ints", f"{self.cell()}.more", "self.numbers", "list") + f"[{self.index(4)}]"
        return f"({self.number(0)} {self.pick('+', '-', '*', '^', '&')} {self.number(0)})"

    def cell(self):
        return self.pick("a", "b", "a", "self.one", "ref", "other", "self.cells[n & 1]", "self.cells[0]", "self.shared[n & 1]")

    def index(self, size):
        """In range, but for a few."""
        if not self.counters or self.chance(0.35):
            return self.pick(str(self.random.randrange(size)), str(self.random.randrange(size)), f"n % {size}", f"(s & 7) % {size}")
        i = self.pick(*self.counters)
        if self.chance(0.03):
            return self.pick(i, f"{i} + 1")
        return self.pick(f"{i} % {size}", f"{i} % {size}", f"{size - 1} - {i} % {size}", f"({i} ^ 1) % {size}", f"({i} + 1) % {size}")

    def few(self):
        return self.pick("few", "few", "few", "held", "self.rows[n & 1]", f"{self.cell()}.few", *self.inner * 4)

    def element(self):
        return f"{self.few()}[{self.index(self.size)}]"

    def statement(self, depth, level):
        form = self.random.randrange(20)
        if form < 6:
            self.line(depth, f"{self.element()} = {self.pick(self.element(), self.make(self.number()), self.make(self.number()))}")
        elif form < 8:
            place = self.pick("ints", "ints", f"{self.cell()}.more", "self.numbers", "list")
            self.line(depth, f"{place}[{self.index(4)}] {self.pick('=', '=', '+=', '-=')} {self.number()}")
        elif form == 8:
            cell = self.cell()
            self.line(depth, f"{cell}.{self.pick('x', 'y')} = {self.number()}")
            if self.chance(0.5):
                self.line(depth, f"s = (s * 5 + {self.cell()}.{self.pick('x', 'y')}) % 1000003")
            self.line(depth, f"{cell}.{self.pick('x', 'y')} = {self.number()}")
        elif form == 9:
            self.line(depth, f"{self.few()} = {self.pick(self.few(), self.few(), 'self.made(s)')}")
        elif form == 10:
            first, second = self.element(), self.element()
            self.line(depth, f"{first}, {second} = {second}, {first}")
        elif form == 11:
            self.line(depth, f"s = (s * 3 + {self.pick(f'self.spread(n, {self.few()})', f'{self.cell()}.sum()', f'{self.cell()}.turn(n)')}) % 1000003")
        elif form == 12:
            self.line(depth, f"{self.pick('a', 'b', 'self.one', 'self.cells[n & 1]')} = {self.pick('a', 'b', 'self.one', '*ref', 'self.cells[0]')}")
        elif form == 13:
            self.line(depth, f"s = (s * 31 + {self.number()}) % 1000003")
        elif form == 14:
            self.line(depth, f"if {self.number()} {self.pick('<', '>', '==', '!=')} {self.number()}:")
            self.line(depth + 1, self.pick("s += 1", f"{self.element()} = {self.element()}", *(["break", "continue"] if self.counters else [])))
        elif form == 15 and self.chance(0.5):
            self.line(depth, f"{self.few()}.fill({self.make(self.number())})")
        elif form == 15:  # new in each round
            name = self.fresh("few")
            self.line(depth, f"{name} = {self.pick(f'[{self.make(0)}; {self.size}]', f'[{self.make(0)}; {self.size}]', self.few())}")
            self.inner.append(name)
            for _ in range(self.random.randrange(2, 5)):
                self.statement(depth, level)
            self.line(depth, f"s = (s * 3 + {self.read(f'{name}[{self.index(self.size)}]')}) % 1000003")
            self.inner.remove(name)
        elif level > 0:
            self.loop(depth, level)
        else:
            self.line(depth, f"n ^= {self.pick('1', 's & 1')}")

    def loop(self, depth, level):
        counter, size = self.fresh("_i"), self.size
        if self.chance(0.15):
            self.line(depth, f"{counter} = 0")
            self.line(depth, f"while {counter} < {self.pick(size, 3, 'n & 3')}:")
            self.line(depth + 1, f"{counter} += 1")
        else:
            bounds = self.pick(size, size, size, 4, 3, 2, f"1, {size}", f"{size - 1}, -1, -1", f"0, {size}, 2", 1, 0, "n & 3", f"n & 1, {size}")
            self.line(depth, f"for {counter} in range({bounds}):")
        self.counters.append(counter)
        for _ in range(self.random.randrange(1, 5)):
            self.statement(depth + 1, level - 1)
        self.counters.pop()

    def function(self, name):
        self.line(1, f"{name}(a=Cell, n=int, ref=&Cell, other=&Cell, few=[{self.type}; {self.size}]) -> {self.pick('Cell', 'int')}:")
        result = self.lines[-1].endswith("int:")
        self.line(2, "k = n & 3", "s = n * 7 + k", f"b = {self.pick('Cell()', 'a', 'self.one')}",
                  f"held = {self.pick('few', 'self.rows[0]', 'self.made(n)', f'[{self.make(1)}; {self.size}]')}",
                  f"ints = {self.pick('[0; 4]', '[n, 2, 3, k; 4]', 'a.more')}",
                  f"list = {self.pick('self.numbers', '[s, k, 7, 9]', 'self.numbers.copy()')}")
        for _ in range(self.random.randrange(3, 10)):
            self.statement(2, 2)
        self.line(2, f"self.numbers[1] = s + list[2] + ints[{self.pick(0, 'k')}] + b.x")
        self.line(2, f"self.rows[1] = held if {self.pick('k > 1', 's & 1 == 0')} else few")
        self.line(2, self.pick("return s + self.spread(k, held)", "return s + self.spread(k, few) - self.spread(k, held)") if result else f"return {self.pick('a', 'b')}")
        return result

    def write(self):
        self.lines = START.format(type=self.type, size=self.size, zero=self.make(0), one=self.make(1),
                                  read=self.read("value"), make=self.make("(n + i)")).splitlines()
        functions = [(f"f{i}", self.function(f"f{i}")) for i in range(4)]
        self.line(1, "init(args=[string]):")
        self.line(2, "for i in range(3):")
        self.line(3, "cell = Cell()", "cell.x = i", "cell.more[i] = i * 9", f"cell.few[i % {self.size}] = {self.make('i + 5')}",
                  "self.cells.push(cell)", "self.shared.push(&Cell())", "self.rows.push(self.made(i))", "self.shared[i].y = i")
        for turn in range(8):
            name, is_number = self.pick(*functions)
            refs = self.pick("self.shared[0], self.shared[1]", "self.shared[0], self.shared[0]", "self.shared[2], &Cell()")
            cell, few = self.pick("self.one", "self.cells[2]", "Cell()"), self.pick("self.rows[0]", "self.made(3)", "self.one.few")
            self.line(2, f"r{turn} = self.{name}({cell}, length(args) + {turn}, {refs}, {few})")
            self.line(2, f"print(r{turn}{'' if is_number else '.sum()'}, self.one.sum(), self.numbers)")
            self.line(2, "print(self.cells[0].sum(), self.cells[1].sum(), self.shared[0].sum(), self.shared[1].sum())")
            self.line(2, "for row in self.rows:")
            self.line(3, "print(self.spread(1, row))")


sys.exit(main(ArrayWriter))
