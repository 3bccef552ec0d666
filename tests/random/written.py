#!/usr/bin/env python3
"""written.py, used as `programs.py`: writes loops over lists that stand in the program, `for x in [a, b, c]`, while the
places that the elements came from get others, and objects end."""

import sys

from writer import Writer, main

# The type, what is made of a number, and what is printed of a value.
KINDS = {"text": ("string", 'f"a text that is too long for its place {{{0}}}"', "{0}"), "short": ("string", 'f"t{{{0}}}"', "{0}"),
         "list": ("[int]", "[{0}, 2]", "{0}"), "item": ("&Item", "&Item({0})", "{0}.n"), "card": ("Card", "Card({0})", "{0}.all()"),
         "shape": ("Shape", "Shapes.round({0})", "{0}.size()"), "row": ("[string; 2]", '[f"row {{{0}}} of texts that need room"; 2]', "{0}")}
START = """Item:
    public n = int
    init(n=int):
        self.n = n
    destroy():
        print("end", self.n)

Card:
    public text = string
    public item = &Item
    public big = [0; 20]
    init(n=int):
        self.text = f"card {{n}} with a title that needs room"
        self.item = &Item(n + 1000)
    all() -> string:
        return f"{{self.text}} {{self.item.n}} {{self.big[3]}}"

interface Shape:
    size() -> int

Round(Shape):
    n = int
    init(n=int):
        self.n = n
    size() -> int:
        self.n += 1
        return self.n

Shapes:
    round(n=int) -> Shape:
        return Round(n)

Holder:
    public value = {type}
    init(value={type}):
        self.value = value

Main:
    one = {first}
    many = [{type}]
    map = [int: {type}]
    holder = &Holder({second})
    maybe = null({type})
    made(n=int) -> {type}:
        self.one = {made}
        return self.one
    same(x={type}) -> {type}:
        return x
    show(n=int, x={type}) -> int:
        if n % 3 == 0:
            self.one = {made}
            self.many[0] = {made}
        print(n, {shown})
        return n + 1
"""


class WrittenWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.kind = self.pick(*KINDS)
        self.type, self.make, self.show = KINDS[self.kind][0], KINDS[self.kind][1].format, KINDS[self.kind][2].format
        self.names, self.loops = ["a", "b"], 0

    def place(self):
        return self.pick(*self.names * 3, "self.one", "self.many[n & 1]", "self.many[0]", "self.map[1]", "self.holder.value")

    def value(self):
        return self.pick(*[self.place() for _ in range(6)], self.make("n"), "self.made(n)", f"self.same({self.place()})",
                         f"self.maybe.or_default({self.place()})")

    def statement(self, depth, level):
        form = self.random.randrange(16)
        if form < 5:
            self.line(depth, f"{self.place()} = {self.value()}")
        elif form < 7:
            self.line(depth, f"n = self.show(n, {self.place()})")
        elif form == 7:
            self.line(depth, self.pick("self.many.clear()", "self.many = self.many.copy()"))
            self.line(depth, *[f"self.many.push({self.pick(*self.names)})" for _ in range(2)])
        elif form == 8:
            self.line(depth, "self.map.clear()", f"self.map[1] = {self.pick(*self.names)}")
        elif form == 9:
            self.line(depth, f"self.holder = &Holder({self.value()})")
        elif form == 10:
            self.line(depth, f"self.maybe = {self.pick('null', self.place())}")
        elif form == 11:
            self.line(depth, f"if n % {self.pick(2, 3, 5)} == {self.pick(0, 1)}:")
            self.statement(depth + 1, 0)
            self.line(depth + 1, self.pick("n += 1", "return a", *["break", "continue"] * 3 * (self.loops > 0)))
        elif form == 12:
            first, second = self.place(), self.place()
            self.line(depth, f"{first}, {second} = {second}, {first}")
        elif level:
            name = self.fresh("x")
            self.line(depth, f"for {name} in [{', '.join(self.value() for _ in range(self.random.randrange(2, 5)))}]:")
            self.loops += 1
            self.line(depth + 1, "n += 1")
            self.names.append(name)
            for _ in range(self.random.randrange(1, 5)):
                self.statement(depth + 1, level - 1)
            if self.chance(0.8):
                self.line(depth + 1, f"print({self.show(name)})")
            else:
                self.line(depth + 1, f"{self.pick('a', 'self.one')} = {name}")
            self.names.remove(name)
            self.loops -= 1
        else:
            self.line(depth, "n += 1")

    def write(self):
        self.lines = START.format(type=self.type, first=self.make("1"), second=self.make("2"), made=self.make("n"),
                                  shown=self.show("x")).splitlines()
        for i in range(4):
            self.line(1, f"f{i}(n=int, a={self.type}) -> {self.type}:")
            self.line(2, f"b = {self.make('n')}")
            for _ in range(self.random.randrange(3, 9)):
                self.statement(2, 2)
            self.line(2, f"print({self.show('b')})", f"return {self.pick('a', 'b', 'self.one')}")
        self.line(1, "init(args=[string]):")
        self.line(2, f"self.many.push({self.make(3)})", f"self.many.push({self.make(4)})", f"self.map[1] = {self.make(5)}")
        for turn in range(8):
            value = self.pick("self.one", "self.many[1]", "self.map[1]", "self.holder.value", self.make(turn))
            self.line(2, f"r{turn} = self.f{turn % 4}({turn}, {value})")
            self.line(2, f"print({self.show(f'r{turn}')})")


sys.exit(main(WrittenWriter))
