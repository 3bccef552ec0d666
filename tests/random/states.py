#!/usr/bin/env python3
"""states.py, used as `programs.py`: writes loops that go on by a number in which the last round left them."""

import sys

from writer import Writer, main


class StateWriter(Writer):
    def choose_states(self):
        """The type of the state, its numbers, and where it is kept."""
        self.kind = self.pick("int", "int", "u8", "i32", "i8")
        first = self.pick(0, 0, 0, 1, 100)
        if self.kind == "u8":
            first = self.pick(0, 126, 250)
        elif self.kind != "int":
            first = self.pick(0, -1, -128, 120)
        count = self.random.randint(2, 6)
        self.numbers = [first + i for i in range(count)]
        if self.chance(0.2):
            self.numbers = [first + i * self.pick(0, 1) for i in range(count)]
        self.state = self.pick("state", "state", "state", "self.state" if self.kind == "int" else "state")

    def number(self):
        value = self.pick(*self.numbers)
        return str(value) if self.kind == "int" else f"{self.kind}({value})"

    def name(self):
        return self.pick("a", "b", "c")

    def value(self):
        return self.pick("1", "x", "i & 3", "kept", "kept", "cells[x]", "cells[c & 7]", "self.total", self.name(),
                         str(self.random.randint(0, 9)), f"({self.name()} ^ x)")

    def condition(self):
        return self.pick(f"x {self.pick('==', '<', '>', '!=')} {self.random.randint(0, 7)}", "flag", "not flag",
                         f"{self.name()} % {self.random.randint(2, 5)} == 0", f"i > {self.random.randint(0, 60)}",
                         f"other == {self.random.randint(0, 3)}", f"{self.state} == {self.number()}",
                         f"{self.state} {self.pick('<', '>')} {self.number()}", "kept > 40", "last == i")

    def statement(self, depth, level):
        form = self.random.randrange(28)
        if form < 8:
            self.line(depth, f"{self.state} = {self.number()}")
        elif form < 10:
            self.line(depth, f"{self.state} = {self.number()} if {self.condition()} else {self.number()}")
        elif form < 14:
            self.line(depth, f"{self.name()} = ({self.name()} + {self.value()}) & 65535")
        elif form < 16:
            self.line(depth, f"cells[{self.pick('x', 'i & 7', 'b & 7')}] = {self.value()} & 255")
        elif form == 16:
            self.line(depth, f"self.total = (self.total + {self.value()}) & 4095")
        elif form == 17:
            self.line(depth, f"other = {self.random.randint(0, 3)}", "last = i")
        elif form == 18:
            self.line(depth, f"flag = {self.pick('true', 'false', self.condition())}")
        elif form == 19:
            self.line(depth, self.pick("self.step(x)", "c += self.step(x)", "text += to_text(x)"))
        elif form == 20 and level > 0:
            self.line(depth, f"for _ in range(x & {self.pick(1, 3)}):")
            self.block(depth + 1, 0)
        elif form == 21 and level < 2:
            self.line(depth, f"if {self.condition()}:")
            self.line(depth + 1, self.pick("continue", "break", "return a"))
        elif level > 0:
            self.line(depth, f"if {self.condition()}:")
            self.block(depth + 1, level - 1)
            if self.chance(0.6):
                self.line(depth, "else:")
                self.block(depth + 1, level - 1)
        else:
            self.line(depth, f"b = (b * 3 + {self.value()}) & 65535")

    def block(self, depth, level):
        for _ in range(self.random.randint(1, 3)):
            self.statement(depth, level)

    def choice(self, depth):
        """Asks for some of the states."""
        asked = sorted(set(self.numbers))[:self.random.randint(1, len(self.numbers))]
        isMatch = self.chance(0.6)
        if isMatch:
            self.line(depth, f"match {self.state}:")
        for place, number in enumerate(asked):
            if isMatch:
                self.line(depth + 1, f"case {number}:")
            else:
                value = number if self.kind == "int" else f"{self.kind}({number})"
                self.line(depth, f"{'elif' if place else 'if'} {self.state} == {value}:")
            self.block(depth + 1 + isMatch, 2)
        if isMatch or self.chance(0.8):
            self.line(depth + isMatch, "case _:" if isMatch else "else:")
            self.block(depth + 1 + isMatch, 2)

    def result(self, depth):
        """Returns a state, or one of some."""
        other = f"{self.number()} if x {self.pick('==', '<', '>')} {self.random.randint(0, 7)} else {self.number()}"
        self.line(depth, f"return {self.pick(self.number(), other, other)}")

    def machine(self, name):
        """A function that tells the next state."""
        self.line(1, f"{name}(before={self.kind}, x=int) -> {self.kind}:", "    match before:")
        for number in sorted(set(self.numbers))[:-1]:
            self.line(3, f"case {number}:")
            if self.chance(0.6):
                self.line(4, f"if x {self.pick('==', '<', '>')} {self.random.randint(0, 7)}:")
                self.result(5)
            self.result(4)
        self.line(3, "case _:")
        self.result(4)
        self.line(0, "")

    def function(self, name):
        self.choose_states()
        asks_function = self.chance(0.4)
        if asks_function:
            self.machine(f"{name}_next")
        self.line(1, f"{name}(data=[int], cells=[int]) -> int:")
        self.line(2, f"{self.state} = {self.number()}", "other = 0", "last = -1", "flag = false", 'text = ""')
        self.line(2, "a = 1", "b = 0", "c = 0")
        form = self.random.randrange(3)
        if form == 0:
            self.line(2, "for i in range(length(data)):")
        else:
            self.line(2, "i = -1", "while i + 1 < length(data):" if form == 1 else "while true:")
            self.line(3, "i += 1")
            if form == 2:
                self.line(3, "if i >= length(data):")
                self.line(4, "break")
        self.line(3, "x = data[i]", f"kept = {self.pick('cells[x]', 'self.total', 'cells[i & 7]', 'a * 3')}")
        start = len(self.lines)
        if self.chance(0.3):
            self.block(3, 1)
        if asks_function:
            self.line(3, f"{self.state} = self.{name}_next({self.state}, x)", f"if {self.state} == {self.number()}:")
            self.line(4, self.pick("break", "return a + i", "c += i", "continue"))
        if not asks_function or self.chance(0.3):
            self.choice(3)
        if self.chance(0.4):
            self.block(3, 1)
        if not any("kept" in line for line in self.lines[start:]):
            self.line(3, "c ^= kept & 7")
        self.line(3, "b ^= x")
        self.line(2, f"a += int({self.state}) * 1000 + other * 100 + last + (50 if flag else 0) + length(text)")
        self.line(2, "return a * 31 + b * 7 + c * 3 + self.total", "")

    def write(self):
        self.line(0, "Main:")
        self.line(1, "state = 0", "total = 0")
        self.line(1, "step(x=int) -> int:")
        self.line(2, "self.state = x & 3", "self.total += 1", "return self.total & 7")
        names = [f"f{number}" for number in range(8)]
        for name in names:
            self.function(name)
        self.line(1, "init(args=[string]):")
        self.line(2, "seed = length(args) + 5", "for size in [0, 1, 2, 3, 10, 100, 300]:")
        self.line(3, "data = [int]", "for _ in range(size):")
        self.line(4, "seed = (seed * 1103515245 + 12345) & 2147483647", "data.push(seed >> 16 & 7)")
        for name in names:
            self.line(3, "cells = [3, 1, 4, 1, 5, 9, 2, 6]", f"print(self.{name}(data, cells), cells)")


sys.exit(main(StateWriter))
