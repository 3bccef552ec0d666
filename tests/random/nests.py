#!/usr/bin/env python3
"""nests.py, used as `programs.py`: writes programs that fill new lists in loops in loops, most of which run a fixed
number of rounds. Some skip pushes, read what they have pushed, leave early or fail."""

import sys

from writer import Writer, main

TYPES = {"int": "{}", "float": "float({})", "u8": "u8(({}) & 255)", "i32": "i32(({}) & 16777215)"}


class NestWriter(Writer):
    def value(self):
        items = self.pick(*self.types)
        part = self.pick("7", "n", "s", f"length({items})")
        if self.chance(0.15):
            part = f"int({items}[{self.pick(f'length({items}) - 1', '0', 's & 3')}])"
        return f"({self.pick(*self.counters)} {self.pick('+', '-', '*')} {part}) % 100003"

    def push(self, depth):
        items = self.pick(*self.types)
        self.line(depth, f"{items}.push({TYPES[self.types[items]].format(self.value())})")

    def statement(self, depth):
        form = self.random.randrange(12)
        if form < 7 or depth > 5:
            self.push(depth)
        elif form < 10:
            self.loop(depth)
        elif form < 11:
            self.line(depth, f"s = (s * 3 + {self.value()}) % 1000003")
        else:
            self.line(depth, f"if ({self.pick(*self.counters)} + s) % {self.pick(2, 5, 40)} == 1:")
            if self.chance(0.4):
                self.line(depth + 1, self.pick("break", "continue", "return s", "_ = xs.pop()"))
            else:
                self.push(depth + 1)

    def loop(self, depth):
        counter = self.fresh("at")
        start = self.pick("0", "0", "0", "1", "-2", "n")
        end = self.pick("0", "1", "2", "3", "4", "4", "5", "8", "n", self.counters[-1])
        before_test = self.chance(0.15)
        if before_test:
            self.line(depth, f"{counter} = {start}", "while true:")
        else:
            self.line(depth, f"for {counter} in range({start}, {end}):")
        self.counters.append(counter)
        for _ in range(self.random.randrange(1, 4)):
            if before_test:
                self.push(depth + 1)
            else:
                self.statement(depth + 1)
        if before_test:
            self.line(depth + 1, f"if {counter} < {end}:", f"    {counter} += 1", "else:", "    break")
        else:
            self.line(depth + 1, f"s += {counter}")
        self.counters.pop()

    def function(self, name):
        self.line(1, f"{name}(n=int) -> int:")
        self.line(2, "s = n")
        self.types, self.counters = {}, ["n"]
        for items in ("xs", "ys")[:self.pick(1, 1, 2)]:
            self.types[items] = self.pick("int", "int", *TYPES)
            first = [TYPES[self.types[items]].format("n + 1")] * self.pick(0, 0, 1, 2)
            self.line(2, f"{items} = [{', '.join(first) or self.types[items]}]")
        for _ in range(self.pick(1, 1, 2)):
            self.loop(2)
        for items, kind in self.types.items():
            self.line(2, f"for value in {items}:")
            self.line(3, f"s = (s * 31 + {'value' if kind == 'int' else 'int(value)'}) % 1000003")
            self.line(2, f"s = s * 100 + length({items})")
        self.line(2, "return s")

    def write(self):
        self.line(0, "Main:")
        names = [f"f{number}" for number in range(12)]
        for name in names:
            self.function(name)
        self.line(1, "init(args=[string]):")
        for n in (0, 1, 3):
            for name in names:
                self.line(2, f"print(self.{name}(length(args) + {n}))")


sys.exit(main(NestWriter))
