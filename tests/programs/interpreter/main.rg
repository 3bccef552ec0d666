# An interpreter for a small language with closures.

from parser import Parser
from syntax import Node, Syntax, Tree

interface Value:
    show() -> string

Nothing(Value):
    show() -> string:
        return "nothing"

Number(Value):
    value = 0
    init(value=int):
        self.value = value
    show() -> string:
        return to_text(self.value)

Truth(Value):
    value = false
    init(value=bool):
        self.value = value
    show() -> string:
        return to_text(self.value)

Text(Value):
    value = ""
    init(value=string):
        self.value = value
    show() -> string:
        return self.value

# The scopes of functions that are still in use, by number: a closure names the scope it was made in.
Closure(Value):
    node = 0
    scope = 0
    init(node=int, scope=int):
        self.node = node
        self.scope = scope
    show() -> string:
        return "function"

Scope:
    names = [string: Value]
    parent = -1

    init(parent=int):
        self.parent = parent

    set(name=string, value=Value):
        self.names[name] = value

Interpreter:
    syntax = Syntax()
    scopes = [Scope]
    output = [string]
    steps = 0

    run(text=string) -> Value:
        parser = Parser(text)
        root = parser.program()
        self.syntax = parser.syntax
        self.scopes.clear()
        self.scopes.push(Scope(-1))
        return self.evaluate(root, 0)

    scope_of(name=string, scope=int) -> int:
        at = scope
        while at >= 0:
            if name in self.scopes[at].names:
                return at
            at = self.scopes[at].parent
        return -1

    number(value=Value) -> int:
        if number := value as Number:
            return number.value
        fail(f"{value.show()} is not a number")

    truth(value=Value) -> bool:
        if truth := value as Truth:
            return truth.value
        return false

    binary(sign=string, left=Value, right=Value) -> Value:
        if text := left as Text:
            match sign:
                case "+":
                    return Text(text.value + right.show())
                case "==":
                    return Truth(text.value == right.show())
                case _:
                    fail(f"texts have no {sign}")
        a = self.number(left)
        b = self.number(right)
        match sign:
            case "+":
                return Number(a + b)
            case "-":
                return Number(a - b)
            case "*":
                return Number(a * b)
            case "/":
                return Number(a / b)
            case "%":
                return Number(a % b)
            case "<":
                return Truth(a < b)
            case ">":
                return Truth(a > b)
            case "<=":
                return Truth(a <= b)
            case ">=":
                return Truth(a >= b)
            case "==":
                return Truth(a == b)
            case "!=":
                return Truth(a != b)
            case _:
                fail(f"unknown operator {sign}")

    call(node=Tree, scope=int) -> Value:
        arguments = [Value]
        for i, child in node.children.indexed():
            if i > 0:
                arguments.push(self.evaluate(child, scope))
        callee = self.syntax.nodes[node.children[0]]
        if callee.kind == Node.name and callee.name == "print":
            parts = [string]
            for argument in arguments:
                parts.push(argument.show())
            self.output.push(" ".join(parts))
            return Nothing()
        if closure := self.evaluate(node.children[0], scope) as Closure:
            function = self.syntax.nodes[closure.node]
            inner = length(self.scopes)
            self.scopes.push(Scope(closure.scope))
            for i, name in function.parameters.indexed():
                self.scopes[inner].set(name, arguments[i])
            return self.evaluate(function.children[0], inner)
        fail("only functions can be called")

    evaluate(at=int, scope=int) -> Value:
        self.steps += 1
        node = self.syntax.nodes[at]
        match node.kind:
            case Node.number:
                return Number(node.number)
            case Node.text:
                return Text(node.name)
            case Node.truth:
                return Truth(node.name == "true")
            case Node.name:
                home = self.scope_of(node.name, scope)
                if home < 0:
                    fail(f"unknown name {node.name}")
                return self.scopes[home].names[node.name]
            case Node.function:
                return Closure(at, scope)
            case Node.let:
                value = self.evaluate(node.children[0], scope)
                self.scopes[scope].set(node.name, value)
                return value
            case Node.assign:
                value = self.evaluate(node.children[0], scope)
                home = self.scope_of(node.name, scope)
                if home < 0:
                    fail(f"unknown name {node.name}")
                self.scopes[home].set(node.name, value)
                return value
            case Node.block:
                last = Value
                last = Nothing()
                for child in node.children:
                    last = self.evaluate(child, scope)
                return last
            case Node.choice:
                if self.truth(self.evaluate(node.children[0], scope)):
                    return self.evaluate(node.children[1], scope)
                if length(node.children) > 2:
                    return self.evaluate(node.children[2], scope)
                return Nothing()
            case Node.loop:
                while self.truth(self.evaluate(node.children[0], scope)):
                    _ = self.evaluate(node.children[1], scope)
                return Nothing()
            case Node.call:
                return self.call(node, scope)
            case Node.binary:
                return self.binary(node.name, self.evaluate(node.children[0], scope), self.evaluate(node.children[1], scope))
            case _:
                fail("unknown node")

Main:
    init(args=[string]):
        programs = [
            "let fib = fn(n) { if n < 2 { n } else { fib(n - 1) + fib(n - 2) } }; print(\"fib\", fib(18))",
            """let counter = fn() { let n = 0; fn() { n = n + 1; n } }
let a = counter(); let b = counter();
a(); a(); b();
print(a(), b())""",
            """let compose = fn(f, g) { fn(x) { f(g(x)) } }
let twice = fn(f) { compose(f, f) }
let add = fn(n) { fn(x) { x + n } }
print(twice(twice(add(3)))(1), compose(add(1), fn(x) { x * 10 })(7))""",
            """let sum = 0; let i = 0;
while i < 30000 { if i % 3 == 0 { sum = sum + i }; i = i + 1 }
sum""",
            "\"a\" + 1 + true",
        ]
        for text in programs:
            interpreter = Interpreter()
            result = interpreter.run(text)
            for line in interpreter.output:
                print(line)
            print("=>", result.show(), "after", interpreter.steps)
