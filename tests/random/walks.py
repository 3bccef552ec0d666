#!/usr/bin/env python3
"""walks.py, used as `programs.py`: writes programs that go through maps and through lists of their keys and values, while
the same maps change, in the loop, in loops inside and in functions."""

import sys

from writer import Writer, main

START = """Spot:
    public x = 1
    public name = ""
    public small = u8(3)
Box:
    public inner = [string: string]
    public small = [int: i32]
Friend:
    public used = 1
    public home = null(&Box)
    destroy():
        if box := self.home:
            if self.used % 3 == 0:
                _ = box.small.remove(self.used)
            else:
                box.inner[f"k{self.used}"] = "left"
Bell:
    event rang(key=int)
    ring(key=int) -> int:
        emit rang(key)
        return key
Item:
    public used = 1
    public word = "ab"
    public marks = [int]
Main:
    uses = [int: int]
    others = [int: int]
    names = [string: int]
    items = [int: Item]
    shared = [int: &Item]
    words = [int: string]
    order = [int]
    titles = [string]
    bytes = [u8: bool]
    halves = [i32: f32]
    pairs = [(int, u8): (string, int)]
    spots = [Spot: Spot]
    lists = [char: [string]]
    layers = [int: [string: int]]
    friends = [int: &Friend]
    box = &Box()
    bell = &Bell()
    jobs = channel(int, 1)
    calls = 0
    work():
        while true:
            key = self.jobs.receive()
            _ = self.uses.remove(key % 9)
            self.others[key % 30] = key
            self.box.inner[f"k{key % 30}"] = "job"
    ask(key=int) -> int:
        self.jobs.send(key)
        return length(self.uses)
    common(left=[int: int], right=[int: int]) -> int:
        s = 0
        for key, value in left.entries():
            if key in right:
                s += right[key] + value
                _ = right.remove(key)
            s = s * 3 % 1009 + (left[key] if key in left else 5)
        return s
    best(left=[int: int], right=[int: int]) -> int:
        best = -1
        for key in left.keys():
            if best < 0 or best in right and right[best] > left[key] or left[best] < left[key]:
                best = key
        return best
    joined(left=[int: int], right=[int: int]) -> int:
        keys = left.keys()
        for key in keys:
            right[key + 3 & 63] = left[key] if key in left else 8
        return length(keys)
    friend(used=int) -> &Friend:
        friend = &Friend()
        friend.used = used
        friend.home = self.box
        return friend
    spot(x=int) -> Spot:
        spot = Spot()
        spot.x = x
        spot.name = f"s{x % 5}"
        return spot
    item(used=int) -> Item:
        item = Item()
        item.used = used
        item.word = f"w{used % 7}"
        item.marks.push(used)
        return item
    guest(used=int) -> &Item:
        guest = &Item()
        guest.used = used
        return guest
    weight(key=int) -> int:
        return self.uses.get(key).or_default(key) * 3 % 11
    forget(key=int) -> int:
        self.calls += 1
        _ = self.uses.remove(key)
        return length(self.uses)
    learn(key=int) -> int:
        self.calls += 1
        self.uses[key] = self.calls
        return length(self.uses)"""

# By map: its keys, new values, and what is read of a value.
MAPS = {"uses": ("int", "s % 50", "{}"), "others": ("int", "s % 9", "{}"), "names": ("string", "s % 30", "{}"),
        "items": ("int", "self.item(s % 40)", "{}.used"), "shared": ("int", "self.guest(s % 20)", "{}.used"),
        "words": ("int", 'f"{s % 100}"', "length({})"),
        "bytes": ("u8", "s % 3 == 1", "(1 if {} else 2)"), "halves": ("i32", "f32(s % 60) / f32(4.0)", "int({})"),
        "pairs": ("pair", '(f"{s % 70}", s % 5)', "length({}[0])"), "spots": ("Spot", "self.spot(s % 30)", "{}.x"),
        "lists": ("char", '[f"{s % 70}", "b"]', "length({}[0])"), "layers[1]": ("string", "s % 40", "{}"),
        "friends": ("int", "self.friend(s % 20)", "{}.used"),
        "box.inner": ("string", 'f"{s % 70}"', "length({})"), "box.small": ("int", "i32(s % 20)", "int({})")}

# By kind of key: how it is made of a number, and what is read of it.
KEYS = {"int": ("{}", "{}"), "string": ('f"k{{{}}}"', "length({})"), "u8": ("u8({} & 63)", "int({})"),
        "i32": ("i32({} - 3)", "int({})"), "pair": ("({0}, u8({0} & 1))", "{}[0]"), "Spot": ("self.spot({})", "{}.x"),
        "char": ("char(60 + ({} & 31))", "int({})")}


class WalkWriter(Writer):
    def key(self, name, own=True):
        """A key of the map: that of a loop, or a number."""
        keys = [key for kind, key in self.keys if kind == MAPS[name][0]]
        if keys and own and self.chance(0.5):
            return self.pick(*keys)
        number = self.pick("0", "1", "2", "5", "s % 12", "s % 40", f"s % {self.pick(3, 7, 90)}")
        return KEYS[MAPS[name][0]][0].format(number)

    def map(self):
        return self.pick("uses", "uses", *MAPS)

    def value(self):
        name = self.map()
        key, read = self.key(name), MAPS[name][2]
        if self.parts and self.chance(0.5):
            return self.pick(*self.parts)
        if self.chance(0.3):
            return self.pick(f"length(self.{name})", f"self.weight({self.key('uses')})")
        return f"({read.format(f'self.{name}[{key}]')} if {key} in self.{name} else {self.pick(0, 7)})"

    def change(self, depth):
        name = self.map()
        key, new = self.key(name), MAPS[name][1]
        forms = [f"_ = self.{name}.remove({key})"] * 4 + [f"self.{name}[{key}] = {new}"] * 3
        pair = f"{self.pick('self.uses', 'self.others')}, {self.pick('self.uses', 'self.others')}"
        forms += [f"s += self.{self.pick('common', 'best', 'joined')}({pair})"] * 2
        forms += [f"s += self.{self.pick('ask', 'bell.ring')}({self.key('uses')})"] if self.chance(0.3) else []
        forms += [f"s += self.forget({self.key('uses')})", f"s += self.learn({self.key('uses')})"]
        if self.chance(0.1):
            forms.append(f"self.{name}.clear()")
        if self.chance(0.1):
            forms += [f"self.{name} = self.{name}.copy()"] * 2
            forms.append(self.pick("self.uses = self.others", "self.names = self.layers[1]", "self.layers[1] = self.names",
                                   "self.layers[1] = [string: int]", "self.box = &Box()", "self.box.inner = [string: string]"))
        if name in ("items", "shared"):
            forms += [f"if {key} in self.{name}:\n{'    ' * depth}    self.{name}[{key}].used += 1"] * 3
        self.line(depth, self.pick(*forms))

    def part(self, depth):
        """Of a list of keys or values."""
        name = self.map()
        column = self.pick("keys", "keys", "values")
        read = MAPS[name][2] if column == "values" else KEYS[MAPS[name][0]][1]
        place = self.pick("0", "0", "0", "1", f"length(self.{name}) - 1", "s % 3")
        held = self.fresh("list")
        if self.chance(0.15):
            self.line(depth, f"if length(self.{name}) > {place} and {place} >= 0:")
            self.line(depth + 1, f"{held} = self.{name}.copy().{column}()[{place}]")
            self.line(depth + 1, 'self.titles.push(f"{s} {s}")', "_ = self.titles.remove_at(0)", f"s += {read.format(held)}")
            return
        if self.chance(0.5):
            self.line(depth, f"if length(self.{name}) > {place} and {place} >= 0:")
            self.line(depth + 1, f"{held} = self.{name}.{column}()[{place}]", f"s += {read.format(held)}")
            if column == "keys" and self.chance(0.6):
                self.line(depth + 1, f"_ = self.{name}.remove({held})")
                self.line(depth + 1, f"s += {read.format(held)}")
            return
        self.line(depth, f"{held} = self.{name}.{column}()")
        if self.chance(0.3):
            self.change(depth)
        one = self.fresh("one")
        self.line(depth, f"if length({held}) > {place} and {place} >= 0:", f"    {one} = {held}[{place}]")
        if self.chance(0.3):
            self.change(depth + 1)
        self.line(depth + 1, f"s += {read.format(one)} + {read.format(f'{held}[{place}]' if self.chance(0.3) else one)}")

    def move(self, depth):
        """An element that goes to another place of its list, or makes room for another one."""
        name, new = self.pick(("order", "s % 100"), ("titles", 'f"{s % 1000}"'))
        place, target, out = self.fresh("place"), self.fresh("target"), self.fresh("out")
        near = self.pick("0", "0", "1", "s % 3", f"{place} / 2", f"length(self.{name}) - 1", f"s / 7 % length(self.{name})")
        self.line(depth, f"if length(self.{name}) > 3:", f"    {place} = s % length(self.{name})")
        first = self.chance(0.7)
        if first:
            self.line(depth + 1, f"{target} = {near}")
        moved = self.pick(out, out, new, f"self.{name}[0]")
        if moved == out or self.chance(0.5):
            self.line(depth + 1, f"{out} = self.{name}.remove_at({place})")
            self.line(depth + 1, f"self.{name}.insert({target if first else near}, {moved})")
            self.line(depth + 1, f"s += {out if name == 'order' else f'length({out})'}")
        else:
            self.line(depth + 1, f"_ = self.{name}.remove_at({place})")
            self.line(depth + 1, f"self.{name}.insert({target if first else near}, {moved})")
        self.line(depth, "else:", f"    self.{name}.push({new})")

    def choice(self, depth, key, part, kind):
        """The smallest so far, with its key."""
        least, chosen = self.fresh("least"), self.fresh("chosen")
        self.lines.insert(self.loop_start, "    " * (depth - 1) + f"{least} = {self.pick(-1, 999999)}")
        self.lines.insert(self.loop_start, "    " * (depth - 1) + f"{chosen} = " + ("-1" if kind == "int" else KEYS[kind][0].format("0")))
        tie = self.pick("", f" or {part} == {least} and {key} < {chosen}") if key and kind not in ("Spot", "pair") else ""
        self.line(depth, f"if {least} < 0 or {part} < {least}{tie}:", f"    {least} = {part}")
        if key:
            self.line(depth + 1, f"{chosen} = {key}")
        return least, chosen

    def loop(self, depth):
        name = self.map()
        kind, _, read = MAPS[name]
        key, value = self.fresh("key"), self.fresh("value")
        form = self.pick("entries", "entries", "plain", "keys", "keys", "values")
        head = {"entries": f"{key}, {value} in self.{name}.entries()", "plain": f"{key} in self.{name}",
                "keys": f"{key} in self.{name}.keys()", "values": f"{value} in self.{name}.values()"}[form]
        self.loop_start = len(self.lines)
        self.line(depth, f"for {head}:")
        keys, parts = len(self.keys), len(self.parts)
        if form != "values":
            self.keys.append((kind, key))
            self.parts.append(KEYS[kind][1].format(key))
        if form in ("entries", "values"):
            self.parts.append(read.format(value))
        chosen = None
        if self.chance(0.5):
            part = read.format(value) if form in ("entries", "values") else f"self.weight({KEYS[kind][1].format(key)})"
            chosen = self.choice(depth + 1, key if form != "values" else None, part, kind)[1]
        for _ in range(self.pick(0, 1, 1, 2) if chosen else self.pick(1, 2, 3)):
            self.statement(depth + 1)
        self.line(depth + 1, f"s = (s * 5 + {' + '.join(self.parts[parts:])}) % 1000003")
        if self.chance(0.3):
            self.line(depth + 1, f"if s % {self.pick(3, 10)} == 0:")
            if self.chance(0.6):
                self.change(depth + 2)
            self.line(depth + 2, self.pick("break", "break", "continue"))
        del self.keys[keys:], self.parts[parts:]
        if chosen:
            self.line(depth, f"s += {KEYS[kind][1].format(chosen)}")
            if form != "values" and self.chance(0.7):
                self.line(depth, f"_ = self.{name}.remove({chosen})")

    def statement(self, depth):
        form = self.random.randrange(11)
        if form == 10:
            self.move(depth)
        elif form < 3:
            self.line(depth, f"s = (s * 3 + {self.value()}) % 1000003")
        elif form < 5 and self.chance(0.7):
            self.line(depth, f"if s % {self.pick(2, 3, 7)} == 0:")
            self.change(depth + 1)
        elif form < 6:
            self.change(depth)
        elif form < 7:
            self.part(depth)
        elif depth < 5:
            self.loop(depth)
        else:
            self.line(depth, f"s += {self.value()}")

    def write(self):
        self.line(0, *START.split("\n"))
        names = [f"f{number}" for number in range(6)]
        for name in names:
            self.keys, self.parts = [], []
            self.line(1, f"{name}(start=int) -> int:", "    s = start")
            for _ in range(self.pick(2, 3, 4)):
                self.loop(2)
            self.line(2, "return s")
        self.line(1, "fill(s=int):")
        for name, (kind, new, _) in MAPS.items():
            key = KEYS[kind][0].format("(i * s % 41)")
            self.line(2, f"for i in range({self.pick(3, 9, 30)}):", f"    self.{name}[{key}] = {new.replace('s %', '(s * i + i) %')}")
        self.line(1, "init(args=[string]):", "    self.layers[1] = [string: int]", "    start self.work()")
        self.line(2, "on self.bell.rang(key=int):", "    _ = self.names.remove(f\"k{key}\")", "    self.words[key & 31] = \"rung\"")
        self.line(2, f"for round in range({self.pick(2, 5)}):", "    self.fill(round * 2 + 1 + length(args))")
        for name in names:
            self.line(3, f"print(self.{name}(round))")
        self.line(2, "print(self.uses, self.others, self.names, self.words, self.calls, self.order, self.titles)")
        self.line(2, "print(self.bytes, self.halves, self.pairs, self.lists, self.layers, self.box.inner, self.box.small)")
        self.line(2, "for spot, other in self.spots.entries():", "    print(spot.x, spot.name, other.x, other.name, other.small)")
        self.line(2, "for key, item in self.items.entries():", "    print(key, item.used, item.word, item.marks)")
        self.line(2, "for key, guest in self.shared.entries():", "    print(key, guest.used)")


sys.exit(main(WalkWriter))
