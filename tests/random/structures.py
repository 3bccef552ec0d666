"""Programs that lend structures with all kinds of fields to C, for `foreign.py`. C holds what it gets against the
values that the program was written with, changes some of them, and expects these the next time. Each function
gives the number of values that are wrong."""

import random

NUMBERS = {"i8": ("int8_t", 8), "i16": ("int16_t", 16), "i32": ("int32_t", 32), "i64": ("int64_t", 64),
           "u8": ("uint8_t", 8), "u16": ("uint16_t", 16), "u32": ("uint32_t", 32), "u64": ("uint64_t", 64),
           "word": ("intptr_t", 32), "uword": ("uintptr_t", 32), "f32": ("float", 0), "float": ("double", 0),
           "bool": ("_Bool", 1)}


class Number:
    is_plain = True

    def __init__(self, name):
        self.rung, (self.c, self.bits) = name, NUMBERS[name]

    def declare(self, name):
        return f"{self.c} {name}"

    def value(self, pick):
        if self.bits < 2:
            return pick.randrange(2) if self.bits else pick.randint(-900, 900) / 4
        is_signed = self.c.startswith("int")
        largest = 2 ** (self.bits - (2 if self.bits == 64 else is_signed)) - 1
        return pick.choice([largest, pick.randint(-largest if is_signed else 0, largest)])

    def literal(self, value):
        if self.bits == 1:
            return "true" if value else "false"
        return str(value) if self.rung in ("float", "word", "uword") else f"{self.rung}({value})"

    def c_value(self, value):
        return str(value) if self.bits < 2 else f"({self.c}){value}ll"

    def tests(self, value, at):
        return [f"{at} != {self.c_value(value)}"]

    def change(self, value, at, pick, lines):
        if pick.random() < 0.4:
            return value
        value = self.value(pick)
        lines.append(f"{at} = {self.c_value(value)};")
        return value


class Text(Number):
    """With null, one that can be missing."""
    is_plain, bits = False, 2

    def __init__(self, rung):
        self.rung, self.c = rung, "const char*"

    def value(self, pick):
        return pick.choice(["", "a", "größer", "a long text " * 3] + [None] * (self.rung != "string"))

    def literal(self, value):
        return "null" if value is None else f'"{value}"'

    def c_value(self, value):
        return "0" if value is None else f'"{value}"'

    def tests(self, value, at):
        return [f"!same({at}, {self.c_value(value)})"]


class Handle(Number):
    bits = 2

    def __init__(self, rung):
        self.rung, self.c = rung, "void*"

    def value(self, pick):
        return pick.randint(self.rung == "Thing", 7)

    def literal(self, value):
        return f"C.thing({value})" if value else "null"

    def c_value(self, value):
        return f"thing({value})"


class Array:
    """Without a length, a list."""

    def __init__(self, element, count, is_list):
        self.element, self.count, self.is_list = element, count, is_list
        self.is_plain = element.is_plain and not is_list
        self.rung = f"[{element.rung}]" if is_list else f"[{element.rung}; {count}]"

    def declare(self, name):
        return self.element.declare(f"*{name}" if self.is_list else f"{name}[{self.count}]")

    def value(self, pick):
        return [self.element.value(pick) for _ in range(self.count)]

    def literal(self, value):
        end = "" if self.is_list else f"; {self.count}"
        return f"[{', '.join(self.element.literal(each) for each in value)}{end}]"

    def tests(self, value, at):
        return [test for i, each in enumerate(value) for test in self.element.tests(each, f"{at}[{i}]")]

    def change(self, value, at, pick, lines):
        return [self.element.change(each, f"{at}[{i}]", pick, lines) for i, each in enumerate(value)]


class Struct:
    def __init__(self, name, fields):
        self.rung, self.fields = name, fields
        self.is_plain = all(field.is_plain for field in fields)

    def declare(self, name):
        return f"{self.rung} {name}"

    def value(self, pick):
        return [field.value(pick) for field in self.fields]

    def literal(self, value):
        return f"C.{self.rung}({', '.join(field.literal(each) for field, each in zip(self.fields, value))})"

    def members(self, value, at):
        return [(field, each, f"{at}.f{i}") for i, (field, each) in enumerate(zip(self.fields, value))]

    def tests(self, value, at):
        return [test for field, each, place in self.members(value, at) for test in field.tests(each, place)]

    def change(self, value, at, pick, lines):
        return [field.change(each, place, pick, lines) for field, each, place in self.members(value, at)]


class Pointer:
    """A structure that can be missing. C may also put one of its own there, or take it away."""
    is_plain = False

    def __init__(self, struct):
        self.struct, self.rung = struct, f"null({struct.rung})"

    def declare(self, name):
        return f"{self.struct.rung}* {name}"

    def value(self, pick):
        return self.struct.value(pick) if pick.random() < 0.7 else None

    def literal(self, value):
        return "null" if value is None else self.struct.literal(value)

    def tests(self, value, at):
        if value is None:
            return [f"{at} != 0"]
        return [f"{at} == 0"] + [f"{at} != 0 && {test}" for test in self.struct.tests(value, f"(*{at})")]

    def change(self, value, at, pick, lines):
        form = pick.random()
        if form < 0.2:
            lines.append(f"{at} = 0;")
            return None
        if form < 0.5 and self.struct.is_plain:
            value = self.struct.value(pick)
            name = f"made{len(lines)}"
            lines.append(f"static {self.struct.rung} {name}; {at} = &{name};")
            lines += [test.replace(" != ", " = ", 1) + ";" for test in self.struct.tests(value, name)]
            return value
        return value if value is None else self.struct.change(value, f"(*{at})", pick, lines)


class StructureWriter:
    def __init__(self, seed):
        self.random, self.structs = random.Random(seed), []
        self.calls_back = self.random.random() < 0.5
        self.declared, self.c, self.body, self.expected = [], [], [], []
        for i in range(6):
            self.structs.append(Struct(f"S{i}", [self.field() for _ in range(self.random.randint(1, 6))]))

    def field(self):
        form = self.random.random()
        plain = [Number(self.random.choice(list(NUMBERS))), Handle(self.random.choice(["Thing", "null(Thing)"]))]
        if form < 0.5 or not self.structs:
            return self.random.choice(plain)
        if form < 0.6:
            return Array(self.random.choice(plain[:1] + [Handle("Thing")]), self.random.randint(1, 4), False)
        struct = self.random.choice(self.structs)
        text = Text(self.random.choice(["string", "null(string)"]))
        if form < 0.75:
            return Array(self.random.choice([plain[0], Text("string"), struct]), self.random.randint(1, 4), True)
        return self.random.choice([text, struct, Pointer(struct)])

    def call(self, parameter, c_parameter, argument, tests, changes=(), result=""):
        """Declares a function and calls it. Returns the name of what it gives."""
        name = f"f{len(self.expected)}"
        poke = self.calls_back and self.random.random() < 0.5
        self.declared.append(f"    {name}(s={parameter}{', poke=Poke' if poke else ''}) -> i32")
        lines = ["int32_t wrong = 0;"] + ["poke();"] * poke + [f"wrong += {test};" for test in tests]
        lines += list(changes) + ["poke();"] * poke + ["return wrong;"]
        self.c.append(f"API int32_t {name}({c_parameter}{', void (*poke)(void)' if poke else ''}) {{")
        self.c.append("\n".join("  " + line for line in lines) + "\n}")
        self.body.append(f'print("{name}", C.{name}({argument}{", Poker(room)" if poke else ""}){result})')
        self.expected.append(f"{name} 0")

    def lend(self, struct, value, place):
        """C changes the structure at the place twice, then gets it by value."""
        for _ in range(2):
            changes, tests = [], struct.tests(value, "(*s)")
            value = struct.change(value, "(*s)", self.random, changes)
            self.call(f"pointer({struct.rung})", f"{struct.rung}* s", place, tests, changes)
        self.call(struct.rung, struct.declare("s"), place, struct.tests(value, "s"))
        for i, (field, each) in enumerate(zip(struct.fields, value)):
            if isinstance(field, Struct):
                value[i] = self.lend(field, each, f"{place}.f{i}")
        return value

    def program(self):
        """A program, the C library that it calls, and what it prints."""
        room, pokes, poker = [], [], []
        for i, struct in enumerate(self.structs):
            values = [struct.value(self.random) for _ in range(4)]
            literals = [struct.literal(value) for value in values]
            room += [f"    public field{i} = {literals[0]}", f"    public list{i} = [{literals[1]}]",
                     f'    public map{i} = ["x": {literals[2]}]']
            pokes.append(f"        self.room.list{i}.push(self.room.list{i}[0])")
            for k, field in enumerate(struct.fields):
                if isinstance(field, Array) and field.is_list:
                    pokes += [f"        items = self.room.{place}.f{k}\n        items.push(items[0])".replace(
                        "items", f"items{len(pokes)}{n}") for n, place in enumerate([f"field{i}", f"list{i}[0]"])]
            self.body.append(f"local{i} = {literals[3]}")
            places = [f"room.field{i}", f"room.list{i}[0]", f'room.map{i}["x"]', f"local{i}"]
            for value, place in zip(values, places):
                self.lend(struct, value, place)
        if self.calls_back:
            self.declared.insert(0, "    callback Poke()")
            poker = ["", "Poker(C.Poke):", "    room = &Room", "    init(room=&Room):", "        self.room = room",
                     "    call():"] + pokes
        rung = ['foreign C("./libforeign.so"):', "    handle Thing", "    thing(i=i32) -> Thing"]
        c = ["#include <stdint.h>", "#ifdef _WIN32", "#define API __declspec(dllexport)", "#else", "#define API",
             "#endif", "static char things[8];", "API void* thing(int32_t i) { return i ? &things[i] : 0; }",
             "static int same(const char* a, const char* b) {", "  if (!a || !b) return a == b;",
             "  while (*a && *a == *b) a++, b++;", "  return *a == *b;", "}"]
        for struct in self.structs:
            fields = [f"{field.declare(f'f{i}')};" for i, field in enumerate(struct.fields)]
            c.append(f"typedef struct {{ {' '.join(fields)} }} {struct.rung};")
            rung.append(f"    {struct.rung}:")
            rung += [f"        f{i} = {field.rung}" for i, field in enumerate(struct.fields)]
        rung += self.declared + ["", "Room:"] + room + poker + ["", "Main:", "    init(args=[string]):"]
        rung += [f"        {line}" for line in ["room = &Room()"] + self.body]
        return "\n".join(rung), "\n".join(c + self.c), self.expected
