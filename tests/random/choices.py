#!/usr/bin/env python3
"""choices.py, used as `programs.py`: writes programs in which `match` and chains of `if` choose among numbers of all
sizes, by letters and other small numbers."""

import sys

from writer import Writer, main

RESULTS = {"int": (-2 ** 63, 2 ** 63 - 1), "i32": (-2 ** 31, 2 ** 31 - 1), "u8": (0, 255), "i8": (-128, 127), "i16": (-32768, 32767),
           "u16": (0, 65535), "u32": (0, 2 ** 32 - 1), "u64": (0, 2 ** 64 - 1)}


class ChoiceWriter(Writer):
    def number(self, kind):
        least, most = RESULTS[kind]
        limit = self.pick(1, 9, 9, 127, 128, 255, 256, 1000, 1000, 32767, 32768, 65535, 65536, 70000, 2 ** 31 - 1, 2 ** 31, 2 ** 32, most)
        return max(least, min(most, self.random.randint(-limit if self.chance(0.5) else 0, limit)))

    def keys(self):
        """Different values and ranges, in an order that has no meaning."""
        first = self.pick(0, 40, 65, 90, 195)
        places = self.random.sample(range(first, first + 55), self.random.randrange(3, 12))
        return sorted(places, key=lambda place: self.random.random())

    def function(self, name, taken, given):
        self.line(1, f"{name}(x={taken}) -> {given}:")
        keys = self.keys()
        if self.chance(0.5):
            self.line(2, "match x:")
            ends = sorted(keys) + [10 ** 6]
            while keys:
                key = keys.pop()
                last = min(key + self.random.randrange(4), ends[ends.index(key) + 1] - 1)
                labels = [f"{key}..{last}" if last > key and self.chance(0.4) else str(key)]
                while keys and self.chance(0.3):
                    labels.append(str(keys.pop()))
                self.line(3, f"case {', '.join(labels)}:")
                self.line(4, f"return {self.number(given)}")
            self.line(3, "case _:")
            self.line(4, f"return {self.number(given)}")
            return
        self.line(2, f"value = {given}({self.number(given)})")
        for i, key in enumerate(keys):
            test = self.pick(f"x == {key}", f"x == {key}", f"x < {key}", f"x >= {key} and x < {key + 3}", f"x == {key} or x == {key + 1}")
            self.line(2, f"{'if' if i == 0 else 'elif'} {test}:")
            self.line(3, f"value = {self.number(given)}")
            if self.chance(0.2):
                self.line(3, "return value")
        self.line(2, "return value")

    def write(self):
        self.line(0, "Main:")
        taken, given = ["u8", "u8", "i32", "int", "u16", "i8"], list(RESULTS)
        functions = [(f"f{i}", self.pick(*taken), self.pick(*given)) for i in range(9)]
        for name, key, value in functions:
            self.function(name, key if key != "i8" else "i16", value)
        self.line(1, "init(args=[string]):")
        for name, key, value in functions:
            key = key if key != "i8" else "i16"
            self.line(2, f"sum_{name} = {value}({self.number(value)})", f"more_{name} = 0")
            self.line(2, f"for i in range({self.pick(0, -5, 20)}, {self.pick(256, 300, 120)}):")
            x = f"{key}(i{self.pick('', ' * 7', ' + length(args)')})"
            self.line(3, f"value = self.{name}({x})")
            self.line(3, f"if value < self.{name}({key}(i + 1)) {self.pick('', 'and i % 3 != 0 ')}:".replace(" :", ":"))
            self.line(4, f"more_{name} += i")
            self.line(3, f"sum_{name} = sum_{name} * 3 + value")
            self.line(2, f"print(sum_{name}, more_{name})")


sys.exit(main(ChoiceWriter))
