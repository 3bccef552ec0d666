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
        reader = Reader()
        reader.rest = "  one two  three   "
        for _ in range(4):
            reader.words.push(reader.next())
        print(reader.words, reader.rest == "")
        rest = "ab" if length(args) == 0 else ""
        rest = rest.slice(1, length(rest))
        print(rest[0])
        print(rest[length(args) + 1])
