#!/usr/bin/env python3
"""absent.py, used as `programs.py`: writes programs whose loops change objects that may not be there: behind weak
references, in optional values, and values of an interface that are of another type."""

import sys

from writer import Writer, main

START = """interface Shape:
    area() -> int
Flat(Shape):
    public side = 1
    area() -> int:
        return self.side
Full(Shape):
    public list = [int]
    public rows = [[int]]
    public words = [string]
    public word = "w"
    public count = 4
    area() -> int:
        return length(self.list) + self.count
Node:
    public count = 1
    public list = [int]
    public rows = [[1, 2], [3]]
    public words = [string]
    public word = "ab"
    public other = @Node"""
SUM = """    sum() -> int:
        sum = self.count + length(self.word) * 3
        for x in self.list:
            sum = sum * 3 + x
        for row in self.rows:
            for x in row:
                sum = sum * 5 + x
        for word in self.words:
            sum = sum * 7 + length(word)
        return sum
Main:
    weak = @Node
    held = null(&Node)"""
DESTROY = """    destroy():
        print("gone", self.count, length(self.list))"""
# What is done with an object; the second text may only follow the first.
USES = [("", "{}.list.push({number})"), ("", "{}.list.push({number})"), ("", "{}.list.push({number})"), ("", "{}.count += {number}"),
        ("", '{}.word += "x"'), ("", "{}.words.push({}.word)"), ("", "{}.rows.push([{number}, i])"), ("", "{}.rows.push({}.list)"),
        ("", "total += {}.count + length({}.list)"), ("for x in {}.list:", "total += x ^ i"), ("for word in {}.words:", "total += length(word)"),
        ("if length({}.list) > 2:", "total += {}.list[i % length({}.list)]"), ("if length({}.list) > 3:", "total += {}.list.pop()"),
        ("if length({}.list) > 20:", "{}.list.clear()"), ("if length({}.word) > 30:", '{}.word = "c"'),
        ("if length({}.rows) > 0:", "{}.rows[0].push({number})"), ("for row in {}.rows:", "total += length(row)")]
CHANGES = ["total = total % 1000003", "k += 1", "node.other = @Node", "weak = node.other", "weak = node", "strong = null", "strong = self.held",
           "self.weak = @Node", "self.held = strong"]
PLACES = ["weak", "strong", "shape as Full", "self.weak", "self.held", "node.other"]


class AbsentWriter(Writer):
    def use(self, depth, thing):
        number = self.pick("i", "i", "1", "total", "k", f"{thing}.count", f"length({thing}.list)")
        test, use = [text.replace("{}", thing).replace("{number}", number) for text in self.pick(*USES)]
        self.line(depth, *([test, "    " + use] if test else [use]))

    def statements(self, depth, things):
        for _ in range(self.pick(1, 1, 2, 3)):
            if depth < 7 and self.chance(0.35):
                found = self.fresh("found")
                self.line(depth, f"if {found} := {self.pick(*PLACES)}:")
                self.use(depth + 1, found)
                if self.chance(0.5):
                    self.statements(depth + 1, things + [found])
            elif depth < 5 and self.chance(0.25):
                self.line(depth, f"for _{self.fresh('i')} in range({self.pick('times', '2', 'k % 4', 'length(node.list) % 5')}):")
                self.statements(depth + 1, things)
            elif self.chance(0.3):
                self.line(depth, self.pick(*CHANGES))
            else:
                self.use(depth, self.pick(*things))

    def write(self):
        self.line(0, START, *[DESTROY] * self.chance(0.5), SUM)
        functions = [self.fresh("work") for _ in range(4)]
        for name in functions:
            self.line(1, f"{name}(times=int, node=&Node, shape=Shape, weak=@Node, strong=null(&Node)) -> int:")
            self.line(2, "total = 0", "k = 1", "i = 0")
            self.statements(2, ["node"])
            self.line(2, "for _ in range(times):")
            self.statements(3, ["node"])
            self.line(3, "i += 1")
            self.statements(2, ["node"])
            self.line(2, "return total + k + i")
        self.line(1, "init(args=[string]):", "    for times in [0, 1, 2, 7]:")
        for name in functions:
            for given in ["Flat(), @Node, null", "Full(), other, null", "Flat(), self.weak, other", "Full(), lost, node"]:
                self.line(3, "node = &Node()", "other = &Node()", f"node.other = {self.pick('other', 'node', '@Node')}")
                # The object ends at once, and others take its place.
                self.line(3, "self.weak = &Node()", "lost = self.weak", 'texts = [f"text {times} in place of the object"]')
                self.line(3, f"print(self.{name}(times, node, {given}), node.sum(), other.sum(), texts, lost == self.weak)")
                self.line(3, f"self.held = {self.pick('other', 'node', 'null')}")


sys.exit(main(AbsentWriter))
