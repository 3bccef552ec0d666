#!/usr/bin/env python3
"""loops.py, used as `programs.py` without roads: writes programs with loops over lists whose bounds come from the
command line: ordinary, negative and huge ones, so that many leave a list. The ordinary and the optimised program
must print the same and end with the same code."""

import sys
from collections import Counter

from writer import Writer, main, run

FUNCTIONS, RUNS = 30, 12
LIMITS = [-9223372036854775808, -9223372036854775807, -4294967296, -2147483649, -2, -1, 0, 1, 2, 3, 5, 8, 9,
          2147483647, 4294967296, 4611686018427387904, 9223372036854775806, 9223372036854775807]


class LoopWriter(Writer):
    def offset(self):
        return self.pick("", "", "", " + k", " - k", " + m", " + 1", " - 1", " + k - m", " + 9223372036854775807")

    def wrapped(self, index):
        """An index that stays in a list which is long enough."""
        length = self.pick("k", "m", "self.size", "length(xs)", "length(xs)", "3", "8", "55")
        return self.pick(f"({index}) & {self.pick('3', '7', 'k')}", f"({index}) % {length}", f"({index} + {length}) % {length}",
                         f"({index} + 9) % 9", f"({index} - 1 + 22) % 11",
                         f"self.wrap({index})", f"self.wrap({index})")

    def chosen(self, name):
        """The index of a neighbour that is another one at the border."""
        index = f"{name}{self.offset()}"
        border, other = self.pick("0", "k", "self.size - 1", "length(xs) - 1", "length(xs) - m"), self.pick("0", "k", "self.size - 1", name, f"{name}{self.offset()}")
        return f"({index} if {self.pick(name, index)} {self.pick('<', '<=', '>', '>=', '==', '!=')} {border} else {other})"

    def index(self, names):
        name = self.pick(*names)
        form = self.random.randrange(18)
        if form >= 15:
            return f"{self.chosen(name)}{self.offset()}"
        if form >= 12:
            return self.wrapped(f"{name}{self.offset()}")
        if form < 7:
            return name + self.offset()
        if form < 9:
            return f"{name} * {self.pick('m', 'k', '2', '3', '-1')}{self.offset()}"
        return self.pick("k", "m", "0", f"(k - {name})", f"({name} & 3)", f"{name} // 2", f"({name}{self.offset()}) / {self.pick('2', '3', '8')}")

    def access(self, depth, names):
        if self.chance(0.4):
            return self.other_access(depth, names)
        source = self.pick("self.xs", "self.ys", "xs", "ys", "zs", "self.rows[m]", f"self.rows[{self.index(names)}]", "table", "bytes")
        target = self.pick("self.xs", "self.ys", "xs", "ys", "zs")
        index = self.index(names)
        form = self.random.randrange(9)
        value = f"int({source}[{index}])" if source == "bytes" else f"{source}[{index}]"
        if form < 5:
            self.line(depth, f"sum += {value}")
        elif form < 7:
            self.line(depth, f"{target}[{self.index(names)}] = {value} + {self.pick('1', 'k', names[-1])}")
        elif form == 7:
            self.line(depth, f"if {value} {self.pick('<', '>', '==')} {self.pick('k', '3', 'sum')}:")
            self.line(depth + 1, self.pick("sum += 1", "sum = sum * 3", "break", "continue", f"sum += {target}[{index}]"))
        else:
            self.line(depth, "if more := maybe:")
            self.line(depth + 1, f"sum += more[{self.index(names)}]")

    def other_access(self, depth, names):
        """What changes the lists, leaves the loop in another way, or may end the program before."""
        name, index, other = names[-1], self.index(names), self.index(names)
        condition = f"{self.pick(name, 'sum', 'k', 'm', 'self.size', f'xs[{index}]')} {self.pick('<', '>', '==', '!=')} {self.pick('k', 'm', '4', name)}"
        forms = [
            [f"sum += {self.pick('xs', 'self.ys', f'self.rows[{other}]')}.get({index}).or_default({self.pick('k', name)})"],
            [f"sum += sum {self.pick('/', '//', '%')} ({self.pick('k', 'm', name)} - {self.pick('0', '2', 'm')})"],
            [f"sum += (sum / {self.pick('k', 'm')}) ^ (sum % {self.pick('k', 'm')})"],
            [f"weights[{index}] = weights[{other}] * 0.5 + self.weight", f"if weights[{index}] {self.pick('==', '!=', '<', '>=')} self.weight:", "    sum += 3"],
            [f"if {condition}:", "    " + self.pick("return sum", "break", "continue", "fail(\"left\")", "print(sum)", "xs = ys", "self.xs = ys", "self.size += 1", "self.weight += 1.5")],
            [f"if length({self.pick('xs', 'self.xs')}) {self.pick('< 12', '> k', '!= m')} and length(xs) < 20 and length(self.xs) < 20:", f"    {self.pick('xs', 'self.xs')}.push({name})"],
            [f"if length(xs) > {self.pick('0', 'k', '4')}:", f"    sum += xs.pop()"],
            [f"made.push({self.pick(name, 'sum', 'k', '0')})", self.pick(f"weights.push({self.pick('0.5', 'self.weight')})", "sum += length(made)", "bytes.push(u8(7))")],
            [f"if {condition}:", f"    made.push({name})", "else:", "    sum += length(bytes)", "    " + self.pick("text += \"ab\"", "weights.push(0.0)", "sum += made.pop() if length(made) > 3 else 1")],
            [f"near = {name}{self.offset()}", f"if near {self.pick('<', '>=', '==')} {self.pick('0', 'length(xs)', 'k')}:", f"    near {self.pick('=', '+=', '-=')} {self.pick('0', 'length(xs)', 'k')}", f"sum += xs[near{self.pick('', ' + m')}]"],
            [f"sum += int({self.text()}[{index}])", f"if {self.text()}[{other}] {self.pick('==', '!=', '<')} {self.text()}[{name}]:", "    sum += 5"],
            [f"if {condition} and length(self.word) < 20:", "    " + self.pick("self.word += \"é\"", "self.word += \"z\"", "self.word = text", "self.word = wide", "text = self.word"), f"sum = sum * 3 + int({self.text()}[{index}])"],
            self.neighbours(index),
            [f"self.spots[{index}].{self.pick('x', 'y')} += {self.pick('k', name, f'self.spots[{other}].y')}"],
        ]
        self.line(depth, *self.pick(*forms))

    def neighbours(self, index):
        """Reads several elements that lie side by side, in any order."""
        items = self.pick("xs", "self.xs", "self.ys", "self.many", "bytes")
        place = self.fresh("place")
        places = [f"{place}{self.pick('', ' + 1', ' + 2', ' + 3', ' + 7', ' - 1', ' - 2')}" for _ in range(self.pick(3, 4, 6))]
        return [f"{place} = {index}"] + [f"sum = sum * 3 + int({items}[{each}])" for each in places]

    def text(self):
        return self.pick("text", "self.word", "wide")

    def loop(self, depth, names):
        name = self.fresh("i")
        start, end = self.pick("a", "a", "0", "k", *names), self.pick("b", "b", "length(xs)", "self.size")
        if self.chance(0.15):
            return self.meeting_loop(depth, names, start, end)
        if self.chance(0.1):
            return self.filling_loop(depth, start, end)
        if self.chance(0.15):
            return self.searching_loop(depth, names, start, end)
        step = self.pick(1, 1, 1, 1, 2, -1)
        counts = self.chance(0.3)
        if counts and step > 0 and self.chance(0.3):
            step = self.pick(1, 2, 4)
            self.line(depth, f"{name} = {start}")
            self.line(depth, f"while {name} + {self.pick(step, step, 3)} {self.pick('<', '<=')} {end}:")
        elif counts:
            self.line(depth, f"{name} = {start}")
            self.line(depth, f"while {name} {self.pick('<', '<', '<=', '!=') if step > 0 else '>'} {end}:")
        else:
            if self.chance(0.2):
                step = self.pick("k", "m", "k - m", "3")
            self.line(depth, f"for {name} in range({start}, {end}{'' if step == 1 else f', {step}'}):")
        # This one changes with each round and soon leaves a list, whatever the others do.
        self.line(depth + 1, f"sum += {self.pick('xs', 'ys', 'self.xs')}[{name}{self.offset()}]")
        if counts:
            self.line(depth + 1, f"{name} += {step}")
        for _ in range(self.random.randrange(4)):
            self.access(depth + 1, names + [name])
        if len(names) < 2 and self.chance(0.35):
            self.loop(depth + 1, names + [name])
        if self.chance(0.1):
            self.line(depth + 1, "print(sum)")

    def meeting_loop(self, depth, names, start, end):
        """Two counters that come towards each other."""
        low, high = f"low{self.serial}", f"high{self.serial}"
        self.line(depth, f"{low} = {start}")
        self.line(depth, f"{high} = {end}{self.pick('', ' - 1')}")
        self.line(depth, f"while {low} < {high}:")
        self.line(depth + 1, f"{self.pick('xs', 'ys', 'self.xs')}[{low}] = {self.pick('xs', 'ys', 'self.xs')}[{high}]")
        for _ in range(self.random.randrange(3)):
            self.access(depth + 1, names + [low, high])
        self.line(depth + 1, f"{low} += 1")
        self.line(depth + 1, f"{high} -= {self.pick(1, 1, 1, 2)}")

    def searching_loop(self, depth, names, start, end):
        """Keeps the place of the best element."""
        best, name = f"best{self.serial}", f"i{self.serial}"
        items, more = self.pick("xs", "self.ys", "self.many", "self.many", "self.many"), self.pick("", " + 1", " - k")
        way = self.pick("", " * 3", " ^ k", f" - {self.pick('xs', 'self.ys', 'self.many')}[{self.pick('0', 'm')}]")
        self.line(depth, f"{best} = {self.pick('0', 'k', start)}")
        self.line(depth, f"for {name} in range({start}, {self.pick(end, f'length({items})', f'length({items}) - 1')}):")
        if self.chance(0.2):
            self.access(depth + 1, names + [name, best])
        self.line(depth + 1, f"if {items}[{name}{more}]{way} {self.pick('<', '>', '<=', '!=')} {items}[{best}{more}]{way}:")
        self.line(depth + 2, f"{best} = {self.pick(name, name, name, f'{name} - 1', 'm')}")
        if self.chance(0.2):
            self.access(depth + 1, names + [name, best])
        self.line(depth, f"sum = sum * 7 + {best}")

    def filling_loop(self, depth, start, end):
        """The same in each round."""
        self.line(depth, f"for _ in range({start} & 15, {end} & 31):")
        forms = ["made.push(0)", "weights.push(0.0)", "bytes.push(u8(9))", "made.push(-1)", 'text += "x"']
        self.line(depth + 1, *self.random.sample(forms, self.pick(1, 1, 2, 3)))

    def write(self):
        self.line(0, "Spot:\n    public x = 3\n    public wide = 0.5\n    public y = 4\n\n    to_text() -> string:\n        return f\"{self.x} {self.wide} {self.y}\"\n")
        self.line(0, "Work:\n    xs = [int]\n    ys = [int]\n    many = [int]\n    rows = [[int]]\n    spots = [Spot]\n    size = 0\n    weight = 0.25\n    word = \"some words\"\n")
        self.line(0, """    init(size=int):
        self.size = size
        for i in range(size):
            self.xs.push(i * 7 % 11)
            self.ys.push(i)
            self.rows.push([i, 2, 3])
            self.spots.push(Spot())
        for i in range(size * 30):
            self.many.push(i * 7919 % 1009)

    wrap(i=int) -> int:
        if i < 0:
            return i + self.size
        if i >= self.size:
            return i - self.size
        return i
""")
        for number in range(FUNCTIONS):
            self.line(1, f"loop{number}(a=int, b=int, k=int, m=int, xs=[int], ys=[int], maybe=null([int])) -> int:")
            self.line(2, "sum = 0")
            self.line(2, "zs = [4, 5, 6, 7]")
            self.line(2, "bytes = [u8(200), u8(3), u8(k & 255)]")
            self.line(2, "weights = [0.5, 1.5, 0.0, -3.0, float(k)]")
            self.line(2, "table = [9, 7, 5, 3, 1, -1, -3; 7]")
            self.line(2, "made = [int]")
            self.line(2, f"text = \"{self.pick('', 'abcdefghij')}\"")
            self.line(2, "wide = \"aé✓cdéfghij\"")
            for _ in range(self.pick(1, 1, 2)):
                self.loop(2, [])
            self.line(2, "for z in zs:\n            sum = sum * 31 + z + int(bytes[1]) + table[z & 3]\n        for weight in weights:\n            sum += int(clamp(weight, -1e9, 1e9) * 4.0)")
            self.line(2, "for number in made:\n            sum = sum * 3 + number")
            self.line(2, "return sum + length(text + wide) * 1000 + length(weights) * 100 + length(bytes)\n")
        self.line(0, """    all() -> string:
        return f"{self.xs} {self.ys} {self.rows} {self.spots} {self.size} {self.weight} {self.word}"
""")
        self.line(0, """Main:
    init(args=[string]):
        numbers = [int]
        for text in args:
            numbers.push(text.to_int().or_default(0))
        a = numbers[1]
        b = numbers[2]
        k = numbers[3]
        m = numbers[4]
        work = Work(numbers[5])
        other = [1, 2, 3, 5, 8, 13, 21, 34, 55]
        maybe = null([int])
        if m != 1:
            maybe = other
        result = 0""")
        for number in range(FUNCTIONS):
            self.line(2, f"if numbers[0] == {number}:")
            self.line(3, f"result = work.loop{number}(a, b, k, m, other, work.{self.pick('xs', 'ys')}, maybe)")
        self.line(2, "print(result, work.all(), other)")

    def arguments(self, number):
        near = lambda: str(self.random.randrange(-1, 11))
        limit = lambda: str(self.pick(*LIMITS)) if self.chance(0.3) else near()
        small = lambda: str(self.random.randrange(4)) if self.chance(0.8) else limit()
        return [str(number), limit(), limit(), small(), small(), str(self.pick(0, 1, 8, 12))]


def is_same_with_arguments(rung, writer, path):
    programs = [path + ".plain", path + ".optimised"]
    for program, options in zip(programs, [[], ["--optimize"]]):
        code, _, errors = run(rung, "build", *options, "-o", program, path)
        if code:
            print(f"{path}: {errors}")
            return False
    codes, found = Counter(), 0
    for number in range(FUNCTIONS):
        for _ in range(RUNS):
            arguments = writer.arguments(number)
            expected, result = [run(program, *arguments, seconds=20)[:2] for program in programs]
            codes[expected[0]] += 1
            if expected != result:
                found += 1
                print(f"{path} {' '.join(arguments)}: {expected} became {result}")
    print(f"ended with {dict(codes)}")
    return not found


sys.exit(main(LoopWriter, is_same_with_arguments))
