#!/usr/bin/env python3
"""slices.py, used as `programs.py`: writes programs that look at parts of texts, and at their bytes, by themselves and
through functions, while the texts grow, end and get other names."""

import sys

from writer import Writer, main

START = """Main:
    text = "one, zwö, three"
    kept = ""
    stored = [u8]
    words = ["alpha", "", "b", "gämma", "a longer word than others"]
    steps = 0

    # These only read.
    letters(part=string) -> int:
        sum = length(part)
        for c in part:
            sum = (sum * 7 + int(c)) % 1009
        return sum
    mirrored(part=string) -> bool:
        for i in range(length(part) / 2):
            if part[i] != part[length(part) - 1 - i]:
                return false
        return true
    named(part=string) -> int:
        match part:
            case "a", "b":
                return 1
            case "one":
                return 2
            case "gä", "al":
                return 3
            case "three", "alpha":
                return 5
            case "e, zwö,":
                return 6
        return 4 if part == "" or part == self.kept else 0
    number(part=string) -> int:
        return part.to_int().or_default(-1)
    inner(part=string, i=int) -> int:
        return self.letters(part.slice(i, i + 3)) + self.sum(part.bytes())
    sum(bytes=[u8]) -> int:
        sum = 0
        for b in bytes:
            sum = (sum * 5 + int(b)) % 1009
        return sum + length(bytes)
    deep(i=int, part=string, bytes=[u8]) -> int:
        if i <= 0:
            return self.sum(bytes) * 3 + self.letters(part)
        return self.deep(i - 1, part.slice(0, i * 2), part.slice(1, i).bytes()) + length(part) + length(bytes)
    at(i=int, bytes=[u8]) -> int:
        return int(bytes[i]) if i < length(bytes) else -1

    # These do more.
    keep(part=string) -> int:
        self.kept = part
        return length(part)
    grow(part=string) -> int:
        self.text += "+"
        self.kept += "-"
        before = self.letters(part)
        if length(self.text) > 60:
            self.text = "short" + part.slice(0, 9)
        return before + self.letters(part)
    longer(part=string) -> int:
        part += "!"
        return self.letters(part)
    store(bytes=[u8]) -> int:
        self.stored = bytes
        return length(bytes)
    change(bytes=[u8]) -> int:
        if length(bytes) > 0:
            bytes[0] = 65
        bytes.push(66)
        return self.sum(bytes)
    goes_on() -> bool:
        self.steps += 1
        return self.steps < 40
"""


class SliceWriter(Writer):
    def source(self):
        return self.pick("text", "text", "line", "line", "self.text", "self.kept", "word", "other", "self.words[i % 5]", '"straße 12 ab"')

    def number(self):
        return self.pick("i", "i", "i + 1", "i + 2", "s % 5", "s % 9", "0", "-1", "3", "length(text)", "length(line) - 2", "100")

    def slice(self):
        return f"{self.source()}.slice({self.number()}, {self.number()})"

    def part(self):
        return self.pick("word", "word", "other", self.slice(), self.slice(), self.slice(), self.source())

    def bytes(self):
        return self.pick("bytes", "bytes", f"{self.slice()}.bytes()", f"{self.slice()}.bytes()", f"{self.source()}.bytes()")

    def value(self):
        text = [f"self.{name}({self.part()})" for name in ("letters", "letters", "named", "named", "number", "keep", "grow", "longer")]
        number = self.pick("i", "2", "s % 4", "s % 7")
        byte = [f"self.{self.pick('sum', 'sum', 'sum', 'store', 'change')}({self.bytes()})", f"self.at({number}, {self.bytes()})"]
        return self.pick(*text, *byte, *byte, f"self.inner({self.part()}, {number})", f"self.deep({number}, {self.part()}, {self.bytes()})",
                         f"length({self.part()})", f"length({self.bytes()})")

    def condition(self):
        known = self.pick('"a"', '"one"', '"ab"', '"three"', '"gä"', '""', '"alpha"', '", zwö, t"', "other", "line", "self.kept", self.slice())
        return self.pick(f"{self.part()} {self.pick('==', '==', '!=')} {known}", f"self.mirrored({self.part()})", f"{self.part()}.ends_with({known})",
                         f"{self.part()}.starts_with({known})", f"{self.value()} % 3 == 0", f"length({self.part()}) > 2", "s % 2 == 0")

    def statement(self, depth, level, loops):
        form = self.random.randrange(16)
        if form < 4:
            self.line(depth, f"s = (s * 3 + {self.value()}) % 1000003")
        elif form < 7:
            self.line(depth, f"{self.pick('word', 'word', 'other')} = {self.pick(self.slice(), self.slice(), self.part())}")
        elif form == 7:
            self.line(depth, f"bytes = {self.bytes()}")
        elif form == 8:
            self.line(depth, self.pick('text += "x"', f"text += {self.slice()}", 'line += to_text(s % 10)', "self.text += to_text(i)", "self.kept = text",
                                       "text = text.slice(1, length(text))", "word += to_text(i)", "bytes.push(u8(i))"))
            self.line(depth, "if length(text) > 80 or length(line) > 80:")
            self.line(depth + 1, 'text = "one two three"')
            self.line(depth + 1, "line = text.slice(2, 9)")
        elif form == 9:
            name = self.fresh("part")
            self.line(depth, f"{name} = {self.slice()}")
            for _ in range(self.random.randrange(1, 4)):
                self.line(depth, self.pick(f"s += self.{self.pick('letters', 'named', 'number', 'longer')}({name})", f"s += length({name})",
                                           f'if {name} == {self.pick(quote("one"), quote("a"), quote("tw"), "word")}:', f"for c in {name}:", f"for b in {name}.bytes():",
                                           f"s += self.sum({name}.bytes())", "text += to_text(i)"))
                if self.lines[-1].endswith(":"):
                    self.line(depth + 1, "s += " + ("int(c)" if "for c" in self.lines[-1] else "int(b)" if "for b" in self.lines[-1] else "5"))
            self.line(depth, f"s += length({name})")
        elif form == 10 and loops:
            self.line(depth, f"if {self.condition()}:")
            self.line(depth + 1, self.pick("break", "continue", "return s"))
        elif level == 0 or form < 12:
            self.line(depth, f"if {self.condition()}:")
            self.line(depth + 1, f"s = (s + {self.value()}) % 1000003")
        elif form < 14:
            self.line(depth, f"if {self.condition()}:")
            self.block(depth + 1, level - 1, loops)
            if self.chance(0.5):
                self.line(depth, "else:")
                self.block(depth + 1, level - 1, loops)
        elif self.chance(0.4):
            name = self.fresh("piece")
            self.line(depth, f"for {name} in {self.part()}.split({self.pick(quote(' '), quote(','), quote('o'), quote('ö'), quote(', '), quote('a'))}):")
            self.line(depth + 1, f"s += {self.pick('length', 'self.number', 'self.letters')}({name})")
            for _ in range(self.random.randrange(3)):
                self.line(depth + 1, self.pick(f"s += self.{self.pick('letters', 'named', 'number', 'number', 'grow', 'keep', 'longer')}({name})", f"s += length({name})",
                                               f"s += {name}.to_int().or_default(1) % 1009", f"s += self.sum({name}.bytes())", f"word = {name}", 'line += "o"'))
            self.line(depth + 1, "if not self.goes_on():")
            self.line(depth + 2, "break")
            self.block(depth + 1, level - 1, True)
        else:
            name = self.fresh("sign")
            self.line(depth, self.pick("while self.goes_on():", f"for {name} in {self.bytes()}:", f"for {name} in {self.part()}:"))
            if "for" in self.lines[-1]:
                self.line(depth + 1, f"s += int({name})")
                self.line(depth + 1, "if not self.goes_on():")
                self.line(depth + 2, "break")
            self.block(depth + 1, level - 1, True)

    def block(self, depth, level, loops=False):
        for _ in range(self.random.randrange(1, 5)):
            self.statement(depth, level, loops)

    def write(self):
        self.lines = START.splitlines()
        names = [f"f{number}" for number in range(8)]
        for name in names:
            self.line(1, f"{name}(line=string, s=int) -> int:")
            self.line(2, f"text = {self.pick('line', 'self.text', quote('abcabc') + ' + to_text(s)')}")
            self.line(2, f"word = {self.pick(quote(''), self.pick('line', 'text') + '.slice(1, 4)')}")
            self.line(2, "other = line")
            self.line(2, "bytes = line.bytes()")
            self.line(2, f"for i in range({self.pick(3, 9, 'length(line)')}):")
            self.line(3, "s += i")
            self.block(3, 2, True)
            self.line(2, "self.steps = 0")
            self.line(2, "return s + self.letters(word) + self.letters(other) + self.sum(bytes) + length(text)")
        self.line(1, "init(args=[string]):")
        for line in ("", "o", "one two three", "ööö 12 ✓ b", "a longer line, as long as it takes to fill the first buffer"):
            for name in names:
                self.line(2, f'print(self.{name}("{line}", {self.random.randrange(100)} + length(args)), self.text, self.kept, self.stored)')


def quote(text):
    return f'"{text}"'


sys.exit(main(SliceWriter))
