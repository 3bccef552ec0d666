# Numbers in texts.

extend Runtime:
    rt_string_parse_int(text=string, result=int) -> bool:
        start = self.rt_string_data(text)
        size = self.rt_string_byte_length(text)
        # Eight bytes can be read where the first one stands in the same page as the last.
        if size > 0 and size <= 8 and start & 4095 <= 4088:
            bytes = Memory.load_i64(start)
            negative = bytes & 255 == int(char("-")) and size > 1
            digits = (bytes ^ (0x303030303030302d if negative else 0x3030303030303030)) << (8 - size) * 8
            if (digits | digits + 0x7676767676767676) & -0x7f7f7f7f7f7f7f80 == 0:
                value = self.join_digits(digits)
                Memory.store_64(result, -value if negative else value)
                return true
        return self.parse_long_int(text, result)

    # The number that eight digits make, each in a byte, the first in the lowest one.
    join_digits(digits=int) -> int:
        pairs = digits * 10 + (digits >> 8)
        first = (pairs & 0xff000000ff) * 0xf424000000064
        second = (pairs >> 16 & 0xff000000ff) * 0x271000000001
        return first + second >> 32

    parse_long_int(text=string, result=int) -> bool:
        at = self.rt_string_data(text)
        end = at + self.rt_string_byte_length(text)
        while at < end and self.is_space(Memory.load_u8(at)):
            at += 1
        while at < end and self.is_space(Memory.load_u8(end - 1)):
            end -= 1
        negative = at < end and Memory.load_u8(at) == int(char("-"))
        if negative or at < end and Memory.load_u8(at) == int(char("+")):
            at += 1
        value = 0
        before = 0
        while at < end and value >= 0:
            byte = Memory.load_u8(at)
            at += 1
            if self.is_digit(byte):
                # The lowest number has no positive one: it becomes itself, and no digit follows it.
                digit = byte - int(char("0"))
                if value > 922337203685477580 or value == 922337203685477580 and digit > (8 if negative else 7):
                    return false
                value = value * 10 + digit
            elif byte != int(char("_")) or not self.is_digit(before) or at == end:
                return false
            before = byte
        if at < end or not self.is_digit(before):
            return false
        Memory.store_64(result, -value if negative else value)
        return true

    rt_string_parse_float(text=string, result=int) -> bool:
        parser = self.open_parser(text)
        negative = self.parse_sign(parser)
        start = Memory.load_i64(parser)
        number = self.scan_number(parser)
        valid = number.valid and self.at_end(parser)
        if valid:
            value = -1.0
            if number.complete:
                value = self.quick_float(number.digits, number.scale + number.exponent)
            if value < 0.0:
                Memory.store_64(parser, start)
                value = self.exact_float(parser, number.exponent)
            valid = self.is_finite(value)
            Memory.store_f64(result, -value if negative else value)
        self.rt_memory_free(parser)
        return valid

    # Digits, then a point with digits behind it, then an exponent; the last two may be missing.
    scan_number(parser=int) -> ScannedNumber:
        number = ScannedNumber()
        number.valid = self.at_digit(parser)
        while self.at_digit(parser):
            number.take(self.next_digit(parser), false)
        if number.valid and self.at_letter(parser, char(".")):
            self.skip_byte(parser)
            number.valid = self.at_digit(parser)
            while self.at_digit(parser):
                number.take(self.next_digit(parser), true)
        if number.valid and (self.at_letter(parser, char("e")) or self.at_letter(parser, char("E"))):
            self.skip_byte(parser)
            negative = self.parse_sign(parser)
            number.valid = self.at_digit(parser)
            while self.at_digit(parser):
                number.exponent = min(number.exponent * 10 + self.next_digit(parser), 100000000)
            if negative:
                number.exponent = -number.exponent
        return number

    # The float next to digits * 10^scale, or -1 where that takes exact arithmetic.
    quick_float(digits=int, scale=int) -> float:
        if digits == 0:
            return 0.0
        if digits < 0x20000000000000 and abs(scale) <= 22:
            power = 1.0
            for _ in range(abs(scale)):
                power = power * 10.0
            return float(digits) * power if scale >= 0 else float(digits) / power
        if abs(scale) > 280:
            return -1.0
        shift = 1085 - (Machine.float_bits(float(digits)) >> 52)
        while digits << shift > 0:
            shift += 1
        product = self.scale_up(self.power_of_ten(scale), digits << shift)

        # 54 bits count, the last of them for rounding. What lies below them must not be too close to
        # nothing, since the power is not exact.
        surplus = 10 if product < 0 else 9
        if product & (1 << surplus) - 1 == 0:
            return -1.0
        bits = product >> surplus & 0x3fffffffffffff
        return self.scale_float(float(bits + 1 >> 1), (scale * 1741647 >> 19) + 2 - shift + surplus)

    # Reads the digits once more, all of them. Of those behind the 800th only matters whether one of
    # them is not zero, which a last digit of 1 says.
    exact_float(parser=int, exponent=int) -> float:
        decimal = self.new_big(0)
        digits = 0
        scale = exponent
        behind_point = false
        rest = 0
        while self.at_digit(parser) or self.at_letter(parser, char(".")):
            if self.at_letter(parser, char(".")):
                self.skip_byte(parser)
                behind_point = true
            else:
                digit = self.next_digit(parser)
                if digits < 800:
                    self.multiply_big(decimal, 10)
                    self.add_small(decimal, digit)
                    digits += 1 if digits > 0 or digit > 0 else 0
                    scale -= 1 if behind_point else 0
                else:
                    rest = rest | digit
                    scale += 0 if behind_point else 1
        if rest != 0:
            self.multiply_big(decimal, 10)
            self.add_small(decimal, 1)
            digits += 1
            scale -= 1
        value = self.nearest_float(decimal, digits, scale)
        self.rt_memory_free(decimal)
        return value

    add_small(big=int, value=int):
        i = 1
        carry = value
        while carry != 0 and i <= Memory.load_i64(big):
            sum = Memory.load_i64(big + i * 8) + carry
            Memory.store_64(big + i * 8, sum & 0xffffffff)
            carry = sum >> 32
            i += 1
        self.extend_big(big, i - 1, carry)

    # The float next to decimal * 10^scale.
    nearest_float(decimal=int, digits=int, scale=int) -> float:
        if digits == 0 or digits + scale < -330:
            return 0.0
        if digits + scale > 310:
            return self.power_of_two(1024)
        value = self.copy_big(decimal)
        divisor = self.new_big(1)
        self.raise_big(value if scale > 0 else divisor, abs(scale))
        result = self.divide_to_float(value, divisor)
        self.rt_memory_free(value)
        self.rt_memory_free(divisor)
        return result

    # Finds the quotient bit by bit, as many as the float has at its size, and rounds to even.
    divide_to_float(value=int, divisor=int) -> float:
        exponent = self.bits_of_big(value) - self.bits_of_big(divisor)
        self.shift_big(divisor, max(exponent, 0))
        self.shift_big(value, max(-exponent, 0))
        if self.compare_big(value, divisor) < 0:
            self.multiply_big(value, 2)
            exponent -= 1
        bits = min(53, exponent + 1075)
        mantissa = 0
        for _ in range(bits):
            mantissa = mantissa * 2 + self.divide_big(value, divisor)
            self.multiply_big(value, 2)
        order = self.compare_big(value, divisor)
        if bits >= 0 and (order > 0 or order == 0 and mantissa & 1 == 1):
            mantissa += 1
        return self.scale_float(float(mantissa), exponent - bits + 1)

    bits_of_big(big=int) -> int:
        count = Memory.load_i64(big)
        while count > 1 and Memory.load_i64(big + count * 8) == 0:
            count -= 1
        last = Memory.load_i64(big + count * 8)
        return (count - 1) * 32 + (Machine.float_bits(float(last)) >> 52) - 1022

    # White space around a number is skipped, and so is one "_" between two digits.
    open_parser(text=string) -> int:
        parser = self.rt_memory_alloc(TextParser.size)
        at = self.rt_string_data(text)
        end = at + self.rt_string_byte_length(text)
        while at < end and self.is_space(Memory.load_u8(at)):
            at += 1
        while at < end and self.is_space(Memory.load_u8(end - 1)):
            end -= 1
        Memory.store_64(parser, at)
        Memory.store_64(parser + TextParser.end, end)
        return parser

    at_end(parser=int) -> bool:
        return Memory.load_i64(parser) == Memory.load_i64(parser + TextParser.end)

    at_letter(parser=int, letter=char) -> bool:
        at = Memory.load_i64(parser)
        return at < Memory.load_i64(parser + TextParser.end) and Memory.load_u8(at) == int(letter)

    skip_byte(parser=int):
        Memory.store_64(parser, Memory.load_i64(parser) + 1)

    at_digit(parser=int) -> bool:
        at = Memory.load_i64(parser)
        return at < Memory.load_i64(parser + TextParser.end) and self.is_digit(Memory.load_u8(at))

    is_digit(byte=int) -> bool:
        return byte >= int(char("0")) and byte <= int(char("9"))

    next_digit(parser=int) -> int:
        at = Memory.load_i64(parser)
        digit = Memory.load_u8(at) - int(char("0"))
        self.skip_byte(parser)
        if self.at_letter(parser, char("_")) and at + 2 < Memory.load_i64(parser + TextParser.end) and self.is_digit(Memory.load_u8(at + 2)):
            self.skip_byte(parser)
        return digit

    # True for a minus sign.
    parse_sign(parser=int) -> bool:
        negative = self.at_letter(parser, char("-"))
        if negative or self.at_letter(parser, char("+")):
            self.skip_byte(parser)
        return negative

TextParser:
    at = 0
    end = 8
    size = 16

# A number as it is read: its first 18 digits, the power of ten that they are multiplied by, and the
# exponent that was written.
ScannedNumber:
    public digits = 0
    public scale = 0
    public exponent = 0
    public complete = true
    public valid = false

    take(digit=int, behind_point=bool):
        if self.digits < 100000000000000000:
            self.digits = self.digits * 10 + digit
            self.scale -= 1 if behind_point else 0
        else:
            self.complete = self.complete and digit == 0
            self.scale += 0 if behind_point else 1
