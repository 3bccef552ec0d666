#!/usr/bin/env python3
"""carry.py, used as `programs.py`: writes programs that carry fields of records from place to place, a few at a time, in
lists that get other elements meanwhile, and that end in the middle when an index leads out of a list."""

import re
import sys

from writer import Writer, main

TYPES = {"f32": ["-1.0", "0.0", "2.5", "-0.0"], "float": ["-1.0", "0.0", "0.5", "-0.0"], "i32": ["-1", "0", "7"],
         "u32": ["0", "4294967295"], "int": ["-1", "0", "12345678901"], "u8": ["0", "255"], "i16": ["-1", "300"],
         "bool": ["true", "false"], "string": ['"a"', '"bcd"']}


class CarryWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        kinds = [self.pick("f32", "float", "i32", "int", "u8", "f32", "i32", "i16", "bool", "string") for _ in range(self.pick(1, 2, 3, 4))]
        self.fields = []
        for i in range(self.random.randrange(4, 12)):
            same = self.fields and self.chance(0.5)
            self.fields.append((f"p{i}", self.fields[-1][1] if same else self.pick(*kinds)))
        self.locals, self.records, self.counters, self.functions = [], [], [], []

    def record(self):
        counter = self.pick("n", *self.counters)
        i = self.pick("0", "1", "2", f"{counter} & 3", f"{counter} & 3", f"({counter} + 1) & 3")
        if self.chance(0.02):
            i = self.pick(f"{counter} + 1", f"{counter} - 1", counter)
        return self.pick("a", "r", "r", "self.top", "self.object.card", *self.records, *[f"cards[{i}]"] * 5, *[f"self.cards[{i}]"] * 2)

    def value(self, kind):
        names = [name for name, other in self.locals if other == kind]
        if names and self.chance(0.4):
            return self.pick(*names)
        fitting = [name for name, other in self.fields if other == kind]
        if fitting and self.chance(0.7):
            return f"{self.record()}.{self.pick(*fitting)}"
        literal = self.pick(*TYPES[kind])
        return literal if kind in ("bool", "string") else f"{kind}({literal})"

    def test(self):
        name, kind = self.pick(*self.fields)
        sign = self.pick("==", "!=") if kind in ("bool", "string") else self.pick("==", "!=", "<", ">", ">=")
        literal = self.pick(*TYPES[kind])
        return f"{self.record()}.{name} {sign} {literal if kind in ('bool', 'string') else f'{kind}({literal})'}"

    def carry(self, depth):
        """Neighbouring fields go to the same ones of another record, or to those behind them."""
        to, source, first = self.record(), self.record(), self.random.randrange(len(self.fields))
        fields = self.fields[first:first + self.random.randrange(2, 6)]
        form = self.random.randrange(6)
        if form == 0 and len(fields) > 1 and fields[0][1] == fields[1][1]:
            self.line(depth, f"{to}.{fields[0][0]}, {to}.{fields[1][0]} = {to}.{fields[1][0]}, {to}.{fields[0][0]}")
        elif form < 3:
            names = [self.fresh("v") for _ in fields]
            for name, (field, _) in zip(names, fields):
                self.line(depth, f"{name} = {source}.{field}")
            if self.chance(0.5):
                self.change(depth)
            for name, (field, _) in zip(names, fields):
                self.line(depth, f"{to}.{field} = {name}")
            self.locals += [(name, kind) for name, (_, kind) in zip(names, fields)]
        else:
            if self.chance(0.2):
                self.random.shuffle(fields)
            for field, kind in fields:
                self.line(depth, f"{to}.{field} = {source + '.' + field if self.chance(0.9) else self.value(kind)}")

    def change(self, depth):
        form = self.random.randrange(9)
        if form < 2:
            name, kind = self.pick(*self.fields)
            self.line(depth, f"{self.record()}.{name} = {self.value(kind)}")
        elif form == 2:
            self.line(depth, f"{self.pick('r', 'self.top', 'cards[n & 3]', 'self.object.card', 'cards[0]')} = {self.record()}")
        elif form == 3:
            name = self.fresh("c")
            self.line(depth, f"{name} = {self.record()}")
            self.records.append(name)
        elif form == 4 and self.functions:
            self.line(depth, f"{self.pick('r', 'self.top', 'cards[n & 3]', 'self.cards[1]', 'cards[0]')} = self.{self.pick(*self.functions)}({self.record()}, n + 1, cards)")
        elif form == 5 and not self.counters:
            self.line(depth, "if length(cards) < 9:", f"    cards.push({self.record()})")
        elif form == 6:
            self.line(depth, "print(r.code())")
        elif form == 7:
            self.line(depth, "self.shake(n)")
        else:
            self.line(depth, f"n = (n + {self.pick('1', '2')}) & 3")

    def branch(self, depth):
        known, records = len(self.locals), len(self.records)
        self.line(depth, f"if {self.test()}:")
        self.block(depth + 1, 2)
        del self.locals[known:], self.records[records:]
        if self.chance(0.5):
            self.line(depth, f"elif {self.test()}:" if self.chance(0.3) else "else:")
            self.block(depth + 1, 2)
            del self.locals[known:], self.records[records:]

    def loop(self, depth):
        known, records, counter = len(self.locals), len(self.records), self.fresh("w")
        self.line(depth, f"for {counter} in range({self.pick('4', '3', '1', '0', 'n', '1, 4', '3, -1, -1', 'length(cards) - 1')}):")
        self.counters.append(counter)
        self.line(depth + 1, f"n ^= {counter} & 1")
        self.block(depth + 1, 3)
        if self.chance(0.2):
            self.line(depth + 1, f"if {self.test()}:", f"    {self.pick('break', 'continue', 'return r')}")
            self.carry(depth + 1)
        self.counters.pop()
        del self.locals[known:], self.records[records:]

    def block(self, depth, count):
        for _ in range(self.random.randrange(1, count + 1)):
            choices = [self.carry, self.carry, self.carry, self.change]
            if depth < 5:
                choices += [self.branch, self.loop]
            self.pick(*choices)(depth)

    def function(self, name):
        self.line(1, f"{name}(a=Card, start=int, cards=[Card]) -> Card:")
        self.locals, self.records, self.counters, first = [], [], [], len(self.lines)
        self.line(2, "n = start & 3", f"r = {self.pick('a', 'Card()', 'cards[n]', 'self.top')}")
        self.block(2, 7)
        self.line(2, "self.count += n", "return r")
        self.functions.append(name)
        self.read_all(first)

    def read_all(self, first):
        """Locals that nobody reads are errors."""
        text = "\n".join(self.lines[first:])
        for at in range(len(self.lines) - 1, first - 1, -1):
            found = re.match(r"( *)([vc]\d+) = ", self.lines[at])
            if found and not re.search(rf"(?<!    )\b{found[2]}\b", text):
                read = f"1 if {found[2]} == {found[2]} else 2" if found[2][0] == "v" else f"length({found[2]}.code())"
                self.lines.insert(at + 1, f"{found[1]}self.count += {read}")

    def write(self):
        self.line(0, "Card:")
        for name, kind in self.fields:
            literal = self.pick(*TYPES[kind])
            self.line(1, f"public {name} = {literal if kind in ('bool', 'string') else f'{kind}({literal})'}")
        self.line(1, "code() -> string:")
        self.line(2, 'return f"' + " ".join(f"{{self.{name}}}" for name, _ in self.fields) + '"')
        self.line(0, "Holder:", "    public card = Card()", "Main:", "    cards = [Card]", "    top = Card()", "    object = &Holder()", "    count = 0")
        self.line(1, "shake(by=int):")
        for name, kind in self.fields[::2]:
            if kind not in ("bool", "string"):
                self.line(2, f"self.cards[by & 3].{name} += {kind}(by)", f"self.object.card.{name} -= 1")
        self.line(2, "self.top = self.cards[0]")
        for i in range(self.random.randrange(2, 5)):
            self.function(f"f{i}")
        self.line(1, "init(args=[string]):")
        self.line(2, "for i in range(4):", "    card = Card()")
        for name, kind in self.fields:
            if kind not in ("bool", "string"):
                self.line(3, f"card.{name} += {kind}(i * {self.pick('1', '3', '5')})")
        self.line(3, "self.count += i", "self.cards.push(card)")
        self.line(2, "other = self.cards.copy()", "for i in range(4):")
        for name in self.functions:
            self.line(3, f"{self.pick('self.top', 'other[i]', 'self.cards[i]', 'other[0]')} = self.{name}({self.pick('self.top', 'other[i]', 'self.cards[i]', 'self.object.card')}, i, {self.pick('other', 'self.cards')})")
            self.line(3, "print(self.top.code(), self.count, i)")
        self.line(2, "for card in self.cards:", "    print(card.code())", "for card in other:", "    print(card.code())", "print(self.object.card.code())")


sys.exit(main(CarryWriter))
