# Texts for tables and reports: numbers with fixed decimals, columns of one width.

Texts:
    # The number with that many digits behind the point, rounded to the nearest; halves go away from
    # zero, as with round(...). Without digits there is no point.
    fixed(value=float, places=int) -> string:
        if places <= 3 and abs(value) < 4503599627370496.0:
            return _Short.text(value, max(places, 0))
        if not (value - value == 0.0):
            return to_text(value)
        wanted = max(places, 0)
        number = _Decimal()
        number.set(abs(value))
        digits = number.rounded(wanted)
        sign = "-" if value < 0.0 and max(digits) > 48 else ""
        whole = length(digits) - wanted
        text = digits.decode(0, whole).or_default("")
        if wanted == 0:
            return sign + text
        return f"{sign}{text}.{digits.decode(whole, length(digits)).or_default("")}"

    # The text at the left of a column of that many characters. One that is longer stays whole.
    left(text=string, width=int) -> string:
        return text + self.repeat(" ", width - length(text))

    # The text at the right.
    right(text=string, width=int) -> string:
        return self.repeat(" ", width - length(text)) + text

    repeat(text=string, count=int) -> string:
        result = ""
        for _ in range(count):
            result += text
        return result

# The parts of a float that is not negative: mantissa * 2**(exponent - 1075).
_Parts:
    mantissa(bits=int) -> int:
        return bits & 0xfffffffffffff | (0x10000000000000 if bits >> 52 > 0 else 0)

    exponent(bits=int) -> int:
        return max(bits >> 52, 1)

# Up to three places of a number below 2**52: a thousand times its mantissa has 63 bits.
_Short:
    text(value=float, places=int) -> string:
        bits = int(abs(value).bits())
        unit = [1, 10, 100, 1000; 4][places]
        halves = _Parts.mantissa(bits) * unit >> min(1074 - _Parts.exponent(bits), 63)
        number = halves + 1 >> 1
        sign = "-" if value < 0.0 and number > 0 else ""
        if places == 0:
            return f"{sign}{number}"
        rest = number % unit
        zeros = ""
        if places > 1 and rest * 10 < unit:
            zeros = "00" if places > 2 and rest < 10 else "0"
        return f"{sign}{number / unit}.{zeros}{rest}"

# The exact digits of a number. Every float has an end: n / 2**k is n * 5**k / 10**k.
_Decimal:
    groups = [int]  # of nine digits, the lowest first
    fraction = 0    # how many digits stand behind the point

    set(value=float):
        bits = int(value.bits())
        exponent = _Parts.exponent(bits) - 1075
        mantissa = _Parts.mantissa(bits)
        while exponent < 0 and mantissa & 1 == 0 and mantissa != 0:
            mantissa = mantissa >> 1
            exponent += 1
        self.groups = [mantissa % 1000000000, mantissa / 1000000000]
        if mantissa == 0:
            return
        factor = 2 if exponent > 0 else 5
        self.fraction = max(-exponent, 0)
        left = abs(exponent)
        while left > 0:
            step = min(left, 13)
            self.multiply(factor ** step)
            left -= step

    multiply(factor=int):
        carry = 0
        for i in range(length(self.groups)):
            product = self.groups[i] * factor + carry
            self.groups[i] = product % 1000000000
            carry = product / 1000000000
        if carry > 0:
            self.groups.push(carry)

    # The digits as ASCII codes, `places` of them behind the point and at least one before it.
    rounded(places=int) -> [u8]:
        digits = [u8]
        for group in self.groups:
            rest = group
            for _ in range(9):
                digits.push(u8(48 + rest % 10))
                rest = rest / 10
        while length(digits) <= self.fraction:
            digits.push(48)
        while length(digits) > self.fraction + 1 and digits[length(digits) - 1] == 48:
            digits.pop()
        digits.reverse()
        for _ in range(self.fraction, places):
            digits.push(48)
        goes_up = false
        for _ in range(places, self.fraction):
            goes_up = digits.pop() >= 53
        position = length(digits) - 1
        while goes_up and position >= 0:
            goes_up = digits[position] == 57
            digits[position] = 48 if goes_up else digits[position] + 1
            position -= 1
        if goes_up:
            digits.insert(0, 49)
        return digits
