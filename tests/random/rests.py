#!/usr/bin/env python3
"""rests.py, used as `programs.py`: writes programs whose functions take letters off the front of texts, hand the rests to
each other and return them. Some rests grow, are kept, or are asked for letters that they no longer have."""

import sys

from writer import Writer, main, quoted

FUNCTIONS = 5
LETTERS = ["a", "b", " ", "1", "é", "("]
PARTS = ['"a"', '" "', '"ab"', '"é"', '"1"', '"(a"', '""', '"aé1"', "other", "self.kept", "text"]


class RestWriter(Writer):
    known = 0  # functions that may be called

    def letter(self):
        return f'char("{self.pick(*LETTERS)}")'

    def text(self):
        return self.pick("text", "text", "text", "text", "other", "self.kept", *self.more)

    def index(self, text):
        return self.pick("0", "0", "0", "0", "0", "1", "1", "n", f"length({text}) - 1", "2", "-1" if self.chance(0.2) else "0")

    def cut(self, text):
        start = self.pick("1", "1", "1", "1", "2", "n", "3", "0", "-1", "length(other)", "9000000000000000000")
        end = self.pick(*[f"length({text})"] * 8, "n + 3", "900", "length(other)", "-2")
        return f"{text}.slice({start}, {end})"

    def read(self, text):
        return f"{text}[{self.index(text)}]"

    def condition(self, depth=0):
        text = self.text()
        if depth < 2 and self.chance(0.25):
            return f"({self.condition(depth + 1)} {self.pick('and', 'and', 'or')} {self.condition(depth + 1)})"
        return self.pick(f"length({text}) {self.pick('> 0', '> 0', '> 0', '!= 0', '== 0', '>= 2', '< 3', '> n', '<= 1')}",
                         f"length({text}) > 0 and {text}[0] {self.pick('==', '!=', '<=')} {self.letter()}",
                         f"length({text}) > 0 and {text}[0] {self.pick('==', '!=', '<=')} {self.letter()}",
                         f"{text}.starts_with({self.pick(*PARTS)})", f"{text}.starts_with({self.pick(*PARTS)})",
                         f"{text} {self.pick('==', '!=')} {self.pick(*PARTS)}", f'{text} != ""',
                         f"{text}.slice({self.pick('0, 1', '0, n', '1, 3')}) == {self.pick(*PARTS)}",
                         f"{self.pick(*PARTS)} in {text}", f"n {self.pick('<', '>')} 2",
                         f"{text} < {self.pick(*PARTS)}",
                         f"{text}.find({self.pick(*PARTS)}).or_default(-1) {self.pick('> 0', '< 0', '== n')}")

    def number(self):
        text = self.text()
        return self.pick("n", "n + 1", f"length({text})", f"int({self.read(text)})" if self.chance(0.5) else "3",
                         f"{text}.find({self.pick(*PARTS)}).or_default(-1)", f"length({self.cut(text)})", self.call("int"))

    def argument(self):
        text = self.text()
        return self.pick(text, text, self.cut(text), self.cut(text), self.cut(text), f"{text}.slice(1, length({text}))",
                         f"{text}.slice(1, length({text}))", '"b(aé"', f"{text} + {quoted('a')}")

    def call(self, kind):
        names = [i for i in range(self.known) if self.kinds[i] == kind]
        if not names:
            return {"int": "2", "bool": "n > 1", "string": "other"}[kind]
        return f"self.f{self.pick(*names)}({self.argument()}, {self.argument()}, {self.pick('n', 'n - 1', '1')})"

    def statement(self, depth, level, loops=False):
        form, text = self.random.randrange(16), self.pick("text", "text", "text", "other", "self.kept", *self.more)
        if form < 5:
            self.line(depth, f"{text} = {self.cut(text)}")
        elif form == 5:
            self.line(depth, f"sum += {self.number()}")
        elif form == 6:
            self.line(depth, self.pick(f"{text} += {self.pick(quoted('b'), quoted('é1'), 'other')}", f"{text} = {self.text()}",
                                       f"{text} = {self.call('string')}", f"{text} = {self.argument()}"))
            self.line(depth, f"if length({text}) > 40:", f'    {text} = "a1"')
        elif form == 7:
            self.line(depth, self.pick(f"self.words.push({self.text()})", f"self.kept = {self.text()}", f"sum += int({self.read(self.text())})"))
        elif form == 8 and level > 0:
            name = self.fresh("rest")
            self.line(depth, f"{name} = {self.argument()}", f"sum += length({name})")
            self.more.append(name)
            for _ in range(self.random.randrange(1, 4)):
                self.statement(depth, level - 1, loops)
            self.more.remove(name)
        elif form == 9 and loops:
            self.line(depth, f"if {self.condition()}:", f"    {self.pick('break', 'continue')}")
        elif form < 12 and level > 0:
            self.line(depth, f"if {self.condition()}:")
            self.block(depth + 1, level - 1, loops)
            if self.chance(0.4):
                self.line(depth, "else:")
                self.block(depth + 1, level - 1, loops)
        elif form < 15 and level > 0:
            self.line(depth, f"while self.goes_on() and {self.condition()}:")
            self.block(depth + 1, level - 1, True)
        else:
            self.line(depth, "sum = (sum * 3 + 1) % 1000003")

    def block(self, depth, level, loops):
        for _ in range(self.random.randrange(1, 4)):
            self.statement(depth, level, loops)

    def function(self, number):
        kind = self.kinds[number]
        self.known = self.pick(number, FUNCTIONS)  # some call themselves and those behind them
        self.more = []
        self.line(1, f"f{number}(text=string, other=string, n=int) -> {kind}:")
        self.line(2, "sum = length(other)", "if not self.goes_on() or self.depth > 12:",
                  {"int": "    return n", "bool": "    return n > 1", "string": "    return text"}[kind], "self.depth += 1")
        if self.chance(0.5):
            self.line(2, f"if {self.condition()}:", "    self.depth -= 1", f"    return {self.call(kind)}")
        for _ in range(self.random.randrange(1, 5)):
            self.statement(2, 2)
        self.line(2, "self.total = (self.total * 7 + sum) % 1000003", "self.depth -= 1")
        result = {"int": self.pick("sum", self.number()), "bool": self.pick(self.condition(), self.call("bool")),
                  "string": self.pick("text", "text", "other", self.argument(), self.call("string"))}[kind]
        self.line(2, f"return {result}", "")

    def write(self):
        self.line(0, "Eater:")
        self.line(1, 'public kept = "kept (a1"', "public total = 0", "public words = [string]", "public steps = 0", "public depth = 0", "")
        self.line(1, "goes_on() -> bool:")
        self.line(2, "self.steps += 1", "return self.steps < 400", "")
        self.kinds = [self.pick("int", "bool", "string") for _ in range(FUNCTIONS)]
        for number in range(FUNCTIONS):
            self.function(number)
        self.line(0, "Main:")
        self.line(1, "init(args=[string]):")
        texts = ["", "a", " ab1(", "aaaabbbb 1111", "aéb((é", "ab ab ab ab ab ab ab ab ab ab"]
        self.random.shuffle(texts)
        self.line(2, f"for text in [{', '.join(map(quoted, texts))}]:")
        self.line(3, "eater = Eater()")
        for number in range(FUNCTIONS):
            self.line(3, f"print(eater.f{number}(text, {self.pick('text', quoted('a1'), quoted(' é'))}, {number}), eater.total, eater.kept, eater.words)",
                      "eater.steps = 0", "eater.depth = 0")
        self.line(2, "print(length(args))")


if __name__ == "__main__":
    sys.exit(main(RestWriter))
