#!/usr/bin/env python3
"""changes.py, used as `programs.py`: writes programs with loops over lists, texts and fields that others change
meanwhile: objects that end, handlers of events, tasks, objects behind an interface, and functions of the same object."""

import sys

from writer import Writer, main

START = """interface Worker:
    work(n=int) -> int

Shelf:
    public items = [1, 2, 3, 4, 5]
    public rows = [[1, 2], [3, 4], [5, 6]]
    public word = "abc"
    public total = 1
    public weight = 0.5
    public map = [1: 1, 2: 2]

Ender:
    home = &Shelf
    n = int
    init(home=&Shelf, n=int):
        self.home = home
        self.n = n
    destroy():"""
CLERK = """
Clerk(Worker):
    home = &Shelf
    init(home=&Shelf):
        self.home = home
    work(n=int) -> int:"""
BELL = """
Bell:
    event rang(n=int)
    ring(n=int):
        emit rang(n)

Main:
    home = &Shelf()
    bell = &Bell()
    held = null(&Ender)
    enders = [&Ender]
    steps = 0
    worker = null(Worker)
    listen():
        on self.bell.rang(n=int):"""
RUN = """
    run(times=int):
        start:
            for _n in range(times):"""


class ChangeWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.home, self.numbers = "self.home", ["n"]
        self.lists, self.texts = [], []

    def number(self):
        home = self.home
        return self.pick(*self.numbers * 2, "1", "3", f"{home}.total", f"length({home}.items)", f"length({home}.word)",
                         f"int({home}.weight)")

    def list(self):
        return self.pick(f"{self.home}.items", f"{self.home}.items", f"{self.home}.rows[1]", *self.lists * 2)

    def change(self, depth):
        """Changes the shelf, and leaves a little in each list."""
        home, items, number = self.home, self.list(), self.number()
        forms = [f"{items}.push({number})", f"{items}.insert(0, {number})", f"{items}[0] = {number}", f"{items}[length({items}) - 1] += 1",
                 f"{home}.total += {number}", f"{home}.total ^= 1", f"{home}.weight += 1.25", f"{home}.map[{number} % 5] = {number}",
                 f"{home}.map.remove({number} % 5)", f'{home}.word += "é"', f'{home}.word += "xy"']
        removals = [f"_ = {items}.pop()", f"_ = {items}.pop()", f"_ = {items}.remove_at(0)"]
        replaced = [f"{home}.items = [{number}, 7, {number}]", f"{home}.items = {home}.items.copy()", f"{home}.rows[1] = {home}.items",
                    f"{home}.items, {home}.rows[1] = {home}.rows[1], {home}.items", f'{home}.word = f"{{{number}}}abc"']
        form = self.random.randrange(5)
        if form == 0:
            self.line(depth, f"if length({items}) > 2:")
            return self.line(depth + 1, self.pick(*removals))
        if form == 1:
            return self.line(depth, self.pick(*replaced))
        text = self.pick(*forms)
        if "push" in text or "insert" in text or "+= \"" in text:
            place = text.split(".push")[0].split(".insert")[0].split(" +=")[0]
            self.line(depth, f"if length({place}) < 12:")
            depth += 1
        self.line(depth, text)

    def trigger(self, depth):
        """Lets somebody else change the shelf."""
        number = self.number()
        self.line(depth, self.pick("self.held = null", f"self.held = &Ender({self.home}, {number})", "self.enders.clear()",
                                   f"self.enders.push(&Ender({self.home}, {number}))", f"self.bell.ring({number})", "pause",
                                   f"self.alter({number})", f"_ = &Ender({self.home}, {number})"))

    def read(self, depth):
        items = self.list()
        i = self.pick(*self.numbers)
        text = self.pick(f"{self.home}.word", *self.texts)
        forms = [[f"if {i} >= 0 and {i} < length({items}):", f"    sum += {items}[{i}]"],
                 [f"sum = sum * 3 + {items}[{i} % length({items})]"], [f"sum += {items}[length({items}) - 1]"],
                 [f"{items}[{i} % length({items})] += sum % 100"], [f"sum += int({text}[{i} % length({text})])"],
                 [f"sum += {self.home}.total", f"{self.home}.total = sum % 1000"], [f"sum += int({self.home}.weight * 4.0)"],
                 [f"sum += {self.home}.map.get({i} % 5).or_default(9)"],
                 [f"if {i} % 5 in {self.home}.map:", f"    sum += {self.home}.map.get({i} % 5).or_default(7)"],
                 ["if worker := self.worker:", f"    sum += worker.work({i})"]]
        self.line(depth, *self.pick(*forms))

    def loop(self, depth, level):
        i, items = self.fresh("_i"), self.list()
        self.line(depth, self.pick(f"for {i} in range(length({items})):", f"for {i} in {items}.copy():", f"for {i} in range({self.pick(3, 8)}):",
                                   f"for {i} in {items}:", f"for {i}, _item{self.serial} in {items}.indexed():"))
        self.numbers.append(i)
        self.line(depth + 1, "self.steps += 1")
        self.line(depth + 1, "if self.steps > 400:")
        self.line(depth + 2, self.pick("return sum", "break"))
        for _ in range(self.random.randrange(2, 5)):
            self.statement(depth + 1, level - 1)
        self.numbers.pop()

    def statement(self, depth, level):
        form = self.random.randrange(12)
        if form < 6:
            self.read(depth)
        elif form < 8:
            self.change(depth)
        elif form < 10 or level == 0:
            self.trigger(depth)
        else:
            self.loop(depth, level)

    def function(self, name):
        self.line(1, f"{name}(n=int, home=&Shelf, xs=[int]) -> int:")
        self.lists, self.texts, self.numbers = ["xs"], [], ["n"]
        self.line(2, "sum = n + length(xs)")
        if self.chance(0.5):
            self.line(2, "text = home.word")
            self.line(2, "sum += length(text)")
            self.texts.append("text")
        if self.chance(0.5):
            self.line(2, "own = home.items")
            self.line(2, "sum += length(own)")
            self.lists.append("own")
        self.home = self.pick("home", "self.home")
        for _ in range(self.random.randrange(1, 3)):
            self.loop(2, 2)
            self.home = self.pick("home", "self.home")
        self.line(2, "return sum % 1000003")

    def others(self, text, depth, number):
        """Those who change the shelf meanwhile; the text ends where they do."""
        self.lines += text.split("\n")
        self.numbers = [number]
        for _ in range(self.random.randrange(1, 4)):
            self.change(depth)

    def write(self):
        self.others(START, 2, "self.n")
        self.others(CLERK, 2, "n")
        self.line(2, "return n + self.home.total")
        self.others(BELL, 3, "n")
        self.line(1, "alter(n=int):")
        self.change(2)
        self.change(2)
        self.lines += RUN.split("\n")
        self.numbers = ["_n"]
        self.change(4)
        self.line(4, "pause")
        names = [f"f{i}" for i in range(3)]
        for name in names:
            self.function(name)
        self.line(1, "init(args=[string]):")
        self.line(2, "self.listen()")
        self.line(2, "other = &Shelf()")
        for name in names * 2:
            self.line(2, "self.steps = 0")
            self.line(2, self.pick("self.worker = Clerk(self.home)", "self.worker = null", "self.run(5)", "self.held = &Ender(other, 3)"))
            home = self.pick("other", "self.home")
            self.line(2, f"print(self.{name}(length(args) + {self.pick(0, 2)}, {home}, {self.pick('other.items', 'self.home.items', 'self.home.rows[0]')}))")
            for home in ("self.home", "other"):
                self.line(2, f"print({home}.items, {home}.rows, {home}.word, {home}.total, {home}.weight, {home}.map)")


sys.exit(main(ChangeWriter))
