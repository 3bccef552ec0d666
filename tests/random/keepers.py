#!/usr/bin/env python3
"""keepers.py, used as `programs.py`: writes programs with loops over letters, numbers and counters in which some rounds
compute new values from the last ones while the others keep them, as those do that read numbers from texts."""

import sys

from writer import Writer, main

TYPES = ["int", "int", "int", "i32", "u32", "u8", "u64", "i16", "float"]
TEXTS = ['"12ab-907;x7"', '"é1ü2-3"', '""', '"0"', '"-99999999999999999999"', '"a,b,,c"', '"  42 17\\n"', '"item-%d/part7.txt"']


class KeeperWriter(Writer):
    def condition(self):
        low = self.random.randrange(30, 70)
        return self.pick('x >= char("0") and x <= char("9")', 'x >= char("0") and x <= char("9")', 'x >= char("a") and x <= char("f")',
                         f"int(x) > {low}", f"int(x) != {low}", "i % 3 == 1", "i > 2", "int(x) & 1 == 1", "n > 3", f"int(x) > {low} and n < 5",
                         'x == char("-") or x == char(";")', f"a > {self.kind}(b)", "x == last", "int(x) == n")

    def change(self, name, kind):
        new = self.pick("int(x)", "int(x) - 48", "i", "n", "7", "b" if name != "b" else "n")
        new = f"{kind}({new})" if kind == "float" else f"{kind}(({new}) & 127)"
        factor = f"{kind}({self.pick(3, 10, 10, 16, 31, 100)})"
        if kind != "float" and self.chance(0.3):
            return self.pick(f"{name} = ({name} ^ {new}) * {factor}", f"{name} = ({name} << {kind}(3)) + {name} + {new}",
                             f"{name} = (({name} + {new}) ^ {factor}) - {name}", f"{name} = {name} / {factor} + {new}", f"{name} = {name} % {factor} * {new}")
        return self.pick(f"{name} = {name} * {factor} + {new}", f"{name} = {name} * {factor} + {new}", f"{name} = {name} * {factor} - {new} * {new}",
                         f"{name} += {new}", f"{name} = {new}", f"{name} = {new} - {name} * {factor}")

    def choice(self, depth, level):
        self.line(depth, f"if {self.condition()}:")
        self.arm(depth + 1, level)
        while self.chance(0.3):
            self.line(depth, f"elif {self.condition()}:")
            self.arm(depth + 1, level)
        if self.chance(0.3):
            self.line(depth, "else:")
            self.arm(depth + 1, level)

    def arm(self, depth, level):
        for _ in range(self.pick(1, 1, 1, 2)):
            form = self.random.randrange(12)
            if form < 6:
                self.line(depth, self.change("a", self.kind))
            elif form < 8:
                self.line(depth, self.change("b", "int"))
            elif form == 8:
                self.line(depth, "n += 1")
            elif form == 9 and level > 0:
                self.choice(depth, level - 1)
            elif form == 10:
                self.line(depth, self.pick("last = x", f"values[n % length(values)] = int(a)" if self.kind != "float" else "values[n % length(values)] = n", "self.total += n", f"a = {self.kind}(0)"))
            else:
                self.line(depth, self.pick("n = n * 10 + i", "break", "continue", "total += b", "b = 0"))

    def function(self, name):
        self.kind = self.pick(*TYPES)
        self.line(1, f"{name}(text=string, values=[int]) -> int:",
                  f"    a = {self.kind}({self.random.randrange(3)})", "    b = 0", "    n = 0", "    i = 0", "    total = 0", '    last = char("-")')
        over = self.random.randrange(5)
        if over < 3:
            self.line(2, "for x in text:")
        elif over == 3:
            self.line(2, "for value in values:", '    x = char(value & 127)')
        else:
            self.line(2, f"for k in range({self.pick(9, 30, 'length(values)')}):", "    x = char(values[k % length(values)] & 127)")
        self.line(3, "i += 1", "total += int(x) & 1")
        for _ in range(self.pick(1, 1, 2, 3)):
            self.choice(3, 2)
        if self.chance(0.3):
            self.line(3, self.pick("total += int(a)" if self.kind != "float" else "total += n", "total ^= b"))
        self.line(2, "print(a, b, n, total, last)", f"return total + b + n")

    def write(self):
        self.line(0, "Main:", "    total = 0")
        names = [f"f{i}" for i in range(7)]
        for name in names:
            self.function(name)
        self.line(1, "init(args=[string]):", "    values = [48, 57, 3, 101, 45, 50, 51]", "    seed = 5", "    sum = 0")
        self.line(2, f"for _ in range({self.pick(3, 40, 90)}):", "    seed = (seed * 16807) % 2147483647", "    values.push(seed & 127)")
        self.line(2, f"texts = [{', '.join(self.pick(*TEXTS).replace('%d', str(self.random.randrange(999))) for _ in range(5))}]")
        self.line(2, "for text in texts:")
        for name in names:
            self.line(3, f"sum += self.{name}(text, values)")
        self.line(2, "print(sum, self.total, length(values))")


sys.exit(main(KeeperWriter))
