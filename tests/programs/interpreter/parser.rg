from syntax import Node, Syntax

enum Token:
    end
    number
    name
    text
    sign

Lexer:
    words = [(i32, string)]

    is_letter(c=char) -> bool:
        return c >= char("a") and c <= char("z") or c >= char("A") and c <= char("Z") or c == char("_")

    is_digit(c=char) -> bool:
        return c >= char("0") and c <= char("9")

    split(text=string):
        all = text.characters()
        at = 0
        while at < length(all):
            c = all[at]
            start = at
            at += 1
            if c in " \n\t":
                continue
            if c == char("#"):
                while at < length(all) and all[at] != char("\n"):
                    at += 1
            elif self.is_digit(c):
                while at < length(all) and self.is_digit(all[at]):
                    at += 1
                self.words.push((Token.number, text.slice(start, at)))
            elif self.is_letter(c):
                while at < length(all) and (self.is_letter(all[at]) or self.is_digit(all[at])):
                    at += 1
                self.words.push((Token.name, text.slice(start, at)))
            elif c == char("\""):
                while at < length(all) and all[at] != char("\""):
                    at += 1
                at += 1
                self.words.push((Token.text, text.slice(start + 1, at - 1)))
            else:
                if at < length(all) and text.slice(start, at + 1) in ["==", "<=", ">=", "!="]:
                    at += 1
                self.words.push((Token.sign, text.slice(start, at)))
        self.words.push((Token.end, ""))

Parser:
    syntax = Syntax()
    words = [(i32, string)]
    at = 0
    levels = [string: int]

    init(text=string):
        lexer = Lexer()
        lexer.split(text)
        self.words = lexer.words
        self.levels = ["==": 1, "!=": 1, "<": 1, ">": 1, "<=": 1, ">=": 1, "+": 2, "-": 2, "*": 3, "/": 3, "%": 3]

    program() -> int:
        children = [int]
        while self.words[self.at][0] != Token.end:
            children.push(self.statement())
        return self.syntax.add(Node.block, children=children)

    is_next(text=string) -> bool:
        kind, word = self.words[self.at]
        return kind != Token.text and word == text

    take(text=string) -> bool:
        if self.is_next(text):
            self.at += 1
            return true
        return false

    expect(text=string):
        if not self.take(text):
            fail(f"expected {text}, found {self.words[self.at][1]} at {self.at}")

    next() -> string:
        self.at += 1
        return self.words[self.at - 1][1]

    block() -> int:
        self.expect("{")
        children = [int]
        while not self.take("}"):
            children.push(self.statement())
        return self.syntax.add(Node.block, children=children)

    statement() -> int:
        if self.take("let"):
            name = self.next()
            self.expect("=")
            value = self.expression(0)
            _ = self.take(";")
            return self.syntax.add(Node.let, name, children=[value])
        if self.take("while"):
            condition = self.expression(0)
            return self.syntax.add(Node.loop, children=[condition, self.block()])
        result = self.expression(0)
        _ = self.take(";")
        return result

    expression(level=int) -> int:
        left = self.primary()
        while true:
            kind, sign = self.words[self.at]
            if kind != Token.sign:
                return left
            if sign == "=" and self.syntax.nodes[left].kind == Node.name:
                self.at += 1
                left = self.syntax.add(Node.assign, self.syntax.nodes[left].name, children=[self.expression(0)])
            elif own := self.levels.get(sign):
                if own <= level:
                    return left
                self.at += 1
                left = self.syntax.add(Node.binary, sign, children=[left, self.expression(own)])
            elif sign == "(":
                self.at += 1
                children = [left]
                while not self.take(")"):
                    children.push(self.expression(0))
                    _ = self.take(",")
                left = self.syntax.add(Node.call, children=children)
            else:
                return left

    primary() -> int:
        if self.is_next("{"):
            return self.block()
        kind = self.words[self.at][0]
        word = self.next()
        match kind:
            case Token.number:
                return self.syntax.add(Node.number, number=word.to_int().or_fail("number too large"))
            case Token.text:
                return self.syntax.add(Node.text, word)
            case Token.name:
                match word:
                    case "fn":
                        parameters = [string]
                        self.expect("(")
                        while not self.take(")"):
                            parameters.push(self.next())
                            _ = self.take(",")
                        body = self.block()
                        return self.syntax.add(Node.function, children=[body], parameters=parameters)
                    case "if":
                        children = [self.expression(0), self.block()]
                        if self.take("else"):
                            children.push(self.block())
                        return self.syntax.add(Node.choice, children=children)
                    case "true", "false":
                        return self.syntax.add(Node.truth, word)
                    case _:
                        return self.syntax.add(Node.name, word)
            case _:
                if word == "(":
                    inner = self.expression(0)
                    self.expect(")")
                    return inner
                fail(f"unexpected {word}")
