#!/usr/bin/env python3
"""lists.py, used as `programs.py`: writes programs that keep records with texts in lists and choose among them, while
they exchange, sort out and change the same records."""

import sys

from writer import Writer, main

START = """Pet:
    public name = "rex"
    public legs = 4
Tag:
    public text = ""
    init(text=string):
        self.text = text
    destroy():
        print("end", self.text)
Item:
    public name = ""
    public town = ""
    public age = 0{field}
    init(name=string, town=string, age=int):
        self.name = name + "!"
        self.town = town
        self.age = age{filling}
    sum() -> int:
        return self.age * 3 + length(self.name) + length(self.town){part}
    is_older(other=Item) -> bool:
        return self.age > other.age or (self.age == other.age and self.name < other.name)
    grow(by=int):
        self.age += by
        self.name += "+"

Main:
    items = [Item]
    others = [Item]
    map = [int: Item]
    best = Item("b", "bb", 2)
    total = 0
    change(i=int):
        if length(self.items) > 3:
            {change}
"""
# A further field, what fills it, and what it adds to the sum.
FIELDS = [("", "", ""),
          ("public marks = [0; 20]", "self.marks[age % 20] = age", " + self.marks[3] + self.marks[7]"),
          ("public notes = [string]", 'self.notes.push(f"n{age}")', " + length(self.notes)"),
          ("public pet = Pet()", "self.pet.name = name", " + self.pet.legs + length(self.pet.name)"),
          ('public tag = &Tag("t")', "self.tag = &Tag(name)", " + length(self.tag.text)")]
CHANGES = ['self.items[2].name = f"changed{i}"', "self.items[1] = self.items[2]", "self.items.reverse()",
           "_ = self.items.pop()", "self.best = self.items[0]", "self.total += i", "self.total += i"]
ROOM = 12  # for records in a list


class ListWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.functions = []
        self.records, self.lists = [], []  # local variables

    def list(self):
        return self.pick("self.items", "self.items", "self.others", *self.lists)

    def index(self, items):
        number = self.random.randrange(5)
        return self.pick(f"{number} % length({items})", f"(i + {number}) % length({items})", f"length({items}) - 1", "0")

    def element(self):
        items = self.list()
        return f"{items}[{self.index(items)}]"

    def place(self):
        return self.pick(self.element(), self.element(), "self.best", *self.records, *self.records)

    def number(self):
        place = self.place()
        return self.pick("i", str(self.random.randrange(9)), f"{place}.age", f"length({place}.name)", f"{place}.sum()",
                         f"length({self.list()})")

    def record(self):
        form = self.random.randrange(9)
        if form == 0:
            return f'Item(f"new{{i}}", {self.place()}.town, {self.number()})'
        if form == 1 and self.functions:
            return f"self.{self.pick(*self.functions)}({self.place()}, i + 1, {self.pick('self.items', 'self.others')})"
        return self.place()

    def exchange(self, depth, items):
        held, first, second = self.fresh("x"), self.index(items), self.index(items)
        self.line(depth, f"{held} = {items}[{first}]")
        self.line(depth, f"{items}[{first}] = {items}[{second}]")
        if self.chance(0.2):
            self.line(depth, f"sum += {held}.sum() + {items}[{second}].sum()")
        self.line(depth, f"{items}[{second}] = {held if self.chance(0.8) else self.record()}")
        self.line(depth, f"sum += {held}.sum()")

    def insert(self, depth, items):
        """Puts each record where it belongs among those before it, or somewhere near."""
        held, at, number, far = self.fresh("x"), self.fresh("x"), self.fresh("x"), self.pick(0, 1)
        self.line(depth, f"for {number} in range(1, length({items})):")
        self.line(depth + 1, f"{held} = {items}[{number}]")
        self.line(depth + 1, f"{at} = {number} - {far}")
        test = self.pick(f"{items}[{at} - 1 + {far}].age > {held}.age", f"{items}[{at} - 1 + {far}].is_older({held})",
                         f"{items}[{at} - 1 + {far}].name > {held}.name")
        self.line(depth + 1, f"while {at} > {-far} and {test}:")
        if self.chance(0.1):
            self.line(depth + 2, self.pick("break", f"sum += {held}.sum()", f"{items}[0].age += 1"))
        self.line(depth + 2, f"{items}[{at} + {far}] = {items}[{at} - {1 - far}]")
        if self.chance(0.1):
            self.line(depth + 2, f"sum += {items}[{at}].sum()")
        self.line(depth + 2, f"{at} -= 1")
        if self.chance(0.1):
            self.line(depth + 1, f"if {at} != {number} - {far}:")
            depth += 1
        self.line(depth + 1, f"{items}[{self.pick(*[f'{at} + {far}'] * 6, '0')}] = {self.pick(*[held] * 6, self.place())}")

    def change(self, depth):
        place, items, form = self.place(), self.list(), self.random.randrange(14)
        if form < 3:
            self.exchange(depth, items)
        elif form > 11:
            self.insert(depth, items)
        elif form == 3:
            self.line(depth, f"if length({items}) < {ROOM}:")
            self.line(depth + 1, f"{items}.{self.pick('push(', 'insert(1, ')}{self.record()})")
        elif form == 4:
            self.line(depth, f"if length({items}) > 3:")
            self.line(depth + 1, f"_ = {items}.{self.pick('pop()', 'remove_at(1)')}")
        elif form < 7:
            self.line(depth, f"{place} = {self.record()}")
        else:
            self.line(depth, self.pick(f"{place}.age = {self.number()} % 1000", f'{place}.name = f"{{i}}x"',
                                       f'{place}.town += "bc"', f"{place}.grow(2)", f"{items}.reverse()",
                                       f"self.change({self.random.randrange(5)})",
                                       f"self.map[{self.random.randrange(4)}] = {self.record()}",
                                       f"{self.pick('self.items', 'self.others')} = {self.list()}"))

    def search(self, depth):
        """A variable that moves over the elements of a list."""
        found, element, items = self.fresh("x"), self.fresh("x"), self.list()
        self.line(depth, f"{found} = {self.pick(items + '[0]', items + '[0]', self.record())}")
        self.line(depth, f"for {element} in {items}:")
        self.line(depth + 1, f"sum += {element}.age")
        known = len(self.records)
        self.records += [found, element]
        inner = depth + 1
        if self.chance(0.7):
            inner += 1
            self.line(depth + 1, "if " + self.pick(f"{element}.age > {found}.age", f"{element}.is_older({found})",
                                                   f"{element}.name == {found}.name", f"{found}.age < {self.number()}") + ":")
        self.line(inner, f"sum += {found}.sum()")
        self.line(inner, f"{found} = {element if self.chance(0.8) else self.record()}")
        if self.chance(0.2):
            self.change(depth + 1)
        del self.records[known:]
        self.line(depth, f"sum = (sum * 7 + {found}.sum()) % 1000003")
        self.records.append(found)

    def statement(self, depth, level):
        form = self.random.randrange(12)
        if form < 4:
            self.change(depth)
        elif form < 7:
            self.search(depth)
        elif form < 9:
            name = self.fresh("x")
            self.line(depth, f"{name} = {self.record()}")
            self.line(depth, f"sum += {name}.age")
            self.records.append(name)
        elif form == 9:
            name = self.fresh("x")
            self.line(depth, f"if {name} := self.map.get({self.random.randrange(4)}):")
            self.change(depth + 1)
            self.line(depth + 1, f"sum += {name}.sum()")
        elif form == 10 or level == 0:
            self.line(depth, f"sum = (sum * 31 + {self.place()}.sum()) % 1000003")
        else:
            known = len(self.records)
            self.line(depth, self.pick(f"if {self.number()} > {self.number()}:", "for _ in range(3):"))
            for _ in range(self.random.randrange(1, 4)):
                self.statement(depth + 1, level - 1)
            del self.records[known:]

    def function(self, name):
        self.line(1, f"{name}(given=Item, i=int, list=[Item]) -> Item:")
        self.records, self.lists = ["given"], ["list"]
        self.line(2, "if length(list) < 4 or i > 6:")
        self.line(3, "return given")
        self.line(2, "sum = 0")
        if self.chance(0.5):
            self.line(2, f"own = self.items{self.pick('', '.copy()')}")
            self.line(2, "sum += length(own)")
            self.lists.append("own")
        for _ in range(self.random.randrange(1, 6)):
            self.statement(2, 1)
        self.line(2, "self.total = (self.total * 31 + sum) % 1000003")
        self.line(2, f"return {self.place()}")
        self.functions.append(name)

    def write(self):
        field, filling, part = self.pick(*FIELDS)
        self.lines = START.format(field=field and "\n    " + field, filling=filling and "\n        " + filling, part=part,
                                  change=self.pick(*CHANGES)).splitlines()
        for number in range(self.random.randrange(2, 6)):
            self.function(f"f{number}")
        self.line(1, "init(args=[string]):")
        self.line(2, "for i in range(7):")
        self.line(3, 'self.items.push(Item(f"item{i * 5 % 7}", f"town{i % 3}", i * 5 % 11))')
        self.line(3, 'self.others.push(Item(f"other{i}", "x", i + length(args)))')
        for name in self.functions * 3:
            given = self.pick("self.best", "self.items[0]", "self.others[0]")
            items = self.pick("self.items", "self.others")
            self.line(2, f"self.best = self.{name}({given}, {self.random.randrange(4)}, {items})")
            self.line(2, "print(self.total, self.best.sum(), self.best.name)")
        for items in ("self.items", "self.others"):
            self.line(2, f"for item in {items}:")
            self.line(3, "print(item.name, item.town, item.age, item.sum())")


sys.exit(main(ListWriter))
