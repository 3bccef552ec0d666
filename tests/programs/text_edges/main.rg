# Strings with characters of every size through every function, and numbers in every spelling.

from random import Random

Parts:
    # The letters from `start` up to `end`, one by one.
    join(letters=[char], start=0, end=0) -> string:
        text = ""
        for i in range(start, end):
            text += to_text(letters[i])
        return text

    # Parts of long texts, here and there in them, against a list of characters.
    random() -> bool:
        numbers = Random(5)
        for limit in [0x80, 0x300, 0x3000, 0x10400]:
            letters = [char]
            for _ in range(2000):
                code = numbers.below(limit - 33) + 33
                letters.push(char("ü") if code >= 0xd800 and code < 0xe000 else char(code))
            text = self.join(letters, 0, length(letters))
            for i in range(400):
                start = numbers.below(2000)
                end = min(start + numbers.below(30), 2000)
                part = self.join(letters, start, end)
                spaced = "\t " + part + "\n"
                cut = text
                cut.truncate(end)
                if text.slice(start, end) != part or text[start] != letters[start] or spaced.trim() != part or cut.slice(start, 2000) != part:
                    return false
                # A part that is only compared is not made.
                piece = text.slice(start, end)
                if piece != part or text.slice(start, end + 1) == part and end < 2000 or text.slice(end, start) == part and start < end:
                    return false
                if length(text.slice(start, end)) != end - start or length(spaced.trim()) != end - start or length(part.upper()) != end - start:
                    return false
                if i % 100 == 0 and text.slice(end, 2000) != self.join(letters, end, 2000):
                    return false
        return true

    # All parts of a short text, beyond its ends, too, against those that were made.
    slices(text=string) -> int:
        same = 0
        for start in range(-2, length(text) + 3):
            for end in range(-2, length(text) + 3):
                part = text.slice(start, end)
                for other in ["", "a", "é", text]:
                    if (text.slice(start, end) == other) != (part == other) or part != text.slice(start, end):
                        return -1
                    same += 1 if text.slice(start, end) == other else 0
        return same

    # What replaces the text that it is a part of, which others may hold.
    keep(text=string, start=0, end=0) -> string:
        text = text.slice(start, end)
        return text

    # A text that loses letters at both ends while others know it, until it can grow again.
    eaten(letters=string) -> bool:
        rest = letters + letters
        held = rest
        copies = [rest, letters + "-"]
        for size in range(length(rest), -1, -3):
            before = rest + ""
            rest = rest.slice(1, length(rest) - 2)
            copies[1] = copies[1].slice(size % 2, length(copies[1]) - 1)
            grown = rest
            grown += "é!"
            if self.keep(before, 1, length(before) - 2) != rest or before.slice(1, length(before) - 2) != rest or grown != rest + "é!":
                return false
            if length(before) != size or size > 3 and (length(rest) != size - 3 or rest[0] != before[1] or copies[1] not in letters):
                return false
        return rest == "" and held == letters + letters and copies[0] == held

    # Parts that are replaced where they stand, beyond the ends and doubled, too.
    replaced(text=string) -> bool:
        for start in range(-1, length(text) + 2):
            for end in range(-1, length(text) + 2):
                for new in ["", "x", "é, and more than there was", text]:
                    wanted = text.slice(0, start) + new + text.slice(end, length(text))
                    changed = text.slice(0, 9000)
                    grown = "" + text
                    grown += "1"
                    words = [changed]
                    changed = changed.slice(0, start) + new + changed.slice(end, length(changed))
                    words[0] = f"{words[0].slice(0, start)}{new}{words[0].slice(end, length(words[0]))}"
                    grown = grown.slice(0, start) + new + to_text(length(new)) + grown.slice(end, length(grown))
                    if changed != wanted or words[0] != wanted or length(changed) != length(wanted) or length(grown) < length(new) + 1:
                        return false
                    changed = changed.slice(0, 2) + changed + changed.slice(3, length(changed))
                    words[0] = words[0].slice(0, start) + words[0].slice(start + 1, length(words[0]))
                    if changed != wanted.slice(0, 2) + wanted + wanted.slice(3, 9000) or words[0] != wanted.slice(0, start) + wanted.slice(start + 1, 9000):
                        return false
        return true

    # Every letter changes its case alone, wherever it stands.
    cases() -> bool:
        for start in range(9):
            text = ""
            upper = ""
            lower = ""
            for code in range(start, 0x180 - start):
                text += to_text(char(code))
                upper += to_text(char(code - 32 if code >= 97 and code <= 122 else code))
                lower += to_text(char(code + 32 if code >= 65 and code <= 90 else code))
            if text.upper() != upper or text.lower() != lower:
                return false
        return true

# Goes through texts by their indexes: of some each letter takes a call.
Reader:
    # What the last round left, whichever way it read its letter.
    find(letter=char, text=string) -> int:
        last = char("?")
        sum = 0
        i = 0
        while i < length(text):
            c = text[i]
            if c == letter:
                break
            last = c
            sum = (sum * 31 + int(c)) % 1000003
            i += 1
        return sum * 1000 + i + int(last)

    # Counts a step before it reads a letter.
    count(text=string, counts=[int]) -> int:
        i = 0
        while true:
            counts[0] += 1
            if text[i] == text[1]:
                return counts[0]
            i += 1

    # Steps back, too.
    back(text=string) -> string:
        result = ""
        i = 0
        steps = 0
        while i < length(text):
            steps += 1
            c = text[i]
            result += to_text(c)
            if c == char("b") and steps < 20:
                i = max(i - 2, 0)
            i += 1
        return result

    # The text becomes another one on the way.
    grow(text=string) -> string:
        i = 0
        while i < length(text):
            if text[i] == char("x") and length(text) < 12:
                text += "yé"
            elif text[i] == char("z"):
                text = "abc"
            i += 1
        return text

    states(text=string, rows=[[int]]) -> int:
        state = 0
        sum = 0
        for i in range(length(text)):
            state = rows[state][int(text[i]) % 3]
            sum = sum * 3 % 1000003 + state
        return sum

# A short text chooses between values; its length and letters are compared at once.
Choice:
    factor(kind=string, size=int) -> int:
        if kind == "EUR":
            return size
        return size * 2

    is_before(a=string, b=string) -> bool:
        for i in range(min(length(a), length(b))):
            if a[i] != b[i]:
                return a[i] < b[i]
        return length(a) < length(b)

    count(kinds=[string]) -> int:
        count = 0
        for kind in kinds:
            if kind == "":
                count += 1
            if kind == "a":
                count += 10
            if kind == "abcde":
                count += 100
            if kind == "abcdefgh":
                count += 1000
            if kind != "x\0y":
                count += 10000
        return count

    # The letters that stand in each of these texts.
    letters(all=[char]) -> [string]:
        found = ["", "", "", "", "", "", "", "", ""]
        for letter in all:
            shown = to_text(int(letter)) + " "
            found[0] += shown if letter in "" else ""
            found[1] += shown if letter in "+" else ""
            found[2] += shown if letter in "0123456789-" else ""
            found[3] += shown if letter in "\0\n\t " else ""
            found[4] += shown if letter in "!#%')+-/~" else ""
            found[5] += shown if letter in "\0\u{7f}@a?_" else ""
            found[6] += shown if letter in "aceg\u{7f}A" else ""
            found[7] += shown if letter in "aé€" else ""
            found[8] += "" if letter not in "QSUWY[" else shown
        return found

    # How many stand in such texts, and how many do not.
    count_letters(all=[char]) -> [int]:
        vowels = 0
        others = 0
        kept = 0
        for letter in all:
            if letter in "aeiou":
                vowels += 1
            if letter not in "!#%')+-/~":
                others += 1
            kept -= 1 if letter in "\0\u{7f}@a?_" else 0
        return [vowels, others, kept]

# What is searched for, against a look at each place.
Searches:
    # Where the part stands, from the front on, each time behind the one before.
    places(text=string, part=string) -> [int]:
        places = [int]
        at = 0
        while at + length(part) <= length(text):
            if text.slice(at, at + length(part)) == part:
                places.push(at)
                at += length(part)
            else:
                at += 1
        return places

    agree(text=string, part=string, other=string) -> bool:
        places = self.places(text, part)
        pieces = [string]
        start = 0
        for place in places:
            pieces.push(text.slice(start, place))
            start = place + length(part)
        pieces.push(text.slice(start, length(text)))
        replaced = text
        replaced.replace(part, other)
        first = places[0] if length(places) > 0 else -1
        if replaced != other.join(pieces) or length(replaced) != length(text) + length(places) * (length(other) - length(part)):
            return false
        is_letter = ("a" in text) == (char("a") in text) and ("a" in text) == (length(self.places(text, "a")) > 0)
        return is_letter and text.split(part) == pieces and text.find(part).or_default(-1) == first and (part in text) == (first >= 0)

    # With which texts that the program knows it begins and ends.
    ends(text=string) -> [bool]:
        kinds = [text.starts_with("a"), text.starts_with("ab`"), text.starts_with("é"), text.starts_with("abababab"), text.starts_with("")]
        for kind in [text.ends_with("b"), text.ends_with("aab"), text.ends_with("bé"), text.ends_with("babababab"), text.ends_with("")]:
            kinds.push(kind)
        return kinds

    looked_up(text=string) -> [bool]:
        found = [bool]
        for part in ["a", "ab`", "é", "abababab", ""]:
            found.push(text.slice(0, length(part)) == part)
        for part in ["b", "aab", "bé", "babababab", ""]:
            found.push(length(part) <= length(text) and text.slice(length(text) - length(part), length(text)) == part)
        return found

    # The parts stay where they are.
    sum(text=string, between=string) -> int:
        sum = 0
        for part in text.split(between):
            sum += part.to_int().or_default(length(part))
        return sum

    random() -> int:
        numbers = Random(8)
        letters = "ab`é\0".characters()
        parts = ["a", "b", "`", "\0", "ab", "é", "aab", "abababab"]
        others = ["", "a", "é", "bb", "12345678", "123456789é"]
        wrong = 0
        for i in range(6000):
            text = ""
            kinds = 1 + numbers.below(length(letters))
            for _ in range(numbers.below(20 if i % 9 > 0 else 90)):
                text += to_text(letters[numbers.below(kinds)])
            if not self.agree(text, parts[numbers.below(length(parts))], others[numbers.below(length(others))]) or self.ends(text) != self.looked_up(text):
                wrong += 1
        return wrong

    # Numbers of all lengths, and others that have one wrong letter.
    numbers() -> int:
        numbers = Random(9)
        wrong = 0
        for _ in range(3000):
            digits = 1 + numbers.below(20)
            text = ""
            value = 0
            for _ in range(digits):
                digit = numbers.below(10)
                text += to_text(digit)
                value = value * 10 + digit
            if digits < 19 and (text.to_int().or_default(-1) != value or ("-" + text).to_int().or_default(1) != -value or (" +" + text + " ").to_int().or_default(-1) != value):
                wrong += 1
            if digits < 17 and (self.sum(f"{text},-{text},{text}9", ",") != value * 10 + 9 or self.sum(text + "é", "é") != value):
                wrong += 1
            at = numbers.below(digits)
            for letter in "/:\0zé":
                if (text.slice(0, at) + to_text(letter) + text.slice(at + 1, digits)).to_int() != null:
                    wrong += 1
        return wrong

Main:
    init(args=[string]):
        all = [char(0xe9), char(0x20ac), char(0x10ffff), char(256 + 43), char(0x10000 + 48), char(128), char(192)]
        for number in range(128):
            all.push(char(number))
        print(Choice.letters(all), Choice.count_letters(all))
        kinds = ["", "E", "EU", "EUR", "EUR\0", "EURO", "a", "a\0", "abcde", "abcdefgh", "abcdefghi", "x\0y", "x\0"]
        for size in [0, 1, 5, 8, 9]:
            kinds.push("abcdefghijklmnopqrst".slice(0, size))
        factors = [int]
        for kind in kinds:
            factors.push(Choice.factor(kind, 1))
        print(factors, Choice.count(kinds))
        for other in ["é", "ü", "abcdefgü", "abcdefgé", "abcdefgh\0a", "\u{7f}", "€", "abcdefgh€", "\0"]:
            kinds.push(other)
        for a in kinds:
            for b in kinds:
                if (a < b) != Choice.is_before(a, b) or (a > b) != Choice.is_before(b, a):
                    print("wrong order", [a, b])

        print(Parts.random(), Parts.cases(), Parts.slices(""), Parts.slices("aéa"), Parts.slices("banana bandana"))
        print(Parts.eaten("abcdefghi"), Parts.eaten("日本語テé"), Parts.eaten(",".join(kinds)), Parts.replaced(""), Parts.replaced("abc"), Parts.replaced("0123456789abcdefghi"), Parts.replaced("日本é語"))
        samples = ["", "a", "aéb", "日本語テキスト", "😀🎉😀", "e\u{301}x", "0123456789é0123456789ü0123456789日", "\u{7f}\u{80}\u{7ff}\u{800}\u{ffff}\u{10000}\u{10ffff}"]
        for text in samples:
            print(length(text), length(text.bytes()), length(text.utf16()), [text])
            joined = ""
            for i in range(length(text)):
                joined += to_text(text[i])
            reversed = ""
            for letter in text:
                reversed = to_text(letter) + reversed
            print(joined == text, [reversed], text.bytes().decode().or_default("?") == text, text.utf16().decode().or_default("?") == text)
            for start in range(-1, length(text) + 2):
                line = ""
                for end in range(-1, length(text) + 2):
                    line += text.slice(start, end) + "|"
                if length(text) < 8:
                    print(line)
            for i in range(length(text) + 1):
                copy = text
                copy.insert(i, "→")
                cut = text
                cut.truncate(i)
                if copy.find("→").or_default(-1) != i or cut != text.slice(0, i) or length(cut) != i:
                    print("wrong", i)
        print("wrong", Searches.random(), Searches.numbers())
        text = "ababababa"
        text.replace("aba", "é")
        print(text, length(text))
        text.replace("é", "")
        print(text, length(text))
        text.replace("b", "bb")
        print(text)
        text.replace("", "x")
        print(text)
        text.replace(text, text + text)
        print(text)
        text.append(text)
        print(text, "x".upper(), "straße".upper(), "ÀÉ".lower())
        text.insert(2, text)
        print(text)
        print("aéa".split("é"), "éé".split("é"), "é".split("aé"), "a b c".split(" "))
        print(" \t\n\r\u{b}\u{c}x\u{a0} ".trim() == "x\u{a0}", "   ".trim() == "", "\u{3000}".trim() == "")
        print(["\0\u{1}\u{1f}\u{7f}\u{80}\n\r\t\"\\{}'"], (char("\""), char("\\"), char("é"), char("\0")))
        print(",".join([string]), ",".join(["a"]), ", ".join(["é", "", "ü"]), "".join(["a", "b"]))
        print("b" > "a", "a" < "aa", "é" > "z", "😀" > "\u{ffff}", "Z" < "a", "" < "a", "a\0" > "a", "a" >= "a")
        print("日本".starts_with("日"), "日本".ends_with("本"), "日本".ends_with("x日本"), "日本".starts_with("日本語"))
        print(length("日本".bytes().decode(0, 3).or_default("?")), "日本".bytes().decode(0, 2), "日本".bytes().decode(3, 100), "日本".bytes().decode(5, 2), "abc".bytes().decode(-4, 2))
        bad = [[u8(0xc0), u8(0x80)], [u8(0xed), u8(0xa0), u8(0x80)], [u8(0xf4), u8(0x90), u8(0x80), u8(0x80)], [u8(0x80),], [u8(0xe2), u8(0x82)], [u8(0xff),], [u8(0xf0), u8(0x8f), u8(0xbf), u8(0xbf)], [u8(0xe0), u8(0x9f), u8(0xbf)], [u8(0xf4), u8(0x8f), u8(0xbf), u8(0xbf)]]
        for bytes in bad:
            print(bytes.decode())
        units = [[u16(0xd800),], [u16(0xdc00),], [u16(0xd800), u16(0x41)], [u16(0xd83d), u16(0xde00)], [u16(0xdc00), u16(0xd800)]]
        for list in units:
            print(list.decode())
        print("x".find("xx"), "aaab".find("ab"), "éab".find("b"), "ab".find("é"))
        numbers = ["0", "-0", "+5", "--5", " 7\n", "1_0", "1__0", "_1", "1_", "0x10", "٣", "9223372036854775807", "-9223372036854775808", "-9223372036854775809", "99999999999999999999999", "1 2", "", "-", "007", "1.0"]
        for number in numbers:
            print([number], number.to_int(), number.to_float())
        floats = ["1e308", "1e309", "-1e400", "1e-400", "4.9e-324", "2.4e-324", "1.", ".1", "1e", "1e+5", "1E5", "1e5_0", "inf", "nan", "1_000.5", "0.1e1", "1.7976931348623157e308", "1.7976931348623159e308", "1e99999999999999999999", "0e99999999999999999999", "123456789012345678901234567890"]
        for number in floats:
            print([number], number.to_float())

        # A part that nearly stands everywhere, and the last character of a text that grows.
        same = "a"
        for _ in range(19):
            same += same
        part = same.slice(0, 100000) + "b"
        print(same.find(part), (same + "b").find(part), (same + "bc").find(part + "c"), length((same + "b" + same).split(part)))
        growing = same + "é"
        for _ in range(20000):
            growing += "ü"
            if growing[length(growing) - 1] != char("ü"):
                print("lost")
        print(length(growing), growing[length(same)], growing[0])
        growing = growing.slice(1, length(growing) - 1)
        print(length(growing), growing[length(same) - 1], growing.find("é"), growing.ends_with("aéü"), growing.ends_with("üü"))
        growing = growing.slice(length(same) - 3, length(same) + 2)
        print(growing)

        # Parts of every size from every place are the texts that grow letter by letter, also as keys.
        for end in ["", "é"]:
            for size in range(20):
                text = "abcdefghijklmnopqrst".slice(0, size) + end
                for first in range(length(text) + 1):
                    grown = ""
                    for last in range(first, length(text) + 1):
                        part = text.slice(first, last)
                        places = [grown: last]
                        if part != grown or places.get(part).or_default(-1) != last or length(part) != last - first:
                            print("wrong part", [text], first, last)
                        line = text.slice(0, first) + "," + part + "," + text.slice(last, 20)
                        parts = [string]
                        for piece in line.split(","):
                            parts.push(piece)
                        if length(parts) != 3 or parts[1] != grown or parts[1] not in places or ",".join(parts) != line:
                            print("wrong pieces", [line], parts)
                        if last < length(text):
                            grown += to_text(text[last])
        counts = [0]
        print(Reader.count("abab", counts), Reader.count("äöüäö", counts), counts)
        rows = [[0, 1, 2], [1, 2, 0], [2, 0, 1]]
        for piece in ["", "a", "abab", "xbza", "äbc", "abcäöüabc", "xxxx", "zzx", "cabcabcabcabc"]:
            print(Reader.find(char("c"), piece), Reader.find(char("ö"), piece), Reader.back(text), Reader.grow(text), Reader.states(text, rows))
