#!/usr/bin/env python3
"""parts.py, used as `programs.py`: writes programs that hand on records, tuples and optional values of few bytes, whose
parts are numbers of less than 64 bits."""

import sys

from writer import Writer, main

# How a part is made from the number in the braces.
PARTS = {"u8": "u8({} & 255)", "i8": "i8(({} & 255) - 128)", "u16": "u16({} & 65535)", "i16": "i16(({} & 65535) - 32768)",
         "i32": "i32(({} & 0xffffffff) - 0x80000000)", "u32": "u32({} & 0xffffffff)", "f32": "f32(({} & 65535) - 9000)",
         "bool": "({} & 1 == 1)", "char": "char(65 + ({} & 31))"}
ZEROS = {"f32": "f32(0.0)", "bool": "false", "char": "char(65)"}
NUMBERS = ["x", "x * 7", "x ^ 0x5555", "-1 - x", "x * 0", "x * 0x10001", "x >> 1", "x - 3"]


class PartWriter(Writer):
    def value(self, part):
        return PARTS[part].format(self.pick(*NUMBERS))

    def tuple_of(self, parts):
        return f"({', '.join(self.value(part) for part in parts)})"

    def write_record(self, name, parts):
        fields = [f"part{i}" for i in range(len(parts))]
        self.line(0, f"{name}:")
        for field, part in zip(fields, parts):
            self.line(1, f"public {field} = {ZEROS.get(part, f'{part}(0)')}")
        self.line(1, f"next(x=int) -> {name}:", f"    result = {self.pick('self', f'{name}()')}")
        for _ in range(self.pick(1, 2, 3)):
            i = self.random.randrange(len(parts))
            others = [f"self.{field}" for field, part in zip(fields, parts) if part == parts[i]] + [self.value(parts[i])]
            depth = 2
            if self.chance(0.4):
                self.line(2, f"if {self.pick('x % 3 == 1', f'self.{fields[0]} == {self.value(parts[0])}')}:")
                depth = 3
            self.line(depth, f"result.{fields[i]} = {self.pick(*others)}")
            if depth == 3 and self.chance(0.5):
                self.line(3, f"return {self.pick('result', 'self')}")
        self.line(2, "return result")

    def write_optional(self, name, part):
        self.line(1, f"{name}(x=int) -> null({part}):")
        for _ in range(self.pick(1, 1, 2)):
            self.line(2, f"if x % {self.pick(2, 3, 5)} == {self.pick(0, 1)}:", "    self.count += 1",
                      f"    return {self.pick('null', 'null', self.value(part))}")
        self.line(2, f"return {self.value(part)}")

    def use(self, depth, record, parts, pair, optional):
        a, b, c = self.fresh("a"), self.fresh("b"), self.fresh("c")
        uses = [[f"state = state.next({self.pick('x', 'total')})"],
                [f"self.kept = self.kept.next(x)", f"state = {self.pick('self.kept', 'state.next(1)')}"],
                [f"list.push(state.next(x))", f"state = list[{self.pick('0', 'x % length(list)', 'length(list) - 1')}]"],
                [f"{a}, {b} = self.{pair}(x)", f"show += f\" {{{a}}},{{{b}}}\""],
                [f"if {c} := self.{optional}(x):", f"    show += f\" {{{c}}}\"", "else:", "    total += 3"],
                [f"{c} = self.{optional}(x)", f"show += f\" {{{c}}}\""],
                [f"pairs.push(self.{pair}(x))", f"{a}, {b} = pairs[x % length(pairs)]", f"show += f\" {{{b}}}{{{a}}}\""],
                [f"last = self.{optional}(total)", f"if {c} := last:", f"    show += f\" {{{c}}}\""]]
        self.line(depth, *self.pick(*uses))

    def write(self):
        names = list(PARTS)
        parts = [self.pick(*names) for _ in range(self.pick(2, 2, 3, 4))]
        if self.chance(0.5):
            parts = [parts[0]] * len(parts)
        pair, part = [self.pick(*names), self.pick(*names)], self.pick(*names)
        self.write_record("Small", parts)
        self.line(0, "Main:", "    kept = Small()", "    count = 0")
        self.line(1, f"pair(x=int) -> ({', '.join(pair)}):")
        if self.chance(0.6):
            self.line(2, f"if x % {self.pick(2, 4)} == 1:", f"    return {self.tuple_of(pair)}")
        self.line(2, f"return {self.tuple_of(pair)}")
        self.write_optional("find", part)
        self.line(1, "run(times=int) -> int:", "    state = Small()", "    list = [state]", "    pairs = [self.pair(times)]",
                  f"    last = null({part})", "    total = 1")
        self.line(2, "for x in range(times):", '    show = ""')
        for _ in range(self.pick(2, 3, 5)):
            self.use(3, "Small", parts, "pair", "find")
        fields = " ".join(f"{{state.part{i}}}" for i in range(len(parts)))
        self.line(3, f'print(f"{{x}}: {fields}{{show}} {{last}} {{total}}")', "total = (total * 31 + length(show)) & 0xffffff")
        self.line(2, "return total + self.count + length(list) + length(pairs)")
        self.line(1, "init(args=[string]):", "    for times in [0, 1, 9]:", "        print(self.run(times), self.kept.part0, self.count)")


sys.exit(main(PartWriter))
