#!/usr/bin/env python3
"""ways.py, used as `programs.py`: writes loops in which the ways of a choice store to the same place, or nearly: elements
of lists that may have two names, of rows and small arrays, and fields. Now and then an index is out of range."""

import sys

from writer import Writer, main

# The stored values: how one is made of a number, and a number of it.
VALUES = {"int": ("{}", "{}"), "u8": ("u8(({}) & 255)", "int({})"), "i16": ("i16(({}) % 30000)", "int({})"),
          "i32": ("i32(({}) % 1000000)", "int({})"), "float": ("float(({}) % 1000)", "int({})"), "f32": ("f32(({}) % 1000)", "int({})")}
START = """Cell:
    public mark = {zero}
    public other = {one}
    public few = [{zero}; 4]
    public row = [{zero}, {one}, {zero}]

Main:
    cell = Cell()
    cells = [Cell]
    row = [{type}]
    rows = [[{type}]]
    count = 0
    change(i=int, is_set=bool, list=[{type}]):
        if is_set:
            list[i] = {one}
        else:
            list[i] = {zero}
    sum(list=[{type}]) -> int:
        sum = 0
        for value in list:
            sum = sum * 3 + {read}
        return sum % 1000003
    fill(n=int, a=[{type}], b=[{type}], data=[int]) -> int:
        few = [{zero}; 4]
        s = 1
        t = 0"""


class WayWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.type = self.pick("int", *VALUES)
        self.make, self.read = (form.format for form in VALUES[self.type])

    def index(self):
        return self.pick("i", "i", "i", "i", "i + 1", "(i + n - 1) % n", "data[i] % n", "s & 3", "n - 1 - i", "0") if self.chance(0.95) else self.pick("i + 2", "i - 1")

    def place(self):
        return self.pick(f"a[{self.index()}]", f"a[{self.index()}]", f"a[{self.index()}]", f"b[{self.index()}]",
                         f"self.row[{self.index()}]", f"self.rows[{self.pick('i & 1', '0', 'i % length(self.rows)')}][{self.index()}]",
                         f"few[{self.pick('i & 3', '1')}]", "self.cell.mark", "self.cell.other", f"self.cell.few[{self.pick('i & 3', '2')}]",
                         f"self.cells[{self.index()}].mark", "self.cell.row[i % 3]")

    def number(self):
        return self.pick(str(self.random.randrange(5)), "0", "1", "1", "i", "s", "t", "data[i]", self.read(self.place()), f"data[i] - {self.random.randrange(9)}",
                         f"s + {self.random.randrange(9)}")

    def test(self):
        simple = lambda: self.pick(f"data[i] > {self.random.randrange(9)}", f"data[i] % 3 == {self.random.randrange(3)}", "s % 2 == 0", "t < i",
                                   f"{self.read(self.place())} > {self.random.randrange(4)}", f"i % {self.random.randrange(2, 6)} == 1")
        return self.pick(simple(), simple(), f"{simple()} and {simple()}", f"{simple()} or {simple()}", f"{simple()} or {simple()} and {simple()}")

    def other(self, depth):
        self.line(depth, self.pick("t += 1", f"s = s * 3 % 1009 + {self.random.randrange(9)}", "self.count += 1", f"{self.place()} = {self.make(self.number())}",
                                   f"t = {self.number()}", "s += i", *(["print(i, t)", "continue", "break"] if self.chance(0.1) else [])))

    def choice(self, depth):
        place, values = self.place(), self.pick(["1", "0"], ["0", "1", "2"], None)
        ways = self.random.choice([2, 2, 2, 3, 3, 4])
        same = self.chance(0.8)
        again = self.place() if self.chance(0.2) else None
        for way in range(ways):
            self.line(depth, f"if {self.test()}:" if way == 0 else "else:" if way == ways - 1 and self.chance(0.9) else f"elif {self.test()}:")
            if self.chance(0.15):
                self.other(depth + 1)
            if depth < 4 and self.chance(0.08):
                self.choice(depth + 1)
            if not same and self.chance(0.4):
                place = self.place()
            value = self.pick(*values) if values else self.number()
            self.line(depth + 1, f"{place} {self.pick('=', '=', '=', '=', '+=') if self.type in ('int', 'float') else '='} {self.make(value)}")
            if again:
                self.line(depth + 1, f"{again} = {self.make(self.pick('3', '4', value))}")
            if self.chance(0.1):
                self.other(depth + 1)

    def write(self):
        zero, one = self.make("0"), self.make("1")
        self.line(0, START.format(type=self.type, zero=zero, one=one, read=self.read("value")))
        for _ in range(self.random.randrange(1, 4)):
            self.line(2, f"for i in range({self.pick('n', 'n', 'n', 'length(a)', '1, n - 1', 'n - 1')}):")
            for _ in range(self.random.randrange(1, 4)):
                if self.chance(0.2):
                    self.line(3, f"self.change({self.index()}, {self.test()}, {self.pick('a', 'b', 'self.row')})")
                elif self.chance(0.3):
                    self.other(3)
                else:
                    self.choice(3)
            self.line(3, "s = (s + i) & 1023")
        self.line(2, "for value in few:", f"    s = s * 3 + {self.read('value')}", "return s + t * 7")
        self.line(1, "init(args=[string]):", f"    n = {self.pick(3, 5, 8, 20, 33)} + length(args)", "    data = [int]", "    seed = 7",
                  "    other = " + f"[{self.type}]", "    for _ in range(2):", f"        self.rows.push([{self.type}])", "    for k in range(n + 1):",
                  "        seed = (seed * 1103515245 + 12345) & 0x7fffffff", "        data.push((seed >> 16) % 12)",
                  f"        self.row.push({zero})", f"        other.push({self.make('k')})", "        self.cells.push(Cell())",
                  f"        self.rows[0].push({one})", f"        self.rows[1].push({self.make('k')})")
        lists = ["self.row", "other", "self.rows[0]", "self.rows[1]"]
        for _ in range(self.random.randrange(1, 5)):
            self.line(2, f"print(self.fill(n, {self.pick(*lists)}, {self.pick(*lists)}, data), self.count)",
                      "print(" + ", ".join(f"self.sum({items})" for items in lists) + ")",
                      f"print({self.read('self.cell.mark')}, {self.read('self.cell.other')}, self.cell.few, self.cell.row, {self.read('self.cells[1].mark')})")


sys.exit(main(WayWriter))
