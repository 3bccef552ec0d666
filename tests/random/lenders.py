#!/usr/bin/env python3
"""lenders.py, used as `programs.py`: writes short functions that look at parts of texts, and make texts of them, while
other names of the same texts grow, shrink or end."""

import sys

from writer import Writer, main, quoted

START = """Main:
    t = "one two three"
    u = "letters in u, with ä and ö"
    list = ["first letter", "second letter"]

    id(text=string) -> string:
        return text
    longer(text=string) -> string:
        text += "longer"
        return text
    set(text=string):
        self.t = text
    eat(text=string) -> int:
        self.u = text
        self.u += "eaten"
        return length(text)
    sum(part=string) -> int:
        s = 0
        for x in part:
            s = (s * 7 + int(x)) & 0xffff
        return s
    total(bytes=[u8]) -> int:
        s = 0
        for x in bytes:
            s = (s * 5 + int(x)) & 0xffff
        return s

    # These make texts, which others append.
    spaced(part=string) -> string:
        out = ""
        for x in part:
            out += to_text(x)
            out += "."
        return out
    shown(n=int, bytes=[u8]) -> string:
        out = ""
        for x in bytes:
            out += to_text(int(x) + n)
        return out
    joined(part=string, other=string) -> string:
        return self.spaced(part) + to_text(length(other)) + self.spaced(other)
    marked(part=string, n=int) -> string:
        if part == "ter":
            return "TER"
        return f"<{length(part)}:{self.sum(part)}>{n}"

    reset():
        self.t = "one two three"
        self.u = "letters in u, with ä and ö"
        self.list = ["first letter", "second letter"]
"""
FUNCTIONS = 40


class LenderWriter(Writer):
    def text(self):
        return self.pick("c", "c", "d") if self.chance(0.8) else self.pick("a", "b", "self.t", "self.u", "self.list[0]", "list[0]")

    def place(self):
        return self.pick("n", "n", "1", "2", "0", "n + 3", "9", "-1")

    def part(self):
        text = self.text()
        return f"{text}.slice({self.place()}, {self.pick('99', f'length({text})', 'n + 5', '7', '12', '30')})"

    def made(self):
        part = self.pick(*self.parts, self.part())
        return self.pick(f"self.spaced({part})", f"self.spaced({part})", f"self.shown(n, {part}.bytes())", f"self.joined({part}, {self.part()})",
                         f"self.marked({part}, n)", f"self.marked({part}, n) + self.spaced({self.part()})", f'f"{{self.spaced({part})}}{{n}}{{{self.text()}}}"')

    def new(self):
        return self.made() if self.chance(0.4) else self.pick(
            self.text(), self.text(), self.part(), f"{self.text()} + {self.text()}", f'{self.text()} + "x"', 'to_text(n) + "letters, quite many of them"',
            f"self.id({self.text()})", f"self.longer({self.text()})")

    def change(self):
        if self.chance(0.5):
            return f"{self.pick('c', 'c', 'd')} {self.pick('+=', '+=', '+=', '=')} {self.pick(self.made(), self.made(), self.new())}"
        target, new = self.text(), self.new()
        forms = [f"{target} = {new}", f"{target} += {new}", f"list.push({new})", f"self.list.push({new})", "list = self.list", f"self.list = [{new}]",
                 f"list = [{new}, {self.text()}]", f"self.set({new})", f"s += self.eat({new})", "c, d = d, c", "self.t, self.u = self.u, self.t"]
        if "[" not in target:
            forms += [f"{target}.truncate(length({target}) / 2)", f"{target}.insert(0, {new})", f'{target}.replace("e", "EEE")', f"{target}.append({new})"]
        return self.pick(*forms)

    def use(self, depth, part):
        known = self.pick("ter", "lett", "t", "", "grown by", "ä", "tt", "one", "ne t")
        self.line(depth, *self.pick([f"s = (s * 3 + self.sum({part})) & 0xffffff"], [f"s = (s * 3 + self.total({part}.bytes())) & 0xffffff"], [f"s += length({part})"],
                                    [f'if {part} == "{known}":', f"    s += {self.random.randrange(99)}"],
                                    [f"for x in {part}{self.pick('', '.bytes()')}:", "    s = (s * 5 + int(x)) & 0xffffff", f"    {self.pick('s += 1', 'self.t = to_text(s)', 'c = to_text(s)', 'd = c')}"]))

    def function(self, name):
        self.parts = []
        self.line(1, f"{name}(a=string, b=string, n=int) -> int:", "    s = n", f"    c = {self.pick('a', 'a + b', quoted('some letters in it'))}",
                  f"    d = {self.pick('c', 'b', quoted(''), 'to_text(n)')}", f"    list = [{self.pick('a', 'b', 'self.t')}, {self.pick('b', 'self.u')}]")
        depth = 2
        if self.chance(0.3):
            self.line(2, "for i in range(n + 2):", "    s += i")
            depth = 3
        for i in range(self.random.randrange(1, 3)):
            self.line(depth, *(self.change() for _ in range(self.random.randrange(3))), f"part{i} = {self.part()}")
            self.parts.append(f"part{i}")
            self.line(depth, *(self.change() for _ in range(self.random.randrange(3))))
            for _ in range(self.random.randrange(1, 4)):
                self.use(depth, f"part{i}")
            self.line(depth, *(self.change() for _ in range(self.random.randrange(2))))
        if depth == 3:
            self.line(3, "if length(c) + length(d) + length(self.t) + length(self.u) > 2000:", "    break")
        self.line(2, "return s + length(list) + self.sum(c) + self.sum(d)")

    def write(self):
        self.lines = START.splitlines()
        for i in range(FUNCTIONS):
            self.function(f"f{i}")
        self.line(1, "init(args=[string]):", "    for n in range(length(args), 5):")
        for i in range(FUNCTIONS):
            call = f"self.f{i}({self.pick('self.t', 'self.u', 'self.list[0]', 'to_text(n)')}, {self.pick('self.t', 'self.u')}, n)"
            self.line(3, f"print({i}, {call}, self.t.slice(0, 50), self.sum(self.u), length(self.list))", "self.reset()")


sys.exit(main(LenderWriter))
