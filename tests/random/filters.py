#!/usr/bin/env python3
"""filters.py, used as `programs.py`: writes programs whose functions choose elements of lists for new lists, which
others read while the lists that the elements came from change, or stay as they are."""

import sys

from writer import Writer, main

START = """Item:
    public name = ""
    public age = 0
    init(name=string, age=int):
        self.name = name + "!"
        self.age = age
Box:
    public items = [Item]
    public names = [string]
Main:
    items = [Item]
    names = [string]
    box = Box()
    best = Item("b", 2)
    total = 0
    # Takes memory that has just become free.
    waste(n=int):
        for i in range(5):
            self.total += length(f"waste {n} and {i}")"""
FILL = """    init(args=[string]):
        for i in range(3):
            self.items = [Item]
            self.names.clear()
            for k in range(7):
                self.items.push(Item(f"item {k * 3 % 7}", k))
                self.names.push(f"name {k}")
            self.box.items = self.items
            self.box.names = self.names"""
# What changes the lists; the second text may only follow the test.
CHANGES = [("", "self.items.clear()"), ("", "self.names.clear()"), ("", "self.box = Box()"), ("", "self.items.reverse()"),
           ("", 'self.best = Item(f"best {i}", i)'), ("", "self.items = self.box.items"), ("", "self.total += i"),
           ("if length(self.items) > 2:", "_ = self.items.pop()"), ("if length(self.items) > 2:", 'self.items[1].name += "+"'),
           ("if length(self.items) > 2:", 'self.items[0] = Item(f"new {i}", i)'),
           ("if length(self.names) > 2:", 'self.names[1] = f"new {i}"'), ("if length(self.names) > 2:", 'self.names[0].append("z")')]
TESTS = {"Item": ["{}.age > i", "{}.age % 3 != i % 3", '{}.name < "item 4"'], "string": ["length({}) > i", '{} < "name 5"']}
USES = {"Item": ["self.total += {}.age", "print({}.name, i)", "self.best = {}"],
        "string": ["self.total += length({})", "print({})", "self.best.name = {}"]}


class FilterWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.filters = []  # name, type of the elements, whether it takes a list

    def source(self, kind, *others, level=2):
        field = "items" if kind == "Item" else "names"
        calls = []
        for name, type_of, takes_list in self.filters if level > 0 else []:
            if type_of == kind:
                given = f", {self.source(kind, level=level - 1)}" if takes_list else ""
                calls.append(f"self.{name}({self.pick(1, 3, 5)}{given})")
        return self.pick(f"self.{field}", f"self.{field}", f"self.box.{field}", *calls, *others)

    def disturb(self, depth, share):
        if self.chance(share):
            test, change = self.pick(*CHANGES)
            self.line(depth, *([test, "    " + change] if test else [change]), "self.waste(i)")

    def choose(self, result, kind, *others):
        """Fills the list with elements of another one, or with their names."""
        element = self.fresh("x")
        takes_names = kind == "string" and self.chance(0.5)
        source = self.source("Item") if takes_names else self.source(kind, *others)
        self.line(2, f"for {element} in {source}:")
        self.line(3, "if " + self.pick(*TESTS["Item" if takes_names else kind]).format(element) + ":")
        self.line(4, f"{result}.push({element}{'.name' if takes_names else ''})")
        self.disturb(3, 0.1)

    def filter(self):
        name, kind, takes_list = self.fresh("choose"), self.pick("Item", "string"), self.chance(0.3)
        self.line(1, f"{name}(i=int{f', given=[{kind}]' if takes_list else ''}) -> [{kind}]:", f"    result = [{kind}]")
        for _ in range(self.pick(1, 1, 2)):
            self.choose("result", kind, *["given"] * 3 * takes_list)
        self.disturb(2, 0.1)
        self.line(2, "return result")
        self.filters.append((name, kind, takes_list))

    def reader(self, name):
        self.line(1, f"{name}(i=int):")
        kind, found, element = self.pick("Item", "string"), self.fresh("x"), self.fresh("x")
        if self.chance(0.5):
            self.line(2, f"{found} = [{kind}]")
            self.choose(found, kind)
            self.disturb(2, 0.3)
        else:
            found = self.source(kind)
        self.line(2, f"for {element} in {found}:")
        self.disturb(3, 0.3)
        self.line(3, self.pick(*USES[kind]).format(element))

    def write(self):
        self.line(0, START)
        for _ in range(3):
            self.filter()
        readers = [self.fresh("read") for _ in range(4)]
        for name in readers:
            self.reader(name)
        self.line(0, FILL)
        self.line(3, *[f"self.{name}(i)" for name in readers], "print(i, self.total, length(self.items), self.best.name)")


sys.exit(main(FilterWriter))
