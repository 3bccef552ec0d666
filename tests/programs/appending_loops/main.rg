# Loops that append to strings and lists, and whatever else they do with them.

from recurrences import Recurrences

Holder:
    public text = ""
    public items = [int]

    fill(count=int):
        for i in range(count):
            self.text += "ab"
            self.items.push(i)

# Its loop comes into the functions that make columns.
Columns:
    public left = [float]
    public right = [int]

    init(start=int, end=int):
        for _ in range(start, end):
            self.left.push(0.0)
            self.right.push(-1)

Main:
    columns(start=int, end=int) -> ([float], [int]):
        columns = Columns(start, end)
        columns.right.push(5)
        return columns.left, columns.right

    halves(list=[int]) -> ([int], [int]):
        even = [int]
        odd = [int]
        for i in range(length(list) / 2):
            even.push(list[i * 2])
            odd.push(list[i * 2 + 1])
        return even, odd

    # Each way ends with a push: one behind them does.
    signs(list=[int]) -> [int]:
        result = [int]
        for value in list:
            if value > 0:
                result.push(1)
            elif value < -9:
                result.push(value)
            else:
                result.push(0)
        return result

    # The same where the ways push to different lists, or lead into a loop and back.
    sorted_out(left=int, list=[int]) -> ([int], [int]):
        small = [int]
        large = [int]
        for value in list:
            if value < 5:
                small.push(value)
            else:
                large.push(value)
        small.push(-1)
        while left > 0:
            left -= 1
            small.push(left)
        return small, large

    # The row goes on growing while the other list has it.
    steps(count=int) -> [[int]]:
        row = [int]
        rows = [[int]]
        for i in range(count):
            row.push(i)
            rows.push(row)
            row.push(length(rows[i]))
        return rows

    pairs(count=int) -> [(int, float)]:
        pairs = [(1, 0.5)]
        for i in range(count):
            pairs.push((pairs[i][0] * 3 + i, float(i)))
            pairs.push(pairs[0])
        return pairs

    # Letter by letter; what is read may have longer characters, too.
    shifted(line=string, by=int) -> string:
        text = ""
        for letter in line:
            if letter == char("."):
                return text + "!"
            text += to_text(char(int(letter) + by))
        return text

    fences(count=int) -> string:
        text = ""
        for _ in range(count):
            text += "|"
            text += "--"
        return text

    # Every size that is written at once, one that is too long, one that is not ASCII.
    sizes(count=int) -> string:
        text = "sizes "
        for _ in range(count):
            text += "a"
            text += "bcd"
            text += "efghi"
            text += "jklmnop"
            text += "qrstuvwx"
        for _ in range(count):
            text += "123456789"
            text += "é"
            text += "."
        return text

    skipped(limit=int) -> string:
        text = ""
        i = 0
        while i < limit:
            i += 1
            if i % 3 == 0:
                continue
            if i == 20:
                break
            text += "xy"
        return text

    # Rows of rows: the inner loop and the outer one append to the same string.
    grid(rows=int, columns=int) -> string:
        text = "["
        for row in range(rows):
            for column in range(columns):
                if (row + column) % 2 == 0:
                    text += "#"
                else:
                    text += "."
            text += "/"
        return text

    # A copy keeps what the string was, and so does a constant.
    copies(count=int) -> [string]:
        found = [string]
        text = "start"
        for i in range(count):
            if i % 4 == 0:
                found.push(text)
            text += "+"
        copy = text
        for _ in range(count):
            text += "-"
        found.push(copy)
        found.push(text)
        found.push("start")
        return found

    until_long(limit=int) -> string:
        text = ""
        while length(text) < limit:
            text += "abc"
        return text

    squares(size=int) -> [int]:
        list = [int]
        for i in range(size):
            list.push(i * i)
            list.push(-i)
        return list

    narrow(size=int) -> ([u8], [i32], [float]):
        bytes = [u8]
        for i in range(size):
            bytes.push(u8(i * 37 % 256))
        numbers = [i32]
        for i in range(size):
            numbers.push(i32(i - 2))
        parts = [float]
        for i in range(size):
            parts.push(float(i) / 4.0)
        return (bytes, numbers, parts)

    doubled(list=[int]) -> [int]:
        result = [int]
        for value in list:
            if value % 5 == 0:
                continue
            result.push(value * 2)
        return result

    # The loop asks for the length of the very list, or reads its last element.
    grown(count=int) -> [int]:
        list = [1]
        while length(list) < count:
            list.push(length(list))
        for _ in range(count):
            list.push(list[length(list) - 1] + 1)
        return list

    # Two names for one list.
    append_all(most=int, source=[int], target=[int]):
        for i in range(most):
            if i < length(source):
                target.push(source[i] + 100)

    # A list that may be missing: the loop asks, or something before the loop did.
    perhaps(count=int, list=null([int])) -> int:
        known = list != null
        for i in range(count):
            if found := list:
                found.push(i)
        return count if known else -1

    nested(rows=int, columns=int) -> [int]:
        list = [int]
        for row in range(rows):
            for column in range(columns):
                list.push(row * column)
            list.push(-1)
        return list

    table(rows=int) -> [[int]]:
        result = [[int]]
        for row in range(rows):
            line = [int]
            for column in range(row):
                line.push(column)
            result.push(line)
        return result

    shared(count=int) -> int:
        holder = Holder()
        list = [int]
        holder.items = list
        sum = 0
        for i in range(count):
            list.push(i)
            sum += length(holder.items)
        return sum

    # The same in each round: what loops push into lists of every kind, and where a counter ends.
    repeated(start=int, end=int) -> (int, [bool], [i32], [int], [int]):
        truths = [true]
        numbers = [i32]
        minus = [int]
        words = [1, 2, 3]
        i = start
        while i < end:
            truths.push(false)
            i += 1
        for _ in range(start, end):
            numbers.push(i32(0))
        for _ in range(start, end):
            minus.push(-1)
        for _ in range(start, end):
            words.push(258)
        return (i, truths, numbers, minus, words)

    repeated_in(count=int, list=null([float])) -> int:
        if given := list:
            for _ in range(count):
                given.push(0.0)
            return length(given)
        return -1

    # More than a list reserves at once.
    long(count=int) -> [u8]:
        list = [u8(1), u8(2)]
        for _ in range(count):
            list.push(u8(7))
        return list

    # Reads what it appends to.
    sums(start=int, end=int, stop=int) -> [int]:
        row = [1]
        for i in range(start, end):
            row.push(row[length(row) - 1] + i)
            if i % 3 == 0:
                row.push(-row[0])
            if i == stop:
                fail("too far")
        return row

    until(limit=int, end=int) -> [u8]:
        row = [u8(2)]
        for _ in range(end):
            if int(row[length(row) - 1]) > limit:
                break
            row.push(row[length(row) - 1] * 2)
        return row

    # The text that is appended to, and others that share it, with characters of all sizes.
    letters(text=string) -> [string]:
        longer = text
        for _ in range(9):
            longer += to_text(text[0])
            longer += to_text(longer[length(longer) / 2])
            longer += f"{text[length(text) - 1]}{longer[0]}"
            longer += to_text(-length(longer))
            longer += to_text(u64(1) << 63)
        return [text, longer]

    # Digits are found from the last to the first, with letters of all sizes between them.
    numeral(number=int, base=int, start=string) -> string:
        text = start
        while number > 0:
            if length(text) % 4 == 3:
                text = "." + text
            if number % 7 == 5:
                text = to_text("aé✓"[number % 3]) + text
            text = to_text(number % base) + text
            number /= base
            if number == 12:
                return text + "!"
        return text

    # The text is used between the letters that it gets.
    fields(text=string) -> [string]:
        result = [string]
        field = ""
        i = 0
        while i < length(text):
            if text[i] == char(" "):
                result.push(field)
                field = ""
            elif text[i] == char("<"):
                field += "≤"
            elif text[i] == char("^") and i + 1 < length(text):
                i += 1
                field += to_text(text[i])
            else:
                field += to_text(text[i])
            i += 1
        result.push(field)
        return result

    # What stands before the test runs once more than the loop counts.
    powers(last=int) -> ([int], [int]):
        result = [int]
        i = 0
        while true:
            result.push(1 << i)
            if i < last:
                i += 1
            else:
                break
        fixed = [int]
        i = 0
        while true:
            fixed.push(i)
            if i < 5:
                i += 1
            else:
                break
        return result, fixed

    # How often all rounds push is known. Then so is what stands behind them.
    fixed_rounds(limit=int) -> ([int], [u8], int):
        sums = [7]
        bytes = [u8]
        for y in range(-1, 3):
            sums.push(y)
            for x in range(3):
                bytes.push(u8(x + length(sums)))
                sums.push(sums[length(sums) - 1] + sums[x])
            for _ in range(4, 2):
                sums.push(-1)
        left = [int]
        for y in range(4):
            for x in range(4):
                if x * y > limit:
                    return sums, bytes, length(left)
                left.push(x)
            left.push(y)
        return left, [u8], length(left)

    # The loops begin with as many elements as the last round has left.
    grown_again(rounds=int) -> int:
        sum = 0
        list = [int]
        for round in range(rounds):
            for i in range(3):
                for j in range(3):
                    list.push(i * j + round)
            sum = sum * 3 + length(list)
            if round % 3 == 1:
                list = [round, round]
        return sum + list[length(list) - 1]

    # The last element comes back as another one, also under the other name.
    replaced(at=int, rounds=int, list=[int], other=[int]) -> int:
        sum = 0
        for i in range(rounds):
            sum = sum * 3 % 100003 + list[at]
            last = other.pop()
            other.push(last * 3 % 101 + i)
            sum += list[at] * 7 + list[length(list) - 1]
        return sum

    # Each way appends one letter, but not always to the same text or an ASCII one.
    marked(other=char, numbers=[int]) -> string:
        marks = "odd:"
        held = marks
        rest = ""
        for number in numbers:
            if number & 1 == 1:
                marks += "1"
            else:
                marks += "0"
            if number > 9:
                marks += to_text(other)
            elif number < 0:
                marks += "-"
            else:
                marks += "+"
            if number % 3 == 0:
                rest += "a"
            else:
                marks += "b"
            if number == 7:
                rest += "é"
            else:
                rest += "e"
        return f"{marks} {rest} {held}"

    # What follows the last bit may be above or below, or the end of its type.
    bits(numbers=[int]) -> [int]:
        odd = 0
        even = 10
        results = [int]
        for number in numbers:
            odd += 1 if number & 1 == 1 else 0
            even = even if number & 1 == 1 else even - 1
            results.push(5 if number & 1 == 0 else 4)
            results.push(9223372036854775807 if number & 1 == 0 else -9223372036854775808)
            results.push(odd * 100 + even)
        return results

    padded(text=string, width=int, filler=string) -> string:
        copy = text
        while length(copy) < width:
            copy = filler + copy
        return copy + "|" + text

    # Two texts grow at once, from numbers of every length.
    listed(last=string, numbers=[int]) -> string:
        line = last
        sizes = "é"
        for number in numbers:
            line += to_text(number) + ", "
            if number >= 0:
                sizes += f"{number % 10}/{u64(-number)};"
        return line + sizes + last

    spaced(part=string, bytes=[u8]) -> string:
        copy = ""
        for letter in part:
            copy += to_text(letter)
            copy += "."
        for byte in bytes:
            copy += to_text(int(byte))
        return copy

    # The text grows by what is made of parts of it, which are read meanwhile.
    repeated_parts(line=string, rounds=int) -> string:
        text = line + "abc"
        for i in range(rounds):
            text += self.spaced(text.slice(i, i + 20), text.slice(i, i + 9).bytes())
            part = text.slice(i, i + 12)
            text += self.spaced(part, part.bytes())
        return text

    init(args=[string]):
        print(self.shifted("", 1), self.shifted("HAL", 1), self.shifted("yé✓z", 1))
        print(self.shifted("a line that is longer than the first buffer of a text, which has 63 bytes", 0))
        print(self.shifted("it ends. here", 1), length(self.shifted("{|}~", 1)))
        print(self.fences(0) + "|", self.fences(1), self.fences(12), length(self.fences(1000)))
        print(self.sizes(0), self.sizes(2), length(self.sizes(300)))
        print(self.skipped(-3) + "|", self.skipped(8), self.skipped(100))
        print(self.grid(0, 4), self.grid(3, 0), self.grid(4, 5), length(self.grid(60, 60)))
        print(self.copies(0), self.copies(9))
        print(self.until_long(0) + "|", self.until_long(10), length(self.until_long(1000)))
        print(self.squares(-5), self.squares(4), length(self.squares(3000)), self.squares(3000)[5998])
        print(self.narrow(0), self.narrow(9))
        print(self.doubled([int]), self.doubled([1, 5, 7, 10, 11]), length(self.doubled(self.squares(500))))
        print(self.grown(0), self.grown(6))

        one = [1, 2, 3]
        two = [9]
        self.append_all(5, one, two)
        self.append_all(8, one, one)
        print(one, two)

        print(self.perhaps(4), self.perhaps(3, two), two)
        print(self.nested(0, 3), self.nested(3, 0), self.nested(3, 4), length(self.nested(70, 70)))
        print(self.table(5), self.shared(20))

        holder = Holder()
        holder.fill(5)
        holder.fill(0)
        copy = holder.text
        holder.fill(3)
        print(copy, holder.text, holder.items)
        for bounds in [(0, 0), (3, 5), (5, 3), (-4, 3), (9223372036854775800, -9223372036854775800), (9223372036854775801, 9223372036854775807)]:
            print(self.repeated(bounds[0], bounds[1]))
            print(self.columns(bounds[0], bounds[1]))
        print(self.repeated_in(3, [1.5]), self.repeated_in(2, null([float])))
        long = self.long(17_000_000)
        print(length(long), long[0], long[16_999_999], long[17_000_001])
        print(self.halves([1, 2, 3, 4, 5]), self.steps(3), self.pairs(3))
        print(self.sums(0, 0, -1), self.sums(5, 1, -1), self.sums(-3, 9, 10), length(self.sums(0, 5000, -1)))
        print(self.signs([3, -3, -30, 0]), self.signs([int]), self.sorted_out(3, [1, 9, 4, 5]), self.sorted_out(0))
        print(self.until(100, 1000000), self.until(1, 9223372036854775807), self.until(300, 5))
        print(self.letters("ab"), self.letters("é→😀"))
        print(self.marked(char("*"), [7, 12, -3, -8, 3]), self.marked(char("→"), [10, 11, 9]), self.marked(char(" ")))
        print(self.bits([3, 4, -1, -2, 9223372036854775807]))
        for width in [0, 6, 9, 70, 200]:
            print(self.padded("é1", width, " "), self.padded("", width, "0"), self.padded(to_text(-1234567), width, "."))
        print(self.powers(0), self.powers(3))
        start = to_text(length(args))
        for base in [2, 3, 10, 100, 1000000]:
            print(self.numeral(9223372036854775807, base, start), self.numeral(base * 6, base, "✓"), self.numeral(-base, base, ""), start)
        print(self.fields(""), self.fields("one  two^ three é✓ <5 ^"), self.fields(f"a {self.numeral(9223372036854775807, 2, start)} b"))
        print(self.fixed_rounds(3), self.fixed_rounds(9))
        edges = [0, 9, 10, 99, 100, 999, 1000, 9999, 10000, 999999, 1000000, 99999999, 100000000, 9223372036854775807]
        for i in range(length(edges)):
            edges.push(-edges[i] - 1)
        print(self.listed(start, edges), self.listed("é"), length(self.listed("", self.squares(200))))
        Recurrences.show(length(args))
        row = [1, 2, 3]
        print(self.grown_again(length(args) + 7), self.replaced(length(args) + 2, 9, row, row), self.replaced(length(args) + 2, 9, row, [4]), row)
        print(self.repeated_parts(start, 1), self.repeated_parts("é, and more than fits into the text itself", 2))
