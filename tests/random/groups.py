#!/usr/bin/env python3
"""groups.py, used as `programs.py`: writes short functions that compute four or two numbers alike, for fields and
elements side by side, and need the same numbers, sums and products in several such groups."""

import re
import sys

from writer import Writer, main

QUADS = [[f".{part}.{field}" for field in "xyzw"] for part in "pqr"] + [[f".s[{4 * i + j}]" for j in range(4)] for i in range(3)]
ORDINARY = {"f32": ["0.0", "1.0", "-1.5", "0.25", "3.0"], "float": ["0.0", "1.0", "-1.5", "0.1", "3.0"],
            "i32": ["0", "1", "-3", "7", "65537"], "u32": ["0", "1", "3", "7", "4294967295"]}


class GroupWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.type = self.pick("f32", "f32", "i32", "u32", "float")
        self.signs = "+-*+-*+-*+-*/" if self.type in ("f32", "float") else "+-*^&|+*<>"
        self.singles, self.groups, self.free, self.place = [], [], [], ""

    def literal(self):
        return f"{self.type}({self.pick(*ORDINARY[self.type])})"

    def quad(self):
        """Places side by side. What has been written stays as it is, mostly."""
        if self.place and self.chance(0.25):
            base = self.pick("a", "b")
            return [f"{base}.s[{self.place} + {i}]" for i in range(4)]
        if self.free and self.chance(0.9):
            return self.free.pop(self.random.randrange(len(self.free)))
        base = self.pick("a", "b")
        return [base + end for end in self.pick(*QUADS)]

    def leaf(self):
        form = self.random.randrange(8)
        if form < 3 and self.singles:
            return [self.pick(*self.singles)] * 4
        if form < 5 and self.groups:
            group = list(self.pick(*self.groups))
            if self.chance(0.2):
                self.random.shuffle(group)
            return group
        if form == 5:
            return [self.literal()] * 4 if self.chance(0.5) else [self.literal() for _ in range(4)]
        base = self.pick("a", "b")
        return [base + end for end in self.pick(*QUADS)] if self.chance(0.8) else self.quad()

    def tree(self, level):
        if level == 0:
            return self.leaf()
        first, second, sign = self.tree(level - 1), self.tree(self.random.randrange(level)), self.pick(*self.signs)
        if sign in "<>":
            bits = self.random.randrange(32)
            return [f"({x} {sign * 2} {bits})" for x in first]
        if self.chance(0.1):
            sign, first = "-", [self.literal()] * 4
        return [f"({x} {sign} {y})" for x, y in zip(first, second)]

    def single(self, depth):
        name = self.fresh("k")
        self.line(depth, f"{name} = {self.tree(self.pick(1, 1, 2))[0]}")
        self.singles.append(name)

    def group(self, depth):
        """A group that is computed, perhaps kept in locals, and stored."""
        values, lanes = self.tree(self.pick(0, 0, 1, 1, 2, 2, 3)), self.pick(4, 4, 4, 3, 2)
        if self.chance(0.2):
            self.single(depth)
            values = [self.singles[-1]] * 4
        if self.chance(0.4):
            names = [self.fresh("v") for _ in range(4)]
            for name, value in zip(names, values):
                self.line(depth, f"{name} = {value}")
            self.groups.append(names)
            values = names
            lanes = 4
            if self.chance(0.3):
                self.pick(self.single, self.group)(depth)
        places = self.quad()
        order = list(range(lanes))
        if self.chance(0.1):
            self.random.shuffle(order)
        for i in order:
            self.line(depth, f"{places[i]} {'=' if self.chance(0.97) else '+='} {values[i]}")
        if self.chance(0.05):
            self.line(depth, f"{self.pick('a', 'b')}{self.pick(*QUADS)[self.random.randrange(4)]} += 1")

    def arms(self, depth):
        singles, groups = len(self.singles), len(self.groups)
        self.line(depth, self.pick("if n & 1 == 0:", f"if {self.tree(1)[0]} {self.pick('<', '>', '==')} {self.literal()}:"))
        for second in (False, True):
            for _ in range(self.pick(1, 1, 2)):
                self.group(depth + 1)
            del self.singles[singles:], self.groups[groups:]
            if second or self.chance(0.4):
                return
            self.line(depth, "else:")

    def loop(self, depth):
        count, names, turn = self.pick(4, 4, 4, 8), [], self.fresh("t")
        for values in [self.leaf() for _ in range(count // 4)]:
            names.append([self.fresh("s") for _ in range(4)])
            for name, value in zip(names[-1], values):
                self.line(depth, f"{name} = {value}")
        self.line(depth, f"for {turn} in range({self.pick('n', 'n', '3', '1', '5')}):")
        self.line(depth + 1, f"n ^= {turn} & 1")
        singles, groups, outer = len(self.singles), len(self.groups), self.place
        self.groups += names
        self.place = turn
        if self.chance(0.3):
            self.single(depth + 1)
        if depth < 4 and self.chance(0.25):
            self.loop(depth + 1)
        for group in names:
            for name, value in zip(group, self.tree(self.pick(1, 2))):
                self.line(depth + 1, f"{name} {self.pick('+=', '+=', '+=', '=') if self.chance(0.1) else '+='} {value}")
            if self.chance(0.1):
                self.line(depth + 1, f"if {group[1]} == {self.literal()}:", f"    {self.pick('break', 'continue', group[2] + ' += 1')}")
        if self.chance(0.4):
            self.group(depth + 1)
        del self.singles[singles:], self.groups[groups:]
        self.place = outer
        for group in names:
            for place, name in zip(self.quad(), group):
                self.line(depth, f"{place} = {name}")
        self.groups += names

    def function(self, name):
        self.line(1, f"{name}(a=&Big, b=&Big, k={self.type}, start=int):")
        self.singles, self.groups, self.place = ["k"], [], ""
        self.free = [[name + end for end in quad] for name in "ab" for quad in QUADS]
        self.line(2, "n = start & 3")
        first = len(self.lines)
        for _ in range(self.random.randrange(2, 7)):
            self.pick(self.single, self.group, self.group, self.group, self.arms, self.loop)(2)
        self.line(2, f"b.last = {self.type}(n) + {self.pick(*self.singles)}")
        self.read_all(first)

    def read_all(self, first):
        """Locals that nobody reads are errors."""
        text = "\n".join(self.lines[first:])
        for at in range(len(self.lines) - 1, first - 1, -1):
            found = re.match(r"( *)([kvs]\d+) = ", self.lines[at])
            if found and not re.search(rf"(?<!^)(?<!    ){found[2]}\b", text):
                self.lines.insert(at + 1, f"{found[1]}b.last -= {found[2]}")

    def write(self):
        self.line(0, "Quad:", *(f"    public {field} = {self.type}({i + 1})" for i, field in enumerate("xyzw")))
        self.line(0, "Big:", *(f"    public {part} = Quad()" for part in "pqr"), f"    public s = [{self.type}(2); 12]", f"    public last = {self.type}(0)")
        self.line(1, f"number(value={self.type}) -> string:")
        self.line(2, 'return "nan" if value != value else f"{value.bits()}"' if self.type in ("f32", "float") else 'return f"{value}"')
        self.line(1, "show():")
        for quad in QUADS:
            self.line(2, f"print({', '.join(f'self.number(self{end})' for end in quad)})")
        self.line(2, "print(self.number(self.last))")
        self.line(0, "Main:")
        names = [f"f{i}" for i in range(8)]
        for name in names:
            self.function(name)
        self.line(1, "init(args=[string]):")
        self.line(2, "a = &Big()", "b = &Big()", f"for i in range({self.pick(2, 3)}):", f"    k = {self.type}(i + length(args))")
        for name in names:
            self.line(3, f"self.{name}({self.pick('a, b', 'a, b', 'b, a', 'a, a')}, k + {self.pick('0', '1', '3')}, i)", "a.show()", "b.show()")


sys.exit(main(GroupWriter))
