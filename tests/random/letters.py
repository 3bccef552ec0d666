#!/usr/bin/env python3
"""letters.py, used as `programs.py`: writes programs whose loops let texts grow letter by letter, at their end or at
their start, look at them, hand them on and begin anew."""

import sys

from writer import Writer, main, quoted


class LetterWriter(Writer):
    def letter(self):
        return self.pick("c", "c", 'char("é")', "char(97 + (s & 15))", "char(97 + i % 26)", "line[i % length(line)]")

    def part(self):
        text = self.pick("line", "word", "other", "self.kept", '"0123456789"')
        return f"{text}.slice({self.pick('i, i + 1', 'i, i + 1', 's, s + 1', 'i % 5, i % 7 + 2', '-2, i', 'i, 300')})"

    def text(self):
        return self.pick(self.part(), self.part(), '"-"', '"ab"', '"longer than eight"', f"to_text({self.letter()})", f"to_text({self.letter()})",
                         "to_text(i)", "self.tail(line, i)", "other", "word")

    def statement(self, depth, level=2):
        form = self.random.randrange(18)
        name = self.pick("word", "word", "word", "other", "self.kept")
        if form < 8:
            added = self.text() if form < 2 else f"to_text({self.letter()})"
            more = f' + {self.pick(self.text(), "self.taken(i)")}' if form < 2 and self.chance(0.3) else ""
            forms = [f"{name} += {added}", f"{name} = {name} + {added}{more}"]
            if form < 5:
                forms.append(f'{name} = f"{{{name}}}{{{self.pick("i", "c", "other")}}}."')
            self.line(depth, self.pick(*forms))
            if form < 5:
                self.line(depth, f"if length({name}) > 200:")
                self.line(depth + 1, f"{name}.truncate(9)")
        elif form < 10:
            self.line(depth, f'{name} = {self.pick(quoted(""), quoted(""), "other", "to_text(c)")}')
        elif form == 10:
            self.line(depth, "words.push(word)")
            self.line(depth, 'word = ""')
        elif form == 11 and self.chance(0.6):
            self.line(depth, self.pick("if s & 1 == 1:", "if i % 3 == 0:", 'if c > char("m"):'))
            self.line(depth + 1, f'{name} += {self.pick(quoted("1"), f"to_text({self.letter()})")}')
            self.line(depth, "else:")
            self.line(depth + 1, f'{self.pick(name, name, name, "word")} += {self.pick(quoted("0"), quoted("é"), f"to_text({self.letter()})")}')
        elif form == 11:
            self.line(depth, f"s = (s * 31 + length({name})) % 1000003")
        elif form == 12:
            self.line(depth, f"word, {self.pick('other', 'self.kept')} = {self.pick('other', 'self.kept')}, word")
        elif form == 13:
            self.line(depth, f"{name} = self.longer({name}, i)")
        elif level > 0:
            self.line(depth, self.pick("if s % 3 == 0:", 'if c == char("o"):', f"if length({name}) > {self.pick(3, 12)}:",
                                       "for _ in line.slice(0, 3):", "for _ in range(s % 5):"))
            for _ in range(self.random.randrange(1, 4)):
                self.statement(depth + 1, level - 1)
        else:
            self.line(depth, "s = (s * 7 + i) % 1000003")

    def function(self, name):
        self.line(1, f"{name}(line=string, s=int) -> string:")
        self.line(2, 'word = ""')
        self.line(2, f"other = {self.pick(quoted(''), 'line', 'to_text(s)')}")
        self.line(2, "words = [string]")
        self.line(2, "i = 0")
        self.line(2, self.pick("for c in line:", "for c in line:", "for c in line + to_text(s):"))
        self.line(3, "s = (s * 5 + int(c)) % 1000003")
        for _ in range(self.random.randrange(1, 5)):
            self.statement(3)
        if self.chance(0.2):
            self.line(3, f"if s % {self.pick(5, 17)} == 3:")
            self.line(4, self.pick("break", "continue", "return word + other"))
        self.line(3, "i += 1")
        self.line(2, 'return f"{word}|{other}|{words}|{self.kept}|{s}"')

    def front(self):
        return self.pick("to_text(n % 10)", "to_text(n % base)", "to_text(n)", 'to_text(digits[n % length(digits)])', 'f"{n % base}"', 'f"{n & 7}"',
                         '"."', '"é"', '"ab"', '("1" if n % 2 == 1 else "0")', '("+" if n > 99 else "<=")', "to_text(char(n % 200 + 33))",
                         "to_text(u8(n & 15))", 'f"{digits[n & 15]}"', "self.pair(n)", "to_text(n > 5)", 'to_text(digits[n % 40])' if self.chance(0.05) else '"-"')

    def front_statement(self, depth, level=2):
        form = self.random.randrange(12)
        name = self.pick("text", "text", "text", "other")
        if form < 6:
            self.line(depth, self.pick(f"{name} = {self.front()} + {name}", f'{name} = f"{{digits[n % 36]}}{{{name}}}"'))
        elif form == 6:
            self.line(depth, self.pick(f'{name} += {self.pick(quoted(" "), name, "other")} + self.pair(n)', f'{name} += f"{{self.pair(n)}}{{{name}}}"',
                                       f"{name} += self.pair(n) + self.pair(length({name}))", f"{name}.insert(length({name}) / 2, self.pair(n))"))
            self.line(depth, f"if length({name}) > 400:")
            self.line(depth + 1, f"{name}.truncate(7)")
        elif form == 7:
            self.line(depth, self.pick(f"rounds += length({name})", f"{name} = {self.front()} + {self.front()} + {name}", f'{name} += "e"', f"other = {name}",
                                       f'{name} = ""', "text, other = other, text", f"if {name} == other:"))
            if self.lines[-1].endswith(":"):
                self.line(depth + 1, "rounds += 1")
        elif level > 0:
            self.line(depth, self.pick("if rounds % 3 == 0:", "if n % 7 < 3:", f"if length({name}) % 4 == 3:", "for _ in range(n % 4):", "while length(text) < n % 90:"))
            if "while" in self.lines[-1]:  # nothing else, which could make the text shorter
                self.line(depth + 1, f"text = {self.pick(quoted('0'), 'to_text(n % 10)')} + text")
                return
            for _ in range(self.random.randrange(1, 3)):
                self.front_statement(depth + 1, level - 1)
        else:
            self.line(depth, f"{name} = {self.front()} + {name}")

    def front_function(self, name):
        self.line(1, f"{name}(n=int, base=int) -> string:")
        self.line(2, 'digits = "0123456789abcdefghijklmnopqrstuvwxyz"')
        self.line(2, f"text = {self.pick(quoted(''), quoted(''), 'to_text(n)', 'digits')}")
        self.line(2, f"other = {self.pick(quoted(''), 'digits')}")
        self.line(2, "rounds = 0")
        self.line(2, self.pick("while n > 0 and rounds < 300:", "while n != 0 and rounds < 90:", "for _ in range(n % 150):"))
        self.line(3, "rounds += 1")
        for _ in range(self.random.randrange(1, 4)):
            self.front_statement(3)
        if self.chance(0.2):
            self.line(3, f"if n % {self.pick(5, 17)} == 3:")
            self.line(4, self.pick("break", "return text + other"))
        self.line(3, self.pick("n /= base", "n /= base", "n = n >> 1", "n -= base"))
        self.line(2, 'return f"{text}|{other}|{length(text)}|{rounds}|{digits[3]}"')

    def write(self):
        self.line(0, "Main:")
        self.line(1, 'kept = ""')
        self.line(1, 'marks = "0123456789abcdéf"')
        self.line(1, "pair(n=int) -> string:")
        self.line(2, self.pick('return f"{self.marks[n >> 4 & 15]}{self.marks[n & 15]}"', "return to_text(self.marks[n & 15]) + to_text(char(97 + (n & 7)))"))
        self.line(1, "tail(line=string, i=int) -> string:")
        self.line(2, "return line.slice(i % 5, i % 7 + 2)")
        self.line(1, "taken(i=int) -> string:")
        self.line(2, 'self.kept = self.kept.slice(0, 9) + "<"')
        self.line(2, "return to_text(i)")
        self.line(1, "longer(text=string, i=int) -> string:")
        self.line(2, 'text += "." if i % 2 == 0 else to_text(i)')
        self.line(2, "if length(text) > 100:")
        self.line(3, "text.truncate(3)")
        self.line(2, "return text")
        names = [f"f{number}" for number in range(12)]
        for name in names:
            self.function(name)
        fronts = [f"g{number}" for number in range(8)]
        for name in fronts:
            self.front_function(name)
        self.line(1, "init(args=[string]):")
        for name in fronts:
            self.line(2, f"for n in [0, 7, {self.random.randrange(10 ** 6)}, 123456789012, -12]:")
            self.line(3, f"print(self.{name}(n, {self.pick(2, 3, 10, 16, 36)} + length(args)))")
        for line in ("", "o", "one two three", "ööö foo ✓ bar", "a longer line, as long as it takes to fill the first buffer of a text"):
            for name in names:
                self.line(2, f'print(self.{name}("{line}", {self.random.randrange(100)} + length(args)))')


sys.exit(main(LetterWriter))
