#!/usr/bin/env python3
"""rounds.py, used as `programs.py`: writes loops over lists that stand in the loop itself, over letters, and over few
numbers inside of others. Their records begin with full arrays, and some of their numbers never change."""

import sys

from writer import Writer, main

# For each kind of element: its type, what gives one, what a loop may do with it, and how to change what it came from.
ELEMENTS = {
    "text": ("string", ["a", "a", "b", "self.kept", "words[i % length(words)]", '"né"', 'f"{i}é"', "a + b", "self.longer(a)"],
             ["total += length(x)", "for c in x:\n    total = (total * 31 + int(c)) & 0xffffff", "self.kept = x", "a = x", "words.push(x)",
              "words[i % length(words)] = x", "last = x", 'x += "!"', 'x = ""', "total += int(x[i % length(x)]) if length(x) > 0 else 1"],
             ["a = b", 'a += "z"', 'b = f"{i}-{total & 7}"', "self.kept = a", 'self.kept += "é"', "words = [b]", "words.clear()\nwords.push(a)",
              "a, b = b, a", "self.change(i)"]),
    "list": ("[int]", ["p", "p", "q", "self.row", "rows[i % length(rows)]", "[i, 3]", "self.made(i)"],
             ["total += length(x)", "for n in x:\n    total = (total * 7 + n) & 0xffffff", "x.push(i)", "self.row = x", "p = x", "rows.push(x)",
              "x = [i]", "if length(x) > 3:\n    x.clear()", "total += x[i % length(x)] if length(x) > 0 else 1"],
             ["p = q", "p.push(4)", "q = [total & 15]", "self.row = p", "self.row.push(i)", "rows = [q]", "rows.clear()\nrows.push(p)", "p, q = q, p",
              "self.change(i)"]),
    "item": ("&Item", ["one", "one", "two", "self.item", "items[i % length(items)]", '&Item(f"new{i}")'],
             ["total += length(x.name)", "x.count += 1", "self.item = x", "one = x", "items.push(x)", "total += x.count + x.marks[i % 5]",
              "x.marks[i % 5] += 2", 'x = &Item("other")'],
             ["one = two", 'two = &Item(f"two{i}")', "self.item = one", "items = [two]", "items.clear()\nitems.push(one)", "one, two = two, one",
              "self.change(i)"]),
    "pair": ("Pair", ["s", "s", "t", "self.pair", "pairs[i % length(pairs)]", "Pair(a, i)"],
             ["total += length(x.text) + x.number", "x.text += to_text(i)", "self.pair = x", "s = x", "pairs.push(x)", "x.number += x.cells[i % 6]"],
             ["s = t", "t = Pair(b, total & 7)", "self.pair = s", "s.text = b", "pairs = [t]", "self.pair.text += a", "self.change(i)"]),
}
# Types of numbers, and some of their values.
NUMBERS = {"int": ["1", "-3", "0", "1000000007"], "float": ["1.0", "-0.0", "0.0", "2.5"], "i32": ["i32(-1)", "i32(70000)"], "u8": ["u8(255)", "u8(7)"],
           "f32": ["f32(0.5)", "f32(-0.0)"], "bool": ["true", "false"], "i16": ["i16(-2)", "i16(300)"], "char": ['char("x")', 'char("é")']}


class RoundWriter(Writer):
    def lines_at(self, depth, text):
        self.line(depth, *text.split("\n"))

    def count(self):
        return self.pick(1, 2, 3, 4, 5, 7, 8, 9, 15, 16, 17, 31, 33, 64, 100, 513, 700)

    def write_array_records(self):
        self.arrays = {}
        for name in ("Small", "Outer"):
            self.line(0, f"{name}:")
            self.arrays[name] = []
            for i in range(self.pick(1, 2, 3)):
                kind = self.pick(*NUMBERS)
                length = self.count()
                value = self.pick(*NUMBERS[kind])
                if name == "Outer" and self.chance(0.4):
                    kind, value, length = "Small", "Small()", min(length, 33)
                self.line(1, f"public cells{i} = [{value}; {length}]")
                self.arrays[name].append((kind, length))

    def use_arrays(self):
        name = self.fresh("record")
        kind = self.pick("Small", "Outer")
        self.line(2, f"{name} = {kind}()")
        for i, (item, length) in enumerate(self.arrays[kind]):
            cells = f"{name}.cells{i}"
            if item == "Small":
                inner, size = self.arrays["Small"][0]
                self.line(2, f"{cells}[{self.random.randrange(length)}].cells0[i % {size}] = {self.pick(*NUMBERS[inner])}")
                self.line(2, f"print({cells}[i % {length}].cells0, {cells}[{length - 1}] == Small())")
                continue
            if self.chance(0.6):
                self.line(2, f"{cells}[{self.pick(f'i % {length}', length - 1)}] = {self.pick(*NUMBERS[item])}")
            if self.chance(0.3):
                self.line(2, f"{cells}.fill({self.pick(f'{cells}[{length - 1}]', *NUMBERS[item])})")
            self.line(2, f"print({cells}[0], {cells}[{length - 1}], {cells}[i % {length}])")
            if length < 40:
                self.line(2, f"print({cells})")
        item = self.pick(*NUMBERS)
        length = self.count()
        self.line(2, f"{name}_list = [{self.pick(*NUMBERS[item])}; {length}]", f"{name}_list[i % {length}] = {self.pick(*NUMBERS[item])}",
                  f"for n in {name}_list:", "    total = (total * 3 + length(to_text(n))) & 0xffffff")

    def element_loop(self):
        type, values, uses, changes = ELEMENTS[self.pick(*ELEMENTS)]
        index = "at, " if self.chance(0.2) else ""
        elements = f"[{', '.join(self.pick(*values) for _ in range(self.pick(1, 2, 3, 3, 4)))}]"
        x = self.fresh("x")
        self.line(3, f"for {index}{x} in {elements}{'.indexed()' if index else ''}:")
        self.line(4, f"total += {self.renamed(uses[0], x).split(' += ')[1]}{' * at' if index else ''}")
        for _ in range(self.pick(0, 1, 2, 3)):
            depth = 4
            if self.chance(0.3):
                self.line(4, self.pick("if total % 3 == 1:", "if i % 2 == 0:", "if i > 2:"))
                depth = 5
                if self.chance(0.25):
                    self.line(5, self.pick("break", "continue", "return total"))
                    continue
            text = self.pick(*uses) if self.chance(0.7) else self.pick(*changes)
            self.lines_at(depth, self.renamed(text, x))
        self.line(3, "total &= 0xffffff")

    def renamed(self, text, x):
        """`x` as a word of its own becomes the name."""
        word = ""
        result = ""
        for letter in text + "\0":
            if letter.isalnum() or letter == "_":
                word += letter
                continue
            result += (x if word == "x" else word) + letter
            word = ""
        return result[:-1]

    def letter_loop(self):
        text = self.pick("a", "b", "self.kept", "words[i % length(words)]", "a + b", '"abcé€😀z"', '"plain text"', '""')
        c = self.fresh("c")
        self.line(3, f"for {c} in {text}:", f"    total += int({c})")
        for _ in range(self.pick(0, 1, 2, 3)):
            self.lines_at(4, self.pick(f"total = (total ^ int({c})) * 33 & 0xffffff", f"total = (total * 31 + int({c})) & 0xffffff",
                                       f"hash = (hash << 5) + hash + u32(int({c}))", f'if {c} == char("{self.pick("a", "é", "z")}"):\n    {self.pick("break", "continue", "total += 1")}',
                                       f"a += to_text({c})\nif length(a) > 60:\n    a = b", f"marks[int({c}) & 7] += 1", 'self.kept = ""' if self.chance(0.3) else "total += 1"))

    def write_grid(self):
        """Numbers that `init` gets; all calls may give the same ones."""
        self.line(0, "Grid:", "    public width = int", "    height = int", "    share = float", f"    base = {self.pick(7, 1, 0)}", "    public data = [int]",
                  "    public others = [int]", "    init(width=int, height=int, share=float):", "        self.width = width")
        if self.chance(0.3):
            self.line(2, "if width > 3:", "    height = 3")
        self.line(2, "self.height = height", "self.share = share", "for i in range(width * height):", "    self.data.push(i * 5 % 17)")
        self.line(2, f"for i in range({self.pick('width * height', 'width * height', 'width * 2')}):", "    self.others.push(i * 3 % 11)")
        self.line(1, "far(p=int, c=int) -> int:", "    sum = 0", "    for d in range(self.width):",
                  "        gap = self.data[p * self.width + d] - self.others[c * self.width + d]", "        sum += gap * gap", "    return sum")
        self.line(1, "best() -> int:", "    sum = 0", "    for p in range(self.height):", "        least = self.far(p, 0)", "        found = 0",
                  f"        for c in range({self.pick('self.height', 'self.height', 1)}):", "            far = self.far(p, c)", "            if far < least:",
                  "                least = far", "                found = c", "        sum = sum * 3 + least + found")
        if self.chance(0.5):
            self.line(3, self.pick("self.data[p] += found", "self.others.push(least)", "self.base += 1", "self.data.push(found)"))
        self.line(2, "return sum & 0xffffff")
        self.line(1, "wrap(x=int, step=int) -> int:", "    return (x + self.width + step) % self.width + x / self.height" if self.chance(0.5) else
                  "    return (x * self.base + step) % 97")
        self.line(1, "sign() -> float:", "    return 1.0 / self.share if self.share != 0.0 else self.share")
        if self.chance(0.3):
            self.line(1, "resize(width=int):", "    self.width = width")
            self.resizes = True

    def write_numbers(self):
        """Functions whose parameter is always the same number, or seems to be."""
        self.line(1, "power(x=int, n=int, prime=int) -> int:")
        if self.chance(0.2):
            self.line(2, "if n > 5:", "    prime = 101")
        self.line(2, "result = 1", "while n > 0:", "    if n & 1 == 1:", "        result = result * x % prime", "    x = x * x % prime", "    n = n >> 1", "return result")
        self.line(1, "down(n=int, step=int, prime=int) -> int:", "    if n <= 0:", "        return step",
                  f"    return self.power(n, 3, prime) + self.down(n - 1, {self.pick('step', 'step', 'step + 1')}, prime)")

    def write(self):
        self.resizes = False
        self.line(0, "Item:", "    public name = string", "    public count = 0", f"    public marks = [{self.pick(3, 0)}; 5]", "    init(name=string):", "        self.name = name")
        if self.chance(0.6):
            self.line(1, "destroy():", '    print("end of", self.name, self.count)')
        self.line(0, "Pair:", "    public text = string", "    public number = int", "    public cells = [2; 6]", "    init(text=string, number=int):", "        self.text = text",
                  "        self.number = number")
        self.write_array_records()
        self.write_grid()
        self.line(0, "Main:", '    kept = "kept"', "    row = [1, 2]", '    item = &Item("kept")', '    pair = Pair("kept", 1)')
        self.line(1, "longer(text=string) -> string:", '    return text + "+" if length(text) < 40 else "short"')
        self.line(1, "made(i=int) -> [int]:", "    return [i, i * 2]")
        self.line(1, "change(i=int):")
        for _ in range(self.pick(1, 2, 3)):
            self.line(2, self.pick('self.kept = f"{i}"', 'self.kept += "x"', "self.row = [i]", "self.row.push(i)", 'self.item = &Item(f"item{i}")',
                                   'self.pair = Pair("new", i)', 'self.pair.text += "y"'))
        self.write_numbers()
        self.line(1, "run(a=string, b=string, times=int) -> int:", '    words = [a, "word", b]', "    p = [1]", "    q = [2, 3]", "    rows = [p, q]", '    one = &Item("one")',
                  '    two = &Item("two")', "    items = [one, two]", "    s = Pair(a, 3)", '    t = Pair("t", 4)', "    pairs = [s]", "    last = a", "    marks = [0; 8]",
                  "    hash = u32(5381)", "    total = times", "    for i in range(times):")
        for _ in range(self.pick(1, 2, 3, 4)):
            self.pick(self.element_loop, self.element_loop, self.letter_loop)()
        self.line(3, "if length(a) > 99 or length(self.kept) > 99:", '    a = "a"', "    self.kept = b", "if length(words) > 50:", "    words = [b]", "if length(rows) > 50:",
                  "    rows = [[i]]")
        self.line(2, "print(a, b, self.kept, last, words, p, q, rows, self.row, marks, hash)",
                  "print(one.name, two.name, self.item.name, length(items), s.text, s.number, t.text, self.pair.text, length(pairs))", "return total")
        self.line(1, "arrays(i=int) -> int:", "    total = 1")
        for _ in range(self.pick(1, 2, 3)):
            self.use_arrays()
        self.line(2, "return total")
        self.line(1, "grids():")
        width, height, share = self.pick(0, 1, 2, 3, 5, 8), self.pick(1, 2, 4, 9), self.pick("0.0", "-0.0", "0.5")
        for i in range(self.pick(1, 2, 3)):
            if self.chance(0.2):
                width, height, share = self.pick(width, 4), self.pick(height, 2), self.pick(share, "-0.0")
            self.line(2, f"grid{i} = {self.pick('', '&')}Grid({width}, {height}, {share})")
            if self.resizes and self.chance(0.5):
                self.line(2, f"grid{i}.resize({self.pick(width, 2)})")
            self.line(2, f"print(grid{i}.best(), grid{i}.sign(), length(grid{i}.data))")
            self.line(2, f"print(grid{i}.wrap(5, {self.pick(1, 1, -1)}))")
        prime = self.pick(97, 1000000007)
        for _ in range(self.pick(1, 2)):
            self.line(2, f"print(self.power({self.pick(3, 12)}, {self.pick(4, 9)}, {self.pick(prime, prime, prime, 13)}), self.down(6, {self.pick(2, 2, 3)}, {prime}))")
        self.line(1, "init(args=[string]):", "    for times in [0, 1, 7]:", '        print(self.run("abc", "dé", times), self.arrays(times))', "    self.grids()")


sys.exit(main(RoundWriter))
