#!/usr/bin/env python3
"""parts.py, used as `programs.py`: writes programs that hand on records, tuples, optional values and outcomes of few
bytes, whose parts are mostly numbers of less than 64 bits or such records."""

import sys

from writer import Writer, main

# How a part is made from the number in the braces.
PARTS = {"u8": "u8({} & 255)", "i8": "i8(({} & 255) - 128)", "u16": "u16({} & 65535)", "i16": "i16(({} & 65535) - 32768)",
         "i32": "i32(({} & 0xffffffff) - 0x80000000)", "u32": "u32({} & 0xffffffff)", "f32": "f32(({} & 65535) - 9000)",
         "bool": "({} & 1 == 1)", "char": "char(65 + ({} & 31))", "Light": "(Light.blue if {} & 1 == 1 else Light.red)",
         "int": "({})", "float": "float({})"}
SMALL = list(PARTS)[:-2]
ZEROS = {"f32": "f32(0.0)", "bool": "false", "char": "char(65)", "Light": "Light.red", "int": "0", "float": "0.0"}
NUMBERS = ["x", "x * 7", "(x ^ 0x5555)", "(-1 - x)", "x * 0", "x * 0x10001", "(x >> 1)", "(x - 3)", "(x << 60)"]


class Function:
    """`kind`: a tuple of the parts, or one part or a pair of them that may be missing."""

    def __init__(self, name, kind, parts):
        self.name, self.kind, self.parts = name, kind, parts
        inner = parts[0] if len(parts) == 1 else f"({', '.join(parts)})"
        self.result = inner if kind == "tuple" else f"{kind}({inner})"


class PartWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.records = {}  # the parts of each

    def value(self, part):
        """From `x`."""
        if part in self.records:
            return self.pick(f"{part}()", f"{part}().next({self.pick(*NUMBERS)})")
        return PARTS[part].format(self.pick(*NUMBERS))

    def values(self, parts):
        values = [self.value(part) for part in parts]
        return values[0] if len(values) == 1 else f"({', '.join(values)})"

    def show(self, value, part):
        """All numbers of a value, inside of an f-string."""
        if part in self.records:
            return ",".join(self.show(f"{value}.part{i}", inner) for i, inner in enumerate(self.records[part]))
        return f"{{{value}}}"

    def write_record(self, name, inner):
        kinds = self.pick(SMALL, SMALL, ["u8", "i8", "bool"], ["i16", "u16", "u8"], ["f32", "i32"], list(PARTS))
        parts = [self.pick(*kinds, *inner) for _ in range(self.pick(2, 2, 3, 4))]
        self.line(0, f"{name}:")
        for i, part in enumerate(parts):
            self.line(1, f"public part{i} = {ZEROS.get(part, f'{part}()' if part in inner else f'{part}(0)')}")
        self.line(1, f"next(x=int) -> {name}:", f"    result = {self.pick('self', f'{name}()')}")
        for _ in range(self.pick(1, 2, 3)):
            i = self.random.randrange(len(parts))
            others = [f"self.part{j}" for j, part in enumerate(parts) if part == parts[i]] + [self.value(parts[i])]
            others += [f"self.part{i}.next(x)"] * (parts[i] in inner)
            depth = 2
            if self.chance(0.4):
                self.line(2, f"if {self.pick('x % 3 == 1', f'self.part0 == {self.value(parts[0])}', 'result == self')}:")
                depth = 3
            self.line(depth, f"result.part{i} = {self.pick(*others)}")
            if depth == 3 and self.chance(0.5):
                self.line(3, f"return {self.pick('result', 'self')}")
        self.line(2, "return result")
        self.records[name] = parts

    def write_function(self, name):
        kind = self.pick("tuple", "null", "outcome")
        count = self.pick(2, 2, 3, 4) if kind == "tuple" else self.pick(1, 1, 2)
        function = Function(name, kind, [self.pick(*SMALL, *PARTS, *self.records, *self.records) for _ in range(count)])

        def result():
            value = self.values(function.parts)
            return {"tuple": value, "null": self.pick("null", value, value),
                    "outcome": self.pick('failure("none")', f"success({value})")}[kind]

        self.line(1, f"{name}(x=int) -> {function.result}:")
        for _ in range(self.pick(0, 1, 2)):
            self.line(2, f"if x % {self.pick(2, 3, 5)} == {self.pick(0, 1)}:")
            if self.chance(0.3):
                self.line(3, "self.count += 1")
            self.line(3, f"return {result()}")
        self.line(2, f"return {result()}")
        return function

    def shown(self, value, parts):
        if len(parts) == 1:
            return self.show(value, parts[0])
        return "/".join(self.show(f"{value}[{i}]", part) for i, part in enumerate(parts))

    def use_record(self, name):
        state, other, list, array, kept = (f"{kind}_{name.lower()}" for kind in ("state", "other", "list", "array", "self.kept"))
        condition = self.pick("x % 2 == 0", f"{state} == {other}", "total & 3 == 0")
        return self.pick([f"{state} = {state}.next({self.pick('x', 'total')})"],
                         [f"{state} = {other}.next(x) if {condition} else {state}"],
                         [f"{state}, {other} = {other}, {state}"],
                         [f"{list}.push({state}.next(x))", f"{other} = {list}[{self.pick('0', f'x % length({list})')}]"],
                         [f"{array}[x % 3] = {state}", f"{other} = {array}[total % 3]"],
                         [f"{kept} = {kept}.next(x)", f"{state} = {self.pick(kept, f'{kept}.next(1)')}"])

    def use_function(self, function):
        name, parts, value = function.name, function.parts, self.fresh("value")
        show = f'show += f" {self.shown(value, parts)}"'
        if function.kind == "outcome":
            return [f"{value}_or_not = self.{name}(x)", f'show += f" {{{value}_or_not.error()}}"',
                    f"if {value} := {value}_or_not.value():", f"    {show}"]
        call = f"self.{name}({self.pick('x', 'total')})"
        last = self.pick([f"last_{name} = {call}"], [f"last_{name} = {call} if x % 3 == 0 else last_{name}"],
                         [f"list_{name}.push({call})", f"last_{name} = list_{name}[total % length(list_{name})]"])
        if function.kind == "tuple":
            names = [self.fresh("part") for _ in parts]
            each = " ".join(self.show(name, part) for name, part in zip(names, parts))
            return self.pick([f"{', '.join(names)} = {call}", f'show += f" {each}"'], last + [f"{value} = last_{name}", show])
        return self.pick([f"if {value} := {call}:", f"    {show}", "else:", "    total += 3"],
                         last + [f"if {value} := last_{name}:", f"    {show}"],
                         [f"{value} = {call}.or_default({self.values(parts)})", show])

    def write(self):
        self.line(0, "enum Light:", "    red", "    green = -5", "    blue = 300")
        self.write_record("Small", [])
        self.write_record("Outer", ["Small"])
        self.line(0, "Main:", "    count = 0", "    kept_small = Small()", "    kept_outer = Outer()")
        functions = [self.write_function(name) for name in ("find", "choose", "look")]
        self.line(1, "run(times=int) -> int:")
        for name in self.records:
            low = name.lower()
            self.line(2, f"state_{low} = {name}()", f"other_{low} = state_{low}.next(times)", f"list_{low} = [state_{low}]",
                      f"array_{low} = [other_{low}; 3]")
        kept = [function.name for function in functions if function.kind != "outcome"]
        for name in kept:
            self.line(2, f"last_{name} = self.{name}(times)", f"list_{name} = [last_{name}]")
        self.line(2, "total = 1", "for x in range(times):", '    show = ""')
        for _ in range(self.pick(3, 5, 8)):
            depth = 3
            if self.chance(0.3):
                self.line(3, self.pick("if x % 3 == 1:", "if x % 2 == 0:", f"for {self.fresh('_round')} in range(x % 4):"))
                depth = 4
            name = self.pick(*self.records)
            self.line(depth, *(self.use_record(name) if self.chance(0.4) else self.use_function(self.pick(*functions))))
        states = " ".join(self.show(f"{kind}_{name.lower()}", name) for name in self.records for kind in ("state", "other"))
        self.line(3, f'print(f"{{x}}: {states}{{show}} {{total}}")', "total = (total * 31 + length(show)) & 0xffffff")
        for name in self.records:
            self.line(2, f"total += length(list_{name.lower()}) + (1 if array_{name.lower()}[1] == state_{name.lower()} else 0)")
        for name in kept:
            self.line(2, f"total += length(list_{name}) + (1 if list_{name}[0] == last_{name} else 0)")
        self.line(2, "return total + self.count")
        self.line(1, "init(args=[string]):", "    for times in [0, 1, 9]:", "        print(self.run(times), self.count)")


sys.exit(main(PartWriter))
