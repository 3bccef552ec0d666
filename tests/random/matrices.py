#!/usr/bin/env python3
"""matrices.py, used as `programs.py`: writes programs that compute with numbers of one type side by side in records,
arrays and lists, also in short loops, with numbers of every kind."""

import sys

from writer import Writer, main

FIELDS = ["x", "y", "z", "w"]
START = """Cell:
    public x = TYPE(0)
    public y = TYPE(0)
    public z = TYPE(0)
    public w = TYPE(0)
    public parts = [TYPE(0); 16]
    public near = [TYPE(0); 3]
    public small = [f32(0.0); 4]

Main:
    one = Cell
    other = Cell()
    cells = [Cell]
    rows = [[TYPE]]
    number(value=TYPE):
        print(SHOWN)
    show(cell=Cell):
        for value in [cell.x, cell.y, cell.z, cell.w]:
            self.number(value)
        for value in cell.parts:
            self.number(value)
        for value in cell.near:
            self.number(value)
        for value in cell.small:
            print("nan" if value != value else f"{value}")
"""
ORDINARY = ["0.0", "1.0", "-1.5", "0.1", "3.0", "2.5", "0.75"]
UNDEFINED = ["-0.0", "0.0 / 0.0", "1.0 / 0.0", "-1.0 / 0.0"]
SHOWN = '"nan" if value != value else f"{value.bits()}"'
# Ordinary numbers, special ones, operations, and how a number is printed.
TYPES = {"float": (ORDINARY, UNDEFINED + ["1e300", "-1e300", "1e-310"], "+-**/+", SHOWN),
         "f32": (ORDINARY, UNDEFINED + ["1e38", "-1e38", "1e-42"], "+-**/+", SHOWN),
         "i32": (["0", "1", "-3", "7", "100", "8"], ["2147483647", "-2147483647", "65537"], "+-**+&|^<>", "value"),
         "u32": (["0", "1", "3", "7", "100", "8"], ["4294967295", "2147483648", "65537"], "+-**+&|^<>", "value")}


class MatrixWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.counters, self.values = [], []
        self.type = self.pick("float", "f32", "f32", "i32", "u32")
        self.ordinary, self.special, self.operations, self.shown = TYPES[self.type]
        self.minus = "~" if self.type == "u32" else "-"

    def literal(self):
        return f"{self.type}({self.pick(*self.special) if self.chance(0.06) else self.pick(*self.ordinary)})"

    def operation(self, first, second):
        """Whole numbers are only shifted by constants, as is `<` here."""
        sign = self.pick(*self.operations)
        return f"{first} {2 * sign} {self.random.randrange(32)}" if sign in "<>" else f"{first} {sign} {second}"

    def cell(self):
        return self.pick("a", "b", "a", "b", "result", "self.one", "self.other", "self.cells[n & 1]", "self.cells[0]")

    def index(self, size):
        """An index that is in range, but for a few."""
        if not self.counters or self.chance(0.4):
            return str(self.random.randrange(size))
        if size == 16 and len(self.counters) > 1:
            i, j = self.random.sample(self.counters, 2)
            return self.pick(f"{i} * 4 + {j}", f"{j} * 4 + {i}", f"{i} * 4", f"{i} + 12")
        i = self.pick(*self.counters)
        if size == 3:
            return self.pick(i, f"{i} % 3", f"2 - {i}") if self.chance(0.1) else f"{i} % 3"
        return self.pick(i, i, f"3 - {i}", f"{i} ^ 1")

    def place(self, turn=None):
        """Two places with neighbouring turns lie side by side."""
        form = self.random.randrange(6) if turn is None else turn[0]
        cell = self.cell() if turn is None else turn[1]
        at = self.random.randrange(4) if turn is None else turn[2]
        if form < 2:
            return f"{cell}.{FIELDS[at % 4]}"
        if form < 4:
            return f"{cell}.parts[{at + 4 * (form - 2) if turn else self.index(16)}]"
        if form == 4:
            return f"{cell}.near[{at % 3 if turn else self.index(3)}]"
        return f"self.rows[{'n' if turn is None else 1}][{at % 4 if turn else self.index(4)}]"

    def turn(self):
        return (self.random.randrange(6), self.cell(), self.random.randrange(3))

    def tree(self, level):
        """An expression with holes for places; one of them is filled for each neighbour."""
        if level == 0 or self.chance(0.2):
            form = self.random.randrange(8)
            if form < 4:
                turn, step = self.turn(), self.pick(1, 1, 1, 0, 2)
                return lambda lane: self.place((turn[0], turn[1], turn[2] + lane * step))
            if form < 6 and self.values:
                name = self.pick(*self.values)
                return lambda lane: name
            if form == 6:
                numbers = self.literal(), self.literal()
                return lambda lane: numbers[lane & 1]
            number = self.pick("k", self.literal(), self.literal())
            return lambda lane: number
        if self.chance(0.1):
            part = self.tree(level - 1)
            return lambda lane: f"{self.minus}({part(lane)})"
        first, second = self.tree(level - 1), self.tree(level - 1)
        form = self.operation("{0}", "{1}")
        return lambda lane: f"({form.format(first(lane), second(lane))})"

    def neighbours(self, depth):
        """The same for places side by side, all at once or one after the other."""
        turn, tree, lanes = self.turn(), self.tree(self.random.randrange(1, 4)), self.pick(2, 2, 3, 4)
        order = list(range(lanes))
        if self.chance(0.2):
            self.random.shuffle(order)
        targets = [self.place((turn[0], turn[1], turn[2] + lane)) for lane in range(lanes)]
        if self.chance(0.5):
            names = []
            for lane in order:
                names.append(self.fresh("v"))
                self.line(depth, f"{names[-1]} = {tree(lane)}")
            for lane, name in zip(order, names):
                self.line(depth, f"{targets[lane]} = {name}")
            if self.chance(0.3):
                self.values += names
        else:
            operation = self.pick("=", "=", "+=", "-=", "*=")
            for lane in order:
                self.line(depth, f"{targets[lane]} {operation} {tree(lane)}")

    def loop(self, depth, level):
        counter = self.fresh("r")
        self.line(depth, f"for {counter} in range({self.pick('4', '4', '4', '3', '2', '1, 4', '3, -1, -1', '0, 4, 2', '1', '0')}):")
        self.counters.append(counter)
        known = len(self.values)
        self.line(depth + 1, f"n ^= {counter} & 1")
        if level > 0 and self.chance(0.7):
            sum = self.fresh("v")
            if self.chance(0.6):
                self.line(depth + 1, f"{sum} = {self.pick(f'{self.type}(0)', 'k', self.place())}")
                self.values.append(sum)
                self.loop(depth + 1, level - 1)
                self.line(depth + 1, f"{self.place()} = {sum}")
            else:
                self.loop(depth + 1, level - 1)
        for _ in range(self.random.randrange(1, 3)):
            self.statement(depth + 1, 0)
        del self.values[known:]
        self.counters.pop()

    def sums(self, depth):
        """Numbers that a loop changes in each round, all alike and perhaps by each other."""
        names, counter = [self.fresh("s") for _ in range(4)], self.fresh("r")
        for name in names:
            self.line(depth, f"{name} = {self.pick(self.place(), f'{self.type}(0)', 'k')}")
        self.line(depth, f"for {counter} in range({self.pick('5', '9', 'n + 6', 'n * 7')}):")
        self.counters.append(counter)
        known, self.values = self.values, self.values + names
        tree, factors = self.tree(2), self.random.sample(names, 4)
        self.line(depth + 1, f"n ^= {counter} & 1")
        if self.chance(0.3):
            self.line(depth + 1, f"if {counter} == {self.random.randrange(8)}:")
            self.line(depth + 2, self.pick("break", f"{names[1]} = {names[2]}"))
        olds = [self.fresh("v") for _ in names] if self.chance(0.3) else names
        for old, name in zip(olds, names):
            if old != name:
                self.line(depth + 1, f"{old} = {name}")
        if olds != names:
            self.line(depth + 1, f"k = {' + '.join(olds)}")
        forms = [lambda lane: f"{olds[lane]} + {tree(lane)}", lambda lane: f"{olds[0]} * {tree(lane)} + {factors[lane]}",
                 lambda lane: f"{olds[lane]} * {olds[3]} - {olds[1]} * {tree(lane)}"]
        form = self.pick(*forms)
        for lane, name in enumerate(names):
            self.line(depth + 1, f"{name} = {(self.pick(*forms) if self.chance(0.05) else form)(lane)}")
        if self.chance(0.2):
            self.line(depth + 1, f"{self.place()} = {self.pick(*names)}")
        self.values = known
        self.counters.pop()
        for lane, name in enumerate(names):
            self.line(depth, f"result.{FIELDS[lane]} = {name}")

    def statement(self, depth, level):
        if level > 1 and self.chance(0.2):
            return self.sums(depth)
        form = self.random.randrange(10)
        if form < 3:
            self.neighbours(depth)
        elif form < 5 and level > 0:
            self.loop(depth, level)
        elif form < 7:
            self.line(depth, f"{self.place()} {self.pick('=', '+=', '-=', '*=')} {self.operation(self.place(), self.place())}")
        elif form == 7 and self.values:
            name = self.pick(*self.values)
            self.line(depth, f"{name} += {self.place()} * {self.place()}")
        elif form == 8:
            self.line(depth, f"if {self.place()} {self.pick('<', '>', '==', '!=')} {self.place()}:")
            self.line(depth + 1, self.pick(f"k = {self.minus}k", f"{self.place()} = {self.minus}{self.place()}", f"k += {self.place()}",
                                           "break" if self.counters else f"k = {self.literal()}"))
        else:
            whole = f"{self.pick('result', 'self.one', 'self.other')} = {self.cell()}"
            self.line(depth, whole if self.chance(0.3) else f"k = {self.tree(1)(0)}")

    def function(self, name):
        self.line(1, f"{name}(a=Cell, b=Cell, first=int, start={self.type}) -> Cell:")
        self.counters, self.values = [], []
        self.line(2, "n = first & 1")
        self.line(2, "k = start")
        self.line(2, f"result = {self.pick('Cell()', 'a', 'b', 'self.one')}")
        for _ in range(self.random.randrange(3, 8)):
            self.statement(2, 2)
        self.line(2, "result.small[n] += f32(k)")
        self.line(2, "return result")

    def write(self):
        self.lines = START.replace("TYPE", self.type).replace("SHOWN", self.shown).splitlines()
        names = [f"f{i}" for i in range(4)]
        for name in names:
            self.function(name)
        self.line(1, "init(args=[string]):")
        self.line(2, "for i in range(3):")
        self.line(3, "cell = Cell()")
        for field in FIELDS:
            self.line(3, f"cell.{field} = {self.literal()} + {self.type}(i)")
        self.line(3, "for j in range(16):")
        self.line(4, f"cell.parts[j] = {self.type}(i * 3 + j * {self.pick('2', '5', '7')} % 11) * {self.literal()}")
        self.line(3, f"cell.parts[i * 5] = {self.literal()}")
        self.line(3, f"cell.near = [{self.type}(i), {self.literal()}, {self.literal()}; 3]")
        self.line(3, "self.cells.push(cell)")
        self.line(3, f"self.rows.push([{self.type}(i), {self.literal()}, {self.literal()}, {self.literal()}])")
        self.line(2, "self.one = self.cells[1]")
        for turn in range(6):
            name = self.pick(*names)
            self.line(2, f"c{turn} = self.{name}({self.pick('self.one', 'self.other', 'self.cells[2]')}, {self.pick('self.one', 'self.cells[0]')}, length(args) + {turn}, {self.literal()})")
            self.line(2, f"self.show(c{turn})")
            self.line(2, f"self.{self.pick('one', 'other')} = c{turn}")
        self.line(2, "self.show(self.one)")
        self.line(2, "self.show(self.cells[0])")
        self.line(2, "for row in self.rows:")
        self.line(3, "for value in row:")
        self.line(4, "self.number(value)")


sys.exit(main(MatrixWriter))
