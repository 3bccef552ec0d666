#!/usr/bin/env python3
"""foreign.py RUNG TARGET [first seed] [count]: writes functions that take and return numbers and structures. A
program calls them in a C library, the library calls back, and a C program calls them in a library of ours.
Each adds up what arrives and gives that back; what must come out is worked out here. Further programs lend C
structures, which it changes where they stand. What differs stays in the temporary folder."""

import os
import random
import subprocess
import sys
from functools import partial

from structures import StructureWriter
from writer import check_seeds

NUMBERS = {"i8": "int8_t", "i16": "int16_t", "i32": "int32_t", "int": "int64_t", "u8": "uint8_t", "u16": "uint16_t",
           "u32": "uint32_t", "u64": "uint64_t", "float": "double", "f32": "float", "bool": "_Bool"}
FRACTIONS = ("float", "f32")
TESTS = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..")


class Array:
    def __init__(self, number, count):
        self.number, self.count = number, count


class Struct:
    def __init__(self, name, fields):
        self.name, self.fields = name, fields


def leaves(type, path):
    """The numbers in a value and the ways to them, which both languages write alike."""
    if isinstance(type, Array):
        return [(type.number, f"{path}[{i}]") for i in range(type.count)]
    if isinstance(type, Struct):
        return [leaf for i, field in enumerate(type.fields) for leaf in leaves(field, f"{path}.m{i}")]
    return [(type, path)]


def c_variable(type, name, prefix):
    if isinstance(type, Array):
        return f"{NUMBERS[type.number]} {name}[{type.count}]"
    return f"{prefix}{type.name} {name}" if isinstance(type, Struct) else f"{NUMBERS[type]} {name}"


def rung_type(type, prefix):
    if isinstance(type, Array):
        return f"[{type.number}; {type.count}]"
    return prefix + type.name if isinstance(type, Struct) else type


def literal(number, value):
    if number in ("int", "float"):
        return str(value)
    return ("false", "true")[value] if number == "bool" else f"{number}({value})"


def default(type):
    if isinstance(type, Array):
        return f"[{default(type.number)}; {type.count}]"
    if isinstance(type, Struct):
        return type.name + "()"
    return literal(type, 0.0 if type in FRACTIONS else 0)


def returned(number, value):
    return value % 2 if number == "bool" else value + 0.5 if number in FRACTIONS else value


class Function:
    def __init__(self, name, parameters, result, pick):
        self.name, self.parameters, self.result = name, parameters, result
        self.taken = [leaf for i, type in enumerate(parameters) for leaf in leaves(type, f"p{i}")]
        self.given = leaves(result, "r")
        self.values = [self.value(number, pick) for number, _ in self.taken]
        total = sum((i + 1) * int(2 * value) for i, value in enumerate(self.values)) % 50
        results = [returned(number, (total + 7 * i) % 50) for i, (number, _) in enumerate(self.given)]
        self.expected = " ".join(str(part) for part in [name] + results)

    def value(self, number, pick):
        if number == "bool":
            return pick.randrange(2)
        if number in FRACTIONS:
            return pick.randint(-60, 60) + 0.5
        return pick.randint(0 if number[0] == "u" else -60, 120)

    # In C

    def c_head(self, prefix, name):
        parameters = ", ".join(c_variable(type, f"p{i}", prefix) for i, type in enumerate(self.parameters))
        return c_variable(self.result, f"{name}({parameters or 'void'})", prefix)

    def c_definition(self):
        lines = ["int32_t sum = 0;"]
        lines += [f"sum += {i + 1} * (int32_t)({path} * 2);" for i, (_, path) in enumerate(self.taken)]
        lines += ["sum = (sum % 50 + 50) % 50;", c_variable(self.result, "r", "") + ";"]
        for i, (number, path) in enumerate(self.given):
            end = " % 2" if number == "bool" else " + 0.5" if number in FRACTIONS else ""
            lines.append(f"{path} = (sum + {7 * i}) % 50{end};")
        return f"API {self.c_head('', self.name)} {{ {' '.join(lines)} return r; }}"

    def c_call(self, callee, prefix):
        """The lines that fill the arguments, and the call."""
        lines = [c_variable(type, f"p{i}", prefix) + ";" for i, type in enumerate(self.parameters)]
        lines += [f"{path} = {value};" for (_, path), value in zip(self.taken, self.values)]
        return " ".join(lines), f"{callee}({', '.join(f'p{i}' for i in range(len(self.parameters)))})"

    def c_print(self, prefix):
        lines, call = self.c_call(prefix + self.name, prefix)
        forms = " ".join("%.1f" if number in FRACTIONS else "%d" for number, _ in self.given)
        values = ", ".join(path if number in FRACTIONS else f"(int){path}" for number, path in self.given)
        result = f"{c_variable(self.result, 'r', prefix)} = {call};"
        return f'  {{ {lines} {result} printf("{self.name} {forms}\\n", {values}); }}'

    # In Rung

    def rung_head(self, name, prefix):
        parameters = ", ".join(f"p{i}={rung_type(type, prefix)}" for i, type in enumerate(self.parameters))
        return f"    {name}({parameters}) -> {rung_type(self.result, prefix)}"

    def rung_definition(self, name, prefix=""):
        lines = [self.rung_head(name, prefix) + ":", "        sum = 0"]
        for i, (number, path) in enumerate(self.taken):
            twice = f"{path} * 2" if number == "int" else f"int({path}) * 2"
            if number in FRACTIONS + ("bool",):
                twice = f"(2 if {path} else 0)" if number == "bool" else f"int({path} * 2.0)"
            lines.append(f"        sum += {i + 1} * ({twice})")
        lines.append("        sum = (sum % 50 + 50) % 50")
        lines.append(f"        r = {default(self.result)}")
        for i, (number, path) in enumerate(self.given):
            value = f"(sum + {7 * i}) % 50"
            if number != "int":
                value = f"{value} % 2 == 1" if number == "bool" else f"{number}({value})"
            lines.append(f"        {path} = {value}{' + 0.5' if number in FRACTIONS else ''}")
        return lines + ["        return r"]

    def argument(self, type, values):
        if isinstance(type, Struct):
            return f"C.{type.name}({', '.join(self.argument(field, values) for field in type.fields)})"
        if isinstance(type, Array):
            return f"[{', '.join(self.argument(type.number, values) for _ in range(type.count))}; {type.count}]"
        return literal(type, values.pop(0))

    def rung_print(self, call):
        results = ", ".join(f"1 if {path} else 0" if number == "bool" else path for number, path in self.given)
        return [f"    {self.name}():", f"        r = {call}", f'        print("{self.name}", {results})']

    def rung_call(self):
        values = list(self.values)
        return f"C.{self.name}({', '.join(self.argument(type, values) for type in self.parameters)})"


class Writer:
    def __init__(self, seed):
        self.random, self.structs = random.Random(seed), []
        for i in range(10):
            self.structs.append(Struct(f"S{i}", self.fields()))

    def number(self):
        return self.random.choice(list(NUMBERS))

    def fields(self):
        """Systems pass structures of one number, and those of equal fractions, in ways of their own."""
        form = self.random.random()
        if form < 0.2:
            return [self.random.choice(FRACTIONS)] * self.random.randint(1, 5)
        return [self.number()] if form < 0.35 else [self.field() for _ in range(self.random.randint(1, 5))]

    def field(self):
        form = self.random.random()
        if form < 0.15 and self.structs:
            return self.random.choice(self.structs)
        number = self.number()
        return Array(number, self.random.randint(1, 4)) if form < 0.3 and number != "bool" else number

    def type(self):
        return self.random.choice(self.structs) if self.random.random() < 0.4 else self.number()

    def functions(self, letter, count, result=None):
        return [Function(f"{letter}{i}", [self.type() for _ in range(self.random.randint(0, 12))],
                         (result or self.type)(), self.random) for i in range(count)]

    def program(self):
        """A program, the C library that it calls, and what it prints."""
        called, calling = self.functions("f", 30), self.functions("c", 15, self.number)
        c = ["#include <stdint.h>", "#ifdef _WIN32", "#define API __declspec(dllexport)", "#else", "#define API",
             "#endif"]
        rung, records, body = ['foreign C("./libforeign.so"):'], [], []
        for struct in self.structs:
            fields = [c_variable(field, f"m{i}", "") + ";" for i, field in enumerate(struct.fields)]
            c.append(f"typedef struct {{ {' '.join(fields)} }} {struct.name};")
            rung.append(f"    {struct.name}:")
            rung += [f"        m{i} = {rung_type(field, '')}" for i, field in enumerate(struct.fields)]
        for function in called:
            c.append(function.c_definition())
            rung.append(function.rung_head(function.name, ""))
            body += function.rung_print(function.rung_call())
        for function in calling:
            lines, call = function.c_call("call", "")
            pointer = function.c_head("", "(*call)")
            c.append(f"API {NUMBERS[function.result]} {function.name}({pointer}) {{ {lines} return {call}; }}")
            kind = f"Call{function.name[1:]}"
            rung += [f"    callback {function.rung_head(kind, '').strip()}",
                     f"    {function.name}(call={kind}) -> {function.result}"]
            records += ["", f"Own{kind}(C.{kind}):"] + function.rung_definition("call", "C.")
            body += function.rung_print(f"C.{function.name}(&Own{kind}())")
        body += ["    init(args=[string]):"] + [f"        self.{function.name}()" for function in called + calling]
        return "\n".join(rung + records + ["", "Main:"] + body), "\n".join(c), [f.expected for f in called + calling]

    def library(self):
        """A library, the C program that calls it, and what that prints."""
        functions, rung = self.functions("f", 30), []
        for struct in self.structs:
            rung.append(f"{struct.name}:")
            rung += [f"    public m{i} = {default(field)}" for i, field in enumerate(struct.fields)] + [""]
        rung.append('public C("foreign", prefix="c_"):')
        for function in functions:
            rung += function.rung_definition(function.name)
        c = ['#include "foreign.h"', "#include <stdio.h>", "int main(void) {"] + [f.c_print("c_") for f in functions]
        return "\n".join(rung), "\n".join(c + ["}"]), [function.expected for function in functions]


class Runner:
    def __init__(self, rung, target, folder):
        self.rung, self.target, self.folder = rung, target, folder

    def run(self, *words):
        return subprocess.run(words, cwd=self.folder, capture_output=True, text=True)

    def must_run(self, *words):
        result = self.run(*words)
        if result.returncode:
            sys.exit(f"{self.folder}: {' '.join(words)}\n{(result.stdout + result.stderr)[:2000]}")

    def build(self, *words):
        self.must_run(self.rung, "build", "--target", self.target, *words)

    def compile(self, *words):
        if self.target == "macos-arm64":  # whose functions take some arguments elsewhere than those of Linux
            self.must_run("clang-19", "--target=arm64-apple-macosx11-elf", "-O1", "-w", "-ffreestanding", "-fPIC",
                          "-c", "foreign.c")
            words = ["foreign.o" if word == "foreign.c" else word for word in words]
        self.must_run(f"{TESTS}/c_compiler", self.target, "-O1", "-w", *words)

    def write(self, sources):
        for name, text in zip(["main.rg", "foreign.c"], sources):
            with open(f"{self.folder}/{name}", "w") as file:
                file.write(text + "\n")

    def differs(self, what, expected):
        found = self.run(f"{TESTS}/start", self.target, "./program.exe").stdout.split("\n")
        pairs = zip(found + [""] * len(expected), expected)
        wrong = [f"{line!r} in place of {right!r}" for line, right in pairs if line != right]
        if wrong:
            print(f"{self.folder}: {what}: {wrong[0]}, {len(wrong)} lines differ")
        return bool(wrong)

    def check_program(self, writer):
        *sources, expected = writer.program()
        self.write(sources)
        suffix = {"windows": "dll", "macos": "dylib"}.get(self.target.split("-")[0], "so")
        self.compile("-shared", "-fPIC", "-o", f"libforeign.{suffix}", "foreign.c")
        for options in [[], ["--optimize"]]:
            self.build(*options, "-o", "program.exe", "main.rg")
            if self.differs(f"{type(writer).__name__} {options}", expected):
                return False
        return True

    def check_library(self, writer):
        if self.target.startswith("macos"):
            return True
        *sources, expected = writer.library()
        self.write(sources)
        self.build("--library", "-o", ".", "main.rg")
        archive = "foreign_static.lib" if self.target.startswith("windows") else "libforeign.a"
        self.compile("-o", "program.exe", "foreign.c", archive)
        return not self.differs("library", expected)


def arrives(rung, target, seed, folder):
    runner, writer = Runner(rung, target, folder), Writer(seed)
    return runner.check_program(StructureWriter(seed)) and runner.check_program(writer) and runner.check_library(writer)


sys.exit(check_seeds(partial(arrives, os.path.abspath(sys.argv[1]), sys.argv[2]), 1, sys.argv[3:]))
