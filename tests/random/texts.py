#!/usr/bin/env python3
"""texts.py, used as `programs.py`: writes programs whose functions make texts of each other's texts, change what the
others read, and keep what they return."""

import re
import sys

from writer import Writer, main, quoted

FUNCTIONS = 7


class TextWriter(Writer):
    known = 0  # functions that may be called

    def number(self):
        return self.pick("n", "n", "n % 7", "-n", "n * 1000003", "length(text)", "self.count", "length(self.kept)")

    def call(self):
        if self.known == 0:
            return "text"
        name = f"f{self.random.randrange(self.known)}"
        return f"self.{name}({self.number()}, {self.pick('text', 'text', 'text', 'word', 'self.kept', quoted('é'))})"

    def part(self):
        return self.pick(self.call(), self.call(), self.call(), "text", "word", "self.kept", '"-"', '"longer than eight, by far"',
                         f"({self.pick(quoted(';'), 'word', self.call())} if n % 2 == 0 else {self.pick('text', quoted('!'), 'self.kept')})",
                         f"{self.pick('text', 'word', 'self.kept')}.slice({self.pick('n, n + 1', '0, 2', '-1, n', '3, 90')})", f"to_text({self.number()})", 'to_text(char("ü"))', "to_text(char(97 + abs(n % 26)))", '""')

    def sum(self, count=4):
        parts = [self.part() for _ in range(self.random.randrange(1, count + 1))]
        if self.chance(0.4):
            return 'f"' + "".join(self.pick("", ",", " ") + "{" + self.pick(part, self.number()) + "}" for part in parts
                                  if '"' not in part) + '."'
        return " + ".join(parts)

    def statement(self, depth, level=2):
        form = self.random.randrange(18)
        name = self.pick("word", "word", "word", "self.kept")
        if form < 6:
            self.line(depth, self.pick(f"{name} += {self.sum()}", f"{name} += {self.sum()}", f"{name}.append({self.sum(3)})"))
        elif form < 8:
            self.line(depth, f"{name} = {self.sum()}")
        elif form == 8:
            self.line(depth, self.pick(f"self.words.push({self.sum(3)})", "self.words.push(word)"))
        elif form == 9:
            self.line(depth, self.pick('word = ""', 'self.kept = ""', "self.kept = word", "word = self.kept", "word += word"))
        elif form == 10:
            self.line(depth, "self.count += 1", "if self.count > 400:", '    return "end"')
        elif form == 11:
            self.line(depth, "if length(word) > 60:", f"    {self.pick('word.truncate(9)', 'word = word.slice(3, 20)')}")
            self.line(depth, f"{name} = {name}.slice({self.pick('1', 'n % 5', 'length(word) / 2')}, {self.pick(f'length({name})', 'n', '40')})")
        elif form == 17:
            self.line(depth, f"{name} = {name}.slice(0, {self.pick('n', '3', 'length(word) / 2')}) + {self.pick('', self.part() + ' + ')}{name}.slice({self.pick('n + 1', '3', '4', 'n')}, length({name}))")
        elif form == 16:
            self.read_bytes(depth, level)
        elif form == 12 and level > 0:
            if self.chance(0.3):
                self.line(depth, "if n % 3 == 1:", f"    return {self.sum()}")
            else:
                self.line(depth, "self.count += 2")
        elif level > 0:
            if self.chance(0.25):
                part = self.fresh("part")
                self.line(depth, f"for {part} in [{self.sum(2)}, {self.part()}, {self.pick('word', 'self.kept', 'text')}]:")
                self.line(depth + 1, self.pick(f"word = {part}", f"self.kept = {part}", f"if length({part}) < 40:\n{'    ' * (depth + 2)}word += {part}"))
            else:
                self.line(depth, self.pick("if n % 2 == 0:", "if length(word) > 5:", "for _ in range(abs(n) % 4):", "for _ in text.slice(0, 3):"))
            for _ in range(self.random.randrange(1, 4)):
                self.statement(depth + 1, level - 1)
        else:
            self.line(depth, "self.count += 1")

    def read_bytes(self, depth, level):
        """What the text was when its bytes were asked for counts, whatever happens to it meanwhile."""
        source = self.pick("word", "word", "text", "self.kept", "word.slice(0, 5)", f"({self.sum(2)})")
        name, byte = self.fresh("bytes"), self.fresh("byte")
        if self.chance(0.5):
            self.line(depth, f"for {byte} in {source}.bytes():", f"    self.count += int({byte}) & 3")
        else:
            self.line(depth, f"{name} = {source}.bytes()")
            if self.chance(0.2):
                self.line(depth, "if n == 2:", f"    {name} = {self.pick('word', 'self.kept')}.bytes()")
            if self.chance(0.1):
                self.line(depth, f"{name}.push(7)")
            if level > 0:
                self.statement(depth, level - 1)
            self.line(depth, f"for {byte} in range(length({name})):", f"    self.count += int({name}[{byte}]) & 3")
        if level > 0 and self.chance(0.5):
            self.line(depth + 1, "if length(word) + length(self.kept) < 200:")
            self.statement(depth + 2, level - 1)

    def function(self, number):
        self.known = number
        start = len(self.lines)
        self.line(1, f"f{number}(n=int, text=string) -> string:")
        self.line(2, "self.count += 1", "if self.count > 3000 or length(self.kept) + length(text) > 300:", '    self.kept = "k"', '    return "stop"')
        self.line(2, f'word = {self.pick(quoted(""), quoted(""), quoted(""), "text", "self.kept", quoted("w"))}')
        for _ in range(self.random.randrange(0, 5)):
            self.statement(2)
        if self.chance(0.3):
            self.known = number + 1
            self.line(2, "if n > 0 and n < 50:", f"    return {self.pick('word + ', '')}self.f{number}(n / 2, word.slice(0, 9)){self.pick(' + text', '')}")
        result = self.pick("word", "word", self.sum(), self.sum(), "word + " + self.sum(), f"{self.sum(2)} if n % 3 == 0 else {self.part()} if n > 5 else word")
        if not any(re.search(r"(?<!^)\bword\b", line.strip()) for line in self.lines[start:] + [f" {result}"]):
            result = "word"
        self.line(2, f"return {result}", "")

    def write(self):
        self.line(0, "Maker:")
        self.line(1, 'public kept = "kept"', "public count = 0", "public words = [string]", "")
        for number in range(FUNCTIONS):
            self.function(number)
        self.line(0, "Main:")
        self.line(1, "init(args=[string]):")
        self.line(2, "maker = Maker()", "sum = 0")
        for number in range(FUNCTIONS):
            self.line(2, 'for n in [0, 1, -3, 17, 1000000]:')
            self.line(3, f'text = maker.f{number}(n, "a{number}")', "maker.count = 0",
                      "sum = (sum * 31 + length(text) + length(maker.kept)) % 1000003", "print(text.slice(0, 200), length(text), maker.kept.slice(0, 90))")
        self.line(2, "print(sum, length(maker.words))", "for word in maker.words:", "    sum = (sum * 31 + length(word)) % 1000003", "print(sum, length(args))")


if __name__ == "__main__":
    sys.exit(main(TextWriter))
