#!/usr/bin/env python3
"""programs.py RUNG [first seed] [count] [roads...]: writes random programs that use the whole language
and runs each in the virtual machine, natively and optimised. The output must be the same. A program
that differs stays in the temporary folder; "-" as RUNG only prints the program of the first seed."""

import sys

from writer import Writer, main

INTEGERS = ["int", "i8", "i16", "i32", "u8", "u16", "u32", "u64"]
FLOATS = ["float", "f32"]
SIMPLE = INTEGERS + FLOATS + ["bool", "char", "string"]
KEYS = ["int", "i16", "u8", "u64", "bool", "char", "string", "(int, string)"]
WORDS = ["", "a", "b c", "héllo", "✓", "x,y,,z", " pad ", "Tab\\tbed", "\\\"q\\\"", "42", "-7", "3.5", "{", "long " * 6]


class Function:
    def __init__(self, owner, name, parameters, result, changes, cost):
        self.owner, self.name, self.parameters = owner, name, parameters
        self.result, self.changes, self.cost = result, changes, cost


class Record:
    def __init__(self, name):
        self.name, self.fields, self.functions, self.parameters = name, [], [], []
        self.has_order = self.has_sum = False


class Generator(Writer):
    def __init__(self, seed):
        super().__init__(seed)
        self.depth = 0
        self.records, self.shapes, self.tools = [], [], []
        self.scopes, self.cost, self.factor, self.loops = [], 0, 1, 0
        self.owner = None

    def line(self, text=""):
        super().line(self.depth if text else 0, text)

    # --- Types ---

    def simple_type(self):
        return self.pick(*(SIMPLE if self.chance(0.6) else ["int", "string"]))

    def type(self, level=2):
        kind = self.random.randrange(14) if level > 0 else 0
        if kind < 6:
            return self.simple_type()
        if kind < 8:
            return f"[{self.type(level - 1)}]"
        if kind == 8:
            return f"[{self.pick(*KEYS)}: {self.type(level - 1)}]"
        if kind == 9:
            return f"({self.type(level - 1)}, {self.type(level - 1)})"
        if kind == 10:
            inner = self.type(level - 1)
            return inner if inner.startswith("null(") else f"null({inner})"
        if kind == 11:
            return f"[{self.simple_type()}; {self.pick(1, 2, 3, 4, 7)}]"
        return self.pick(*self.records).name if self.records else self.simple_type()

    # --- Types as text ---

    def parts(self, type):
        """(kind, inner types) of a type."""
        if type.startswith("null("):
            return "null", [type[5:-1]]
        if type[0] == "&":
            return "reference", [type[1:]]
        if type[0] == "(":
            return "tuple", self.split(type[1:-1], ",")
        if type[0] == "[":
            inner = self.split(type[1:-1], ":")
            if len(inner) == 2:
                return "map", inner
            inner = self.split(type[1:-1], ";")
            return ("array", inner) if len(inner) == 2 else ("list", inner)
        return ("record" if type[0] == "R" else type), []

    def split(self, text, separator):
        parts, level, start = [], 0, 0
        for i, c in enumerate(text):
            level += (c in "([") - (c in ")]")
            if c == separator and level == 0:
                parts.append(text[start:i].strip())
                start = i + 1
        return parts + [text[start:].strip()]

    def record(self, type):
        return next(r for r in self.records if r.name == type)

    def has_order(self, type):
        kind, inner = self.parts(type)
        if kind == "tuple":
            return all(self.parts(t)[0] != "record" and self.has_order(t) for t in inner)
        if kind == "record":
            return self.record(type).has_order
        return kind in SIMPLE and kind != "bool"

    # --- Expressions ---

    def variables(self, type):
        found = [name for scope in self.scopes for name, t, _ in scope if t == type]
        if self.owner:
            found += ["self." + name for name, t in self.owner.fields if t == type]
        return found

    def call(self, function):
        """The call of a function with random arguments; None when it would take too long."""
        if function.cost * self.factor + self.cost > 20000:
            return None
        self.cost += function.cost * self.factor
        arguments = [self.expression(t, 1) for _, t in function.parameters]
        if arguments and self.chance(0.3):
            arguments[-1] = f"{function.parameters[-1][0]}={arguments[-1]}"
        return f"{function.name}({', '.join(arguments)})"

    def expression(self, type, level=3):
        known = self.variables(type)
        if known and self.chance(0.35 if level > 0 else 0.8):
            return self.pick(*known)
        if level > 0 and self.chance(0.15):
            return f"({self.expression(type, level - 1)} if {self.expression('bool', level - 1)} else {self.expression(type, level - 1)})"
        if level > 0 and self.chance(0.2):
            found = self.found_value(type, level)
            if found:
                return found
        kind, inner = self.parts(type)
        if kind in INTEGERS:
            return self.integer(type, level)
        if kind in FLOATS:
            return self.floating(type, level)
        return getattr(self, "make_" + kind)(type, inner, level)

    def found_value(self, type, level):
        """A value that something else holds or gives."""
        choices = []
        for function in self.tools:
            if function.result == type:
                choices.append(lambda f=function: (c := self.call(f)) and f"Tools.{c}")
        for record in self.records:
            for name, t in record.fields:
                if t == type:
                    choices += [lambda n=name, r=record: f"{v}.{n}" if (v := self.variable(r.name)) else None]
            for function in record.functions:
                if function.result == type and not function.changes:
                    choices.append(lambda f=function, r=record: f"{v}.{c}" if (v := self.variable(r.name)) and (c := self.call(f)) else None)
        for scope in self.scopes:
            for name, t, _ in scope:
                kind, inner = self.parts(t)
                if kind in ("list", "array") and inner[0] == type and not type.startswith("null("):
                    choices.append(lambda n=name: f"{n}.get({self.expression('int', 0)}).or_default({self.expression(type, level - 1)})")
                if kind == "map" and inner[1] == type and not type.startswith("null("):
                    choices.append(lambda n=name, k=inner[0]: f"{n}.get({self.expression(k, 0)}).or_default({self.expression(type, level - 1)})")
                if kind == "null" and inner[0] == type:
                    choices.append(lambda n=name: f"{n}.or_default({self.expression(type, level - 1)})")
                if kind == "tuple" and type in inner:
                    choices.append(lambda n=name, i=inner.index(type): f"{n}[{i}]")
        return self.pick(*choices)() if choices else None

    def variable(self, type):
        known = [name for scope in self.scopes for name, t, _ in scope if t in (type, "&" + type)]
        return self.pick(*known) if known else None

    def is_literal(self, text):
        return not any(c.isalpha() for c in text)

    def integer(self, type, level):
        unsigned = type[0] == "u"
        if level <= 0 or self.chance(0.25):
            value = self.pick(0, 1, 2, 3, 7, 100, 127, self.random.randrange(128))
            if type in ("int", "u64") and self.chance(0.1):
                value = self.pick(2**31, 2**53 + 1, 2**62, 2**63 - 1)
            text = f"-{value}" if not unsigned and self.chance(0.3) else str(value)
            return text if type == "int" and value >= 0 and text[0] != "-" else f"({text})" if type == "int" else f"{type}({text})"
        a = self.expression(type, level - 1)
        form = self.random.randrange(13)
        if form < 6:
            return f"({a} {self.pick('+', '-', '*', '&', '|', '^')} {self.expression(type, level - 1)})"
        if form == 6:
            divisor = f"({self.expression(type, level - 1)} | 1)"
            if self.chance(0.3):  # several quotients and remainders of the same numbers
                parts = [f"{a} {self.pick('/', '%')} {divisor}" for _ in range(4)]
                return f"({' + '.join(parts)})"
            return f"({a} {self.pick('/', '//', '%')} {divisor})"
        if form == 7:
            if self.is_literal(a):  # it would take the type of the distance
                return a
            distance = self.expression(self.pick(*INTEGERS), level - 1)
            return f"({a} {self.pick('<<', '>>')} {'9' if self.is_literal(distance) else distance})"
        if form == 8:
            return f"({a} ** {self.random.randrange(5)})"
        if form == 9:
            return f"(~{a})" if unsigned or self.chance(0.5) else f"(-{a})"
        if form == 10:
            return f"{self.pick('min', 'max')}({a}, {self.expression(type, level - 1)})"
        if form == 11 and type != "int":
            value = self.expression(self.pick(*(t for t in INTEGERS + FLOATS if t != type)), level - 1)
            return a if self.is_literal(value) else f"{type}({value})"
        if type == "int":
            return f"length({self.expression(self.pick('string', '[int]', '[string: int]', '[char]'), level - 1)})"
        return a

    def floating(self, type, level):
        if level <= 0 or self.chance(0.25):
            value = self.pick("0.0", "1.5", "0.1", "2.25", "1e10", "3.14159", "1e-7", "-0.0", "(0.0 / 0.0)", str(self.random.randrange(1000) / 8))
            return value if type == "float" else f"f32({value})"
        a = self.expression(type, level - 1)
        form = self.random.randrange(11)
        if form == 9:
            return f"(sin({a}) {self.pick('-', '/')} cos({a}))"
        if form == 10:
            b = self.expression(type, level - 1)
            return f"({a} if {a} {self.pick('<', '>', '<=', '==', '!=')} {b} else {b})"
        if form < 4:
            return f"({a} {self.pick('+', '-', '*', '/', '%')} {self.expression(type, level - 1)})"
        if form < 6:
            return f"{self.pick('floor', 'ceil', 'round', 'sqrt', 'abs')}({a})"
        if form == 6:
            return f"{self.pick('min', 'max')}({a}, {self.expression(type, level - 1)})"
        if form == 7:
            return f"{type}({self.expression(self.pick(*INTEGERS), level - 1)})"
        return f"(-{a})"

    def make_bool(self, type, inner, level):
        if level <= 0:
            return self.pick("true", "false")
        form = self.random.randrange(8)
        if form < 3:
            t = self.pick(*(t for t in SIMPLE if t != "bool"))
            return f"({self.expression(t, level - 1)} {self.pick('==', '!=', '<', '<=', '>', '>=')} {self.expression(t, level - 1)})"
        if form == 3:
            t = self.type(1)
            return f"({self.expression(t, level - 1)} {self.pick('==', '!=')} {self.expression(t, level - 1)})"
        if form == 4:
            return f"(not {self.expression('bool', level - 1)})"
        if form == 5:
            t = self.pick("int", "string", "char", "u8")
            return f"({self.expression(t, level - 1)} {self.pick('in', 'not in')} {self.expression(f'[{t}]', level - 1)})"
        return f"({self.expression('bool', level - 1)} {self.pick('and', 'or')} {self.expression('bool', level - 1)})"

    def make_char(self, type, inner, level):
        if level > 0 and self.chance(0.3):
            return f"char(65 + ({self.expression('int', level - 1)} & 31))"
        return f'char("{self.pick("a", "Z", "é", "✓", "0", " ")}")'

    def make_string(self, type, inner, level):
        if level <= 0 or self.chance(0.3):
            return f'"{self.pick(*WORDS)}"'
        form = self.random.randrange(8)
        if form < 2:
            return f"({self.expression('string', level - 1)} + {self.expression('string', level - 1)})"
        if form < 5:
            parts = [f"{{{self.expression(self.type(1), level - 1)}}}{self.pick('', ' ', ', ')}" for _ in range(self.random.randrange(1, 4))]
            return f'f"{"".join(parts)}"'
        if form == 5:
            return f"{self.expression('string', level - 1)}.{self.pick('upper', 'lower', 'trim')}()"
        if form == 6:
            return f"{self.expression('string', level - 1)}.slice({self.random.randrange(-1, 4)}, {self.expression('int', 0)})"
        return f"to_text({self.expression(self.type(1), level - 1)})"

    def make_null(self, type, inner, level):
        return f"null({inner[0]})" if self.chance(0.4) else f"Hold{self.holder(inner[0])}.of({self.expression(inner[0], level - 1)})"

    def holder(self, type):
        """The record with a function that makes a null(type) of a value."""
        if type not in self.holders:
            self.holders.append(type)
        return self.holders.index(type)

    def make_list(self, type, inner, level):
        items = [self.expression(inner[0], level - 1) for _ in range(self.random.randrange(0, 4))]
        return f"[{', '.join(items)}{',' if len(items) == 1 else ''}]" if items else type

    def make_map(self, type, inner, level):
        items = [f"{self.expression(inner[0], 0)}: {self.expression(inner[1], level - 1)}" for _ in range(self.random.randrange(0, 4))]
        return f"[{', '.join(items)}]" if items else type

    def make_array(self, type, inner, level):
        items = [self.expression(inner[0], level - 1) for _ in range(int(inner[1]) if self.chance(0.5) else 1)]
        return f"[{', '.join(items)}; {inner[1]}]"

    def make_tuple(self, type, inner, level):
        return f"({', '.join(self.expression(t, level - 1) for t in inner)})"

    def make_reference(self, type, inner, level):
        known = [name for scope in self.scopes for name, t, can_change in scope if t == inner[0] and can_change]
        return f"&{self.pick(*known) if known and self.chance(0.7) else self.make_record(inner[0], [], level)}"

    def make_record(self, type, inner, level):
        known = [name for scope in self.scopes for name, t, _ in scope if t == "&" + type]
        if known and self.chance(0.5):
            return f"(*{self.pick(*known)})"
        return f"{type}({', '.join(self.expression(t, min(level - 1, 1)) for _, t in self.record(type).parameters)})"

    # --- Statements ---

    def declare(self, name, type, can_change=True):
        self.scopes[-1].append((name, type, can_change))

    def block(self, count, level):
        self.depth += 1
        self.scopes.append([])
        for _ in range(count):
            self.statement(level)
        if not count:
            self.line("pass")
        self.scopes.pop()
        self.depth -= 1

    def loop(self, head, variables, level, passes=4):
        self.line(head)
        self.factor *= passes
        self.loops += 1
        self.depth += 1
        self.scopes.append([(name, type, True) for name, type in variables])
        for _ in range(self.random.randrange(1, 4)):
            self.statement(level - 1)
        if self.chance(0.2):
            self.line(f"if {self.expression('bool', 1)}:")
            self.line("    " + self.pick("break", "continue"))
        self.scopes.pop()
        self.depth -= 1
        self.loops -= 1
        self.factor //= passes

    def statement(self, level=2):
        self.cost += self.factor
        forms = ["new", "new", "print", "print", "assign", "assign", "change", "change"]
        if level > 0:
            forms += ["if", "if", "loop", "loop", "match", "bind", "several"]
        getattr(self, "put_" + self.pick(*forms))(level)

    def put_new(self, level):
        type = self.type()
        if self.parts(type)[0] == "record" and self.chance(0.3):
            type = "&" + type
        name = self.fresh("_v")
        self.line(f"{name} = {self.expression(type)}")
        self.declare(name, type)

    def put_print(self, level):
        self.line(f"print({', '.join(self.expression(self.type(), 2) for _ in range(self.random.randrange(1, 4)))})")

    def changeable(self):
        return [(name, type) for scope in self.scopes for name, type, can_change in scope if can_change]

    def put_assign(self, level):
        known = self.changeable()
        if not known:
            return self.put_new(level)
        name, type = self.pick(*known)
        if type[0] == "&" and self.chance(0.7):
            return self.put_print(level)
        if type in INTEGERS + FLOATS and self.chance(0.5):
            return self.line(f"{name} {self.pick('+=', '-=', '*=')} {self.expression(type, 2)}")
        self.line(f"{name} = {self.expression(type, 2)}")
        if type == "string":
            self.keep_short(name)

    # A text that a loop makes of itself would soon fill the memory.
    def keep_short(self, name):
        self.line(f"if length({name}) > 60:")
        self.line(f"    {name}.truncate(20)")

    def put_several(self, level):
        a, b = self.type(1), self.type(1)
        first, second = self.fresh("_v"), self.fresh("_v")
        self.line(f"{first}, {second} = {self.expression(f'({a}, {b})', 2)}")
        self.declare(first, a)
        self.declare(second, b)
        if a == b:
            self.line(f"{first}, {second} = {second}, {first}")

    def put_change(self, level):
        known = [(name, type) for name, type in self.changeable() if type[0] in "[R&" or type == "string"]
        if not known:
            return self.put_new(level)
        name, type = self.pick(*known)
        kind, inner = self.parts(type)
        if kind == "list":
            value = self.expression(inner[0], 2)
            forms = [f"{name}.push({value})", f"{name}.reverse()", f"{name}.insert(length({name}) / 2, {value})"]
            if self.has_order(inner[0]):
                forms.append(f"{name}.sort()")
            self.line(self.pick(*forms))
            self.line(f"if length({name}) > {self.random.randrange(1, 9)}:")
            index = self.pick(f"length({name}) - 1", "0", f"({self.expression('int', 1)} & 1)")
            forms = [f"{name}.pop()", f"{name}.remove_at(0)", f"{name}.clear()", f"{name}[{index}] = {self.expression(inner[0], 1)}"]
            if self.parts(inner[0])[0] == "record":
                field, t = self.pick(*self.record(inner[0]).fields)
                forms = [f"{name}[{index}].{field} = {self.expression(t, 2)}"]
            elif self.parts(inner[0])[0] == "list":
                forms.append(f"{name}[{index}].push({self.expression(self.parts(inner[0])[1][0], 1)})")
            self.line("    " + self.pick(*forms))
        elif kind == "map":
            key = self.expression(inner[0], 1)
            self.line(self.pick(f"{name}[{key}] = {self.expression(inner[1], 2)}", f"{name}.remove({key})"))
        elif kind == "array":
            self.line(self.pick(f"{name}.fill({self.expression(inner[0], 1)})", f"{name}[{self.random.randrange(int(inner[1]))}] = {self.expression(inner[0], 2)}"))
        elif kind == "string":
            text = self.expression("string", 1)
            self.line(self.pick(f"{name} += {text}", f"{name}.append({text})", f"{name}.insert(0, {text})", f'{name}.replace("a", {text})', f"{name}.clear()"))
            self.keep_short(name)
        else:
            record = self.record(type.lstrip("&"))
            changers = [f for f in record.functions if f.changes]
            call = self.call(self.pick(*changers)) if changers else None
            if call and self.chance(0.6):
                self.line(f"{name}.{call}")
            else:
                field, t = self.pick(*record.fields)
                self.line(f"{name}.{field} = {self.expression(t, 2)}")

    def put_if(self, level):
        self.line(f"if {self.expression('bool')}:")
        self.block(self.random.randrange(1, 4), level - 1)
        if self.chance(0.3):
            self.line(f"elif {self.expression('bool')}:")
            self.block(self.random.randrange(1, 3), level - 1)
        if self.chance(0.5):
            self.line("else:")
            self.block(self.random.randrange(0, 3), level - 1)

    def put_loop(self, level):
        if self.factor > 60:
            return self.put_print(level)
        name, other = self.fresh("_i"), self.fresh("_i")
        form = self.random.randrange(8)
        if form < 2:
            end = self.random.randrange(1, 5)
            head = self.pick(f"range({end})", f"range({end}, 0, -1)", f"range(2, {end * 2}, 2)")
            return self.loop(f"for {name} in {head}:", [(name, "int")], level)
        if form == 2:
            counter = self.fresh("_n")
            self.line(f"{counter} = 0")
            self.line(f"while {counter} < {self.random.randrange(1, 5)}:")
            self.depth += 1
            self.line(f"{counter} += 1")
            self.depth -= 1
            self.factor *= 4
            self.block(self.random.randrange(1, 4), level - 1)
            self.factor //= 4
            return
        if form == 3:
            return self.loop(f"for {name} in {self.expression('string', 1)}.slice(0, 4):", [(name, "char")], level)
        if form == 4:
            return self.loop(f"for {name} in Color:", [(name, "i32")], level)
        known = [(v, t) for scope in self.scopes for v, t, _ in scope if self.parts(t)[0] in ("list", "map", "array")]
        if not known:
            return self.put_new(level)
        source, type = self.pick(*known)
        kind, inner = self.parts(type)
        copy = "" if kind == "array" else ".copy()"
        if kind == "map":
            if self.chance(0.5):
                return self.loop(f"for {name}, {other} in {source}{copy}.entries():", list(zip([name, other], inner)), level, 8)
            return self.loop(f"for {name} in {source}{copy}:", [(name, inner[0])], level, 8)
        if self.chance(0.5):
            return self.loop(f"for {name}, {other} in {source}{copy}.indexed():", [(name, "int"), (other, inner[0])], level, 8)
        self.loop(f"for {name} in {source}{copy}:", [(name, inner[0])], level, 8)

    def put_match(self, level):
        form = self.random.randrange(3)
        if form == 0:
            self.line(f"match {self.expression('int', 2)} & 15:")
            patterns = ["0", "1, 2", "3..6", "7", "8..9, 11", "15"]
        elif form == 1:
            self.line(f"match {self.expression('string', 2)}:")
            patterns = ['"a"', '"", "b c"', '"42"', '"✓"']
        else:
            self.line(f"match {self.expression('i32', 2)}:")
            patterns = ["Color.red", "Color.green", "Color.blue"]
        self.depth += 1
        for pattern in self.random.sample(patterns, self.random.randrange(1, len(patterns))):
            self.line(f"case {pattern}:")
            self.block(self.random.randrange(1, 3), level - 1)
        self.line("case _:")
        self.block(self.random.randrange(0, 3), level - 1)
        self.depth -= 1

    def put_bind(self, level):
        type = self.type(1)
        if type.startswith("null("):
            type = "int"
        name = self.fresh("_b")
        self.line(f"if {name} := {self.expression(f'null({type})', 2)}:")
        self.depth += 1
        self.scopes.append([(name, type, True)])
        for _ in range(self.random.randrange(1, 3)):
            self.statement(level - 1)
        self.scopes.pop()
        self.depth -= 1

    # --- Declarations ---

    def function(self, owner, name, is_tool=False):
        parameters = [(self.fresh("p"), self.type(1)) for _ in range(self.random.randrange(0, 4))]
        # What is empty when written alone is optional, and optional parameters come last.
        parameters.sort(key=lambda p: self.parts(p[1])[0] in ("list", "map", "array", "null"))
        if is_tool and self.chance(0.5):
            parameters.insert(0, (self.fresh("p"), "&" + self.pick(*self.records).name))
        changes = not is_tool and self.chance(0.5)
        result = None if changes else self.type(1)
        head = ", ".join(f"{n}={t}" for n, t in parameters)
        self.line(f"{name}({head}){f' -> {result}' if result else ''}:")
        self.owner = None if is_tool else owner
        self.cost, self.factor, self.scopes = 1, 1, [[(n, t, True) for n, t in parameters]]
        self.depth += 1
        self.scopes.append([])
        if not is_tool and changes:
            for field, type in self.random.sample(owner.fields, self.random.randrange(1, len(owner.fields) + 1)):
                self.line(f"self.{field} = {self.expression(type, 2)}")
        for _ in range(self.random.randrange(0, 4)):
            self.statement(2)
        if result:
            if self.chance(0.3):
                self.line(f"if {self.expression('bool', 1)}:")
                self.line(f"    return {self.expression(result, 1)}")
            self.line(f"return {self.expression(result, 2)}")
        elif not changes:
            self.line("pass")
        self.depth -= 1
        self.scopes, self.owner = [], None
        (self.tools if is_tool else owner.functions).append(Function(owner, name, parameters, result, changes, self.cost))

    def put_record(self):
        record = Record(self.fresh("R"))
        self.line(f"{record.name}{'(Shape)' if self.chance(0.6) else ''}:")
        is_shape = self.lines[-1].endswith("(Shape):")
        self.depth += 1
        fields = [(self.fresh("f"), self.type(1)) for _ in range(self.pick(1, 2, 3, 4, 12))]
        for name, type in fields:
            self.line(f"public {name} = {self.expression(type, 1)}")
        if self.chance(0.6):
            record.parameters = [(f"p_{name}", type) for name, type in fields if self.parts(type)[0] not in ("list", "map", "array", "null")]
            if record.parameters:
                self.line()
                self.line(f"init({', '.join(f'{n}={t}' for n, t in record.parameters)}):")
                for name, _ in record.parameters:
                    self.line(f"    self.{name[2:]} = {name}")
        record.fields = fields
        self.line()
        self.line("to_text() -> string:")
        self.line(f"    return f\"<{' '.join(f'{{self.{name}}}' for name, _ in fields)}>\"")
        key = next((name for name, type in fields if type in SIMPLE and type != "bool"), None)
        if key and self.chance(0.7):
            record.has_order = True
            self.line()
            self.line(f"less_than(other={record.name}) -> bool:")
            self.line(f"    return self.{key} < other.{key}")
        if is_shape:
            self.shapes.append(record)
            self.line()
            self.line("size(scale=int) -> int:")
            self.owner, self.scopes = record, [[("scale", "int", True)]]
            self.line(f"    return {self.expression('int', 2)}")
            self.owner, self.scopes = None, []
        for _ in range(self.random.randrange(1, 4)):
            self.line()
            self.function(record, self.fresh("do_"))
        self.depth -= 1
        self.line()
        self.records.append(record)

    def put_special(self):
        """What needs a form of its own: interfaces, references, events, tasks and threads."""
        number, text = self.expression("int", 2), self.expression("string", 2)
        forms = [
            ["node = &Node(7)", f"node.add(&Node({number}))", "node.add(&Node(2))", "print(node.total(), length(node.next))"],
            ["bell = &Bell()", "ear = &Ear()", "ear.listen(bell)", f"bell.ring({text})", "bell.ring(\"again\")", "print(ear.heard)"],
            ["out = channel(string, 2)", f"start Worker.send({number} & 7, out)", "for _ in range(3):", "    print(out.receive())"],
            [f"print(parallel Worker.square({number}))", "print(parallel [Worker.square(x) for x in [1, 2, 3]])"],
            [f"cell = shared([{number}, 2, 3])", "print(cell[0], length(cell), *cell)"],
            [f"result = Worker.half({number})", "if half := result.value():", "    print(half)", "else:", "    print(result.error())"],
            ["runner = &Runner()", "out = channel(int)", f"runner.run({number} & 3, out)", "print(out.receive() + out.receive(), runner.steps)"],
            ["people = pool(Node)", f"first = people.get({number})", "second = people.get(5)", "first.add(second)", "people.discard(second)", "print(first.total(), length(people))"],
        ]
        if self.shapes:
            shapes = [f"shapes.push({self.make_record(r.name, [], 1)})" for r in self.random.sample(self.shapes, min(3, len(self.shapes)))]
            forms.append(["shapes = [Shape]"] + shapes + ["for shape in shapes:", "    print(shape.size(3))", f"    if back := shape as {self.pick(*self.shapes).name}:", "        print(back)"])
        self.line("if true:")
        for text in self.pick(*forms):
            self.line("    " + text)

    def program(self):
        self.holders = []
        self.lines += FIXED.split("\n")
        for _ in range(self.random.randrange(2, 6)):
            self.put_record()
        self.line("Tools:")
        self.depth += 1
        for _ in range(self.random.randrange(2, 7)):
            self.function(None, self.fresh("tool_"), True)
            self.line()
        self.depth -= 1
        self.line("Main:")
        self.line("    init(args=[string]):")
        self.depth = 2
        self.scopes, self.cost = [[("args", "[string]", False)]], 0
        for _ in range(self.random.randrange(10, 40)):
            self.put_special() if self.chance(0.15) else self.statement(3)
        for name, type, _ in self.scopes[-1]:
            self.line(f"print({name})")
        for i, type in enumerate(self.holders):
            kept = self.holders[i]
            self.lines += ["", f"Hold{i}:", f"    of(value={kept}) -> null({kept}):", "        return value"]
        return "\n".join(self.lines) + "\n"


FIXED = """enum Color:
    red
    green = 10
    blue

interface Shape:
    size(scale=int) -> int

Node:
    public value = 0
    next = [@Node]

    init(value=int):
        self.value = value

    add(node=&Node):
        self.next.push(node)

    total() -> int:
        sum = self.value
        for weak in self.next:
            if node := weak:
                sum += node.total()
        return sum

Bell:
    event rang(word=string)

    ring(word=string):
        emit rang(word)

Ear:
    public heard = [string]

    listen(bell=&Bell):
        on bell.rang(word=string):
            self.heard.push(word)

Runner:
    public steps = 0

    run(count=int, out=channel(int)):
        total = 0
        for i in range(2):
            start:
                for _ in range(count):
                    total += i + 1
                    self.steps += 1
                    pause
                out.send(total)

Worker:
    send(first=int, out=channel(string)):
        for i in range(3):
            out.send(f"{first + i}")
            pause

    square(x=int) -> int:
        return x * x

    half(x=int) -> outcome(int):
        if x % 2 != 0:
            return failure(f"{x} is odd")
        return success(x / 2)
"""


if __name__ == "__main__":
    sys.exit(main(Generator))
