# Every function of strings, on text beyond ASCII too.

Shown:
    number = 0
    to_text() -> string:
        return f"<{self.number}>"

# Parts of texts that are appended to others, and to the very text that they are taken from.
Ends:
    public text = "äbc"
    public other = "xyz"

    double():
        self.text += "1234567" + self.text.slice(0, 5)
        self.text += self.text.slice(1, 3)
        self.text += "-" + self.other.slice(-2, 2) + "+" + self.other.slice(2, 90) + self.other.slice(5, 3)

    grow(given=string):
        self.text += "12345" + given.slice(2, 6) + "/"

    digits(value=int) -> string:
        digits = "0123456789abcdef"
        text = ""
        for i in range(9):
            digit = (value >> 32 - i * 4 & 31) - 8
            text += digits.slice(digit, digit + 1)
        return text

    letters(text=string) -> string:
        copy = ""
        for i in range(length(text) + 3):
            copy += text.slice(i, i + 1)
            if i == 2:
                copy += "." + copy.slice(i, i + 1) + copy.slice(4, 5)
        return copy

# Functions that make texts out of each other's, where one may see what another one makes.
Labels:
    public kept = "kept"

    two(number=int) -> string:
        if number < 10:
            return "0" + to_text(number)
        return to_text(number)

    time(seconds=int) -> string:
        return f"{self.two(seconds / 60)}:{self.two(seconds % 60)}"

    dots(count=int) -> string:
        text = ""
        for _ in range(count):
            text += "."
        return text

    # Reads what may be growing.
    repeated(count=int) -> string:
        text = ""
        for i in range(count):
            text += to_text(self.kept[i]) if i < length(self.kept) else "."
        return text

    bits(number=int) -> string:
        text = ""
        for i in range(7, -1, -1):
            text += "1" if number >> i & 1 == 1 else "0"
            if i == 4:
                text += "é" if number % 5 == 0 else "_"
        return text

    # Of some numbers only the last digits are left.
    digits(number=int) -> string:
        text = ""
        for i in range(4):
            text += f"{(number + i) & 15}{number % 10}{number & 9}"
            if number > i and number < 10:
                text += to_text(number)
            text += to_text(u8(number) % 10) if i % 2 == 0 else to_text(i8(number))
        return text

    hex(value=u8) -> string:
        return f"{"0123456789abcdéf"[int(value >> 4)]}{"0123456789abcdéf"[int(value & 15)]}"

    # Grows at both ends.
    dump(bytes=[u8]) -> string:
        text = ""
        for byte in bytes:
            text = f"{"0aé✓"[length(text) % 4]}{text}"
            text += " " + self.hex(byte)
            text.insert(2, self.hex(byte) + text.slice(0, 1))
        return text

    keep(text=string) -> string:
        self.kept += self.dots(2) + text
        return self.kept + "!"

    nested(depth=int) -> string:
        return "" if depth == 0 else "(" + self.nested(depth - 1) + self.dots(depth) + ")"

    # Long, and it puts its own texts together.
    formula(number=int) -> string:
        self.kept += to_text(number % 10)
        if number < 0:
            return "-" + self.formula(-number)
        if number < 5:
            return self.kept
        match number % 3:
            case 0:
                return "(" + self.formula(number / 3) + " * 3)"
            case 1:
                return "[" + self.formula(number / 2) + self.kept + self.formula(number % 7) + "]"
            case _:
                text = "<" + self.formula(number / 4)
                for i in range(number % 4):
                    text += ", " + self.formula(i)
                return text + ">"

    wrap(text=string) -> string:
        result = text + "<"
        result += self.two(length(text)) + text
        return result

Main:
    # Compares with constants of all short lengths.
    known(text=string) -> int:
        if text == "" or text == "a" or "ab" == text or text == "abc" or text == "abcd" or text == "\0":
            return length(text)
        if text == "abcde" or text == "abcdef" or text == "abcdefg" or text == "abcdefgh" or text == "ü€":
            return length(text) * 10
        return 100 if text == "abcdefghi" or text != "abcdefghij" and text == "abc\0e" else -1

    # All sums here hand over their parts in one place, or deep recursions would need much stack.
    nested(text=string, depth=int) -> string:
        if depth == 0:
            return text + "." + text
        inner = self.nested(f"{text}{depth}-{depth * depth}", depth - 1)
        return f"{depth}({text + ":" + inner + ";" + text}, {length(inner)})"

    grown(labels=Labels, text=string) -> string:
        return text + labels.time(length(text)) + text

    # Texts of all short lengths lie side by side, and none may write into the next one.
    side_by_side() -> bool:
        letters = "abcdefghijklmnopqrstuvwxyz"
        texts = [string]
        expected = ""
        for size in range(27):
            for cut in range(size + 1):
                start = letters.slice(0, cut)
                end = letters.slice(cut, size)
                texts.push(f"{start}{end}{-cut}")
                texts.push(start + "-" + end)
                texts.push("é".join([start, end]))
                for part in [start, end, to_text(-cut), start, "-", end, start, "é", end]:
                    expected += part
        found = ""
        for text in texts:
            found += text
        return found == expected

    init(args=[string]):
        sizes = ["}": 2]
        print(f"{f"{sizes["}"]} and {f"{{x}} {length(args)}"}"} {"{" + f"}}{{"}")
        text = "Zürich ✓"
        print(length(text), text[1], text[7], text + "!", length(""))
        print("ü" in text, "x" in text, char("✓") in text, char("q") in text)
        for letter in "aü✓😀":
            print(letter, int(letter))
        print(text.characters(), "ab".bytes(), "ü😀".utf16())
        print("a,,b".split(","), "".split(","), "a✓b✓".split("✓"))
        line = "a,,b✓,"
        for part in line.split(","):
            line += part + ";"
            if length(line) > 10:
                continue
            print(f"<{part}>", line)
        for part in "".split(","):
            print(f"<{part}>")
        print(text.find("rich"), text.find("zz"), text.find(""))
        print(text.slice(1, 3), text.slice(-5, 2), text.slice(6, 100), text.slice(3, 1) == "")
        print("[" + "  a b \n".trim() + "]", "aBü".upper(), "AbÜ".lower())
        print(text.starts_with("Zü"), text.ends_with("✓"), text.starts_with("x"), text.ends_with(""))

        changed = "abc"
        same = changed
        changed += "d"
        changed.append("ü")
        changed.insert(1, "--")
        changed.replace("-", "+")
        print(changed, same)
        changed.truncate(4)
        changed += changed
        print(changed, length(changed))
        changed.clear()
        print(length(changed), changed == "")
        for i in range(12):
            changed += f"{i}"
        print(changed)

        print(" 42 ".to_int(), "-1_000".to_int(), "4x".to_int(), "9223372036854775808".to_int())
        print("2".to_float(), "2.5e-1".to_float(), ".5".to_float(), "1e999".to_float())
        print(", ".join(["a", "b", "c"]), ", ".join([string]) == "")
        print([u8(104), 105].decode(), [u8(0xff)].decode(), [u8(97), 98, 99].decode(1, 2))
        print([u16(0xd83d), 0xde00].decode(), [u16(0xd83d)].decode())
        print(char("x"), char(0x263a), "b" > "a", "a" < "ab", "ü" > "z", "a" == "a")
        print(f"{1}{u8(2)}{"x"}", f"{length(text)} of {true} {1.5} {null(int)} {Shown()}", f"{{}}")
        print([f"a\"\\\n\t\0{char(127)}"], [char("a")], to_text(7), to_text(Shown()), to_text("s"))
        print(f32(0.1), [f32(2)], u64(0xffffffffffffffff), i8(-3))
        for ending in ["", "x", "\0"]:
            found = [int]
            for size in range(11):
                part = "abcdefghij"
                part.truncate(size)
                found.push(self.known(part + ending))
            print(found, self.known("ü€" + ending), self.known("abc\0e" + ending))
        print(self.nested("t", 3))
        for number in [0, 7, 10, 999999, 1000000, 10000007, 9223372036854775807]:
            line = "ü"
            line += to_text(-number)
            line += to_text(number)
            print(to_text(number) + "ü", f"{-number} {u64(number)}", line, length(line), "a" + to_text(-number) == f"a{-number}")

        labels = Labels()
        line = "a"
        line += self.grown(labels, line) + labels.wrap(line)
        shared = line
        line += labels.two(7) + labels.wrap(shared) + shared
        print(line, shared == line.slice(0, length(shared)))
        print(f"{labels.kept}{labels.keep("x")}{labels.kept}{labels.time(61)}", labels.nested(3) + labels.dots(0))
        words = [line]
        line += words[0] + labels.keep(words[0]) + labels.dots(3)
        print(length(line), words[0] == shared, labels.dots(3) + labels.kept)
        labels.kept = "k"
        line = labels.formula(-47)
        print(line, labels.kept, line == Labels().formula(47))
        print(self.side_by_side())

        ends = Ends()
        ends.double()
        ends.double()
        ends.grow(ends.text)
        print(ends.text, length(ends.text), ends.digits(0x1a2b3c4d5), ends.letters("aé€d"), ends.letters("abcdefghijkl"))
        line = "ab"
        shared = line
        line += "cdefgh" + shared.slice(0, 5) + line.slice(0, 5)
        words = ["öne", "two"]
        words[0] += words[0].slice(0, 2) + words[1].slice(0, 2) + words[0].slice(2, 9)
        for i in range(30):
            words[1] += words[1].slice(i, i + 1) + words[1].slice(length(words[1]) - 1, 900)
        print(line, shared, words)
        for n in range(4):
            labels.kept += labels.repeated(n * 9) + labels.bits(n * 5) + labels.bits(n)
            print(labels.kept + labels.bits(n))
        print(labels.dump("dnoü".bytes()), labels.dump([u8]) == "")
        for number in [0, 9, 10, -7, -129, 1000000000000]:
            print(labels.digits(number), labels.digits(number + length(args)) == labels.digits(number))
