#!/usr/bin/env python3
"""pushes.py, used as `programs.py`: writes programs with loops that push to lists which they read, change and count
meanwhile. Few of them leave a list."""

import sys

from writer import Writer, main

TYPES = {"int": "{}", "float": "float({})", "u8": "u8(({}) & 255)", "i32": "i32(({}) & 16777215)"}


class PushWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.types = {}

    def element(self):
        items = self.pick("xs", "xs", "ys")
        index = self.pick(f"length({items}) - 1", f"length({items}) - 2", "0", "1")
        if items == "xs" and self.chance(0.7):
            index = self.pick("i", "i - 1", "i - 2")
        return f"{items}[{index}]" if self.types[items] == "int" else f"int({items}[{index}])"

    def value(self):
        parts = [self.pick("i", "s")] + [self.pick(self.element(), self.element(), "i", "s", "given[i & 3]", "7")
                                         for _ in range(self.random.randrange(3))]
        return f"({self.pick(' + ', ' - ', ' * ').join(parts)}) % 100003"

    def push(self, items):
        return f"{items}.push({TYPES[self.types[items]].format(self.value())})"

    def statement(self, depth):
        form = self.random.randrange(12)
        if form < 5:
            self.line(depth, self.push("xs"))
        elif form < 7:
            self.line(depth, self.push("ys"))
        elif form < 10:
            self.line(depth, f"s = (s * 3 + {self.element()}) % 1000003")
        else:
            self.line(depth, f"if s % {self.pick(5, 17)} == 3:")
            self.line(depth + 1, self.pick("break", "continue", "s += 2", self.push("xs"), "_ = xs.pop()", "ys.clear()"))

    def function(self, name):
        self.line(1, f"{name}(n=int, given=[int]) -> int:")
        self.line(2, "s = 1")
        for items in ("xs", "ys"):
            self.types[items] = self.pick("int", "int", *TYPES)
            first = [TYPES[self.types[items]].format(f"n + {i}") for i in range(self.pick(3, 3, 3, 4, 2))]
            self.line(2, f"{items} = [{', '.join(first)}]")
        depth = 2
        if self.chance(0.3):
            self.line(2, "for round in range(3):")
            self.line(3, "s += round")
            depth = 3
        start, end = self.pick("2", "2", "2", "length(xs) - 1"), self.pick("n", "n", "n + 2", "length(given)", "length(ys) + 4")
        self.line(depth, self.pick(f"for i in range({start}, {end}):", f"for i in range({start}, {end}):", "for i in given:"))
        for _ in range(self.random.randrange(1, 4)):
            self.statement(depth + 1)
        self.line(depth + 1, self.push("xs"))
        self.line(depth + 1, "s += i")
        for items in ("xs", "ys"):
            self.line(2, f"for value in {items}:")
            self.line(3, f"s = (s * 31 + {'value' if self.types[items] == 'int' else 'int(value)'}) % 1000003")
        self.line(2, "return s * 100 + length(xs) + length(ys)")

    def write(self):
        self.line(0, "Main:")
        names = [f"f{number}" for number in range(10)]
        for name in names:
            self.function(name)
        self.line(1, "init(args=[string]):")
        self.line(2, "given = [2, 3, 4, 5, 2, 2]")
        for n in (0, 1, 5, 40):
            for name in names:
                self.line(2, f"print(self.{name}(length(args) + {n}, given))")


sys.exit(main(PushWriter))
