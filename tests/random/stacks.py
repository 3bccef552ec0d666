#!/usr/bin/env python3
"""stacks.py, used as `programs.py`: writes machines that push to and take from lists in their fields, in variables
and of their callers, which may be the same one. Some programs take from an empty list."""

import sys

from writer import Writer, main

VALUES = {"int": ("{}", "{}"), "u8": ("u8(({}) & 255)", "int({})"), "float": ("float({})", "int({})"),
          "string": ("to_text({})", "length({})"), "Pair": ("Pair({}, s)", "{}.sum()")}
HEAD = """\
Pair:
    public a = 0
    public b = 0

    init(a=int, b=int):
        self.a = a
        self.b = b

    sum() -> int:
        return self.a * 3 + self.b

"""


class StackWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.types = {"self.stack": "int", "more": "int", "self.others": self.pick(*VALUES), "own": "int"}

    def stack(self):
        return self.pick("self.stack", "self.stack", "self.others", "more", "own")

    def put(self, stack, value):
        return f"{stack}.push({VALUES[self.types[stack]][0].format(value)})"

    def read(self, stack, element):
        return VALUES[self.types[stack]][1].format(stack + element)

    def value(self):
        return self.pick("s", "i", "self.at", "self.cells[s & 7]", "length(self.stack)", "length(more)", "code[i & 3]", "i * 7 - s")

    def take(self, depth, stack):
        self.line(depth, f"s = (s * 5 + {self.read(stack, '.pop()')}) % 10007")

    def statement(self, depth):
        stack = self.stack()
        form = self.random.randrange(16)
        if form < 4:
            self.line(depth, self.put(stack, self.value()))
        elif form < 10:
            if self.chance(0.99):
                self.line(depth, f"if length({stack}) > {self.pick(1, 1, 2, 5)}:")
                depth += 1
            if form < 6:
                self.take(depth, stack)
            elif form < 9:
                self.line(depth, f"b = {self.read(stack, '.pop()')}")
                self.line(depth, f"a = {self.read(stack, '.pop()')}")
                for _ in range(self.pick(1, 1, 1, 2, 3)):
                    self.line(depth, self.put(self.pick(stack, stack, stack, self.stack()), self.pick("a + b", "a - b", "b", "a & b")))
                self.line(depth, "s = (s + a) % 10007")
            else:
                self.line(depth, f"s += {self.read(stack, f'[length({stack}) - 1]')}")
        elif form == 10:
            self.line(depth, self.pick("self.at += 1", "self.at = s", f"self.cells[{self.pick('i & 7', 's & 7', '3')}] = s"))
        elif form == 11:
            self.line(depth, self.pick("self.help(s)", "self.help(s)", f"{stack}.clear()", "self.stack = [s, i]"))
        elif form == 12 and depth < 6:
            self.line(depth, f"while length({stack}) > {self.pick(0, 2, 9)}:")
            self.take(depth + 1, stack)
            if self.chance(0.3):
                self.line(depth + 1, f"if s % {self.pick(5, 17)} == 3:")
                self.line(depth + 2, self.pick("break", "s += 2", "self.at += 1"))
        elif depth < 6:
            self.line(depth, f"if {self.pick('s', 'i', 'self.at')} % {self.pick(2, 3, 5)} {self.pick('==', '!=')} 1:")
            for _ in range(self.pick(1, 2)):
                self.statement(depth + 1)
            if self.chance(0.5):
                self.line(depth, "else:")
                self.statement(depth + 1)
        else:
            self.line(depth, "s += 1")

    def function(self, name):
        self.types["own"] = self.pick("int", "int", *VALUES)
        self.line(1, f"{name}(n=int, code=[int], more=[int]) -> int:")
        self.line(2, "s = n")
        self.line(2, f"own = [{VALUES[self.types['own']][0].format('n')}]")
        self.line(2, "for i in range(n):")
        if self.chance(0.5):
            self.line(3, "op = code[i % length(code)]")
            for number in range(self.random.randrange(2, 6)):
                self.line(3, f"{'if' if number == 0 else 'elif'} op == {number}:")
                for _ in range(self.pick(1, 1, 2)):
                    self.statement(4)
        for _ in range(self.random.randrange(1, 5)):
            self.statement(3)
        self.line(3, "s += i & 3")
        self.line(2, "return s * 1000 + length(own) + length(code) + length(more)")

    def write(self):
        other = self.types["self.others"]
        self.lines.append(HEAD)
        self.line(0, "Machine:")
        self.line(1, "public stack = [int]")
        self.line(1, f"others = [{other}]")
        self.line(1, "at = 0")
        self.line(1, "cells = [0; 8]")
        self.line(1, "help(s=int):")
        for _ in range(2):
            stack = self.pick("self.stack", "self.others")
            self.line(2, self.pick(self.put(stack, "s"), f"if length({stack}) > 3:\n            _ = {stack}.pop()"))
        names = [f"f{number}" for number in range(8)]
        for name in names:
            self.function(name)
        self.line(1, "sum() -> int:")
        self.line(2, "s = self.at")
        for stack in ("self.stack", "self.others"):
            self.line(2, f"for i in range(length({stack})):")
            self.line(3, f"s = (s * 31 + {self.read(stack, '[i]')}) % 1000003")
        self.line(2, "return s")
        self.line(0, "Main:")
        self.line(1, "init(args=[string]):")
        self.line(2, "code = [0, 1, 2, 3, 1, 4, 2]")
        for name in names:
            self.line(2, f"m{name} = {self.pick('', '&')}Machine()")
            for n in (0, 3, 60):
                more = self.pick("[1, 2, 3]", "[1, 2, 3]", "code.copy()", f"m{name}.stack")
                self.line(2, f"print(m{name}.{name}({n} + length(args), code, {more}), m{name}.sum())")


sys.exit(main(StackWriter))
