#!/usr/bin/env python3
"""columns.py, used as `programs.py`: writes loops that go down the columns of matrices, one after the other, also of
matrices that they write to, and of some whose rows are too short."""

import sys

from writer import Writer, main


class ColumnWriter(Writer):
    def index(self, name, row, column):
        return f"{name}[{row} * n + {column}]" if self.isFlat else f"{name}[{row}][{column}]"

    def term(self):
        """What a step down the column adds."""
        down = self.index(self.pick("b", "b", "b", "a", "c"), "k", self.pick("j", "j", "j", "j", "i", *self.neighbours))
        other = self.pick(self.index(self.pick("a", "a", "c", "b"), "i", "k"), "w[k]", "w[j]", "2.5", "float(k)", "float(j)",
                          self.index("a", "k", "i"), "scale", "last")
        return self.pick(f"{other} * {down}", f"{down} * {other}", f"{down} / ({other} + 3.0)", f"-{down} * {other}",
                         f"({down} - {other}) * {down}", down)

    def end(self, depth):
        """What happens with the sum of a column."""
        goal = self.index(self.pick("c", "c", "c", "a", "b"), "i", "j")
        self.line(depth, self.pick(f"{goal} = sum", f"{goal} = sum", f"{goal} += sum", f"{goal} = sum * w[j]",
                                   f"w[j] = sum", "row.push(sum)", f"{goal} = max(sum, {goal})"))
        if self.chance(0.4):
            self.line(depth, self.pick("best = max(best, sum)", "total += sum", "total += sum * best", "last = sum",
                                       "best, last = last, best + sum", "place += 1", "if sum > best:\n" + "    " * (depth + 1) +
                                       "place = j\n" + "    " * (depth + 1) + "best = sum"))

    def function(self, name):
        self.isFlat = self.chance(0.4)
        kind = "[float]" if self.isFlat else "[[float]]"
        self.line(1, f"{name}(n=int, a={kind}, b={kind}, c={kind}, w=[float]) -> string:")
        self.line(2, "best = 0.0", "total = 0.0", "last = 1.0", "scale = 0.5", "count = 0", "place = -1", "row = [float]")
        start, end = self.pick("", "", "", "1, "), self.pick("n", "n", "n", "n - 1")
        self.neighbours = ["j - 1", "j - 1"] * (start != "") + ["j + 1", "j + 1"] * (end != "n")
        # More floats than there are registers.
        many = [f"m{number}" for number in range(self.pick(0, 0, 0, 9, 18))]
        for number, one in enumerate(many):
            self.line(2, f"{one} = float(n * {number}) * 0.25")
        self.line(2, f"for i in range({self.pick('n', 'n', 'length(w)')}):", "    count = i")
        self.line(3, f"for j in range({start}{end}):")
        self.line(4, f"sum = {self.pick('0.0', '0.0', 'scale', 'scale', 'total', 'w[j]', self.index('c', 'i', 'j'))}")
        self.line(4, f"for k in range({self.pick('', '', 'i, ', 'j, ')}{self.pick('n', 'n', 'i', 'length(w)')}):")
        self.line(5, f"sum {self.pick('+', '+', '+', '-')}= {self.term()}")
        if self.chance(0.15):
            self.line(5, f"total += {self.term()}")
        self.end(4)
        if not any(sign in line for line in self.lines[-5:] for sign in ("j]", "(j)", "j + 1]", "j - 1]", "= j")):
            self.line(4, "place ^= j")
        for one in many:
            self.line(4, f"{one} = {self.pick(f'{one} + sum', f'{one} + sum', f'sum - {one}', f'{one} * 0.5')}")
        if many:
            self.line(2, f"best += {' + '.join(many)}")
        self.line(2, 'return f"{best} {total} {last} {scale} {count} {place} {row}"', "")

    def write(self):
        self.line(0, "Main:")
        names = [f"f{number}" for number in range(10)]
        kinds = []
        for name in names:
            self.function(name)
            kinds.append(self.isFlat)
        self.line(1, "rows(n=int, seed=int) -> [[float]]:", "    result = [[float]]", "    for i in range(n):",
                  "        row = [float]", "        for j in range(n):", "            row.push(float((i * seed + j * 5) % 11) - 4.5)",
                  "        result.push(row)", "    return result")
        self.line(1, "flat(n=int, seed=int) -> [float]:", "    result = [float]", "    for i in range(n * n):",
                  "        result.push(float(i * seed % 13) - 5.5)", "    return result")
        self.line(1, "init(args=[string]):")
        # A row that is missing or too short ends the program, so that comes last.
        for size in self.random.sample(range(1, 9), 3) + [0]:
            for name, isFlat in zip(names, kinds):
                make = "flat" if isFlat else "rows"
                self.line(2, "if length(args) < 9:")
                self.line(3, f"n = {size} + length(args)", "w = [float]", "for i in range(n):",
                          "    w.push(float(i) - 1.25)")
                self.line(3, f"a = self.{make}(n, 3)", f"b = {self.pick('a', f'self.{make}(n, 7)', f'self.{make}(n, 7)')}",
                          f"c = {self.pick('a', 'b', f'self.{make}(n, 2)', f'self.{make}(n, 2)', f'self.{make}(n, 2)')}")
                if not isFlat and self.chance(0.2):
                    self.line(3, "if n > 2:", f"    {self.pick('a', 'b', 'c')}[{self.pick(0, 1, 2)}] = {self.pick('a', 'b', 'c')}[1]")
                if self.chance(0.03):
                    self.line(3, "if n > 2:", "    b.pop()" if isFlat else f"    {self.pick('a', 'b', 'c')}[{self.pick(0, 1, 2)}].pop()")
                self.line(3, f"print(self.{name}(n, a, b, c, w), a, b, c, w)")


sys.exit(main(ColumnWriter))
