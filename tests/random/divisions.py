#!/usr/bin/env python3
"""divisions.py, used as `programs.py`: writes programs with small functions that divide the same few numbers by the
same few divisors, and often return before they do."""

import sys

from writer import Writer, main

BITS = {"int": 64, "i32": 32, "u32": 32, "u64": 64, "i16": 16, "u8": 8}
EDGES = [0, 1, 2, 7, 8, 99, 127, 128, 255, 256, 65535, 2**31 - 1, 2**31, 2**32 - 1, 2**63 - 1, -1, -2, -7, -8, -128, -(2**31)]


class DivisionWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.types = [self.pick(*BITS), self.pick("int", *BITS)]
        self.divisors = [self.pick(3, 7, 10, 12, 60, 100, 8), self.pick(7, 10, 641, 1000, 65521)]

    def divided(self, number, type):
        divisor = self.pick(*self.divisors) if BITS[type] > 16 else 7
        return f"{number} {self.pick('/', '%', '//', '%')} {divisor}"

    def value(self, type, depth=0):
        form = self.random.randrange(8 if depth < 3 else 2)
        if form < 2:
            return self.pick("x", "x", "y")
        a = self.value(type, depth + 1)
        if form < 5:
            return f"({self.divided(a, type)})"
        if form == 5:
            return f"({a} {self.pick('>>', '<<')} {self.random.randrange(BITS[type])})"
        if form == 6:
            other = self.pick(*(other for other in BITS if other != type))
            return f"{type}({other}({a}))"
        return f"({a} {self.pick('+', '-', '*', '^', '&')} {self.value(type, depth + 1)})"

    def function(self, name, type):
        self.line(1, f"{name}(x={type}, y={type}) -> {type}:")
        if self.chance(0.5):
            self.line(2, f"if {self.pick('x', 'x', 'y')} {self.pick('<', '<', '>', '==')} {self.pick('0', 'y', '100')}:")
            self.line(3, f"return {self.pick('y', 'x', self.value(type, 1))}")
        self.line(2, f"return {self.divided('x', type) if self.chance(0.5) else self.value(type)}")

    def write(self):
        self.line(0, "Main:")
        functions = [(f"f{i}", self.pick(*self.types)) for i in range(40)]
        for name, type in functions:
            self.function(name, type)
        self.line(1, "all(x=int, y=int) -> int:")
        self.line(2, "sum = 0")
        for name, type in functions:
            call = f"self.{name}(x, y)" if type == "int" else f"int(self.{name}({type}(x), {type}(y)))"
            self.line(2, f"sum = sum * 31 + {call}")
            if self.chance(0.1):
                self.line(2, "print(sum)")
        self.line(2, "return sum")
        self.line(1, "init(args=[string]):")
        self.line(2, f"numbers = {EDGES}")
        self.line(2, "for i, x in numbers.indexed():")
        self.line(3, f"print(x, self.all(x, numbers[i * 5 % {len(EDGES)}]))")


sys.exit(main(DivisionWriter))
