#!/usr/bin/env python3
"""endings.py, used as `programs.py`: writes programs that fail in the middle of a change, while C, events, tasks and the
ends of objects change the same lists. What C calls at the end of the program shows what is left, and replaces it: a value
that is counted too low is given up too early there."""

import sys
from functools import partial

from writer import Writer, is_same, main

START = """foreign C("libc.so.6"):
    callback Compare(left=word, right=word) -> i32
    callback Ending(code=i32, data=word)
    qsort(items=[i32], count=uword, size=uword, compare=Compare)
    on_exit(ending=Ending, data=word) -> registration

Item:
    public name = "item"
    public count = 0
    public tags = ["a"]
    init(name=string, count=int):
        self.name = name
        self.count = count
    to_text() -> string:
        return f"{self.name}:{self.count}:{self.tags}"

Shelf:
    event moved(i=int)
    public texts = [string]
    public items = [Item]
    public rows = [[int]]
    public numbers = [int]
    public map = [string: Item]
    public word = "word"
    public item = Item("own", 1)
    public total = 0
    public changes = 0
    fill():
        for i in range(6):
            self.texts.push(f"text {i}")
            self.items.push(Item(f"item {i}", i))
            self.rows.push([i, i + 1])
            self.numbers.push(i * 7 % 5)
            self.map[f"key {i}"] = Item(f"entry {i}", i)
    tell(i=int):
        emit moved(i)
    show():
        print(self.texts, self.items, self.rows, self.numbers, self.map, self.word, self.item, self.total)
    renew():
        others = [string]
        for i in range(length(self.texts)):
            self.texts[i] += "!"
            others.push(f"other text {i}")
            self.texts[i] = f"new text {i}"
        for i in range(length(self.items)):
            self.items[i].name += "!"
            self.items[i].tags.push("b")
            others.push(f"other text {i}")
            self.items[i] = Item(f"new item {i}", i)
        for i in range(length(self.rows)):
            self.rows[i].push(9)
            self.rows[i] = [i]
        for key in self.map:
            self.map[key] = Item("new " + key, 3)
            others.push(f"other text {key}")
        self.word = "new word"
        self.item = Item("new item", 5)
        print(others)
"""
BELL = """
Bell(C.Compare):
    shelf = &Shelf
    init(shelf=&Shelf):
        self.shelf = shelf
    call(left=int, right=int) -> i32:
        shelf = self.shelf"""
END = """        return 0

Guard:
    shelf = &Shelf
    init(shelf=&Shelf):
        self.shelf = shelf
    destroy():
        shelf = self.shelf"""
MAIN = """
Last(C.Ending):
    shelf = &Shelf
    init(shelf=&Shelf):
        self.shelf = shelf
    call(code=i32, data=int):
        self.shelf.show()
        self.shelf.renew()
        self.shelf.show()

Main:
    shelf = &Shelf()
    last = registration
    bell = null(&Bell)
    guard = null(&Guard)
    pair = [i32(1), 2]
    ring(i=int) -> int:
        if bell := self.bell:
            C.qsort(self.pair, 2, 4, bell)
        return i % 4
    replace(i=int) -> int:
        self.guard = &Guard(self.shelf)
        return i % 4
    tell(i=int) -> int:
        self.shelf.tell(i)
        return i % 4
    rest(i=int) -> int:
        pause
        return i % 4
    work():
        start:
            for _ in range(4):
                shelf = self.shelf"""
LISTEN = """                pause
    listen():
        shelf = self.shelf
        on shelf.moved(i=int):
            shelf.total += i"""
INIT = """    init(args=[string]):
        self.shelf.fill()
        self.last = C.on_exit(&Last(self.shelf), 7)
        self.bell = &Bell(self.shelf)
        self.guard = &Guard(self.shelf)
        self.listen()
        n = length(args)"""
OTHERS = ("ring", "replace", "tell", "rest")


class EndingWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.numbers, self.is_alone = ["i"], True

    def index(self):
        number = self.pick(*self.numbers)
        return self.pick(number, number, number, f"{number} + 1", f"{number} - 1", "0", "2")

    def other(self):
        """Somebody else's turn, which gives a number."""
        return f"self.{self.pick(*OTHERS)}({self.pick(*self.numbers)})"

    def number(self):
        if not self.is_alone and self.chance(0.2):
            return self.other()
        i, number = self.index(), self.pick(*self.numbers)
        return self.pick(number, "3", "shelf.total", f"shelf.numbers[{i}]", f"12 / {number}", f"length(shelf.rows[{i}])", f"shelf.items[{i}].count")

    def key(self):
        return self.pick(f'f"key {{{self.index()}}}"', '"key 2"')

    def value(self, name):
        i = self.index()
        if name == "texts":
            return self.pick(f"shelf.texts[{i}]", "shelf.word", f"shelf.items[{i}].name", f'f"made {{{self.number()}}}"')
        if name == "items":
            return self.pick(f"shelf.items[{i}]", f"shelf.map[{self.key()}]", "shelf.item", f"Item(shelf.texts[{i}], {self.number()})")
        return f"shelf.rows[{i}]" if name == "rows" else self.number()

    def place(self, name):
        element = f"shelf.{name}[{self.index()}]"
        return self.pick(element, element, *{"texts": ["shelf.word"], "items": ["shelf.item", f"shelf.map[{self.key()}]"]}.get(name, []))

    def rotate(self, depth, name):
        places = [self.place(name) for _ in range(self.random.randrange(2, 5))]
        if self.chance(0.3):
            return self.line(depth, f"{', '.join(places)} = {', '.join(places[1:] + places[:1])}")
        first = self.fresh("_first")
        self.line(depth, f"{first} = {places[0]}", *(f"{to} = {place}" for to, place in zip(places, places[1:])), f"{places[-1]} = {first}")

    def shift(self, depth, name):
        items, kept, at = f"shelf.{name}", self.fresh("_kept"), self.fresh("_at")
        condition, step = self.pick((f"{at} > {self.pick(0, 0, -1)}", -1), (f"{at} < {self.pick('5', f'length({items})')}", 1))
        self.line(depth, f"{at} = {self.index()}", f"{kept} = {items}[{at}]", f"while {condition} and steps < 90:")
        self.line(depth + 1, "steps += 1", f"{items}[{at}] = {items}[{at} + {step}]")
        if self.chance(0.3):
            self.change(depth + 1)
        self.line(depth + 1, f"{at} += {step}")
        self.line(depth, f"{items}[{at}] = {kept}")

    def work_on_copy(self, depth):
        item, place = self.fresh("_item"), self.place("items")
        self.line(depth, f"{item} = {place}", f"{item}.count += {self.number()}", f"{item}.name = {self.value('texts')}", f"{place} = {item}")

    def renew_entry(self, depth):
        key = self.key()
        self.line(depth, f"shelf.map.remove({key})", f"shelf.map[{key}] = {self.value('items')}")

    def change(self, depth):
        if not self.is_alone and self.chance(0.3):
            return self.line(depth, self.other())
        name = self.pick("texts", "items", "rows", "numbers")
        self.line(depth, self.pick(f"{self.place(name)} = {self.value(name)}", f"shelf.total += {self.number()}", f"shelf.numbers[{self.index()}] += {self.number()}",
                                   f'shelf.texts[{self.index()}] += "+"', f"shelf.{name} = shelf.{name}.copy()", f"shelf.items[{self.index()}].count = {self.number()}"))

    def statement(self, depth, level):
        name = self.pick("texts", "texts", "items", "rows", "numbers")
        form = self.random.randrange(10 if level else 8)
        if form < 3:
            self.rotate(depth, name)
        elif form < 5 and not self.is_alone:
            self.shift(depth, name)
        elif form < 7:
            self.pick(self.work_on_copy, self.renew_entry)(depth)
        elif form < 8:
            self.change(depth)
        else:
            i = self.fresh("_i")
            self.line(depth, f"for {i} in range({self.pick('3', '7', 'length(shelf.texts)')}):")
            self.numbers.append(i)
            for _ in range(self.random.randrange(1, 4)):
                self.statement(depth + 1, level - 1)
            self.numbers.pop()

    def others_turn(self, text, depth):
        """What somebody else does; the text ends where that goes."""
        self.lines += text.split("\n")
        self.line(depth, "shelf.changes += 1", "i = shelf.changes % 4", "shelf.total += i")
        for _ in range(self.random.randrange(1, 4)):
            self.statement(depth, 0)

    def write(self):
        self.lines += START.split("\n")
        self.others_turn(BELL, 2)
        self.others_turn(END, 2)
        self.others_turn(MAIN, 4)
        self.lines += LISTEN.split("\n")
        for _ in range(2):
            self.statement(3, 0)
        self.is_alone = False
        names = [f"f{i}" for i in range(3)]
        for name in names:
            self.line(1, f"{name}(i=int, j=int, shelf=&Shelf) -> int:")
            self.line(2, "steps = i + j")
            self.numbers = ["i", "j"]
            for _ in range(self.random.randrange(1, 4)):
                self.statement(2, 2)
            self.line(2, "return steps")
        self.lines += INIT.split("\n")
        for name in names * 8:
            self.line(2, self.pick("self.work()", "self.shelf.changes += 1"))
            self.line(2, f"print(self.{name}(n + {self.random.randrange(6)}, n + {self.random.randrange(1, 6)}, self.shelf))")


sys.exit(main(EndingWriter, partial(is_same, ["native", "optimised"])))
