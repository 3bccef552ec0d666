#!/usr/bin/env python3
"""stores.py, used as `programs.py`: writes programs that keep numbers, texts and lists in stacks, rows and caches,
exchange them, empty and fill them again, and hand what may be missing on to functions that call themselves."""

import sys

from writer import Writer, main, quoted

# The elements of the lists: how one is made of a number, and a number of it.
ELEMENTS = {"int": ("{}", "{}"), "u8": ("u8(({}) & 255)", "int({})"), "i32": ("i32({})", "int({})"),
            "u32": ("u32({})", "int({})"), "float": ("float(({}) % 1000)", "int({})")}
START = """Item:
    public name = "item"
    public size = {size}
    public marks = [{size}, {more}]
    to_text() -> string:
        return f"<{{self.name}} {{self.size}} {{self.marks}}>"
    sum() -> int:
        return {read} * 3 + length(self.name) + length(self.marks)
    turn(by=int):
        self.name, self.marks = f"{{by}}{{self.name.slice(0, 5)}}", [self.size, {make}]

Main:
    left = 3
    right = 4
    word = "ab"
    other = ""
    stack = [{element}]
    spare = [{element}]
    rows = [[{element}]]
    first = Item()
    second = Item()
    items = [Item]
    cache = [{key}: {value}]
    show():
        print(self.left, self.right, self.word, self.other, self.stack, self.spare, self.rows)
        print(self.first, self.second, self.items, self.cache)
"""
FIELDS = {"int": ["self.left", "self.right"], "string": ["self.word", "self.other"], "list": ["self.stack", "self.spare"],
          "Item": ["self.first", "self.second"]}
ROOM = 9  # for the elements of a list


class StoreWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.element = self.pick("int", "int", *ELEMENTS)
        self.make, self.read = (form.format for form in ELEMENTS[self.element])
        self.key, self.value = self.pick("int", "int", "string", "u8"), self.pick("int", "string", "list", "Item")
        self.functions, self.calls = [], 0  # name, result and last parameter; how many calls may follow
        self.known = {}  # local variables by type
        self.indexed = []  # lists that must have elements for the next lines

    def type(self, kind):
        if kind.startswith("null("):
            return f"null({self.type(kind[5:-1])})"
        return f"[{self.element}]" if kind == "list" else kind

    def put(self, depth, *lines):
        """Lines behind a test that the lists in them have elements; now and then it is missing. Returns their depth."""
        text, tests = "".join(lines), []
        for items in reversed(self.indexed):
            if f"{items}[" in text and f"length({items}) > 0" not in tests:
                text += items
                tests.insert(0, f"length({items}) > 0")
        self.indexed = []
        if tests and not self.chance(0.01):
            self.line(depth, f"if {' and '.join(tests)}:")
            depth += 1
        self.line(depth, *lines)
        return depth

    # --- Places and values ---

    def index(self, items):
        """One that stays in a list with elements, also at its borders."""
        i, count = self.number(0), f"length({items})"
        return self.pick("0", f"{count} - 1", f"({i}) % {count}", f"clamp({i}, 0, {count} - 1)", f"min(max({i}, 0), {count} - 1)",
                         f"({i} % {count} if {i} > 0 else {count} - 1)", f"(0 if {i} < 0 or {i} >= {count} else {i})",
                         f"({i} + 1 if {i} >= 0 and {i} < {count} - 1 else 0)",
                         f"({i} - 1 if {i} > 0 and {i} <= {count} else {count} - 1)")

    def part(self, items):
        self.indexed.append(items)
        return f"{items}[{self.index(items)}]"

    def place(self, kind):
        form = self.random.randrange(8)
        if kind == "element":
            return self.part(self.place("list")) if form else f"{self.place('Item')}.size"
        if form < 2 and kind in ("list", "Item"):
            return self.part("self.rows" if kind == "list" else "self.items")
        if form == 2 and kind in ("list", "string"):
            return f"{self.place('Item')}.{'marks' if kind == 'list' else 'name'}"
        return self.pick(*FIELDS[kind], *self.known.get(kind, []) * 2)

    def number(self, level=1):
        form = self.random.randrange(10 if level else 4)
        if form < 4:
            return self.pick("n", "i", str(self.random.randrange(9)), self.place("int"), self.place("int"))
        if form < 6:
            return self.read(self.place("element"))
        if form == 6:
            return f"length({self.place(self.pick('string', 'list'))})"
        if form == 7:
            return f"{self.place('Item')}.sum()"
        return f"({self.number(0)} {self.pick('+', '-', '*', '^')} {self.number(0)})"

    def condition(self):
        compare = self.pick("==", "!=", "<", ">=")
        return self.pick(f"{self.place('string')} {compare} {self.place('string')}", f"{self.key_value()} in self.cache",
                         f"{self.number()} {compare} {self.number()}", f"{self.number()} {compare} {self.number()}")

    def key_value(self):
        number = f"({self.number(0)}) % {self.pick(5, 9)}"
        return {"int": number, "u8": f"u8({number})", "string": self.place("string")}[self.key]

    def value_of(self, kind):
        fitting = [function for function in self.functions if function[1] == kind]
        if fitting and self.calls and self.chance(0.4):
            self.calls -= 1
            name, _, last = self.pick(*fitting)
            return f"self.{name}({self.pick('n - 1', 'n - 1', 'n - 2')}, {self.place('list')}, {self.value_of(last)})"
        if kind.startswith("null("):
            return self.maybe(kind, kind[5:-1])
        if self.chance(0.15):
            return f"({self.value_of(kind)} if {self.condition()} else {self.value_of(kind)})"
        if kind == "int":
            return f"({self.number()} + {self.number()}) % 10007"
        if kind == "element":
            return self.pick(self.place(kind), self.make(self.number()))
        new = {"string": ['""', '"x"', 'f"{i}{n}"', f"{self.place('string')}.slice(0, 5) + \"é\""],
               "list": [f"[{self.element}]", f"[{self.make(self.number())}, {self.make('n')}]", f"{self.place('list')}.copy()"],
               "Item": ["Item()"]}[kind]
        return self.pick(self.place(kind), self.pick(*new))

    def maybe(self, kind, inner):
        found = f"self.cache.get({self.key_value()})" if inner == self.value else self.value_of(inner)
        return self.pick("null", found, self.value_of(inner), *self.known.get(kind, []) * 3)

    # --- Statements ---

    def exchange(self, depth):
        kind = self.pick("int", "string", "list", "Item", "element")
        places = [self.place(kind) for _ in range(self.pick(2, 2, 2, 3))]
        if self.chance(0.3):
            held = self.fresh("_x")
            moves = [f"{place} = {source}" for place, source in zip(places, places[1:])]
            return self.put(depth, f"{held} = {places[0]}", *moves, f"{places[-1]} = {held}")
        values = places[1:] + [self.value_of(kind) if self.chance(0.2) else places[0]]
        self.put(depth, f"{', '.join(places)} = {', '.join(values)}")

    def fill_text(self, depth):
        text, kept = self.place("string"), self.place("string")
        add = f"{text} += {self.pick(quoted('xy'), 'f' + quoted('{i},'), kept + '.slice(0, 3)')}"
        empty = self.pick(f'{text} = ""', f"{text}.clear()", f"{text}.truncate(0)")
        self.put(depth, *self.pick([empty, "for _ in range(4):", f"    {add}", "    i += 1"],
                                   [f"if length({text}) > {self.pick(3, 8)}:", f"    {kept} = {text}", f"    {empty}", add],
                                   [f"if length({text}) < 30:", f"    {add}", "else:", f"    sum += length({text})", f"    {empty}"]))

    def use_stack(self, depth):
        items, value, top = self.place("list"), self.value_of("element"), self.fresh("_x")
        add = [f"if length({items}) < {ROOM}:", f"    {items}.{self.pick('push(', 'push(', 'insert(0, ')}{value})"]
        drain = [f"{top}_rounds = 0", f"while length({items}) > {self.pick(0, 0, 1)} and {top}_rounds < 20:", f"    {top}_rounds += 1",
                 f"    {top} = {items}.pop()", f"    sum = (sum * 7 + {self.read(top)}) % 1000003",
                 f"    if {self.read(top)} % {self.pick(2, 3)} == 1:",
                 f"        {self.pick(f'{items}.push({top} / {self.make(2)})', 'break', 'continue', f'{items}.clear()', f'self.spare = {items}')}"]
        change = [f"if length({items}) > 0:",
                  "    " + self.pick(f"sum += {self.read(f'{items}.pop()')}", f"{items}.clear()", f"{items}.reverse()",
                                     f"{items}.sort()", f"_ = {items}.remove_at({self.index(items)})")]
        self.put(depth, *self.pick(add, add, drain, change))

    def use_rows(self, depth):
        if self.chance(0.4):
            row = self.value_of("list")
            return self.put(depth, f"if length(self.rows) < {ROOM}:", f"    self.rows.push({row})", "else:",
                            f"    {self.pick('_ = self.rows.pop()', 'self.rows.reverse()', 'self.rows.clear()')}")
        row, at = self.fresh("_x"), self.fresh("_x")
        near = self.pick(f"({at} - 1 if {at} > 0 else length({row}) - 1)", f"({at} + 1 if {at} < length({row}) - 1 else 0)",
                         f"(0 if {at} + 1 == length({row}) else {at} + 1)", f"max({at} - 1, 0)", f"min({at} + 1, length({row}) - 1)")
        change = self.pick(f"{row}[{at}] = {row}[{near}]", f"{row}[{at}] += {row}[{near}]", f"sum += {self.read(f'{row}[{near}]')}",
                           f"{row}[{at}], {row}[{near}] = {row}[{near}], {row}[{at}]")
        self.put(depth, f"for {row} in self.rows:", f"    for {at} in range(length({row})):", f"        {change}",
                 f"        sum = (sum * 3 + {at}) % 1000003")

    def use_cache(self, depth):
        key, value, name = self.key_value(), self.value_of(self.value), self.fresh("_x")
        remove_one = [f"for {name}_old in self.cache:", f"    self.cache.remove({name}_old)", f"    {self.pick('break', 'sum += length(f' + quoted('{' + name + '_old}') + ')')}"]
        remove = self.pick(remove_one, ["self.cache.clear()"], ["self.cache.remove(self.cache.keys()[0])"])
        keep = [f"{name} = {key}", f"if {name} not in self.cache:", f"    if length(self.cache) > {self.pick(1, 3, 5)}:",
                *("        " + line for line in remove), f"    self.cache[{name}] = {value}"]
        sort_out = [f"for {name}, {name}_held in self.cache.entries():", f"    if {name} {self.pick('==', '!=', '<')} {key}:",
                    f"        {self.pick(f'self.cache.remove({name})', f'self.cache.remove({name})', f'self.cache[{name}] = {value}')}", "    else:",
                    "        sum += 1", f"    sum += length(f\"{{{name}}}{{{name}_held}}\")"]
        self.put(depth, *self.pick(keep, keep, sort_out, [f"self.cache.remove({key})"], [f"self.cache[{key}] = {value}"]))

    def bind(self, depth, level):
        """A block for what is there, sometimes with another for what is missing."""
        kind = self.pick(f"null({self.value})", *(known for known in self.known if known.startswith("null(")))
        source = self.pick(*self.known.get(kind, [f"self.cache.get({self.key_value()})"]))
        found, bound = self.fresh("_x"), self.known.setdefault(kind[5:-1], [])
        depth = self.put(depth, f"if {found} := {source}:") + 1
        bound.append(found)
        self.block(depth, level)
        bound.pop()
        if self.chance(0.3):
            self.line(depth - 1, "else:")
            self.block(depth, level)

    def block(self, depth, level):
        for _ in range(self.random.randrange(1, 4)):
            self.statement(depth, level - 1)

    def statement(self, depth, level):
        form = self.random.randrange(17 if level else 13)
        if form < 3:
            self.exchange(depth)
        elif form < 5:
            self.fill_text(depth)
        elif form < 7:
            self.use_stack(depth)
        elif form == 7:
            self.use_rows(depth)
        elif form < 10:
            self.use_cache(depth)
        elif form == 10:
            kind = self.pick("int", "string", "list", "Item", "element", *(known for known in self.known if known[:5] == "null("))
            place = self.pick(*self.known[kind]) if kind[:5] == "null(" else self.place(kind)
            self.put(depth, f"{place} = {self.value_of(kind)}")
        elif form == 11:
            item = self.place("Item")
            self.put(depth, *self.pick([f"{item}.turn({self.number(0)})"], [f"if length(self.items) < {ROOM}:", f"    self.items.push({item})"]))
        elif form == 12:
            self.put(depth, f"sum = (sum * 31 + {self.number()}) % 1000003")
        elif form < 15:
            self.bind(depth, level)
        else:
            self.line(depth, self.pick("for _ in range(3):", "if i % 3 > 0:", "if n > 1:"))
            self.line(depth + 1, "i += 1")
            self.block(depth + 1, level)

    def function(self, name):
        last = f"null({self.pick('int', 'string', 'list', 'Item', self.value)})"
        result = self.pick("int", "string", "list", "Item", last, last, last, f"null({self.value})")
        self.functions.append((name, result, last))
        self.line(1, f"{name}(n=int, list={self.type('list')}, maybe={self.type(last)}) -> {self.type(result)}:")
        simple = self.pick(*FIELDS.get(result, ["null"]))
        self.known, self.calls = {"list": ["list"], last: ["maybe"]}, 4
        self.line(2, "if n <= 0:")
        self.line(3, f"return {'maybe' if result == last else simple}")
        self.line(2, "sum = n")
        self.line(2, "i = n * 5 % 7")
        for _ in range(self.random.randrange(2, 7)):
            self.statement(2, 2)
        self.line(2, "self.left = (self.left * 3 + sum + i) % 1000003")
        if self.put(2, f"return {self.value_of(result)}") > 2:
            self.line(2, f"return {simple}")

    def write(self):
        self.lines = START.format(element=self.element, key=self.key, value=self.type(self.value), size=self.make(3), more=self.make(250),
                                  read=self.read("self.size"), make=self.make("by")).splitlines()
        for number in range(self.random.randrange(2, 5)):
            self.function(f"f{number}")
        self.line(1, "init(args=[string]):")
        self.line(2, "n = length(args) + 3")
        self.line(2, f"list = [{', '.join(self.make(f'n + {i}') for i in range(5))}]")
        self.line(2, "for _ in range(4):")
        self.line(3, "self.rows.push(list.copy())")
        self.line(3, "self.items.push(Item())")
        for name, result, _ in self.functions * 3:
            self.line(2, f"found{len(self.lines)} = self.{name}({self.pick('n', 'n + 1', '2')}, {self.pick('list', 'self.stack', 'self.rows[0]')})")
            self.line(2, f"print(found{len(self.lines) - 1})")
            self.line(2, "self.show()")


sys.exit(main(StoreWriter))
