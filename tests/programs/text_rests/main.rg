# Texts that lose letters in front until little or nothing is left of them.

Reader:
    public rest = ""
    public words = [string]

    # The next word, which ends before a blank.
    next() -> string:
        while self.rest.starts_with(" "):
            self.rest = self.rest.slice(1, length(self.rest))
        end = self.rest.find(" ").or_default(length(self.rest))
        word = self.rest.slice(0, end)
        self.rest = self.rest.slice(end, length(self.rest))
        return word

# A long text in a field: it begins later and later in its memory, while it grows and others look at it.
Eaten:
    text = ""
    copies = [string]
    seen = [string: int]

    change(way=int):
        if way == 0:
            self.text += "é1"
            self.text.truncate(length(self.text) - 2)
        elif way == 1:
            self.text.insert(0, "ab")
            self.text = self.text.slice(2, length(self.text))
        elif way == 2:
            for i in range(90):
                self.text += to_text(i % 10)
            self.text = self.text.slice(0, length(self.text) - 90)
        elif way == 3:
            self.copies.push(self.text)
            self.copies[length(self.copies) - 1] += "!"
        elif way == 4:
            self.seen[self.text] = length(self.text)
        elif way == 5:
            self.text = self.text.slice(0, 1) + "--" + self.text.slice(1, length(self.text))
            self.text = self.text.slice(0, 1) + self.text.slice(3, length(self.text))

    # How often the rest is not what it should be.
    eat(whole=string, step=int) -> int:
        self.text = whole.slice(0, length(whole) - 1) + "."
        place = 0
        faults = 0
        while length(self.text) > 0:
            self.text = self.text.slice(step, length(self.text))
            place += step
            self.change((place / step * 7 + place % 11) % 23)
            rest = whole.slice(place, length(whole))
            if self.text != rest or self.text < rest or self.text.find(".").or_default(-1) != length(rest) - 1 or self.text.upper() != rest.upper():
                faults += 1
        for copy in self.copies:
            if not copy.ends_with(".!") and copy != "!" or copy.slice(0, length(copy) - 1) != whole.slice(length(whole) - length(copy) + 1, length(whole)):
                faults += 1
        for text, size in self.seen.entries():
            if length(text) != size or whole.slice(length(whole) - size, length(whole)) != text:
                faults += 1
        self.copies.clear()
        self.seen.clear()
        return faults

Main:
    numbers(line=string) -> int:
        rest = line
        total = 0
        while length(rest) > 0:
            while rest.starts_with(" "):
                rest = rest.slice(1, length(rest))
            number = 0
            while length(rest) > 0 and rest[0] >= char("0") and rest[0] <= char("9"):
                number = number * 10 + int(rest[0]) - 48
                rest = rest.slice(1, length(rest))
            total += number
            if length(rest) > 0 and rest[0] != char(" "):
                rest = rest.slice(1, length(rest))
        return total

    matches(pattern=string, text=string) -> bool:
        if pattern == "":
            return text == ""
        if pattern == "**":
            return true
        if pattern[0] == char("*"):
            return self.matches(pattern.slice(1, length(pattern)), text) or text != "" and self.matches(pattern, text.slice(1, length(text)))
        if text == "":
            return false
        return (pattern[0] == char("?") or pattern[0] == text[0]) and self.matches(pattern.slice(1, length(pattern)), text.slice(1, length(text)))

    # What is behind the letters, and how many these are.
    after(text=string, letter=char) -> (int, string):
        count = 0
        while text != "" and text[0] == letter:
            text = text.slice(1, length(text))
            count += 1
        return (count, text)

    # The caller's text stays as it is, and so does what was kept on the way.
    kept(text=string) -> [string]:
        all = [string]
        rest = text
        while rest != "":
            all.push(rest)
            rest = rest.slice(2, length(rest))
            if length(rest) == 3:
                rest += "!"
            if "b" in rest and rest.starts_with("ab"):
                all.push(rest.upper() + rest.slice(0, 1) + rest.slice(1, 900))
        all.push(text)
        return all

    # Positions that no text has.
    far(text=string, step=int) -> string:
        rest = text
        rest = rest.slice(step, length(rest))
        before = rest
        rest = rest.slice(step, length(rest))
        return f"{before}|{rest}|{length(rest)}|{rest == "c"}|{rest != "é"}|{rest.find("c").or_default(-1)}"

    # What the text was before counts for the sum.
    joined(text=string, n=int) -> string:
        if n == 0:
            return text
        rest = text
        rest = rest.slice(1, length(rest))
        return rest + self.joined(rest, n - 1) + text

    init(args=[string]):
        print(self.numbers("12  7,30;1 "), self.numbers(""), self.numbers("é5é6"), self.numbers("   "))
        for pattern in ["a*c", "?é*", "*", "a**", "", "*é?", "abc"]:
            print(pattern, self.matches(pattern, "abc"), self.matches(pattern, "aéc"), self.matches(pattern, ""))
        count, rest = self.after("aaab", char("a"))
        print(count, rest, self.after("ééa", char("é")), self.after("", char("a")), self.after("aa", char("a")))
        print(self.kept("xxababcdé"), self.kept("é"), self.kept(""))
        for step in [0, 1, 2, 5, -1, 9000000000000000000]:
            print(self.far("abécd", step))
        print(self.joined("abcdé", 3))
        for size in [20, 70, 150, 800, 9000, 40000]:
            for letter in ["a", "é"]:
                whole = ""
                for i in range(size / 2):
                    whole += letter if i % 9 == 4 else to_text(i % 100)
                whole += "."
                eaten = Eaten()
                print(length(whole), eaten.eat(whole, 1 + size / 300), eaten.eat(whole, 7 + size / 100), eaten.eat(whole, 3 + size / 4))
        reader = Reader()
        reader.rest = "  one two  three   "
        for _ in range(4):
            reader.words.push(reader.next())
        print(reader.words, reader.rest == "")
        rest = "ab" if length(args) == 0 else ""
        rest = rest.slice(1, length(rest))
        print(rest[0])
        print(rest[length(args) + 1])
