# Many values at once, blocks of memory of every length, and what functions do before their frame.

foreign Memory("intrinsic"):
    data_address(values=[u8]) -> int
    copy_memory(to=int, source=int, count=int)
    move_memory(to=int, source=int, count=int)
    fill_memory(to=int, byte=int, count=int)

Blocks:
    fresh() -> [u8]:
        values = [u8]
        for i in range(600):
            values.push(u8(i))
        return values

    sum(values=[u8]) -> int:
        sum = 0
        for value in values:
            sum = (sum * 31 + int(value)) % 1000003
        return sum

    run(count=int):
        source = self.fresh()
        copied = self.fresh()
        Memory.copy_memory(Memory.data_address(copied) + 3, Memory.data_address(source) + 5, count)
        upwards = self.fresh()
        Memory.move_memory(Memory.data_address(upwards) + 3, Memory.data_address(upwards), count)
        downwards = self.fresh()
        Memory.move_memory(Memory.data_address(downwards), Memory.data_address(downwards) + 3, count)
        filled = self.fresh()
        Memory.fill_memory(Memory.data_address(filled) + 1, 0x1ab, count)
        print(count, self.sum(copied), self.sum(upwards), self.sum(downwards), self.sum(filled))

Values:
    # Numbers without signs and counted truths, some of them more than there are registers.
    taken(numbers=[int], flags=[bool]) -> string:
        a = numbers[0]
        b = numbers[1]
        c = numbers[2]
        hits = a
        misses = b
        rest = c
        for i, number in numbers.indexed():
            d = number - a
            e = abs(d)
            a = abs(b)
            b = abs(c - number)
            c = abs(number) ^ d
            hits += 1 if flags[i] else 0
            if flags[i] != flags[0]:
                misses += 1
            if flags[(i + 1) % 5]:
                rest += 1
            hits = hits * 3 + e + abs(hits)
        return f"{a} {b} {c} {hits} {misses} {rest}"

    # Thirty values that all live through divisions, shifts and a call.
    crowd(n=int, by=int) -> int:
        a = n + 1
        b = n * 3
        c = n ^ by
        d = a / by
        e = b % by
        f = c << (by & 7)
        g = n >> (by & 3)
        h = a * b
        i = h / (by + 1)
        j = h % 1000
        k = d + e
        l = f - g
        m = (a & 255) | 256
        o = k * l
        p = o / 7
        q = o % -by
        r = p << 2
        s = q >> (a & 3)
        t = r ^ s
        u = t + m
        v = u / by * by
        w = u - v
        x = min(w, a)
        y = max(x, b)
        z = self.mixed(a, 0.5, b, 1.5, c, 2.5, d, 3.5)
        first = a + b - c + d - e + f - g + h - i + j - k + l - m
        return first + o - p + q - r + s - t + u - v + w - x + y - z

    mixed(a=int, b=float, c=int, d=float, e=int, f=float, g=int, h=float) -> int:
        return a * 2 + c * 3 - e + g + int(b + d * 2.0 + f * 4.0 + h * 8.0)

    swapped(a=int, b=int, depth=int) -> int:
        if depth == 0:
            return a * 100 + b
        return self.swapped(b, a, depth - 1)

    # Returns before it has a frame, one way or the other.
    least(a=int, b=int, c=int) -> int:
        if b <= a:
            return b
        return self.least(a, b - 1, c) + c
    # Multiplies by neighbours of powers of two, also what calls keep.
    products(n=int, small=u8, middle=u32, depth=int) -> int:
        sum = n * 7 + n * 33 + n * 0x7fffffff + int(small * 31) + int(middle * 65537)
        if depth > 0:
            sum += self.products(n * 15, small * 17, middle * 9, depth - 1) * 31 + n * 257
        return sum - int(middle) * -31

    # Reads numbers with a sign from memory, and multiplies as addresses can.
    scaled(n=int, a=[i8], b=[i16], c=[i32]) -> int:
        sum = n * 24 + n * 40 * int(a[0]) + n * 9 + int(b[1]) * 72 + int(c[1]) * 3 + int(c[0] * 5)
        return (sum + int(a[1]) * 8) * (int(b[0]) + n * 2) + n * 4 - n * -48

    # The end of the second loop gives the next round its number, also behind a list that grew.
    multiply(by=int, digits=[int]):
        carry = 0
        for i in range(length(digits)):
            product = digits[i] * by + carry
            digits[i] = product % 10
            carry = product / 10
        while carry > 0:
            digits.push(carry % 10)
            carry /= 10

    half(value=float, times=int) -> float:
        if times != 0:
            return self.half(value, times - 1) / 2.0
        return value

    # Pairs with and without bits in common: in registers, in lists, and more than there are registers.
    common(n=int, numbers=[int], words=[u32]) -> string:
        a = n
        b = n << 40
        c = ~n
        d = 1
        e = 2
        f = 3
        g = 5
        h = 7
        k = 11
        word = u32(n & 0xffff_ffff)
        hits = 0
        for i, number in numbers.indexed():
            if a & b == 0:
                d += c
            if numbers[i] & c != 0:
                e += a
            if c & numbers[0] == 0:
                f += b
            if word & words[i] == u32(0):
                g += 1
            if words[i] & words[0] != u32(0):
                h += 3
            k += i if d & e == 0 else f
            if number & 1 << i + 30 != 0:
                hits += 1
            if f & g == 0 or h & k == 0:
                hits += 10
            a = a * 5 + number
            b = b ^ h << 33
            c = c - k
            word = word << 1 ^ u32(i)
        both = a & c
        return f"{a} {b} {c} {d} {e} {f} {g} {h} {k} {word} {hits} {both == 0} {both}"

    # Sums and products of 32 bits leave something above them in a register, masks and shifts do not.
    widened(a=u32, b=u32, count=u32) -> [int]:
        values = [int(a + b), int(a - b), int(a * b), int(a + b ^ b), int(a + b | b), int(a + b & b)]
        values.push(int((a + b) << count))
        values.push(int((a + b) >> count))
        values.push(int(i32(a + b) >> i32(count)))
        values.push(int(u16(a + b) ^ u16(b)))
        values.push(int(u8(a + b) & u8(b)))
        values.push(int(u64(a + b ^ a) * u64(3)))
        return values

    masks(n=int, small=u8, middle=i16) -> string:
        text = ""
        if n & 0x80 < 0:
            text += "never"
        if n & 0x80 != 0:
            text += "a"
        if n & 0x100 == 0:
            text += "b"
        if n & -65536 != 0:
            text += "c"
        if small & 0xc0 == u8(0):
            text += "d"
        if middle & -32768 != i16(0):
            text += "e"
        if small < u8(200):
            text += "f"
        if middle < i16(-5):
            text += "g"
        return text

    twice(n=int) -> int:
        return n + n

    # One bit of the first result is looked at only after the second call.
    late_test(n=int, wanted=bool) -> int:
        flag = self.twice(n) & 4
        other = self.twice(n + 1)
        if wanted:
            if flag != 0:
                return other
        return -other

    # Each line reads the values before it several times.
    mixed_bits(values=[u32]) -> int:
        a = values[0]
        b = values[1]
        c = values[2]
        a = (a ^ b | c) ^ (a ^ c | b) ^ (a | b ^ 7)
        b = (b ^ c | a) ^ (b & a | c) ^ (b | c ^ 9)
        c = (c & a | b) ^ (c ^ b | a) ^ (c | a ^ 5)
        a = (a ^ b | c) ^ (a ^ c | b) ^ (a | b ^ 7)
        b = (b ^ c | a) ^ (b & a | c) ^ (b | c ^ 9)
        c = (c & a | b) ^ (c ^ b | a) ^ (c | a ^ 5)
        a = (a ^ b | c) ^ (a ^ c | b) ^ (a | b ^ 7)
        b = (b ^ c | a) ^ (b & a | c) ^ (b | c ^ 9)
        c = (c & a | b) ^ (c ^ b | a) ^ (c | a ^ 5)
        a = (a ^ b | c) ^ (a ^ c | b) ^ (a | b ^ 7)
        b = (b ^ c | a) ^ (b & a | c) ^ (b | c ^ 9)
        c = (c & a | b) ^ (c ^ b | a) ^ (c | a ^ 5)
        a = (a ^ b | c) ^ (a ^ c | b) ^ (a | b ^ 7)
        b = (b ^ c | a) ^ (b & a | c) ^ (b | c ^ 9)
        c = (c & a | b) ^ (c ^ b | a) ^ (c | a ^ 5)
        a = (a ^ b | c) ^ (a ^ c | b) ^ (a | b ^ 7)
        b = (b ^ c | a) ^ (b & a | c) ^ (b | c ^ 9)
        c = (c & a | b) ^ (c ^ b | a) ^ (c | a ^ 5)
        a = (a ^ b | c) ^ (a ^ c | b) ^ (a | b ^ 7)
        b = (b ^ c | a) ^ (b & a | c) ^ (b | c ^ 9)
        c = (c & a | b) ^ (c ^ b | a) ^ (c | a ^ 5)
        a = (a ^ b | c) ^ (a ^ c | b) ^ (a | b ^ 7)
        b = (b ^ c | a) ^ (b & a | c) ^ (b | c ^ 9)
        c = (c & a | b) ^ (c ^ b | a) ^ (c | a ^ 5)
        a = (a ^ b | c) ^ (a ^ c | b) ^ (a | b ^ 7)
        b = (b ^ c | a) ^ (b & a | c) ^ (b | c ^ 9)
        c = (c & a | b) ^ (c ^ b | a) ^ (c | a ^ 5)
        a = (a ^ b | c) ^ (a ^ c | b) ^ (a | b ^ 7)
        b = (b ^ c | a) ^ (b & a | c) ^ (b | c ^ 9)
        c = (c & a | b) ^ (c ^ b | a) ^ (c | a ^ 5)
        return int(a) + int(b) + int(c)

# Shifts that turn a number, and some that only look like it.
Turns:
    narrow(x=u32) -> u32:
        a = x >> 7 | x << 25
        b = a << 1 | a >> 31
        c = (b >> 31) + (b << 1)
        d = c << 13 ^ c >> 19
        # Somebody else needs one of the shifts, or the counts do not fit.
        e = d >> 5
        f = (e | d << 27) ^ e
        return f ^ (f >> 9 | f << 22) ^ (f >> 16 | a << 16)
    wide(x=u64) -> u64:
        a = x >> 63 | x << 1
        b = a << 63 | a >> 1
        c = b >> 32 | b << 32
        return c ^ (c << 20 | c >> 43) + (c >> 11 ^ c << 53)
    short(x=u16) -> u16:
        return (x >> 3 | x << 13) ^ (x << 1 | x >> 15)
    signed(x=int) -> int:
        return (x >> 7 | x << 57) ^ (x << 8 | x >> 56)
    # By counts that are not known before. Without a single bit to turn by, "^" and "+" join other values.
    narrow_by(x=u32, n=int) -> u32:
        a = x << n | x >> 32 - n
        b = a << 64 - n | a >> n
        c = (x << n ^ x >> 32 - n) + (a << n) + (a >> 32 - n)
        d = b << n | b >> 31 - n
        e = u32(n & 31)
        return (a ^ c << e | c >> 32 - e) ^ (d << e | d >> 32 - e) + (b >> 32 - e | c << e)
    wide_by(x=u64, n=int) -> u64:
        a = x << n | x >> 64 - n
        b = a << 32 - n | a >> n
        return (a >> n | a << 64 - n) ^ (b << 0 - n | b >> n) ^ (a >> 64 - n ^ a << n)
    mixed(n=int) -> u32:
        state = u32(n)
        for i in range(n & 31):
            state = (state >> 3 | state << 29) + u32(i)
            state ^= state >> 11 | state << 21
        return state

Sheet:
    public cells = [0; 2]
    public mark = 0

# With these many values the sum has to find the second part of an address, too.
Sheets:
    sheet = Sheet()
    other = Sheet()
    sheets = [Sheet(),]
    change(depth=int, page=Sheet) -> Sheet:
        limit = depth * 3
        sum = limit + page.mark
        if depth <= 0:
            return page
        self.other.mark += self.sheets[0].mark
        self.sheet = self.keep(depth - 1, self.other, self.sheet)
        if 1 > limit:
            print("never")
        page.mark = sum
        return page
    keep(depth=int, page=Sheet, old=Sheet) -> Sheet:
        if depth <= 0:
            return old
        self.other = self.change(depth - 1, page)
        return self.change(depth - 1, self.other)

# Rows that a loop needs only behind a choice: a missing one does no harm when the loop ends before.
Rows:
    mark(y=int, last=int, rows=[[int]], marks=[[int]]) -> int:
        count = 0
        for x in range(1, 4):
            sum = rows[0][x - 1] + rows[0][x] + rows[0][x + 1]
            if sum == last:
                break
            if sum > 9 or rows[1][x] == 2:
                count += sum
            marks[y][x] = count
        return count
    neighbours(y=int, rows=[[int]], marks=[[int]]) -> int:
        sum = 0
        for x in range(1, 4):
            count = rows[y - 1][x - 1] + rows[y - 1][x] + rows[y - 1][x + 1] + rows[y][x - 1] + rows[y][x + 1]
            marks[y][x] = 1 if count == 18 or count > 20 and rows[y][x] == 3 else 0
            sum += count
        return sum

# Truth values are counted where they stand.
Truths:
    flags = [bool]
    on = true
    counted = 0
    count(i=int, also=bool, number=u32, flags=[bool]) -> int:
        sum = i + (1 if flags[i] else 0) + (1 if also else 0)
        number += u32(1) if flags[i + 1] else u32(0)
        number += u32(1) if not also else u32(0)
        return sum * 100 + int(number) + ((1 if also else 0) + (1 if flags[i] else 0)) * 10000
    # With few registers left.
    columns(n=int, rows=[[bool]], counts=[int]) -> int:
        v1 = n + 1
        v2 = n + 2
        h = i32(n)
        for i in range(5):
            for j in range(3):
                counts[i % 5] += -1 if rows[j][i] or v2 != -1 else 0
                v1 += 1 if rows[j][i] else 0
            self.on = not self.on
        return n + v1 * 2 + v2 * 3 + int(h) + self.counted + counts[0] * 3 + counts[1] + counts[2] * 5 + counts[3] + counts[4]
    around(size=int) -> [int]:
        counts = [int]
        for y in range(1, size - 1):
            for x in range(1, size - 1):
                sum = 0
                for down in range(-1, 2):
                    for right in range(-1, 2):
                        sum += 1 if self.flags[(y + down) * size + x + right] else 0
                alive = sum == 3 or sum == 4 and self.flags[y * size + x]
                counts.push(sum * 10 + (1 if alive else 0))
        return counts
    init():
        for i in range(36):
            self.flags.push(i * i % 7 < 3)

# Ways behind branches that do nothing but give a number.
Ways:
    kind(n=int) -> int:
        if n < 10:
            return 0
        if n < 20 or n == 77:
            return 1
        if n == 30:
            return 2
        return 3 if n == 40 else 4

    # Other ways still need the number that was there before.
    run(numbers=[int]) -> int:
        state = 5
        last = -1
        sum = 0
        for n in numbers:
            before = state
            if n < 10:
                state = 1
            elif n < 20:
                state = 2
                last = 3
            elif n == 30:
                last = 9
            elif n == 40:
                state = before * 2 + last
            sum = sum * 3 + state * 5 + last + before + self.kind(n)
        return sum

# The smallest and the largest of three, of which one comes from the round before.
Extremes:
    least(before=[int], row=[int]) -> int:
        for j in range(length(row) - 1):
            row[j + 1] = min(row[j] + 1, before[j + 1] + 1, before[j] + (0 if before[j] == row[j] else 1))
        return row[length(row) - 1]

    # Not all of the same kind, and of short and unsigned numbers.
    mixed(values=[int]) -> int:
        a = 5
        b = 9
        c = u64(3)
        d = i8(7)
        seen = 0
        for value in values:
            a = max(min(a + 1, value), value - 3, seen)
            b = max(b - 2, value, seen)
            c = min(c + 1, u64(value), u64(value) * 3)
            d = max(d - 1, i8(value % 100), i8(value % 7))
            seen = min(a, b, value)
        return a + b * 3 + int(c % 1000) * 5 + int(d) * 7 + seen * 11
# Numbers that are put together from bytes, in both orders and at odd places.
Reader:
    bytes = [u8]
    at = 1
    little(i=int) -> u32:
        return u32(self.bytes[i]) | u32(self.bytes[i + 1]) << 8 | u32(self.bytes[i + 2]) << 16 | u32(self.bytes[i + 3]) << 24
    big(i=int) -> u32:
        return u32(self.bytes[i]) << 24 | u32(self.bytes[i + 1]) << 16 | u32(self.bytes[i + 2]) << 8 | u32(self.bytes[i + 3])
    short(i=int) -> int:
        return int(self.bytes[i]) + int(self.bytes[i + 1]) * 256
    long(i=int) -> u64:
        value = u64(0)
        for k in range(8):
            value = value | u64(self.bytes[i + k]) << u64(8 * k)
        return value
    wide(i=int) -> int:
        return int(self.bytes[i + 3]) | int(self.bytes[i + 2]) << 8 | int(self.bytes[i + 1]) << 16 | int(self.bytes[i]) << 24
    # No number: a byte is missing, comes twice, or changes on the way.
    gap(i=int) -> u32:
        return u32(self.bytes[i]) | u32(self.bytes[i + 2]) << 8 | u32(self.bytes[i + 1]) << 16 | u32(self.bytes[i + 3]) << 24
    twice(i=int) -> u32:
        return u32(self.bytes[i]) | u32(self.bytes[i]) << 8 | u32(self.bytes[i + 1]) << 16 | u32(self.bytes[i + 2]) << 24
    changed(i=int) -> u32:
        a = u32(self.bytes[i])
        self.bytes[i + 1] += 1
        return a | u32(self.bytes[i + 1]) << 8 | u32(self.bytes[i + 2]) << 16 | u32(self.bytes[i + 3]) << 24
    changed_before(i=int) -> u32:
        b = u32(self.bytes[i + 1]) << 8 | u32(self.bytes[i + 2]) << 16 | u32(self.bytes[i + 3]) << 24
        self.bytes[i + 2] += 1
        return b | u32(self.bytes[i])

# So many values that the test at the end of a round needs a register for its memory, too.
Crowd:
    mixed(given=[int]) -> int:
        s = 1
        xs = [float]
        ys = [int]
        for round in range(3):
            s += round
            for i in given:
                if s % 17 == 3:
                    xs.push(float(s + s + s))
                ys.push(i + s)
                xs.push(float(i + 1))
                xs.push(float(s))
                s += i
        for value in xs:
            s = s * 31 + int(value)
        for value in ys:
            s = s * 31 + value
        return s * 100 + length(xs)

# How results compare with 0, also those that wrapped around.
Results:
    left = 3
    small = u8(254)

    sum(a=int, b=int) -> string:
        less = "less" if a + b < 0 else "-"
        least = "least" if a - b >= 0 else "-"
        if a + b <= 0:
            less += " or none"
        if a - b > 0:
            least += " or more"
        return less + " " + least

    short(a=i32, b=i32) -> int:
        found = 0
        if a + b < 0:
            found += 1
        if a * 2 == 0:
            found += 2
        if a >> 3 != 0:
            found += 4
        if (a & b) > 0:
            found += 8
        return found

    # The last one of each is told apart from the others.
    take() -> string:
        self.left -= 1
        if self.left == 0:
            return "last"
        self.small += 1
        if self.small != 0:
            return "more"
        return "around"

# Ends the program at the last row, before anybody may read what stands behind the rows.
Shelves:
    rows = [[float]; 11]
    behind = 12345

    walk(numbers=[float], weights=[float]):
        total = 0.0
        for j in range(length(numbers)):
            sum = self.rows[j][0]
            for k in range(length(weights)):
                sum += numbers[k * 16 + j] * weights[k]
            if j + 1 >= 11:
                print(total, self.behind)
                exit(0)
            total += sum

    init():
        for i in range(11):
            self.rows[i] = [float(i)]

Weight:
    public marks = [0.0; 16]

# One address needs the product of an index, and others multiply it themselves.
Weights:
    all = [Weight]
    others = [Weight]

    sum(n=int, line=[float; 16]) -> int:
        s = n * 7
        for i in range(2):
            if int(line[i]) > length(self.all):
                line[n % 16] = float(int(line[n % 16]) % 999)
        s = (s * 31 + int(line[n % 16])) % 1000003
        for i in range(s % 5):
            line[(s + i) % 16] += 2.0
            if s % 3 == i:
                line[n % 16] += 1.0
        s = (s * 31 + int(line[n % 16])) % 1000003
        for weight in self.all:
            s = (s * 3 + int(weight.marks[2])) % 1000003
            if s % 7 == 0:
                break
            s = (s * 3 + int(line[n % 16])) % 1000003
        s = (s * 31 + int(self.others[2].marks[n % 16])) % 1000003
        s = (s * 31 + int(self.all[n % 3].marks[n % 16])) % 1000003
        return (s * 31 + int(line[n % 16])) % 1000003

    show(n=int):
        for i in range(3):
            weight = Weight()
            for k in range(16):
                weight.marks[k] = float(i * k)
            self.all.push(weight)
            self.others.push(weight)
        print(self.sum(n + 3, self.all[1].marks))
        print(self.sum(n + 19, self.all[2].marks))

Main:
    on = true
    counted = 0

    # A way into a loop and one to its next round store to the same element.
    last_stored(n=int, row=[int]) -> int:
        i = 0
        if n > 3:
            row[0] = 1
        while i < row[1] + n:
            i += row[2]
            row[0] = 2
        return i * 10 + row[0]

    # Counts truth values beside an operand in memory.
    elements(n=int, flags=[bool], counts=[int]) -> int:
        v1 = n + 1
        v2 = n + 2
        v3 = n + 3
        h = i32(n)
        for i in range(5):
            for j in range(3):
                counts[i % 5] += 1 if flags[j] else 0
                v1 += 1 if flags[0] else 2
            self.on = not self.on
        return n + v1 * 2 + v2 * 3 + v3 * 4 + int(h) + self.counted + counts[0] * 3 + counts[1] + counts[2] * 5 + counts[3] + counts[4]

    init(args=[string]):
        for count in [0, 1, 7, 8, 9, 64, 255, 256, 300, 511]:
            Blocks().run(count)
        for n in [-9, 0, 5, 123456789]:
            print(Values().crowd(n, 1), Values().crowd(n, 3), Values().crowd(n, 10))
        print(Values().taken([3, -4, -9223372036854775807 - 1, 0, 9], [true, false, false, true, true]))
        print(self.last_stored(2, [5, 7, 2]), self.last_stored(4, [5, -4, 2]), self.last_stored(4, [5, 7, 2]))
        print(Values().swapped(1, 2, 4), Values().swapped(1, 2, 5))
        print(Values().least(3, 7, 10), Values().least(7, 3, 10), Values().half(12.0, 3))
        for n in [0, 1, -3, 1 << 60]:
            print(Values().scaled(n, [i8(-128), i8(127)], [i16(-32768), i16(-1)], [i32(-2147483647), i32(-5)]))
        print(Values().products(3, 4, 5, 0), Values().products(-7, 200, 4000000000, 3))
        digits = [1]
        for n in range(2, 30):
            Values().multiply(n, digits)
        print(digits)
        for n in [0, 0x80, 0x100, 0x1ff, -1]:
            print(n, Values().masks(n, u8(n), i16(n)), Values().masks(n << 8, u8(199 + n), i16(n << 8)))
        for n in [0, 1, 1 << 31, -1]:
            print(Values().common(n, [1 << 31, 1 << 63, -1, 0, 1 << 32], [u32(1 << 31), 0, 5, u32(1 << 31), 0xffff_ffff]))
        for b in [u32(1), u32(0x8000_0000), u32(0xffff_ffff)]:
            print(Values().widened(0xffff_ff81, b, 0), Values().widened(b, 0x9234_5678, 4))
        print(Values().late_test(1, true), Values().late_test(2, true), Values().late_test(3, false))
        wide = float(0xffff_fff0 + length(args))
        print(u32(wide), u64(wide * 3.0e9), int(-wide * 2.0e9), i16(-wide / 2.0e5), float(u64(wide * 4.0e9)))
        print(int(wide * 1e30), int(-wide * 1e30), int((wide - wide) / (wide - wide)), int(f32(wide) * f32(1e20)))
        print(Values().mixed_bits([u32(0xf1234567), u32(0x89abcdef), 77]))
        for n in [0, 1, -1, 0x89abcdef, 0x0123456789abcdef, -0x7654321]:
            print(Turns.narrow(u32(n)), Turns.wide(u64(n)), Turns.short(u16(n)), Turns.signed(n), Turns.mixed(n))
        for n in [0, 1, 31, 32, 45, 64, -3]:
            print(Turns.narrow_by(0x89abcdef, n), Turns.wide_by(0x0123456789abcdef, n))
        rows = [[2, 3, 4, 5, 6], [1, 2, 3, 4, 5]]
        marks = [[0, 0, 0, 0, 0], [0, 0, 0, 0, 0]]
        print(Rows.mark(0, 0, rows, marks), Rows.mark(1, 12, rows, marks), Rows.mark(2, 9, rows, marks), marks)
        print(Rows.neighbours(1, rows, marks), marks, Rows.neighbours(1, rows, rows), rows)
        sheets = Sheets()
        sheet = sheets.keep(2, Sheet(), Sheet())
        print(sheet.mark, sheets.other.mark)
        sheet = sheets.keep(2, Sheet(), Sheet())
        print(sheet.mark, sheets.other.mark)
        truths = Truths()
        print(truths.count(0, true, 7, truths.flags), truths.count(3, false, 0xffff_ffff, truths.flags), truths.around(6))
        known = [[true, false, true, false, true], [false, false, true, true, true], [false, true, false, true, true]]
        for n in [0, -3, 70000]:
            print(self.elements(n, known[0], [1, 2, 3, 4, 5]), truths.columns(n, known, [1, 2, 3, 4, 5]))
        print(Ways().run([1, 15, 40, 30, 40, 7, 77, 50, 40, 12, 50, 40]), Ways().run([40, 40, 30, 30, 40, 3]))
        row = [7, 0, 0, 0, 0, 0]
        print(Extremes.least([3, 9, 4, -9223372036854775807, 5, 5], row), row)
        print(Extremes.mixed([4, -3, 90, 12, -70, 8, 8, 15]), Extremes.mixed([9223372036854775800, 1]), Extremes.mixed([int]))
        reader = Reader()
        for i in range(40):
            reader.bytes.push(u8(i * 37 + 200 & 255))
        sum = u32(0)
        for i in range(0, 29):
            sum = sum * 31 + reader.little(i) ^ reader.big(i + 1)
            sum += u32(reader.short(i) & 0xffff) + u32(reader.wide(i) & 0xffffffff) + u32(reader.long(i) >> 32)
        print(sum, reader.little(3), reader.big(3), reader.short(5), reader.long(7), reader.wide(30))
        print(reader.gap(2), reader.twice(3), reader.changed(4), reader.changed_before(4), reader.little(36), reader.big(35))
        results = Results()
        for pair in [(9223372036854775807, 1), (-9223372036854775807 - 1, 1), (5, -5), (-4, -4), (0, 0)]:
            print(results.sum(pair[0], pair[1]), results.short(i32(pair[0]), i32(pair[1])))
        print(results.short(i32(2147483647), i32(1)), results.take(), results.take(), results.take(), results.take())
        for size in range(3, 6):
            given = [int]
            for i in range(size):
                given.push(i)
            print(Crowd.mixed(given))
        Weights().show(length(args))
        numbers = [float]
        for i in range(64 + length(args)):
            numbers.push(float(i))
        Shelves().walk(numbers, [1.0, 2.0, 0.5])
