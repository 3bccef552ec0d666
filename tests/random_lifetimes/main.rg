# Writes a random program that shows when its objects end, or one that cannot tell, in which references may be handed
# on earlier: `main.rg -- SEED`.

from random import Random

Variable:
    public name = ""
    public kind = ""
    init(name=string, kind=string):
        self.name = name
        self.kind = kind

Writer:
    random = Random
    lines = [string]
    variables = [Variable]
    indent = 2
    count = 0
    depth = 0
    in_loop = false
    functions = 0
    is_noticed = true  # whether the program can tell when an object ends

    init(seed=int):
        self.random = Random(seed + 1)
        self.is_noticed = seed % 2 == 0

    pick(options=[string]) -> string:
        return options[self.random.below(length(options))]

    chance(percent=int) -> bool:
        return self.random.below(100) < percent

    line(text=string):
        line = ""
        for _ in range(self.indent):
            line += "    "
        self.lines.push(line + text)

    # A variable of the kind, or "".
    known(kind=string) -> string:
        names = [string]
        for variable in self.variables:
            if variable.kind == kind:
                names.push(variable.name)
        if length(names) == 0:
            return ""
        return self.pick(names)

    text(depth=int) -> string:
        if depth <= 0 or self.chance(20):
            name = self.known("text")
            return name if name != "" and self.chance(70) else self.pick(["\"a\"", "\"bc\"", "\"\"", "\"ö\""])
        match self.random.below(9):
            case 0:
                return f"{self.item(depth - 1)}.name"
            case 1:
                return f"({self.text(depth - 1)} + {self.text(depth - 1)})"
            case 2:
                return f"{self.plain(depth - 1)}.title"
            case 3:
                return f"self.note({self.item(depth - 1)}, {self.text(depth - 1)})"
            case 4:
                return f"{self.texts(depth - 1)}.get({self.random.below(3)}).or_default({self.text(depth - 1)})"
            case 5:
                return f"{self.holder(depth - 1)}.label()"
            case 6:
                return f"{self.item(depth - 1)}.get_name()"
            case 7:
                return f"f\"<{{{self.text(0)}}}>{{{self.random.below(100)}}}\""
            case _:
                return f"({self.text(depth - 1)} if {self.condition(depth - 1)} else {self.text(depth - 1)})"

    item(depth=int) -> string:
        name = self.known("item")
        if depth <= 0 or self.chance(30):
            if name != "" and self.chance(75):
                return name
            self.count += 1
            return f"(&Item(\"i{self.count}\"))"
        match self.random.below(8):
            case 0:
                return f"{self.holder(depth - 1)}.item"
            case 1:
                return f"{self.holder(depth - 1)}.get_item()"
            case 2:
                return f"{self.items(depth - 1)}.get({self.random.below(3)}).or_default({self.item(depth - 1)})"
            case 3:
                return f"{self.holder(depth - 1)}.by_name.get({self.text(depth - 1)}).or_default({self.item(depth - 1)})"
            case 4:
                return f"{self.plain(depth - 1)}.item"
            case 5:
                return f"self.choose({self.item(depth - 1)}, {self.item(depth - 1)})"
            case 6:
                return f"{self.holder(depth - 1)}.exchange({self.item(depth - 1)})"
            case _:
                return f"({self.item(depth - 1)} if {self.condition(depth - 1)} else {self.item(depth - 1)})"

    holder(depth=int) -> string:
        if depth <= 0 or self.chance(80):
            name = self.known("holder")
            return name if name != "" else "self.holder"
        return f"(&Holder({self.text(depth - 1)}, {self.item(depth - 1)}))" if self.chance(50) else "self.holder"

    plain(depth=int) -> string:
        name = self.known("plain")
        if name != "" and self.chance(60):
            return name
        if depth <= 0:
            return "self.holder.plain"
        return self.pick([f"{self.holder(depth - 1)}.plain", f"Plain({self.text(depth - 1)}, {self.item(depth - 1)})", f"self.change({self.plain(depth - 1)}, {self.text(depth - 1)})", f"{self.plain(depth - 1)}.retitled({self.text(depth - 1)})"])

    items(depth=int) -> string:
        name = self.known("items")
        return name if name != "" and self.chance(50) else f"{self.holder(depth)}.items"

    texts(depth=int) -> string:
        name = self.known("texts")
        return name if name != "" and self.chance(50) else f"{self.plain(0)}.marks"

    condition(depth=int) -> string:
        match self.random.below(6):
            case 0:
                return f"{self.text(depth)} == {self.text(depth)}"
            case 1:
                return f"length({self.items(depth)}) > {self.random.below(4)}"
            case 2:
                return f"{self.item(depth)} is {self.item(depth)}"
            case 3:
                return f"{self.text(depth)} in {self.holder(depth)}.by_name"
            case 4:
                return f"self.turn({2 + self.random.below(3)})"
            case _:
                return f"length({self.text(depth)}) < {1 + self.random.below(4)}"

    value(kind=string) -> string:
        match kind:
            case "text":
                return f"{self.plain(0)}.grown({self.text(1)})" if self.chance(20) else self.text(2)
            case "item":
                return self.item(2)
            case "holder":
                return f"&Holder({self.text(1)}, {self.item(1)})" if self.chance(60) else self.holder(0)
            case "plain":
                return self.plain(2)
            case "items":
                return f"[{self.item(1)}, {self.item(1)}]" if self.chance(60) else self.items(1)
            case "texts":
                return f"[{self.text(1)}, {self.text(1)}]" if self.chance(60) else self.texts(1)
            case "maybe":
                return f"{self.items(1)}.get({self.random.below(3)})" if self.chance(60) else "null(&Item)"
            case _:
                return self.item(1)

    declare():
        kind = self.pick(["text", "text", "item", "item", "item", "holder", "plain", "items", "texts", "maybe", "weak" if self.is_noticed else "item"])
        value = self.value(kind)
        self.count += 1
        name = f"_{kind}{self.count}"
        if kind == "weak":
            self.line(f"{name} = @Item")
            self.line(f"{name} = {value}")
        else:
            self.line(f"{name} = {value}")
        self.variables.push(Variable(name, kind))

    body(statements=int):
        mark = length(self.variables)
        self.indent += 1
        self.depth += 1
        before = length(self.lines)
        for _ in range(statements):
            self.statement()
        if length(self.lines) == before:
            self.line("pass")
        self.depth -= 1
        self.indent -= 1
        while length(self.variables) > mark:
            self.variables.pop()

    assign():
        name = self.known(self.pick(["text", "item", "item", "holder", "plain", "items", "texts", "maybe", "weak"]))
        for variable in self.variables:
            if variable.name == name:
                self.line(f"{name} = {self.value(variable.kind)}")
                return

    # A variable, field or element of the kind.
    place(kind=string) -> string:
        name = self.known(kind)
        if name != "" and self.chance(60):
            return name
        holder = self.holder(0)
        match kind:
            case "item":
                return f"{holder}.item"
            case "text":
                return f"{holder}.plain.{self.pick(["title", "marks[0]"])}"
            case "items":
                return f"{holder}.items"
            case "texts":
                return f"{holder}.plain.marks"
            case _:
                return f"{holder}.plain"

    exchange():
        kind = self.pick(["text", "item", "plain", "items"])
        a = self.place(kind)
        b = self.place(kind)
        match self.random.below(5):
            case 0, 1:
                self.line(f"{a}, {b} = {b}, {a}")
            case 2:
                self.line(f"{a}, {b} = {self.value(kind)}, {a}")
            case 3:
                self.line(f"{a}, {b}, {self.place("item")} = {b}, {self.value(kind)}, {self.item(1)}")
            case _:
                self.count += 1
                self.line(f"_{kind}{self.count} = {a}")
                self.line(f"{a} = {b}")
                self.line(f"{b} = _{kind}{self.count}")
                self.variables.push(Variable(f"_{kind}{self.count}", kind))

    change():
        holder = self.holder(0)
        match self.random.below(33):
            case 25, 26, 27, 28, 29:
                self.exchange()
            case 30:
                self.count += 1
                self.line(f"while length({self.items(0)}) > {self.random.below(2)} and not self.tired():")
                self.line(f"    _item{self.count} = {holder}.items.pop() if length({holder}.items) > 0 else {holder}.item")
                self.line(f"    print(_item{self.count}.name)")
                self.line(f"    {self.pick([f"{holder}.item = _item{self.count}", "break", f"{holder}.maybe = _item{self.count}"])}")
            case 31:
                self.count += 1
                self.line(f"for _text{self.count} in {holder}.by_name:")
                self.line(f"    {self.holder(0)}.by_name.remove({self.pick([f"_text{self.count}", self.text(0)])})")
                self.line(f"    print(_text{self.count})")
            case 32:
                self.line(f"{holder}.maybe = self.search({self.item(1)}, {self.random.below(5)}, {self.value("maybe")})")
            case 18:
                self.line(f"{holder}.pairs.push(({self.text(2)}, {self.item(2)}))")
            case 19:
                self.line(f"self.send({self.item(2)})")
            case 20:
                self.line(f"self.watch({holder})")
            case 21, 22:
                self.line(f"{holder}.press({self.item(2)})")
            case 23:
                self.line(f"{self.items(0)}.{self.pick(["reverse()", "insert(0, " + self.item(1) + ")"])}")
            case 24:
                self.line(f"{holder}.pairs.clear()")
            case 0:
                self.line(f"{holder}.item = {self.item(2)}")
            case 1:
                self.line(f"{holder}.items.push({self.item(2)})")
            case 2:
                self.line(f"{self.items(0)}.clear()")
            case 3:
                self.line(f"{holder}.by_name[{self.text(2)}] = {self.item(2)}")
            case 4:
                self.line(f"{holder}.by_name.remove({self.text(2)})")
            case 5:
                self.line(f"{holder}.plain.title = {self.text(2)}")
            case 6:
                self.line(f"{holder}.plain = {self.plain(2)}")
            case 7:
                self.line(f"{holder}.counts[{self.text(1)}] = {holder}.counts.get({self.text(0)}).or_default(0) + 1")
            case 8:
                list = self.items(0)
                self.line(f"if length({list}) > 1:")
                self.line(f"    {list}[1] = {self.item(1)}")
            case 9:
                list = self.items(0)
                self.line(f"if length({list}) > 0:")
                self.line(f"    print({list}.{self.pick(["pop()", "remove_at(0)"])}.name)")
            case 10:
                self.line(f"{self.item(1)}.name = {self.text(2)}")
            case 11:
                self.line(f"{self.item(1)}.name += {self.text(1)}")
            case 12:
                self.line(f"{self.texts(0)}.push({self.text(2)})")
            case 13:
                name = self.known("text")
                if name != "":
                    self.line(f"{name} += {self.text(2)}")
            case 14:
                self.line(f"{holder}.store({self.item(2)}, {self.text(1)})")
            case 15:
                self.line(f"{holder}.maybe = {self.item(1)}" if self.chance(60) else f"{holder}.maybe = null")
            case 16:
                self.line(f"{self.item(1)}.{"link" if self.is_noticed else "name"} = {self.item(0) if self.is_noticed else self.text(1)}")
            case _:
                self.line(f"{holder}.named.push({self.item(1)})" if self.chance(60) else f"{holder}.named.clear()")

    branch():
        match self.random.below(11):
            case 7:
                self.count += 1
                self.bind(f"_item{self.count}", "self.pipe.get()")
            case 8:
                holder = self.holder(1)
                self.count += 1
                head = f"for _text{self.count}, _item{self.count} in {holder}.pairs:"
                self.variables.push(Variable(f"_item{self.count}", "item"))
                self.loop(head, f"_text{self.count}", "text")
                self.variables.pop()
            case 9:
                holder = self.holder(1)
                self.count += 1
                self.loop(f"for _text{self.count}, _item{self.count} in {holder}.by_name.copy().entries():", f"_item{self.count}", "item")
            case 0, 1:
                self.line(f"if {self.condition(2)}:")
                self.body(1 + self.random.below(3))
                if self.chance(50):
                    self.line("else:")
                    self.body(1 + self.random.below(3))
            case 2, 3:
                self.count += 1
                kind = self.pick(["item", "text"])
                source = f"{self.items(1)}.copy()" if kind == "item" else f"{self.texts(1)}.copy()"
                if self.chance(30):
                    source = self.items(0) if kind == "item" else self.texts(0)
                self.loop(f"for _{kind}{self.count} in {source}:", f"_{kind}{self.count}", kind)
            case 4:
                self.loop(f"for _ in range({1 + self.random.below(3)}):", "", "")
            case 5:
                self.count += 1
                maybe = self.known("maybe")
                if maybe == "" or self.chance(50):
                    maybe = f"{self.holder(1)}.maybe"
                self.bind(f"_item{self.count}", maybe)
            case 6:
                weak = self.known("weak")
                if weak != "":
                    self.count += 1
                    self.bind(f"_item{self.count}", weak)
            case _:
                if self.in_loop:
                    self.line(f"if {self.condition(1)}:")
                    self.line(f"    {self.pick(["break", "continue"])}")

    bind(name=string, source=string):
        self.line(f"if {name} := {source}:")
        self.variables.push(Variable(name, "item"))
        self.body(1 + self.random.below(3))
        self.variables.pop()
        if self.chance(40):
            self.line("else:")
            self.line("    print(\"none\")")

    loop(head=string, name=string, kind=string):
        outer = self.in_loop
        self.in_loop = true
        self.line("if self.enter():")
        self.indent += 1
        self.line(head)
        if name != "":
            self.variables.push(Variable(name, kind))
        self.indent += 1
        self.line("if self.tired():")
        self.line("    break")
        self.indent -= 1
        self.body(1 + self.random.below(3))
        if name != "":
            self.variables.pop()
        self.indent -= 1
        self.in_loop = outer

    statement():
        kind = self.random.below(100)
        if kind < 30:
            self.declare()
        elif kind < 42:
            self.assign()
        elif kind < 70:
            self.change()
        elif kind < 85 and self.depth < 4:
            self.branch()
        elif kind < 90 and self.functions > 0:
            self.line(f"{self.pick(["", "", "start "])}self.work_{self.random.below(self.functions)}({self.item(1)}, {self.text(1)}, {self.holder(0)}, {self.value("maybe")})")
        elif kind < 92:
            self.line("pause")
        else:
            self.line(f"print({self.text(2)})")

    function():
        self.indent = 1
        self.variables = [Variable]
        self.line(f"work_{self.functions}(_item=&Item, _text=string, _holder=&Holder, _maybe=null(&Item)):")
        self.variables.push(Variable("_item", "item"))
        self.variables.push(Variable("_text", "text"))
        self.variables.push(Variable("_holder", "holder"))
        self.variables.push(Variable("_maybe", "maybe"))
        self.indent = 2
        self.line("if self.tired():")
        self.line("    return")
        self.indent = 1
        self.body(4 + self.random.below(10))
        self.lines.push("")
        self.functions += 1

Main:
    init(args=[string]):
        writer = Writer(args[0].to_int().or_default(1))
        for _ in range(4):
            writer.function()
        for line in comptime.read_text("prelude.rg").split("\n"):
            if writer.is_noticed or not line.ends_with("# noticed"):
                print(line)
        for line in writer.lines:
            print(line)
        print("Main:")
        print("    init(args=[string]):")
        print("        work = &Work()")
        for i in range(4):
            print(f"        work.work_{i}(&Item(\"start {i}\"), \"t{i}\", &Holder(\"h{i}\", &Item(\"own {i}\")))")
            print(f"        print(\"done {i}\")")
