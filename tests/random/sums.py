#!/usr/bin/env python3
"""sums.py, used as `programs.py`: writes programs with functions that return sums, products or bits of what they give
for smaller numbers. The next call often gets a part of the sum, and some of them change what the others read."""

import sys

from writer import Writer, main


class SumWriter(Writer):
    def term(self, *names, depth=0):
        if depth == 2 or self.chance(0.5):
            return self.pick(*names, *names, "n", "x", "3", "self.total", "items[n % 5]")
        operation = self.pick("+", "-", "*", "^", self.operation, self.operation)
        return f"({self.term(*names, depth=depth + 1)} {operation} {self.term(*names, depth=depth + 1)})"

    def call(self, *names):
        name = self.own if self.chance(0.85) else self.pick("first", "second", "third")
        return f"self.{name}({self.pick('n - 1', 'n - 1', 'n - 2', 'n - 3', 'n / 2')}, {self.term(*names)}, items)"

    def join(self, *parts):
        return f" {self.operation} ".join(parts)

    def result(self, *names):
        return self.join(*(self.pick(self.call, self.term)(*names) for _ in range(self.random.randrange(1, 5))))

    def change(self, depth):
        place = self.pick("self.total", "self.total", "items[n % 5]", "items[2]")
        self.line(depth, f"{place} {self.pick('+', '^', '-')}= {self.pick(self.term, self.call)()}")

    def function(self, name):
        self.own, self.operation = name, self.pick("+", "+", "*", "^", "|", "&")
        self.line(1, f"{name}(n=int, x=int, items=[int]) -> int:")
        self.line(2, "self.calls += 1", f"if n < {self.pick('1', '2', '3')} or self.calls > 3000:", f"    return {self.term()}")
        for _ in range(self.random.randrange(3)):
            self.line(2, f"if {self.term()} {self.pick('% 3 ==', '& 2 !=')} 0:")
            self.change(3)
            if self.chance(0.6):
                self.line(3, f"return {self.result()}")
        if self.chance(0.3):
            self.change(2)
        parts = [self.term(), self.term()] + [self.call()] * self.chance(0.4)
        self.random.shuffle(parts)
        self.line(2, f"part = {self.join(*parts)}")
        more = [self.result("part")] * self.chance(0.4)
        self.line(2, f"return {self.join('part', *more)} {self.operation} self.{name}(n - 1, {self.pick('part', self.term('part'))}, items)")

    def write(self):
        self.line(0, "Main:", "    total = 0", "    calls = 0")
        names = ("first", "second", "third")
        for name in names:
            self.function(name)
        self.line(1, "init(args=[string]):", "    items = [3, 1, 4, 1, 5]")
        for name in names:
            for n in (0, 1, 5, 12, self.pick(-1, 2, 15)):
                self.line(2, "self.calls = 0",
                          f"print(self.{name}({n}, {self.random.randrange(-3, 9)}, items), self.total, items)")


sys.exit(main(SumWriter))
