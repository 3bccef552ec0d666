#!/usr/bin/env python3
"""copies.py, used as `programs.py`: writes programs with large records and arrays that are made, copied, exchanged, filled
and given back by functions, so that some are never needed at once, and others only seem not to be."""

import sys

from writer import Writer, main

ELEMENTS = {"int": ("{}", "{}"), "u8": ("u8({})", "int({})"), "i16": ("i16({})", "int({})"), "i32": ("i32({})", "int({})"),
            "float": ("float({})", "int({})"), "f32": ("f32({})", "int({})"), "bool": ("({} & 1 == 1)", "(1 if {} else 0)")}
START = """Part:
    public n = {first}
    public row = [{zero}; {size}]
    public step = int
    init(step={low}):
        self.step = step

Large:
    public x = 1
    public few = [{zero}; {size}]
    public part = Part(3)
    public text = "{text}"
    public last = u8(7)
    public items = [int]
    sum() -> int:
        sum = self.x * 3 + int(self.last) + self.part.n * 5 + self.part.step + length(self.text)
        for i in range({size}):
            sum = (sum * 7 + {read_few} + {read_row} * 3) % 1000003
        return sum
    next(by=int) -> Large:
        new = {new}
        new.x = self.x + by
        for i in range({size}):
            new.few[i] = self.few[{last} - i]
        new.part.row[by & {mask}] = {make_by}
        return new
    turned(other=Large) -> Large:
        new = other
        new.few = self.few
        new.part.row = other.few
        if new.x > 100:
            return self
        new.x += 1
        return new

Main:
    one = Large()
    many = [Large]
    maybe = null(Large)
    shared = &Large()
    map = [1: Large()]
    grid = [[{zero}; {size}]; 3]
    row(n=int) -> [{type}; {size}]:
        few = [{make_n}; {size}]
        few[n & {mask}] = {zero}
        return few
    both(n=int, a=Large, b=Large) -> (Large, Large):
        if n & 1 == 0:
            a.x += n
            return (b, a)
        return (a, a)
    power(x=int, n=int, prime=int) -> int:
        result = 1
        for _ in range(n & 7):
            result = (result * x + {low}) % prime
        return result
    sum(few=[{type}; {size}]) -> int:
        sum = 0
        for i in range({size}):
            sum = (sum * 5 + {read_local}) % 1000003
        return sum
"""


class CopyWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.type = self.pick("int", *ELEMENTS)
        self.make, self.read = (form.format for form in ELEMENTS[self.type])
        self.size = self.pick(17, 20, 24, 33, 40, 65, 130)
        self.records, self.rows, self.loops = ["a", "b", "c"], ["p", "q"], 0

    def number(self):
        place = f"[{self.pick('n & 7', 's & 15', str(self.random.randrange(16)))}]"
        return self.pick("n", "s % 100", str(self.random.randrange(9)), f"{self.holder()}.x", f"{self.holder()}.part.n",
                         self.read(self.row() + place), self.read(self.row() + place))

    def record(self):
        return self.pick(*self.records * 3, "self.one", "self.many[n & 1]", "self.map[1]", "self.map[1]")

    def holder(self):
        return self.pick("self.shared", *[self.record() for _ in range(5)])

    def row(self):
        return self.pick(*self.rows * 3, f"{self.holder()}.few", f"{self.holder()}.part.row", "self.grid[n & 1]")

    def new_record(self):
        record, other = self.record(), self.record()
        return self.pick(record, record, record, "Large()", "(*self.shared)", "self.maybe.or_default(a)", f"{record}.next({self.number()})", f"{record}.next(n)",
                         f"{record}.turned({other})", f"({record} if {self.number()} > {self.number()} else {other})")

    def new_row(self):
        row = self.row()
        return self.pick(row, row, f"[{self.make(self.number())}; {self.size}]", f"[{self.make(0)}; {self.size}]", f"self.row({self.number()})")

    def statement(self, depth, level):
        form = self.random.randrange(24)
        if form < 4:
            self.line(depth, f"{self.record()} = {self.new_record()}")
        elif form < 7:
            self.line(depth, f"{self.row()} = {self.new_row()}")
        elif form < 9:
            self.line(depth, f"{self.row()}[{self.pick('n & 7', 's & 15', 3)}] = {self.make(self.number())}")
        elif form == 9:
            kind = self.pick(self.record, self.row)
            first, second = kind(), kind()
            self.line(depth, f"{first}, {second} = {second}, {first}")
        elif form == 10:
            self.line(depth, f"{self.holder()}.{self.pick('x', 'part.n')} {self.pick('=', '+=')} {self.number()}")
        elif form == 11:
            self.line(depth, f"{self.holder()}.part = {self.pick(f'{self.holder()}.part', 'Part(3)', 'Part()', 'Part(n)')}")
        elif form == 12:
            self.line(depth, f"{self.row()}.fill({self.make(self.number())})")
        elif form == 13:
            self.line(depth, f"s = (s * 31 + {self.pick(f'{self.holder()}.sum()', f'self.sum({self.row()})', f'{self.new_record()}.sum()')}) % 1000003")
        elif form == 14 and level:  # lives in this block only
            names, make = self.pick((self.records, self.new_record), (self.rows, self.new_row))
            name, value = self.fresh("new"), make()
            self.line(depth, f"{name} = {value}")
            names.append(name)
            self.block(depth, level - 1)
            self.line(depth, f"s = (s * 3 + {f'{name}.sum()' if names is self.records else f'self.sum({name})'}) % 1000003")
            names.remove(name)
        elif form == 15 and level:
            self.line(depth, f"if {self.number()} {self.pick('<', '>', '!=')} {self.number()}:")
            self.block(depth + 1, level - 1)
            if self.chance(0.4):
                self.line(depth + 1, self.pick("return a", "return b", *["break", "continue"] * 2 * (self.loops > 0)))
        elif 15 < form < 19 and level:
            self.line(depth, f"for _ in range({self.pick(0, 1, 2, 3, 'n & 3')}):")
            self.loops += 1
            self.line(depth + 1, "n += 1")
            self.block(depth + 1, level - 1)
            self.loops -= 1
        elif form == 19:
            self.line(depth, f"self.maybe = {self.pick('null', *self.records)}")
        elif form == 20:
            first, second = self.pick(*self.records), self.pick(*self.records)
            places = f"{self.pick('a', 'b', 'c')}, {self.pick('self.one', 'self.many[0]')}"
            self.line(depth, f"{places} = self.both({self.number()}, {first}, {second})")
        elif form == 21 and level:
            name, first = self.fresh("each"), self.pick(*self.records)
            self.line(depth, f"for {name} in [{first}, {self.pick('Large()', *self.records)}, {self.pick(first, *self.records)}]:")
            self.loops += 1
            self.records.append(name)
            self.block(depth + 1, 0)
            self.records.remove(name)
            self.line(depth + 1, f"s = (s * 3 + {name}.sum()) % 1000003")
            self.loops -= 1
        elif form == 22:
            self.line(depth, f"s += self.power({self.number()}, n, {self.pick(97, 97, 89)}) + {self.holder()}.items.get(0).or_default(3)")
        elif form == 23:
            self.line(depth, self.pick(f"{self.holder()}.items.push(s)", f"{self.holder()}.items = [n, s]", "self.many.push(a)", "self.many.insert(1, self.many.pop())"))
        else:
            self.line(depth, f"n = (n * 3 + {self.number()}) & 1023")

    def block(self, depth, level):
        for _ in range(self.random.randrange(1, 5)):
            self.statement(depth, level)

    def write(self):
        self.lines = START.format(
            type=self.type, size=self.size, last=self.size - 1, mask=self.pick(7, 15), zero=self.make(0), first=self.pick(0, 2),
            low=self.pick(3, 3, 0), text=self.pick("", "short", "a text that is too long to stand in the record"),
            new=self.pick("Large()", "self"), make_by=self.make("by"), make_n=self.make("n"), read_few=self.read("self.few[i]"),
            read_row=self.read("self.part.row[i]"), read_local=self.read("few[i]")).splitlines()
        for i in range(3):
            self.line(1, f"f{i}(n=int, a=Large, b=Large, p=[{self.type}; {self.size}]) -> Large:")
            self.line(2, "s = n", f"c = {self.pick('a', 'b', 'Large()', 'self.one')}", f"q = {self.pick('p', 'a.few', 'self.row(n)')}")
            for _ in range(self.random.randrange(4, 14)):
                self.statement(2, 2)
            self.line(2, "c.x = s + self.sum(q)", f"print({self.pick('a.sum(), b.sum(), ', 'a.sum(), ', '')}c.x)", f"return {self.pick('a', 'b', 'c')}")
        self.line(1, "init(args=[string]):")
        self.line(2, "for i in range(2):", "    self.many.push(Large().next(i + length(args)))", "    self.many.push(Large())")
        for turn in range(9):
            self.line(2, f"r{turn} = self.f{turn % 3}({turn}, self.one, self.many[{turn & 1}], self.grid[{turn % 3}])")
            self.line(2, f"print(r{turn}.sum(), self.one.sum(), self.many[0].sum(), self.many[1].sum(), self.sum(self.grid[1]))")
            self.line(2, self.pick("pass", f"self.one = r{turn}", f"self.many[1] = r{turn}"))


sys.exit(main(CopyWriter))
