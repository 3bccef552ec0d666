#!/usr/bin/env python3
"""recursion.py, used as `programs.py`: writes programs with functions that call themselves and each other while they
read a list and a text, and change the list, a field and a text that may be the same one. Many leave one of the two."""

import sys

from writer import Writer, main, quoted


class RecursionWriter(Writer):
    def index(self):
        return self.pick("a", "b", "a % 3", "left", "a + 1", "0", "length(items) - 1", "(a * 5 + b) % 4")

    def number(self, depth=0):
        simple = self.pick("a", "b", "left", "3", "-1", "length(items)", "length(text)", "self.total")
        if depth == 2 or self.chance(0.5):
            return simple
        return self.pick(f"items[{self.index()}]", f"int(text[{self.index()}])",
                         f"({self.number(depth + 1)} {self.pick('+', '-', '*')} {self.number(depth + 1)})")

    def condition(self, depth=0):
        if depth < 2 and self.chance(0.3):
            return f"({self.condition(depth + 1)} {self.pick('and', 'or')} {self.condition(depth + 1)})"
        compare = self.pick("==", "!=", "<", ">=")
        return self.pick(f"{self.pick('a', 'b', 'left')} {compare} {self.pick('length(items)', 'length(text)', '0', '2', 'b')}",
                         f"text[{self.index()}] == {self.pick('text[b]', 'char(' + quoted('a') + ')')}",
                         f"items[{self.index()}] {compare} {self.number(1)}")

    def call(self):
        a = self.pick("a + 1", "a", "a - 1", "b", "a + 2", "(a * 3 + 1) % 7")
        text = self.pick("text", "text", "text", "text", "text", "text", "self.kept", 'text + "c"')
        return f"self.{self.pick('search', 'find')}({a}, {self.pick('b', 'b + 1', 'b - 1', 'a')}, left - 1, {text}, items)"

    def change(self, depth):
        form = self.random.randrange(9)
        if form < 2:
            self.line(depth, f"self.total += {self.number(1)}")
        elif form < 4:
            self.line(depth, f"items[{self.index()}] = {self.number(1)}")
        elif form == 4:
            self.line(depth, f"if length(items) {self.pick('< 12', '> 3')}:")
            self.line(depth + 1, f"items.push({self.number(1)})" if "<" in self.lines[-1] else "_ = items.pop()")
        elif form == 5:
            self.line(depth, self.pick('self.kept += "b"', 'self.kept += "é"', "self.kept = text"))

    def result(self, type):
        call, other = self.call(), self.call()
        if type == "bool":
            return self.pick(call, f"{self.condition()} and {call}", f"{other} or {self.condition()} and {call}",
                             f"not {call}", "true", "false", self.condition())
        return self.pick(call, f"{self.number(1)} + {call}", f"{other} + {call}", f"max({call}, {self.number(1)})",
                         f"{call} * 3 % 1009", self.number(), self.number())

    def function(self, name, type):
        self.line(1, f"{name}(a=int, b=int, left=int, text=string, items=[int]) -> {type}:")
        self.line(2, "if left <= 0:")
        self.line(3, "return a > b" if type == "bool" else "return a")
        for _ in range(self.random.randrange(1, 5)):
            self.change(2)
            self.line(2, f"if {self.condition()}:")
            self.change(3)
            self.line(3, f"return {self.result(type)}")
        self.line(2, f"return {self.result(type)}")

    def write(self):
        self.line(0, "Main:")
        self.line(1, "total = 0")
        self.line(1, 'kept = "cab"')
        type = self.pick("int", "int", "bool")
        self.function("search", type)
        self.function("find", type)
        self.line(1, "init(args=[string]):")
        self.line(2, "items = [3, 1, 4, 1, 5]")
        for text in ("abcab", "aébaé", "aaaaaaaaaa"):
            a, b, left = (self.random.randrange(*limits) for limits in ((3,), (4,), (3, 10)))
            self.line(2, f'print(self.search({a}, {b}, {left}, "{text}", items), self.total, items)')


sys.exit(main(RecursionWriter))
