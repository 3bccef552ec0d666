#!/usr/bin/env python3
"""doubles.py, used as `programs.py`: writes programs that reach the same record, a part of it or what holds it by two
ways in one call, expression or assignment. They run with a library that spoils what is given back."""

import os
import subprocess
import sys
import tempfile

from writer import Writer, main

RECORDS = {"Part": """
Part(Shown):
    public title = "t"
    public marks = [1, 2]
    show() -> string:
        return f"{self.title}{self.marks}"
""", "Item": """
Item(Shown):
    public name = string
    public part = Part()
    init(name=string):
        self.name = name
        self.part.title = name + "."
    show() -> string:
        return self.name + self.part.show()
""", "Sheet": """
Sheet(Shown):
    public name = "s"
    public part = Part()
    public parts = [Part(), Part()]
    public maybe = null(Part)
    public item = &Item("first")
    show() -> string:
        return self.name + self.part.show() + self.parts[0].show() + self.item.show()
""", "Main": """
Main:
    sheet = Sheet()
    item = &Item("mine")
"""}
END = """    destroy():
        print("end", self.name, self.part.title)
"""
TYPES = {"text": "string", "part": "Part", "shown": "Shown", "item": "&Item", "sheet": "Sheet", "row": "[int]",
         "parts": "[Part]", "maybe": "null(Part)", "some": "null(&Item)"}  # the last four may be left out of calls
KNOWN = {"Part": ["text", "part", "shown", "row", "parts", "maybe"]}
KNOWN["Item"] = KNOWN["Part"] + ["item", "some"]
KNOWN["Sheet"] = KNOWN["Main"] = KNOWN["Item"] + ["sheet", "sheet"]
INSIDE = {"part": {"title": "text", "marks": "row"}, "item": {"name": "text", "part": "part", "part.marks": "row"},
          "sheet": {"name": "text", "part": "part", "parts": "parts", "parts[1]": "part", "maybe": "maybe", "item": "item",
                    "item.part": "part", "parts[0].marks": "row"}}
READS = {"text": "{0}", "row": 'f"{{{0}}}"', "parts": "{0}[0].show()", "maybe": "{0}.or_default(Part()).show()",
         "some": 'f"{{{0} is null}}"'}
NEW = {"text": 'f"x{depth}"', "part": "Part()", "shown": "Part()", "item": '(&Item(f"i{depth}"))', "sheet": "Sheet()",
       "row": "[depth, 7]", "parts": "[Part(), Part()]", "maybe": "null", "some": "null"}
FITTING = {"shown": ["part", "item", "sheet"], "maybe": ["maybe", "part"], "some": ["item"]}


class DoubleWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.is_end_seen = self.chance(0.15)
        self.functions = []  # name, record, kind of the result, kinds of the parameters
        for i in range(self.random.randrange(4, 8)):
            home = self.pick(*RECORDS, "Sheet")
            takes = [self.pick(*KNOWN[home]) for _ in range(self.pick(1, 1, 2, 2, 3))]
            self.functions.append((f"f{i}", home, self.pick("text", "part", *KNOWN[home]),
                                   sorted(takes, key=list(TYPES).index)))

    def places(self, kind):
        """All that is known of the kind; objects have no name for themselves as a whole."""
        found = [name for name, known in self.known if known == kind and (name, kind) != ("self", "item")]
        return found + [f"{name}.{path}" for name, known in self.known
                        for path, inside in INSIDE.get(known, {}).items() if inside == kind]

    def near(self, places):
        """Mostly a place that begins as the others of the statement."""
        close = [place for place in places if place.split(".")[0] == self.subject]
        return self.pick(*close) if close and self.chance(0.75) else self.pick(*places)

    def value(self, kind, calls=1):
        call = self.call(kind, calls - 1) if calls and self.chance(0.25) else None
        places = [place for fitting in FITTING.get(kind, [kind]) for place in self.places(fitting)]
        return call or (self.near(places) if places and self.chance(0.9) else NEW[kind])

    def call(self, kind, calls=1):
        fitting = [f for f in self.functions if f[2] == kind and list(RECORDS).index(f[1]) <= list(RECORDS).index(self.home)]
        if not fitting:
            return None
        name, home, _, takes = self.pick(*fitting)
        places = self.places(home.lower()) + ["self"] * (home == self.home)
        if not places:
            return None
        return f"{self.near(places)}.{name}(depth - 1, {', '.join(self.value(take, calls) for take in takes)})"

    def change(self, depth, calls=1):
        kind = self.pick("text", "row", "part", *KNOWN[self.home])
        places = [place for place in self.places(kind) if place != "self"]
        if places and kind != "shown":
            place = self.near(places)
            more = {"text": f'{place} += "+"', "row": f"{place}.push(depth)", "part": f"{place}.marks.push(depth)"}
            self.line(depth, more[kind] if kind in more and self.chance(0.4) else f"{place} = {self.value(kind, calls)}")

    def statement(self, depth, level):
        self.subject = self.pick(*self.known)[0]
        form = self.random.randrange(10)
        if form < 4:
            self.change(depth)
        elif form < 8 or level == 0:
            kind = self.pick("text", "row", "part", "item" if self.home != "Part" else "part")
            name, value = self.fresh("x"), self.call(kind) if self.chance(0.4) else None
            self.line(depth, f"{name} = {value or self.value(kind)}")
            self.line(depth, f"out += {READS.get(kind, '{0}.show()').format(name)}")
            self.known.append((name, kind))
        else:
            known = len(self.known)
            self.line(depth, self.pick("for _ in range(2):", "if length(out) % 2 == 0:"), '    out += "-"')
            for _ in range(self.random.randrange(1, 4)):
                self.statement(depth + 1, level - 1)
            del self.known[known:]

    def body(self, gives, most):
        for _ in range(self.random.randrange(1, most)):
            self.statement(2, 1)
        self.line(2, "if length(out) > 300:", '    out = "long"')
        self.line(2, f"return {'out + ' if gives == 'text' else ''}{self.call(gives) or self.value(gives)}")

    def function(self, name, home, gives, takes):
        parameters = [(f"p{i}", kind) for i, kind in enumerate(takes)]
        self.home, self.subject = home, "p0"
        self.known = parameters + ([("self", home.lower())] if home != "Main" else [("self.sheet", "sheet"), ("self.item", "item")])
        self.line(1, f"{name}(depth=int, {', '.join(f'{p}={TYPES[kind]}' for p, kind in parameters)}) -> {TYPES[gives]}:")
        self.line(2, 'out = ""')
        if self.chance(0.6):
            self.change(2, 0)
        self.line(2, "if depth <= 0:", f"    return {self.value(gives, 0)}")
        self.body(gives, 5)

    def write(self):
        self.lines = ["interface Shown:", "    show() -> string"]
        for home, start in RECORDS.items():
            self.lines += (start + END * (home == "Item" and self.is_end_seen)).splitlines()
            for function in self.functions:
                if function[1] == home:
                    self.function(*function)
        self.home = "Main"
        for number in range(4):
            self.line(1, f"run{number}(depth=int) -> string:", "    sheet = Sheet()", '    sheet.name = f"n{depth}"',
                      '    item = &Item(f"m{depth}")', "    out = sheet.name + item.name")
            self.known = [("sheet", "sheet"), ("item", "item"), ("self.sheet", "sheet")]
            self.body("text", 4)
        self.line(1, "init(args=[string]):", "    depth = length(args) + 2")
        for number in range(4):
            self.line(2, f"print(self.run{number}(depth), self.run{number}(1))")
        self.line(2, "print(self.sheet.show())")


with tempfile.TemporaryDirectory() as folder:
    library = os.path.join(folder, "library")
    subprocess.run([os.path.join(os.path.dirname(__file__), "..", "careful_library"), library], check=True)
    os.environ["RUNG_LIBRARY_SOURCE"] = library
    code = main(DoubleWriter)
sys.exit(code)
