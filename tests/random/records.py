#!/usr/bin/env python3
"""records.py, used as `programs.py`: writes programs whose functions hand records on, give them back and change the
places that they came from."""

import sys

from writer import Writer, main

START = """Sheet:
    public cells = [0; {size}]
    public mark = 0{extra}
    total() -> int:
        sum = self.mark
        for cell in self.cells:
            sum = sum * 31 + cell
        return sum{extra_total}
"""
EXTRAS = [("", ""), ('\n    public name = "s"', " + length(self.name)"),
          ("\n    public rows = [int]", " + length(self.rows) * 7"),
          ("\n    public part = Part()", " + self.part.cells[1] * 5 + self.part.mark"),
          ("\n    public heat = 0.5\n    public cold = f32(1.5)\n    public place = Place()",
           " + int(self.heat * 4.0) * 11 + int(self.cold * 2) + int(self.place.x) * 3 + self.place.y"),
          ("".join(f"\n    public k{i} = {'f32' if i in (2, 5) else 'i32'}({i})" for i in range(8)),
           "".join(f" + int(self.k{i}) * {i + 3}" for i in range(8)))]
PLACE = """Place:
    public x = 2.0
    public y = 1
    init(x=2.0, y=1):
        self.x = x
        self.y = y
"""
PART = """Part:
    public cells = [0; 20]
    public mark = 3
"""


class RecordWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.locals = []
        self.size = self.pick(2, 5, 17, 40)
        self.extra, self.extra_total = self.pick(*EXTRAS)
        # Name, owner, whether it gives back a record, and how many it takes.
        self.functions = [(f"f{i}", self.pick("Main", "Main", "Sheet"), self.chance(0.6), self.pick(1, 1, 2, 2, 3))
                          for i in range(self.random.randrange(3, 7))]

    def place(self, owner):
        """A record that can be changed."""
        names = list(self.locals)
        if owner == "Main":
            names += ["self.sheet", "self.other", f"self.sheets[{self.random.randrange(3)}]"]
        return self.pick(*names)

    def number(self, owner):
        return self.pick("depth", "i", str(self.random.randrange(9)), f"{self.place(owner)}.mark",
                         f"{self.place(owner)}.cells[{self.random.randrange(self.size)}]")

    def call(self, owner, gives_record):
        fitting = [f for f in self.functions if f[2] == gives_record and (owner == "Main" or f[1] == owner)]
        if not fitting:
            return self.place(owner) if gives_record else self.number(owner)
        name, home, _, count = self.pick(*fitting)
        arguments = [self.record(owner) if self.chance(0.2) else self.place(owner) for _ in range(count)]
        receiver = "self" if home == owner else self.place(owner)
        if home == "Sheet" and owner == "Sheet":
            receiver = self.pick("self", *self.locals)
        return f"{receiver}.{name}(depth - 1, {', '.join(arguments)})"

    def record(self, owner):
        return self.call(owner, True) if self.chance(0.5) else self.place(owner)

    def change(self, depth, owner):
        place = self.place(owner)
        form = self.random.randrange(7)
        if form < 3:
            self.line(depth, f"{place}.cells[{self.random.randrange(self.size)}] {self.pick('=', '+=', '^=')} {self.number(owner)}")
        elif form == 3:
            self.line(depth, f"{place}.mark += {self.number(owner)}")
        elif "name" in self.extra and self.chance(0.5):
            self.line(depth, f'{place}.name = "{self.pick("a", "bc", "def")}"')
        elif "rows" in self.extra and self.chance(0.5):
            self.line(depth, f"{place}.rows.push({self.number(owner)})")
        elif "part" in self.extra and self.chance(0.5):
            self.line(depth, self.pick(f"{place}.part = {self.place(owner)}.part", f"{place}.part.cells[1] += i"))
        elif "k1" in self.extra and self.chance(0.7):
            # Neighbouring fields, some of them from elsewhere, one of them perhaps changed on the way.
            other, first = self.place(owner), self.random.randrange(6)
            fields = list(range(first, min(first + self.random.randrange(1, 7), 8)))
            if self.chance(0.3):
                self.random.shuffle(fields)
            for field in fields:
                if self.chance(0.1):
                    other = self.place(owner)
                number = f" + {self.random.randrange(5)}" if self.chance(0.15) else ""
                self.line(depth, f"{place}.k{field} = {other}.k{field}{number}")
        elif "heat" in self.extra and self.chance(0.6):
            other = self.place(owner)
            self.line(depth, self.pick(
                f"{place}.heat = {other}.heat * 0.5 + float({self.number(owner)} % 99)", f"{place}.cold = {other}.cold + 1",
                f"{place}.place = Place({other}.heat, {other}.mark % 99)", f"{place}.place.x += {other}.place.x % 16.0",
                f"{place}.place = {other}.place", f"{place}.heat, {place}.place.x = {other}.place.x % 64.0, {place}.heat % 32.0"))
        elif place != "self":
            self.line(depth, f"{place} = {self.record(owner)}")
        else:
            self.line(depth, "self.mark += 1")

    def statement(self, depth, owner, level):
        form = self.random.randrange(10)
        if form < 4:
            self.change(depth, owner)
        elif form < 6:
            name = self.fresh("x")
            self.line(depth, f"{name} = {self.record(owner)}", f"sum ^= {name}.total()")
            self.locals.append(name)
        elif form == 6:
            self.line(depth, f"sum = sum * 7 + {self.call(owner, False)}")
        elif form == 7 or level == 0:
            self.line(depth, f"sum = sum * 31 + {self.place(owner)}.total()")
        else:
            known = len(self.locals)
            head = self.pick("for _ in range(2):", f"if {self.number(owner)} > {self.number(owner)}:", "for")
            if head == "for":
                element = self.fresh("x")
                if owner == "Main" and self.chance(0.7):
                    self.line(depth, f"for {element} in self.sheets:")
                    self.locals.append(element)
                    self.line(depth + 1, f"sum = sum * 3 + {element}.mark")
                else:
                    self.line(depth, f"for {element} in {self.place(owner)}.cells:")
                    self.line(depth + 1, f"sum = sum * 3 + {element}")
            else:
                self.line(depth, head)
            for _ in range(self.random.randrange(1, 4)):
                self.statement(depth + 1, owner, level - 1)
            del self.locals[known:]

    def function(self, name, owner, gives_record, count):
        parameters = [f"p{i}" for i in range(count)]
        self.line(1, f"{name}(depth=int, {', '.join(p + '=Sheet' for p in parameters)}) -> {'Sheet' if gives_record else 'int'}:")
        self.locals = parameters + (["self"] if owner == "Sheet" and self.chance(0.7) else [])
        self.line(2, "i = depth * 3")
        self.line(2, "sum = i + p0.mark")
        if gives_record and self.chance(0.6):
            self.line(2, f"result = {self.pick(*self.locals, 'Sheet()')}")
            self.line(2, "sum ^= result.mark")
            self.locals.append("result")
        answer = self.pick(*self.locals) if gives_record else "sum"
        self.line(2, "if depth <= 0:")
        self.line(3, f"return {self.pick(answer, *parameters) if gives_record else 'p0.total()'}")
        for _ in range(self.random.randrange(2, 7)):
            self.statement(2, owner, 2)
        if gives_record:
            self.line(2, f"{answer}.mark ^= sum")
        self.line(2, f"return {answer}")
        self.line(0, "")

    def write(self):
        parts = PART if "part" in self.extra else PLACE if "heat" in self.extra else ""
        self.lines = (parts + "\n" if parts else "").splitlines()
        self.lines += START.format(size=self.size, extra=self.extra, extra_total=self.extra_total).splitlines()
        for function in self.functions:
            if function[1] == "Sheet":
                self.function(*function)
        self.line(0, "")
        self.lines += ["Main:", "    sheet = Sheet()", "    other = Sheet()", "    sheets = [Sheet]"]
        for function in self.functions:
            if function[1] == "Main":
                self.function(*function)
        self.line(1, "init(args=[string]):")
        for i in range(3):
            self.line(2, "self.sheets.push(Sheet())")
            self.line(2, f"self.sheets[{i}].cells[{i % self.size}] = {i + 5}")
        self.line(2, "depth = length(args) + 3")
        self.line(2, "i = depth")
        self.line(2, "local = self.sheets[1]")
        self.locals = ["local"]
        for _ in range(4):
            self.line(2, f"print({self.call('Main', False)})")
            self.line(2, f"local = {self.call('Main', True)}")
            self.line(2, "print(local.total(), self.sheet.total(), self.other.total())")
        self.line(2, "for sheet in self.sheets:")
        self.line(3, "print(sheet.total(), sheet.cells, i)")


sys.exit(main(RecordWriter))
