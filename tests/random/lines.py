#!/usr/bin/env python3
"""lines.py, used as `programs.py`: writes programs whose loops put lines together from numbers of all sizes and types,
letters and short texts, in several variables at once, which they read, hand on, join to themselves and empty now and
then."""

import sys

from writer import Writer, main, quoted

TYPES = ["int", "int", "i8", "i16", "i32", "u8", "u16", "u32", "u64"]


class LineWriter(Writer):
    def number(self):
        return self.pick("i", "i", "s", "s", "s % 10", "s & 1", "s % 100", "-i", "i - 5", "s * s", "s * s * s * 7919", "edges[i % length(edges)]", "-edges[s % length(edges)]",
                         "edges[s % length(edges)] - 1", "i * 1000000007", "length(line)", "self.total", f"{self.pick(*TYPES)}(s * {self.pick(1, 77, 100003)})",
                         f"{self.pick(*TYPES)}(edges[i % length(edges)])")

    def text(self):
        return self.pick('","', '", "', '"-"', '" = "', '"é"', '"longer than eight"', '"\\n"', '""', "name", "to_text(letter)", "to_text(letter)", f"{self.pick('line', 'other', 'self.kept')}.slice(0, {self.pick(1, 7, 30)})",
                         "to_text(s % 2 == 0)", "self.two(s)", "self.two(i)", '("#" if s % 3 == 0 else ".")', "name.slice(i % 4, i % 9)")

    def part(self):
        return f"to_text({self.number()})" if self.chance(0.6) else self.text()

    def append(self, name):
        parts = [self.part() for _ in range(self.pick(1, 1, 2, 2, 3, 5))]
        form = self.random.randrange(6)
        if form == 0:
            return f"{name} = {name} + " + " + ".join(parts)
        if form < 3:
            inner = [self.number() for _ in parts]
            return f'{name} += f"' + "".join(self.pick("", ",", " ", "x=") + "{" + number + "}" for number in inner) + self.pick('"', ';"')
        return f"{name} += " + " + ".join(parts)

    def statement(self, depth, level=2):
        form = self.random.randrange(20)
        name = self.pick("line", "line", "line", "line", "other", "other", "self.kept")
        if form < 10:
            self.line(depth, self.append(name))
        elif form == 10:
            self.line(depth, f"if length(line) + length(other) + length(self.kept) < {self.pick(50, 900)}:", f"    {name} += {self.pick('line', 'other', 'self.kept')}")
        elif form == 11:
            self.line(depth, f"{name} = {self.pick(quoted(''), 'line', 'other', 'self.kept', f'to_text({self.number()})')}")
        elif form == 12:
            self.line(depth, f"s = (s * 31 + length({name})) % 1000003")
        elif form == 13:
            self.line(depth, self.pick("if length(lines) < 9:\n" + "    " * (depth + 1) + self.pick("lines.push(line)", "lines.push(other)"), "self.put(s)", "line, other = other, line", f"lines.push(to_text({self.number()}))"))
        elif form == 14:
            self.line(depth, f"if i == {self.random.randrange(60)}:", f"    {self.pick('break', 'continue', 'return line + other')}")
        elif level > 0:
            loop = self.fresh("j")
            self.line(depth, self.pick("if s % 3 == 0:", "if i % 2 == 1:", "if s > 500000:", f"for {loop} in range(s % 6):", f"for {loop} in range(3):", f"if length({name}) > 40:"))
            if "for" in self.lines[-1]:
                self.line(depth + 1, f"line += to_text({loop}{self.pick('', ' * 37', ' + s')}){self.pick('', ' + quoted'.replace('quoted', quoted(' ')))}")
            for _ in range(self.random.randrange(1, 4)):
                self.statement(depth + 1, level - 1)
            if "if" in self.lines[-1] and self.chance(0.3):
                self.line(depth, "s += 1")
        else:
            self.line(depth, f"s = (s * 7 + {self.pick('i', '1', '12345')}) % 1000003")

    def function(self, name):
        self.line(1, f"{name}(name=string, s=int, edges=[int]) -> string:")
        self.line(2, f"line = {self.pick(quoted(''), quoted(''), quoted(''), 'name', quoted('['), 'to_text(s)', 'self.kept')}")
        self.line(2, f"other = {self.pick(quoted(''), quoted(''), 'line', 'name')}", "lines = [string]", 'letter = char("a")')
        self.line(2, f"for i in range({self.pick('s % 70', '60', '7', 'length(edges)', 's % 300')}):")
        self.line(3, "s = (s * 5 + i) % 1000003")
        if self.chance(0.5):
            self.line(3, "letter = char(97 + s % 26)")
        for _ in range(self.random.randrange(1, 6)):
            self.statement(3)
        self.line(3, "if length(line) + length(other) + length(self.kept) > 3000:", f"    {self.pick('break', 'line = other.slice(0, 5)')}", "    self.kept = \"k\"", "    other = \"o\"")
        self.line(2, 'return f"{line}|{other}|{self.kept}|{length(line)}|{length(other)}|{s}|{letter}|{"," in line}|{lines}"'.replace('{"," in line}', "{length(lines)}"), "")

    def write(self):
        self.line(0, "Main:")
        self.line(1, 'kept = ""', "total = 0", "")
        self.line(1, "two(n=int) -> string:", '    return f"0{n % 10}" if n % 100 < 10 else to_text(n % 100)', "")
        self.line(1, "put(n=int):", "    self.total += n", f"    self.kept += {self.pick('to_text(n)', 'to_text(n % 10)', quoted('.'))}", "")
        names = [f"f{number}" for number in range(12)]
        for name in names:
            self.function(name)
        self.line(1, "init(args=[string]):")
        self.line(2, "edges = [0, 9, 10, 99, 100, 999, 1000, 9999, 10000, 99999, 100000, 999999, 1000000, 9999999, 10000000, 99999999, 100000000,",
                  "         4294967295, 9999999999, 10000000000, 9999999999999999, 10000000000000000, 9223372036854775807, -9223372036854775807 - 1]")
        self.line(2, 'for name in ["", "x", "seven77", "eight888", "öre", "a longer name, beyond all words"]:')
        for name in names:
            self.line(3, f"print(self.{name}(name, {self.random.randrange(1000)} + length(args), edges))", 'self.kept = ""', "self.total = 0")


if __name__ == "__main__":
    sys.exit(main(LineWriter))
