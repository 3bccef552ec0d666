#!/usr/bin/env python3
"""numbers.py, used as `programs.py`: writes programs with loops that compute with numbers of several types, from their
smallest to their largest, and keep some in lists."""

import sys

from writer import Writer, main

BITS = {"int": 64, "i8": 8, "i16": 16, "i32": 32, "u8": 8, "u16": 16, "u32": 32, "u64": 64}
FLOATS = ["float", "f32"]


def limits(type):
    """What a function is called with."""
    if type in FLOATS:
        values = ["0.0", "-0.0", "1.5", "-7.25", "1e30", "0.0 / 0.0", "-1.0 / 0.0"]
        return [value if type == "float" else f"f32({value})" for value in values]
    bits, is_signed = BITS[type], type[0] == "i"
    low = -(2 ** (bits - 1)) if is_signed else 0
    high = low + 2**bits - 1
    values = [low, high, 0, 1, 3, 100] + ([-1, -7] if is_signed else [high - 2])
    return [str(value) if type == "int" else f"{type}({value})" for value in values]


class NumberWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.known = []  # local variables with their types
        self.fixed = set()  # those that count rounds

    def literal(self, type):
        if type in FLOATS:
            return self.pick("1.5", "0.0", "-0.0", "3.0") if type == "float" else f"f32({self.pick('0.5', '2.0')})"
        number = self.pick(0, 1, 2, 3, 7, 10, 16, 100, 127, *[-1, -3] * (type[0] == "i"))
        return str(number) if type == "int" else f"{type}({number})"

    def variable(self, type):
        found = [name for name, other in self.known if other == type]
        return self.pick(*found) if found else self.literal(type)

    def index(self, items="xs"):
        number = self.value("int", 1)
        return self.pick(f"({number}) % length({items})", f"({number}) & 7", f"clamp({number}, 0, length({items}) - 1)",
                         f"({number} if {number} >= 0 and {number} < 8 else 7)")

    def value(self, type, depth=0):
        form = self.random.randrange(14 if depth < 3 else 3)
        if form < 3:
            return self.variable(type) if form else self.literal(type)
        if form == 3 and type == self.element:
            return f"xs[{self.index()}]"
        if form < 6:
            other, _ = self.pick(*self.known)[::-1]
            inner = self.value(other, depth + 1)
            return self.variable(type) if other == type or not any(letter.isalpha() for letter in inner) else f"{type}({inner})"
        a, b = self.value(type, depth + 1), self.value(type, depth + 1)
        if form == 6:
            return f"({a} if {self.condition(depth + 1)} else {b})"
        if form == 7:
            low, high = self.pick(("-0.0", "1.0"), ("0.0", "2.5")) if type == "float" else (self.variable(type), self.variable(type))
            return self.pick(f"min({a}, {b})", f"max({a}, {b})", f"clamp({a}, {low}, {high})")
        if form < 11 or type in FLOATS:
            return f"({a} {self.pick('+', '-', '*')} {b})"
        if form == 11:
            return f"({a} {self.pick('/', '%', '//')} {self.pick(f'({b} | {self.one(type)})', self.divisor(type))})"
        if form == 12:
            return f"({a} {self.pick('<<', '>>')} {self.pick('1', '3', '7', f'({self.variable(type)} & {self.one(type)})')})"
        return f"({a} {self.pick('&', '|', '^')} {b})"

    def one(self, type):
        return "1" if type == "int" else f"{type}(1)"

    def divisor(self, type):
        number = self.pick(2, 3, 8, 10, 60, 100)
        return str(number) if type == "int" else f"{type}({number})"

    def condition(self, depth=0):
        type = self.pick(*self.known)[1]
        if depth < 2 and self.chance(0.2):
            return f"({self.condition(depth + 1)} {self.pick('and', 'or')} {self.condition(depth + 1)})"
        return f"{self.value(type, 2)} {self.pick('==', '!=', '<', '<=', '>', '>=')} {self.value(type, 2)}"

    def statement(self, depth, level):
        form = self.random.randrange(12)
        name, type = self.pick(*(pair for pair in self.known if pair[0] not in self.fixed))
        if form < 5:
            self.line(depth, f"{name} = {self.value(type)}")
        elif form == 5:
            self.line(depth, f"{name} {self.pick('+=', '-=', '*=')} {self.value(type, 1)}")
        elif form == 6 and type not in FLOATS:
            other = self.variable(type)
            self.line(depth, f"if {other} {self.pick('!=', '>')} {self.literal(type).replace('100', '0')}:")
            self.line(depth + 1, f"{name} = {self.value(type, 2)} {self.pick('/', '%', '//')} ({other} | {self.one(type)})")
        elif form < 9:
            self.line(depth, f"xs[{self.index()}] = {self.value(self.element, 1)}")
        elif level == 0 or form == 9:
            self.line(depth, f"if {self.condition()}:")
            end = [self.pick("break", "continue")] if self.fixed else []
            self.line(depth + 1, self.pick(f"{name} = {self.value(type, 1)}", f"xs.push({self.value(self.element, 1)})", *end))
        else:
            self.loop(depth, level)

    def loop(self, depth, level):
        known, fixed, counter = len(self.known), set(self.fixed), self.fresh("_x")
        type = self.pick("int", "int", *BITS)
        make = "{}".format if type == "int" else (type + "({})").format
        high = 2 ** (BITS[type] - (type[0] == "i")) - 1
        start, end = self.pick((make(0), make(5)), (make(1), make(9)), (make(high - 4), make(high)), (make(3), make(3)),
                               (f"({self.variable(type)} & {make(3)})", f"({self.variable(type)} & {make(7)})"))
        if self.chance(0.3):
            self.line(depth, f"{counter} = {start}")
            self.line(depth, f"while {counter} < {end}:")
            self.line(depth + 1, f"{counter} += {make(self.pick(1, 1, 2))}")
            self.line(depth + 1, f"if {counter} < {start}:")
            self.line(depth + 2, "break")
        else:
            self.line(depth, f"for {counter} in range({start}, {end}{self.pick('', '', f', {make(1)}', f', {make(3)}')}):")
        self.known.append((counter, type))
        self.fixed.add(counter)
        for _ in range(self.random.randrange(1, 5)):
            self.statement(depth + 1, level - 1)
        del self.known[known:]
        self.fixed = fixed

    def function(self, name):
        types = [self.pick("int", *BITS, *FLOATS), self.pick(*BITS)]
        self.element = self.pick(*types, "int", "u8", "float")
        self.known = [("a", types[0]), ("b", types[1]), ("n", "int")]
        self.line(1, f"{name}(a={types[0]}, b={types[1]}) -> string:")
        self.line(2, "n = 1")
        self.line(2, f"xs = [{', '.join(self.literal(self.element) for _ in range(8))}]")
        for type in (self.element, self.pick(*BITS, *FLOATS)):
            variable = self.fresh("_x")
            self.line(2, f"{variable} = {self.variable(type)}")
            self.known.append((variable, type))
        for _ in range(self.random.randrange(1, 4)):
            self.loop(2, 2) if self.chance(0.7) else self.statement(2, 2)
        self.line(2, "return f\"" + " ".join(f"{{{name}}}" for name, _ in self.known) + " {xs}\"")
        return types

    def write(self):
        self.line(0, "Main:")
        functions = [(f"f{i}", *self.function(f"f{i}")) for i in range(4)]
        self.line(1, "init(args=[string]):")
        for name, a, b in functions:
            self.line(2, f"for {name}_a in [{', '.join(limits(a))}]:")
            self.line(3, f"for {name}_b in [{', '.join(limits(b))}]:")
            self.line(4, f"print(self.{name}({name}_a, {name}_b))")


sys.exit(main(NumberWriter))
