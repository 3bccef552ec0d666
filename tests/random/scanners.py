#!/usr/bin/env python3
"""scanners.py, used as `programs.py`: writes programs whose objects read a text letter by letter while they move
positions, sums and elements that they keep. Many look at the same letter more than once."""

import sys

from writer import Writer, main

LETTERS = ["a", "b", "(", ")", " ", "é", "7"]
START = """Part:
    public at = 0
    public sum = 0
Scanner:
    public text = ""
    public letters = [char]
    public at = 0
    public sum = 0
    public steps = 0
    public marks = [3, 1, 4]
    public part = Part()
    init(text=string):
        self.text = text
        self.letters = text.characters()
    peek() -> char:
        return self.{source}[self.at] if self.at >= 0 and self.at < length(self.{source}) else char(0)
    next() -> char:
        c = self.peek()
        self.at += 1
        return c
    put(c=char):
        if self.at >= 0 and self.at < length(self.letters):
            self.letters[self.at] = c
    take(c=char) -> bool:
        if self.peek() != c:
            return false
        self.at += 1
        return true
    kind(mark=int, other=int) -> int:
        if self.at >= 0 and self.at < length(self.{source}):
            if self.{source}[self.at] == char("b"):
                self.part.sum = mark
                return 1
            self.part.sum = other
            return 2
        return 0
    goes_on() -> bool:
        self.steps += 1
        return self.steps < 300
"""


class ScannerWriter(Writer):
    def letter(self):
        return f'char("{self.pick(*LETTERS)}")' if self.chance(0.9) else f"char({self.pick(0, 97, 233, 98)})"

    def field(self):
        return self.pick("self.at", "self.at", "self.sum", "self.part.at", "self.part.sum", "other.at", "other.sum",
                         "self.marks[self.sum % 3]", "local")

    def number(self):
        return self.pick(self.field(), self.field(), str(self.random.randrange(5)), "int(self.peek())",
                         f"({self.kind()} * 5 + {self.kind()} * 3) % 1009",
                         f"({self.field()} {self.pick('+', '-', '*')} {self.field()}) % 1009", "length(self.text)")

    def kind(self):
        return f"(self.kind({self.random.randrange(9)}, {self.pick('self.sum', 3, 4)}) + self.part.sum)"

    def condition(self, depth=0):
        if depth < 2 and self.chance(0.3):
            return f"({self.condition(depth + 1)} {self.pick('and', 'or')} {self.condition(depth + 1)})"
        return self.pick(f"self.peek() {self.pick('==', '!=', '>=', '<')} {self.letter()}",
                         f"self.at < length(self.text) and self.text[self.at] {self.pick('==', '!=')} {self.letter()}",
                         f"{self.field()} {self.pick('<', '==', '>')} {self.number()}", f"self.take({self.letter()})")

    def statement(self, depth, level, loops):
        form = self.random.randrange(12)
        if form < 5:
            self.line(depth, f"{self.field()} {self.pick('+=', '+=', '-=', '=')} {self.number()}")
        elif form < 7 or level == 0:
            self.line(depth, "self.at += 1")
        elif form == 7:
            put = f"self.put({self.letter()})"
            self.line(depth, self.pick("_ = self.next()", put, put, "self.part.at += 1", "self.steps += 1",
                                       "other.part = self.part", "self.part = other.part"))
        elif form == 8 and loops:
            self.line(depth, self.pick("break", "continue") if self.chance(0.5) else f"if {self.condition()}:")
            if self.lines[-1].endswith(":"):
                self.line(depth + 1, self.pick("break", "continue", "return self.sum"))
            else:
                self.lines[-1] = "    " * depth + "self.sum += 1"
        elif form < 10:
            self.line(depth, f"if {self.condition()}:")
            self.block(depth + 1, level - 1, loops)
            if self.chance(0.5):
                self.line(depth, "else:")
                self.block(depth + 1, level - 1, loops)
        else:
            self.line(depth, f"while self.goes_on() and {self.condition()}:")
            self.block(depth + 1, level - 1, True)

    def block(self, depth, level, loops=False):
        for _ in range(self.random.randrange(1, 4)):
            self.statement(depth, level, loops)

    def write(self):
        self.lines = START.replace("{source}", self.pick("text", "letters")).splitlines()
        names = [f"read{i}" for i in range(self.random.randrange(1, 4))]
        for i, name in enumerate(names):
            self.line(1, f"{name}(other=Scanner) -> int:")
            self.line(2, "local = 1")
            self.line(2, f"while self.goes_on() and {self.condition()}:")
            self.block(3, 3, True)
            for called in names[:i]:
                self.line(2, f"if {self.condition()}:")
                self.line(3, f"local += self.{called}({self.pick('other', 'Scanner(self.text)')})")
            self.block(2, 2)
            self.line(2, "return local + self.sum")
        self.line(0, "Main:")
        self.line(1, "init(args=[string]):")
        for text in ("a(b 7)a b", "aé(b)éa7", "", "bbbbbbaaaa((((    7777"):
            self.line(2, f'for name in ["{text}", "{text}{self.pick(*LETTERS)}"]:')
            self.line(3, "scanner = Scanner(name)")
            self.line(3, 'other = Scanner("b")')
            for name in names:
                self.line(3, f"print(scanner.{name}(other), scanner.at, scanner.sum, scanner.steps, scanner.marks)")
                self.line(3, "print(scanner.part.at, scanner.part.sum, other.at, other.sum, other.part.at)")
                self.line(3, "scanner.steps = 0")


sys.exit(main(ScannerWriter))
