#!/usr/bin/env python3
"""entries.py, used as `programs.py`: writes programs that read fields, elements and lengths again and again while they
add entries to maps, replace them and take them out. Some of the values lie in the maps themselves."""

import sys

from writer import Writer, main

START = """Item:
    public size = 1
    public marks = [3, 4]
    public word = "ab"
    public notes = [1: 2]
    grow(by=int) -> int:
        before = self.size + length(self.marks)
        self.notes[by] = before
        self.marks.push(by)
        self.size += length(self.notes)
        return before * 3 + self.size + length(self.marks)
Main:
    size = 2
    marks = [5, 6, 7]
    word = "abc"
    rows = [[1, 2], [3, 4, 5], [6]]
    counts = [1: 10, 2: 20]
    names = ["a": 1, "b": 2]
    places = [1: "x", 2: "yz"]
    items = [1: Item(), 2: Item()]
    guests = [1: &Item(), 2: &Item()]
    lists = [1: [1, 2], 2: [3]]
    own = Item()"""

USED = {"item": "self.items[1]", "guest": "self.guests[2]", "list": "self.lists[1]"}


class EntryWriter(Writer):
    def key(self):
        key = self.pick(*self.counters)
        return self.pick("1", "1", "2", key, key, f"{key} + 1", f"{key} * {self.pick(3, 5)} % {self.pick(3, 9, 90)}")

    def object(self):
        return self.pick("self.own", "self.items[1]", "self.guests[1]", "self.guests[2]", "item", "guest")

    def place(self):
        """What has a size, marks and a word."""
        return self.pick("self", self.object())

    def value(self):
        place, row = self.place(), f"self.rows[{self.pick(*self.counters)} % 3]"
        return self.pick(f"{place}.size", f"{place}.size", f"length({place}.marks)", f"length({place}.word)",
                         f"{place}.marks[{self.pick(0, 1)}]", "length(self.rows[1])", f"{row}[0]", f"length({row})",
                         "length(self.counts)", "length(self.lists)", "length(self.lists[1])", "self.lists[1][0]",
                         "self.counts[1]", "length(self.places[1])", f"self.counts.get({self.key()}).or_default(7)",
                         f'self.names.get(f"a{{{self.key()}}}").or_default(8)', "list[0]", "length(list)")

    def change(self, depth):
        key, value = self.key(), self.value()
        self.line(depth, self.pick(
            f"self.counts[{key}] = {value}", f"self.counts[{key}] = {value}", f'self.names[f"a{{{key}}}"] = {value}',
            f'self.places[{key}] = f"{{{value}}}"', f"self.items[{key}] = Item()", f"self.items[{key}] = self.own",
            f"self.guests[{key}] = &Item()", f"self.lists[{key}] = [{value}, s]", f"self.lists[{key}] = list",
            f"_ = self.{self.pick('counts', 'items', 'guests')}.remove({key} + 3)",
            f'_ = self.names.remove(f"a{{{key} + 3}}")', f"self.lists[1].push({value})", f"list.push({value})",
            f"{self.place()}.size = {value}", f"{self.place()}.marks.push({value})",
            f"{self.place()}.marks = [{value}, s]", f'{self.place()}.word += "{self.pick("c", "de")}"',
            f"s += {self.object()}.grow({key})"))

    def growth(self, depth):
        """A new entry between two uses of an old one, which may move."""
        entries, part, new = self.pick(("counts", "", "s"), ("items", ".size", "Item()"), ("lists", "[0]", "[s]"),
                                       ("items", ".size", "self.own"), ("guests", ".size", "&Item()"))
        self.line(depth, f"s += self.{entries}[1]{part}",
                  f"self.{entries}[{self.pick(*self.counters)} + {self.fresh('')}00] = {new}",
                  f"self.{entries}[1]{part} += {self.pick(1, 's % 5')}")

    def gathering(self, depth):
        """An entry that is made when it is missing, and used until it moves or leaves."""
        entries, new = self.pick(("lists", "[s]"), ("lists", "list"), ("counts", "s"), ("items", "Item()"), ("guests", "&Item()"), ("names", "s"))
        key = f"{self.pick(*self.counters)} + 30"
        name = f"key{depth}"
        if entries == "names":
            key, name = f'f"b{{{key}}}"', f"name{depth}"
        of_items, of_numbers = [".marks.push(s % 9)", ".size += 1", '.word += "f"'], [" += 1", " = s"]
        uses = {"lists": [".push(s % 9)", "[0] += 1"], "items": of_items, "guests": of_items,
                "counts": of_numbers, "names": of_numbers}[entries]
        self.line(depth, f"{name} = {key}", f"if {name} not in self.{entries}:")
        if self.chance(0.3):
            self.change(depth + 1)
        self.line(depth + 1, f"self.{entries}[{name}] = {new}")
        for _ in range(self.pick(1, 2, 3)):
            self.line(depth, f"self.{entries}[{name}]{self.pick(*uses)}")
            if self.chance(0.4):
                self.change(depth)
        if self.chance(0.3):
            self.line(depth, f"if s % {self.pick(2, 5)} == 0:", f"    _ = self.{entries}.remove({name})")
        self.line(depth, f"if {name} in self.{entries}:", f"    self.{entries}[{name}]{self.pick(*uses)}")

    def renewal(self, depth):
        """An entry that leaves its map and comes back as the last one."""
        entries, new = self.pick(("counts", "s"), ("counts", self.value()), ("places", 'f"{s}"'), ("lists", "list"),
                                 ("items", "self.own"), ("names", "s"))
        key = self.key()
        if entries == "names":
            key = f'f"a{{{key}}}"'
        self.line(depth, f"_ = self.{entries}.remove({key})", f"self.{entries}[{key}] = {new}")

    def statement(self, depth):
        form = self.random.randrange(12)
        if form == 10:
            self.gathering(depth)
        elif form == 11:
            self.renewal(depth)
        elif form < 2:
            self.growth(depth)
        elif form < 5:
            self.change(depth)
        elif form < 8 or depth > 4:
            self.line(depth, f"s = (s * 3 + {self.value()} + {self.value()}) % 1000003")
        elif form < 9:
            self.line(depth, f"if s % {self.pick(2, 3, 7)} == 0:")
            self.block(depth + 1, 4)
        else:
            self.loop(depth, "0", 5)

    def block(self, depth, most):
        for _ in range(self.random.randrange(1, most + 1)):
            self.statement(depth)

    def loop(self, depth, start, most):
        counter = self.fresh("k")
        self.line(depth, f"for {counter} in range({start}, {start} + {self.pick(1, 2, 5, 20)}):")
        self.counters.append(counter)
        self.block(depth + 1, most)
        self.line(depth + 1, f"s += {counter}")
        self.counters.pop()

    def function(self, name):
        self.line(1, f"{name}(key=int, item=Item, guest=&Item, list=[int]) -> int:")
        self.line(2, "s = key")
        for parameter, place in USED.items():
            if self.chance(0.3):
                self.line(2, f"{parameter} = {place}")
        self.counters = ["key"]
        self.loop(2, "key", 12)
        self.line(2, "return s + item.size + guest.size + length(list)")

    def write(self):
        self.line(0, *START.split("\n"))
        names = [f"f{number}" for number in range(8)]
        for name in names:
            self.function(name)
        self.line(1, "init(args=[string]):")
        self.line(2, "for round in range(3):")
        for name in names:
            self.line(3, f"print(self.{name}(round + length(args), {', '.join(USED.values())}))")
        self.line(2, "print(self.size, self.marks, self.counts, self.names, self.places, self.lists, self.own.size)")
        self.line(2, "for key, item in self.items.entries():")
        self.line(3, "print(key, item.size, item.marks, item.word, item.notes)")


sys.exit(main(EntryWriter))
