# Functions that call themselves while they read lists and texts: what they keep in between, and what
# they may not keep.

Matcher:
    pattern = [char]
    text = [char]

    init(pattern=string, text=string):
        self.pattern = pattern.characters()
        self.text = text.characters()

    fits(p=int, t=int) -> bool:
        if p == length(self.pattern):
            return t == length(self.text)
        if self.pattern[p] == char("*"):
            return self.fits(p + 1, t) or t < length(self.text) and self.fits(p, t + 1)
        return t < length(self.text) and (self.pattern[p] == char("?") or self.pattern[p] == self.text[t]) and self.fits(p + 1, t + 1)

Grid:
    cells = [int]
    width = 0
    height = 0

    init(rows=[string]):
        self.width = length(rows[0])
        self.height = length(rows)
        for row in rows:
            for i in range(length(row)):
                self.cells.push(1 if row[i] == char("#") else 0)

    fill(x=int, y=int, color=int) -> int:
        if x < 0 or y < 0 or x >= self.width or y >= self.height:
            return 0
        if self.cells[y * self.width + x] != 0:
            return 0
        self.cells[y * self.width + x] = color
        return 1 + self.fill(x + 1, y, color) + self.fill(x - 1, y, color) + self.fill(x, y + 1, color) + self.fill(x, y - 1, color)

# Its own calls make the list longer, shorter, or another one.
Stack:
    public items = [int]
    public sum = 0

    dig(depth=int) -> int:
        if depth == 0:
            return length(self.items)
        before = length(self.items)
        self.items.push(depth)
        below = self.dig(depth - 1)
        if depth % 3 == 0:
            self.items = [depth, below]
        if depth % 4 == 0:
            self.items.pop()
        self.sum += length(self.items) * depth - before
        return below + length(self.items)

    # Only the elements change in between.
    turn(index=int, left=int) -> int:
        if left == 0 or index == length(self.items):
            return self.items[0]
        before = self.items[index]
        self.items[index] = before * 3 % 101
        inner = self.turn(index + 1, left - 1)
        return inner * 7 % 1009 + self.items[index] - before

Step:
    public weight = 0
    public next = 0
    init(weight=int, next=int):
        self.weight = weight
        self.next = next

# Goes from row to row by what stands in them, and writes to a list that may be one of these.
Automaton:
    public ways = [[int]]

    # The same field of records is no column of numbers.
    turn(rounds=int, steps=[[Step]]) -> int:
        state = 0
        sum = 0
        for _ in range(rounds):
            state = steps[state][0].next
            sum = (sum * 7 + steps[state][1].weight) % 1000003
        return sum

    run(text=string, counts=[int]) -> int:
        state = 0
        sum = 0
        for letter in text:
            if letter == char(" "):
                state = 0
                continue
            next = self.ways[state][int(letter) - 97]
            if next < 0:
                return sum * 10 - next
            if next >= length(self.ways):
                sum += next
                next = next % length(self.ways)
            counts[next % 3] = (counts[next % 3] + 1) % 3
            sum = (sum * 7 + next) % 1000003
            state = next
        return sum

    # Late, it makes a list shorter that may be one of the rows.
    shorten(text=string, found=[int]) -> int:
        state = 0
        sum = 0
        for letter in text:
            next = self.ways[state][int(letter) % 2]
            if sum > 4000 and length(found) > 2:
                found.pop()
            sum += next + length(self.ways[state])
            state = next
        return sum

# Each level asks for the one below in front of its signs and behind each of them. A name goes on in
# another text.
Terms:
    text = string
    at = 0
    order = ""

    init(text=string):
        self.text = text

    sign() -> char:
        return self.text[self.at] if self.at < length(self.text) else char("$")

    sum() -> int:
        total = self.product()
        while self.sign() == char("+") or self.sign() == char("–"):
            is_plus = self.sign() == char("+")
            self.at += 1
            next = self.product()
            total = total + next if is_plus else total - next
            self.order += "s"
        return total

    product() -> int:
        total = self.factor()
        while self.sign() == char("*"):
            self.at += 1
            total *= self.factor()
        return total

    factor() -> int:
        first = self.sign()
        self.at += 1
        if first == char("("):
            inner = self.sum()
            self.at += 1
            return inner
        if first == char("é"):
            self.text = "*(7–2)" if self.order == "" else "–4"
            self.at = 0
            return 3
        return int(first) - 48

    all() -> string:
        return f"{self.sum()} {self.order} {self.at}"

# Looks at parts of texts, and at their bytes, that are there for nothing else.
Parts:
    text = "aé bb xyz7 é"
    kept = [u8]

    weight(part=string) -> int:
        sum = length(part)
        for letter in part:
            sum = sum * 7 + int(letter) % 10
        return sum

    kind(part=string) -> int:
        match part:
            case "é", "bb":
                return 1
            case "xyz", " xyz7 é":
                return 2
        return 3 if part == "" else part.to_int().or_default(4)

    sum(bytes=[u8]) -> int:
        sum = length(bytes)
        for byte in bytes:
            sum = sum * 3 + int(byte) % 10
        return sum

    # What reaches on into the next round is there still.
    steps() -> string:
        out = ""
        last = ""
        bytes = "b".bytes()
        for i in range(length(self.text)):
            part = self.text.slice(i, i + 3)
            out += f" {self.weight(part)}:{self.kind(part)}:{self.weight(last)}:{self.sum(bytes)}"
            if i % 2 == 0:
                last = part
                bytes = self.text.slice(i - 1, i + 1).bytes()
        return out

    # The text grows, gets other letters and ends before its parts do.
    grow(part=string) -> int:
        before = self.weight(part)
        self.text += "+"
        self.text = self.text.slice(1, 40)
        return before * 1000 + self.weight(part)

    keep(bytes=[u8]) -> int:
        self.kept = bytes
        return length(bytes)

    # Parts that begin before the text or end behind it.
    compared(line=string) -> string:
        out = ""
        for i in range(-2, length(line) + 1):
            part = line.slice(i, i + 3)
            out += "x" if part == "one" or part == "wo" else "."
            out += "y" if line.slice(i, 3) == "one" else "n" if line.slice(-1, i) != "on" else "-"
            out += "z" if line.slice(i, i + 1) == "o" or line.slice(i, i + 1) == "O" else "."
        return out

    vowels(line=string) -> int:
        count = 0
        for letter in line:
            if letter == char("a") or letter == char("e"):
                count += 1
            if letter == char("o") or letter == char("O"):
                count += 100
            elif letter != char("w") and letter != char("v"):
                count += 10000
        return count

    all() -> string:
        out = self.steps()
        grown = self.grow(self.text.slice(1, 4))
        line = "one two"
        first = line.slice(0, 3)
        word = line.slice(4, 90)
        line += "!"
        line = line.slice(2, 9)
        grown += self.weight(word) + self.kind(first) + self.weight(line.slice(-4, 2))
        _ = self.keep(line.slice(1, 5).bytes())
        line.clear()
        return f"{out} {grown} {self.kept} {self.sum("é✓".bytes())} {word} {self.kind(self.text.slice(5, 6))}"

Main:
    kept = "ab"

    # The same on texts, with a place to come back to.
    fits(pattern=string, name=string) -> bool:
        p = 0
        n = 0
        star = -1
        mark = 0
        while n < length(name):
            if p < length(pattern) and (pattern[p] == char("?") or pattern[p] == name[n]):
                p += 1
                n += 1
            elif p < length(pattern) and pattern[p] == char("*"):
                star = p
                mark = n
                p += 1
            elif star >= 0:
                p = star + 1
                mark += 1
                n = mark
            else:
                return false
        while p < length(pattern) and pattern[p] == char("*"):
            p += 1
        return p == length(pattern)

    mirrored(text=string, first=int, last=int) -> bool:
        if first >= last:
            return true
        return text[first] == text[last] and self.mirrored(text, first + 1, last - 1)

    common(a=string, b=string, i=int, j=int) -> int:
        if i == length(a) or j == length(b):
            return 0
        if a[i] == b[j]:
            return 1 + self.common(a, b, i + 1, j + 1)
        return max(self.common(a, b, i + 1, j), self.common(a, b, i, j + 1))

    # Letters beside each other, of texts in which some take more bytes than others.
    look(text=string, index=int) -> string:
        out = ""
        i = index
        while i < length(text):
            c = text[i]
            if i > 0 and text[i - 1] == c:
                out += "="
            if i + 1 < length(text) and (text[i + 1] == char("b") or text[i] == text[i + 1]):
                out += ">"
            out += to_text(c)
            i += 1
        return out

    back(text=string) -> int:
        i = length(text) - 1
        sum = 0
        while i >= 0 and text[i] != char("x"):
            sum = sum * 3 + int(text[i]) % 7
            i -= 1
        return sum

    find(text=string, at=int, wanted=char) -> int:
        if at == length(text):
            return -1
        if text[at] == wanted:
            return at
        return self.find(text, at + 1, wanted)

    # These two hand both texts on to each other.
    here(pattern=string, p=int, text=string, t=int) -> bool:
        if p == length(pattern):
            return t == length(text)
        if p + 1 < length(pattern) and pattern[p + 1] == char("*"):
            return self.star(pattern, p, text, t)
        return t < length(text) and pattern[p] == text[t] and self.here(pattern, p + 1, text, t + 1)

    star(pattern=string, p=int, text=string, t=int) -> bool:
        at = t
        while at < length(text) and text[at] == pattern[p]:
            at += 1
        while at >= t:
            if self.here(pattern, p + 2, text, at):
                return true
            at -= 1
        return false

    # The field grows meanwhile, but not the text that was taken from it.
    grow(text=string, at=int) -> int:
        if at == 12 or at >= length(text):
            return length(text)
        self.kept += "é" if at == 8 else "b"
        deeper = self.grow(self.kept if at % 3 == 0 else text, at + 1)
        return deeper * 3 % 10007 + int(text[at]) + length(text)

    # A number that is tested is not the result.
    level(n=int) -> u8:
        if n == 0:
            return u8(5)
        if self.level(n - 1) > 0:
            return u8(1)
        return u8(0)

    is_even(n=int) -> bool:
        if n == 0:
            return true
        return not self.is_even(n - 1)

    sums(at=int, left=int, numbers=[int]) -> int:
        if left == 0:
            return 1
        if left < 0 or at == length(numbers):
            return 0
        return self.sums(at + 1, left - numbers[at], numbers) + self.sums(at + 1, left, numbers)

    paths(x=int, y=int) -> int:
        if x == 0 or y == 0:
            return 1
        return self.paths(x - 1, y) + self.paths(x, y - 1)

    # What it reads first, it changes before its first test.
    fall(n=int, items=[int]) -> int:
        before = items[0]
        items[0] = n * 31
        if n == 0:
            return 1
        return before * 33 + self.fall(n - 1, items) % 1000003

    permute(at=int, found=&Stack, items=[int]):
        if at == length(items):
            found.sum = found.sum * 3 % 1000003 + items[0] * 10 + items[at - 1]
            return
        for i in range(at, length(items)):
            swap = items[at]
            items[at] = items[i]
            items[i] = swap
            self.permute(at + 1, found, items)
            items[i] = items[at]
            items[at] = swap

    init(args=[string]):
        for pattern in ["", "*", "a*", "*é?", "a?c*é*", "*b*b*", "?"]:
            line = ""
            for text in ["", "a", "abcdé", "abcéé", "bbb", "é", "xbyéz"]:
                both = Matcher(pattern, text).fits(0, 0)
                line += "x" if both and self.fits(pattern, text) else "." if not self.fits(pattern, text) and not both else "?"
            print(pattern, line)
        print(self.mirrored("racecar", 0, 6), self.mirrored("éaaé", 0, 3), self.mirrored("éab", 0, 2))
        print(self.common("abcbdab", "bdcaba", 0, 0), self.common("aébé", "éé✓", 0, 0))
        for pattern in ["a*bc*", "é*a*b", "ab*é", ""]:
            line = ""
            for text in ["aaabcc", "b", "ééab", "abbé", "aé", ""]:
                line += "x" if self.here(pattern, 0, text, 0) else "."
            print(pattern, line)
        print(self.grow(self.kept, 0), self.kept, self.grow("éb", 0), self.kept)
        grid = Grid(["..#..", ".##.#", "....."])
        print(grid.fill(0, 0, 2), grid.fill(4, 0, 3), grid.fill(0, 0, 4), grid.fill(9, 0, 1))
        stack = &Stack()
        print(stack.dig(13), stack.sum, stack.items)
        stack.items = [4, 8, 15, 16, 23, 42]
        print(stack.turn(0, 9), stack.turn(2, 3), stack.items)
        print(self.level(0), self.level(1), self.level(200), self.is_even(9), self.is_even(500))
        print(self.sums(0, 30, [5, 10, 15, 20, 25, 5]), self.paths(6, 5), self.paths(0, 3))
        self.permute(0, stack, [1, 2, 3, 4, 5])
        print(stack.sum, self.fall(5, stack.items), self.fall(0, [3]), stack.items[0])
        for text in ["", "a", "aab", "éaabb", "abé", "éé✓✓b", "xxab", "ab✓x✓ab"]:
            print(self.look(text, 0), self.back(text), self.find(text, 0, char("b")), self.find(text, 0, char("✓")))
        for terms in ["1+2*3–4", "2*(3+4)*5–(9–8–7)", "é+1", "5–é*9", "1+2*é", "((2))*3*é–1", ""]:
            print(Terms(terms).all())
        automaton = Automaton()
        text = ""
        for i in range(900):
            text += to_text("abc a"[(i * i + i / 7) % 5])
        for last in [1, 30000, 70000, -1]:
            automaton.ways = [[1, 3, 2], [2, 1, 0], [0, 2, 1], [last, 0, 2]]
            print(automaton.run(text, [0, 0, 0]), automaton.run(text, automaton.ways[1]), automaton.ways[1])
            automaton.ways[0].push(1)
            print(automaton.run(text + text, [0, 0, 0]), automaton.run("ab", [0, 0, 0]), automaton.run("", [0]))
        automaton.ways = [[1, 2, 0], [2, 0, 1], [0, 1, 2]]
        print(automaton.shorten(text + text, [1, 2, 3]), automaton.shorten(text + text, automaton.ways[1]), automaton.ways)
        print(automaton.turn(1000, [[Step(5, 1), Step(6, 0)], [Step(7, 2), Step(8, 2)], [Step(9, 0), Step(2, 1)]]))
        print(Parts().all())
        for line in ["one two", "öne two", "One", "", "wove a wave"]:
            print(Parts().compared(line), Parts().vowels(line))
        # It ends at the end of the text.
        print(self.mirrored("abcba", 0, 5))
