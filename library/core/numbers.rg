# Numbers as text, and the arithmetic that processors lack.

extend Runtime:
    append_number(builder=int, value=int):
        if value < 0:
            self.append_letter(builder, char("-"))
        self.append_unsigned(builder, -value if value < 0 else value)

    number_size(value=int, negative=bool) -> int:
        return self.digit_count(-value if negative else value) + (1 if negative else 0)

    # `size` is that of `number_size`. Gives the address behind the number.
    write_number(place=int, value=int, negative=bool, size=int) -> int:
        if negative:
            Memory.store_8(place, int(char("-")))
        at = place + size
        left = size - (1 if negative else 0)
        rest = -value if negative else value
        while left > 8 and rest > 0:
            next = rest / 100000000
            at -= 8
            Memory.store_64(at, self.eight_digits(rest - next * 100000000) + 0x3030303030303030)
            left -= 8
            rest = next
        self.write_digits(at, rest, left)
        return place + size

    # Up to six digits and a sign as a word, the first in the lowest byte, and how many they are in the
    # highest byte; 0 for longer numbers. All steps are the same for all of them: no jump can be guessed wrong.
    short_number(value=int, negative=bool) -> int:
        number = -value if negative else value
        if number < 0 or number >= 1000000:
            return 0
        digits = self.eight_digits(number)
        first = digits | 0x100000000000000
        zeros = ((first ^ first - 1) & 0x0101010101010101) * 0x0101010101010101 >> 56
        letters = (digits | 0x3030303030303030) >> (zeros - 1) * 8
        if negative:
            return letters << 8 | int(char("-")) | 10 - zeros << 56
        return letters | 9 - zeros << 56

    # Halves a number of up to eight digits until each byte has one of them.
    eight_digits(number=int) -> int:
        high = number / 10000
        halves = high | number - high * 10000 << 32
        hundreds = halves * 10486 >> 20 & 0x7f0000007f
        pairs = hundreds | halves - hundreds * 100 << 16
        tens = pairs * 103 >> 10 & 0xf000f000f000f
        return tens | pairs - tens * 10 << 8

    # The same as `short_number`, in less time for numbers of few digits.
    rt_number_letters(value=int, negative=bool) -> int:
        if value >= 0 and value < 100:
            return self.two_digits(value)
        if value >= 0 and value < 10000:
            return self.four_digits(value)
        return self.short_number(value, negative)

    # For numbers from 100 to 9999.
    four_digits(value=int) -> int:
        hundreds = value * 5243 >> 19
        pairs = hundreds | value - hundreds * 100 << 16
        tens = pairs * 103 >> 10 & 0xf000f
        letters = (tens | pairs - tens * 10 << 8) + 0x30303030
        return letters >> 8 | 3 << 56 if value < 1000 else letters | 4 << 56

    # For numbers below 100.
    two_digits(value=int) -> int:
        tens = value * 103 >> 10
        pair = 0x3030 + tens + (value - tens * 10 << 8)
        return pair | 2 << 56 if tens > 0 else pair >> 8 | 1 << 56

    # Numbers below 0 stand for those from 2^63 on.
    append_unsigned(builder=int, value=int):
        count = self.digit_count(value)
        self.write_digits(self.extend_builder(builder, count) + count, value, count)

    digit_count(value=int) -> int:
        rest = value
        count = 1
        if value < 0:
            rest = self.unsigned_tenth(value)
            count = 2
        while rest >= 1000:
            rest = rest / 1000
            count += 3
        if rest >= 100:
            return count + 2
        return count + 1 if rest >= 10 else count

    unsigned_tenth(value=int) -> int:
        return int(u64(value) / 10)

    # Writes the last `count` digits in front of `end`, two at a time.
    write_digits(end=int, value=int, count=int):
        at = end
        start = end - count
        rest = value
        if value < 0:
            rest = self.unsigned_tenth(value)
            at -= 1
            Memory.store_8(at, int(char("0")) + value - rest * 10)
        while at - start >= 2:
            next = int(u64(rest) / 100)
            pair = rest - next * 100
            tens = pair * 103 >> 10
            at -= 2
            Memory.store_16(at, 0x3030 + tens + (pair - tens * 10 << 8))
            rest = next
        if at > start:
            Memory.store_8(start, int(char("0")) + rest % 10)

    # The result has the sign of the divisor, also when it is zero.
    rt_float_mod(left=float, right=float) -> float:
        if right == 0.0 or right != right or not self.is_finite(left):
            return Machine.float_from_bits(0x7ff8000000000000)
        rest = abs(left)
        if self.is_finite(right):
            rest = self.float_remainder(rest, abs(right))
        if rest != 0.0 and (left < 0.0) != (right < 0.0):
            rest = abs(right) - rest
        return -rest if right < 0.0 else rest

    # The exact remainder of positive numbers: the divisor is doubled up to the dividend, then taken
    # away on the way back.
    float_remainder(left=float, right=float) -> float:
        rest = left
        while rest >= right:
            step = right
            gap = (Machine.float_bits(rest) >> 52) - (Machine.float_bits(right) >> 52)
            if gap > 1 and Machine.float_bits(right) >> 52 > 0:
                step = Machine.float_from_bits(Machine.float_bits(right) + (gap - 1 << 52))
            while rest - step >= step:
                step = step * 2.0
            rest -= step
        return rest

    rt_int_pow(base=int, exponent=int) -> int:
        if exponent < 0:
            if base == 0:
                self.rt_fail_division(0)
            if base == -1:
                return -1 if exponent & 1 == 1 else 1
            return 1 if base == 1 else 0
        return self.power(base, exponent)

    rt_uint_pow(base=int, exponent=int) -> int:
        return self.power(base, exponent)

    power(base=int, exponent=int) -> int:
        result = 1
        square = base
        rest = exponent
        while rest != 0:
            if rest & 1 == 1:
                result *= square
            square *= square
            rest = rest >> 1 & 0x7fffffffffffffff
        return result
