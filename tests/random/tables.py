#!/usr/bin/env python3
"""tables.py, used as `programs.py`: writes programs that go through rows of numbers by what stands in them, as
matchers do. What they write meanwhile may be one of the rows."""

import sys

from writer import Writer, main


class TableWriter(Writer):
    def row(self, columns, rows):
        last = self.pick(rows - 1, rows - 1, rows - 1, rows, 70000, 32767)
        numbers = [self.random.randrange(rows) if self.chance(0.97) else self.pick(-1, last, -32768)
                   for _ in range(columns)]
        return f"[{', '.join(map(str, numbers))}]"

    def write_field(self, depth):
        """A statement that may write to the table, or to what only looks like it."""
        if self.chance(0.1):
            return self.line(depth, "if total > 2500 and length(found) > 1:", "    found.pop()")
        index = self.pick("state", "letter", "0", "1")
        return self.line(depth, self.pick(
            f"counts[{index} % length(counts)] += 1", f"counts[{index} % length(counts)] += 1", "found.push(state)",
            f"counts[{index} % length(counts)] = state", "found[0] += state", "total += length(found)",
            f"self.marks[{index} % 3] += 1", "self.steps += 1", "total += self.table[0][letter % 2]",
            f"self.table[{index} % 2][letter % 2] = {index} % 2" if self.chance(0.3) else "total += 1",
            "self.table.push([0, 1])" if self.chance(0.1) else "self.steps += 2",
            "self.table[1] = [1, 0, 1]" if self.chance(0.1) else "self.steps -= 1"))

    def walk(self, name, columns):
        self.line(1, f"{name}(text=string, counts=[int], found=[int]) -> int:")
        self.line(2, "state = 0", "total = 0")
        form = self.random.randrange(5)
        bound = self.pick("length(text)", "length(text)", "length(text) - 1", "min(length(text), 300)")
        if form == 3:
            self.line(2, "for round in range(3):", "    total += round")
        depth = 3 if form == 3 else 2
        if form == 0:
            self.line(depth, "at = 0", f"while at < {bound}:", "    letter = int(text[at])", "    at += 1")
        elif form == 4:
            self.line(2, "at = 0", f"while at < {bound}:", f"    stop = min(at + {self.pick(1, 3, 8)}, length(text))",
                      self.pick("    state = 0", "    total += at % 3"), "    while at < stop:",
                      "        letter = int(text[at])", "        at += 1")
            depth = 3
        elif form == 1:
            self.line(depth, f"for i in range({bound}):", "    letter = int(text[i])")
        else:
            self.line(depth, "for c in text:", "    letter = int(c)")
        depth += 1
        self.line(depth, self.pick("letter -= 97", "letter = letter % 7", f"letter = letter % {columns}",
                                   "letter = 0 if letter < 100 else 1"))
        if self.chance(0.4):
            self.line(depth, f"if letter {self.pick('<', '==', '>')} {self.pick(0, 1, 2)}:")
            self.line(depth + 1, self.pick("state = 0", "total += 1", "state = 1"), self.pick("continue", "total += 2"))
        self.line(depth, "next = " + self.pick(
            "self.table[state][letter]", "self.table[state][letter]", "self.states[state].ways[letter]",
            "self.moves[state][letter % 2].to", "self.moves[state][0].to", "self.moves[state][1].to",
            "self.table[state][1]", "self.table[state][0]"))
        if self.chance(0.7):
            self.line(depth, f"if next {self.pick('< 0', '== -1', '>= length(self.table)')}:")
            self.line(depth + 1, self.pick("total += state", "counts[0] += 1", "self.steps += 1"))
            self.line(depth + 1, self.pick("next = 0", "next = self.table[0][0]", "break", "continue", "return total"))
        for _ in range(self.random.randrange(3)):
            self.write_field(depth)
        self.line(depth, f"state = {self.pick('next', 'next', 'next', 'abs(next) % 2')}", "total += state * 3 + letter")
        if self.chance(0.3):
            self.line(depth, "total += self.states[state].hits")
        self.line(2, "return total")

    def write(self):
        rows, columns = self.pick(2, 3, 5, 9, 60), self.pick(2, 3, 3, 5, 8, 26)
        self.line(0, "State:", "    public ways = [int]", "    public hits = 0", "    init(hits=int, ways=[int]):",
                  "        self.ways = ways", "        self.hits = hits")
        self.line(0, "Move:", "    public cost = 0", "    public to = 0", "    init(cost=int, to=int):",
                  "        self.cost = cost", "        self.to = to")
        self.line(0, "Walker:", "    public moves = [[Move]]", "    public table = [[int]]", "    public states = [State]",
                  "    public marks = [0, 0, 0]", "    public steps = 0", "    init():")
        odd = self.random.randrange(rows) if self.chance(0.1) else -1
        for i in range(rows):
            self.line(2, f"self.table.push({self.row(columns + (i == odd), rows)})")
            moves = [f"Move({self.random.randrange(9)}, {self.random.randrange(rows)})" for _ in range(self.pick(2, 3))]
            self.line(2, f"self.moves.push([{', '.join(moves)}])")
            self.line(2, f"self.states.push(State({i}, {self.pick('self.table[0]', self.row(columns, rows))}))")
        names = [f"walk{i}" for i in range(self.random.randrange(1, 4))]
        for name in names:
            self.walk(name, columns)
        self.line(0, "Main:", "    init(args=[string]):", "        walker = Walker()", "        seed = 1")
        self.line(2, "for size in [3, 0, 1, 250, 256, 257, 700, 3000]:", '    text = ""', "    for _ in range(size):")
        self.line(4, "seed = (seed * 1103515245 + 12345) % 2147483648",
                  f'text += to_text("{self.pick("ab", "abc", "aabcb", "abcde", "abé")}"[(seed >> 12) % 2])')
        for name in names:
            counts = self.pick("[0, 0, 0]", "[0, 0, 0]", "walker.table[0]", "walker.states[1].ways", "walker.marks")
            found = self.pick("[0]", "[0]", "walker.table[1]", "walker.marks", "counts")
            self.line(3, f"counts = {counts}", f"found = {found}", f"print(walker.{name}(text, counts, found))",
                      "print(size, counts, length(found), walker.marks, walker.steps, walker.table[0])")


sys.exit(main(TableWriter))
