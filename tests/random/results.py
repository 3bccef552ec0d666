#!/usr/bin/env python3
"""results.py, used as `programs.py`: writes programs whose functions compute records of many numbers, which go to where
others still read some, or change all numbers of a record in place."""

import sys

from writer import Writer, main

STARTS = {"float": ["0.5", "-1.25", "3.0"], "int": ["1", "7", "-3"], "i16": ["i16(1)", "i16(7)", "i16(-3)"]}
PLACES = ["a", "b", "a", "b", "self.cell", "self.cells[1]", "self.cells[i % 3]", "self.named[1]"]


class ResultWriter(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.kind = self.pick("float", "float", "int", "i16")
        self.fields = [f"f{i}" for i in range(self.pick(4, 8, 12, 16, 20))]
        self.results, self.changes = [], []  # the functions, with the number of records that they take

    def start(self):
        return self.pick(*STARTS[self.kind])

    def number(self):
        if self.waiting and self.chance(0.3):
            return self.waiting.pop()
        field = f"{self.pick(*self.records)}.{self.pick(*self.fields)}"
        return self.pick(field, field, field, self.start(), self.pick(field, *self.locals))

    def tree(self, level):
        if level == 0:
            return self.number()
        return f"({self.tree(level - 1)} {self.pick('+', '-', '*')} {self.tree(self.random.randrange(level))})"

    def compute(self):
        """Locals that the function needs later."""
        for _ in range(self.pick(0, 3, 8, 20)):
            name = self.fresh("x")
            self.line(2, f"{name} = {self.tree(self.pick(0, 0, 1, 2))}")
            self.locals.append(name)
            self.waiting.append(name)

    def fill(self, place):
        """Sets the fields, some of them twice."""
        fields = self.random.sample(self.fields, len(self.fields))
        for field in fields[:self.pick(0, 0, 3)] + fields:
            self.line(2, f"{place}.{field} = {self.tree(self.pick(1, 2, 3, 4))}")
            if self.chance(0.04):
                self.records.append(place)
        while self.waiting:
            self.line(2, f"{place}.{fields[0]} += {self.waiting.pop()}")

    def function(self, name, gives_record):
        parameters = [f"p{i}" for i in range(self.pick(1, 1, 2))]
        self.records, self.locals, self.waiting = ["self", *parameters], [], []
        taken = ", ".join(f"{parameter}=Cell" for parameter in parameters)
        self.line(1, f"{name}(depth=int, {taken}){' -> Cell' if gives_record else ''}:")
        if gives_record and self.chance(0.3):
            self.line(2, "if depth > 2:", f"    return {self.pick(*parameters)}")
            for receiver, step in ("self", 1), ("inner", 2):
                given = ", ".join(self.pick(receiver, *parameters) for _ in parameters)
                self.line(2, f"inner = {receiver}.{name}(depth + {step}, {given})")
            self.records.append("inner")
        else:
            self.line(2, "if depth > 3:", f"    return{' Cell()' if gives_record else ''}")
        self.compute()
        if gives_record:
            self.line(2, f"result = {self.pick('Cell()', 'Cell()', *parameters)}")
        self.fill("result" if gives_record else "self")
        if gives_record:
            self.line(2, "return result")
        (self.results if gives_record else self.changes).append((name, len(parameters)))

    def call(self, functions):
        name, count = self.pick(*functions)
        given = ", ".join(self.pick(*PLACES) for _ in range(count))
        return f"{self.pick(*PLACES)}.{name}({self.pick(0, 1, 'i')}, {given})"

    def write(self):
        self.line(0, "Cell:")
        self.line(1, *(f"public {field} = {self.start()}" for field in self.fields))
        for i in range(3):
            self.function(f"result{i}", True)
        for i in range(2):
            self.function(f"change{i}", False)
        self.line(1, "show():", f"    print({', '.join('self.' + field for field in self.fields)})")
        self.line(1, "tame():")
        limit = f"{self.kind}(1000)"
        for field in self.fields:
            self.line(2, f"if not (self.{field} < {limit} and self.{field} > -{limit}):", f"    self.{field} = {self.start()}")
        self.line(0, "Main:")
        self.line(1, "cell = Cell()", "cells = [Cell(), Cell(), Cell()]", "named = [1: Cell()]", "init(args=[string]):")
        self.line(2, "a = Cell()", "b = Cell()", "for i in range(length(args) + 4):")
        for _ in range(self.pick(4, 8)):
            place = self.pick(*PLACES)
            self.line(3, f"{place} = {self.call(self.results)}", f"{place}.tame()", self.call(self.changes))
        self.line(3, f"a, b = {self.call(self.results)}, {self.call(self.results)}", "a.tame()", "b.tame()")
        self.line(3, *(f"{place}.show()" for place in sorted(set(PLACES))))


sys.exit(main(ResultWriter))
