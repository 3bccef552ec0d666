#!/usr/bin/env python3
"""digits.py, used as `programs.py`: writes programs whose loops add numbers of all sizes, letters and short texts to
several texts at once, and now and then do something else: print, fail, call others or leave the loop. Some of the
texts are fields of records that get their own texts to read."""

import sys

from writer import Writer, main, quoted

TYPES = {"int": (-(2**63), 2**63 - 1), "u64": (0, 2**64 - 1), "i32": (-(2**31), 2**31 - 1), "u32": (0, 2**32 - 1),
         "i16": (-(2**15), 2**15 - 1), "u8": (0, 255), "i8": (-128, 127), "u16": (0, 65535)}


class DigitWriter(Writer):
    def numbers(self, type):
        """Powers of ten and of two, their neighbours, and the limits of the type."""
        low, high = TYPES[type]
        found = {low, low + 1, high, high - 1, 0, 1, 9}
        for _ in range(12):
            power = self.pick(10, 10, 10, 2) ** self.random.randrange(20)
            found.add(self.pick(1, -1) * (power + self.pick(-1, 0, 1, 0, self.random.randrange(-99, 99))))
        numbers = sorted(number for number in found if low <= number <= high)
        self.random.shuffle(numbers)
        return numbers

    def value(self):
        return self.pick("n", "n", "n", "i", "i", "i * 7919", "-i", "n / 10", "n % 1000", "seed - i", "length(b)", "self.count", "i << (i & 31)",
                         "values[i % length(values)]", "i * i * i", "0", "u8(i & 255)", "u32(i * 99991)" if self.chance(0.1) else "i % 10")

    def added(self):
        return self.pick(f"to_text({self.value()})", f"to_text({self.value()})", f"to_text({self.value()})", '" "', '", "', '"é"', '"1234567"', '"12345678"',
                         '"123456789"', f"to_text(char(48 + (i & 31)))", 'to_text(char("ü"))', "line", '";"',
                         f'f"{{{self.value()}}},"', f'f"{{{self.value()}}}:{{{self.value()}}}"', "self.kept.slice(0, 3)", "to_text(i > 3)", "to_text(1.5)" if self.chance(0.3) else '"x"')

    def name(self):
        return self.pick("a", "a", "a", "a", "b", "b", "d", "e", "self.kept")

    def seldom(self):
        condition = self.pick("i % 7 == 3", "i == 40", "self.count % 9 == 0", "length(line) > 90", "i == 0", "n == 0", f"length({self.name()}) > 300", "i > 200")
        return f"if {condition}:"

    def statement(self, depth, level=2):
        form = self.random.randrange(20)
        name = self.name()
        if form < 11:
            self.line(depth, f"{name} += {self.added()}")
        elif form == 11:
            self.line(depth, f"{name} = {name} + {self.added()} + {self.added()}")
        elif form == 12:
            self.line(depth, self.seldom())
            other = self.name()
            self.line(depth + 1, self.pick("print(i, n)", f"print({other})", "self.note(i)", "self.note(i)", f"self.note(length({other}))", f"self.words.push({other})", f"{name} = {other}",
                                           f'{name} = ""', f"{name}.clear()", f"{name}.truncate(5)", f"self.kept = {other}", f"{name} += {other}" if other != name else "self.count += 3",
                                           f"self.count += 10 / (i - {self.pick(3, 40, 500)})" if self.chance(0.3) else "self.count += 1",
                                           f"values[i % {self.pick(3, 3, 9)}] = 5" if self.chance(0.3) else "self.note(3)"))
        elif form == 13:
            self.line(depth, self.seldom(), "    " + self.pick("break", "continue", 'return a + b + "|" + d'))
        elif form == 14:
            self.line(depth, "self.count += 1")
        elif form < 17 and level > 0:
            self.line(depth, "if i % 2 == 0:")
            self.statement(depth + 1, 0)
            self.line(depth, "else:")
            self.statement(depth + 1, 0)
        elif level > 0:
            variable = self.fresh("k")
            self.line(depth, f"for {variable} in range({self.pick('3', 'i % 4', '0', '12')}):")
            self.line(depth + 1, f"self.count += {variable}")
            for _ in range(self.random.randrange(1, 3)):
                self.line(depth + 1, self.pick(f"{self.name()} += to_text({variable} * {self.pick('n', 'i', '-7', '1000003')})", f"{self.name()} += {self.added()}"))
        else:
            self.line(depth, f"{name} += to_text({self.value()})")

    def function(self, name):
        self.line(1, f"{name}(seed=int, line=string, values=[int]) -> string:")
        for text in "abde":
            self.line(2, f"{text} = {self.pick(quoted(''), quoted(''), quoted(''), 'line', quoted('start '), 'self.kept', 'to_text(seed)', 'a' if text != 'a' else 'line')}")
        for _ in range(self.random.randrange(1, 3)):
            self.line(2, "i = 0")
            self.line(2, self.pick("for n in values:", "for n in values:", f"for n in range({self.pick('60', '1', '0', '300', 'seed & 63')}):"))
            for _ in range(self.random.randrange(1, 5)):
                self.statement(3)
            self.line(3, "i += 1", "self.count ^= n & 3")
            self.line(3, "if length(a) + length(b) + length(d) + length(e) > 4000:", "    break")
            if self.chance(0.5):
                self.line(2, f"{self.name()} += {self.pick('to_text(i)', 'to_text(seed)', quoted(';'), 'line')}")
        self.line(2, 'return f"{a}|{b}|{d}|{e}|{length(a)} {length(b)} {length(d)} {length(e)}"')

    def pen(self):
        """A record whose methods let its own texts grow, also from themselves."""
        self.line(0, "Pen:", '    public text = ""', "    public count = 0", '    public other = "o"')
        for name in ("draw", "write"):
            self.line(1, f"{name}(n=int, line=string) -> int:", "    sum = 0", f"    for i in range({self.pick('n', 'n', '40', 'length(line)')}):")
            for _ in range(self.random.randrange(1, 5)):
                text = self.pick("self.text", "self.text", "self.text", "self.other")
                self.line(3, self.pick(f"{text} += to_text({self.pick('i', 'n - i', 'i * 100003', 'sum', 'self.count')})", f"{text} += to_text({self.pick('i', 'n * i')})",
                                       f"{text} += {self.pick(quoted(','), quoted('é'), 'line.slice(i, i + 1)', 'line.slice(0, 2)')}",
                                       f"sum += length({self.pick('line', 'line', text)})", "self.count += i", f"{text} += to_text(char(97 + i % 26))",
                                       "if i % 9 == 4:\n                print(i, length(line))", "if i % 9 == 4:\n                self.count += length(line)",
                                       f"if i == 30:\n                {self.pick('break', 'return length(line)', 'self.other = self.text', 'self.text = line')}",
                                       "if i < length(line) and line[i] == char(49):\n                sum += 1"))
            self.line(3, "sum += i", "if length(self.text) + length(self.other) > 900:", '    self.text = "new"', '    self.other = ""')
            self.line(2, "return sum + length(line)", "")

    def use_pen(self):
        self.line(2, "pen = Pen()", "pens = [Pen(), Pen()]", "shared = &Box()")
        for _ in range(9):
            owner = self.pick("pen", "pen", "pens[1]", "shared.pen", "pens[0]")
            line = self.pick("pen.text", "pen.other", "pens[1].text", "shared.pen.text", f"{owner}.text", f"{owner}.text", '"line"')
            self.line(2, self.pick(f"print({owner}.{self.pick('draw', 'write')}({self.random.randrange(70)}, {line}), {owner}.text, {owner}.other)",
                                   f"{owner}.text = {line}", f"pen = {owner}" if owner != "pen" else "pens.push(pen)", f"{owner}.other = {line}"))
        self.line(2, "print(pen.text, pens[0].text, pens[1].text, shared.pen.text)")

    def typed(self, name, type):
        self.line(1, f"{name}(values=[{type}]) -> string:", '    a = ""', '    b = "b"', "    for n in values:")
        self.line(3, self.pick("a += to_text(n)", 'a += f"{n}"', 'a += f"{n} "'), self.pick('a += " "', 'a += ", "', 'a += to_text(char("_"))'))
        if self.chance(0.6):
            self.line(3, self.pick('b += f"{n},{n}"', "b += to_text(n)", 'b = f"{b}{n};"'))
        self.line(2, 'return f"{a}|{b}|{length(a)}"')

    def write(self):
        self.pen()
        self.line(0, "Box:", "    public pen = Pen()", "")
        self.line(0, "Main:", '    kept = "kept"', "    count = 0", "    words = [string]", "    note(i=int):",
                  self.pick("        self.count += i & 7", '        self.kept += to_text(i)\n        if length(self.kept) > 50:\n            self.kept = "k"'))
        names = ["first", "second", "third"]
        for name in names:
            self.function(name)
        types = [self.pick(*TYPES) for _ in range(2)]
        for i, type in enumerate(types):
            self.typed(f"typed{i}", type)
        self.line(1, "init(args=[string]):")
        for i, type in enumerate(types):
            make = "{}".format if type == "int" else (type + "({})").format
            self.line(2, f"print(self.typed{i}([{', '.join(make(number) for number in self.numbers(type))}]))")
        for name in names:
            values = ", ".join(map(str, self.numbers("int")))
            self.line(2, f"print(self.{name}({self.random.randrange(-99, 99999)}, \"line {self.pick('', 'é', 'x' * 20)}\", [{values}]), self.kept, self.count)")
        self.use_pen()
        self.line(2, "print(self.words)")


if __name__ == "__main__":
    sys.exit(main(DigitWriter))
