# Floats to decimal digits and back, exactly. Most numbers take a short way with plain floats; the
# others are compared as whole numbers of any length. Such a number is a count of parts and, behind
# it, its parts of 32 bits in words of 8 bytes, the lowest first.

BigNumber:
    size = 1400

extend Runtime:
    # A record of digits and a power of ten: the fewest digits that read back as `value`, among these
    # the nearest. The value is fraction * 2^exponent; `narrow` says that the next smaller float is
    # only half as far away.
    shortest_decimal(value=float, fraction=int, exponent=int, narrow=bool, single=bool) -> int:
        decimal = self.rt_memory_alloc(16)
        if single or not self.find_plain_decimal(value, decimal):
            self.find_exact_decimal(fraction, exponent, narrow, decimal)
        return decimal

    # Numbers of up to 15 digits: the first power of ten that makes the value whole, if dividing by
    # it gives the value back.
    find_plain_decimal(value=float, decimal=int) -> bool:
        power = 1.0
        for places in range(23):
            scaled = value * power
            if scaled >= 1e15:
                return false
            whole = floor(scaled + 0.5)
            if whole >= 1.0 and whole / power == value:
                Memory.store_64(decimal, int(whole))
                Memory.store_64(decimal + 8, -places)
                return true
            power = power * 10.0
        return false

    # Finds digit after digit of value / scale, and stops as soon as what is left, or what is missing
    # to the next digit, is less than half the way to the next float.
    find_exact_decimal(fraction=int, exponent=int, narrow=bool, decimal=int):
        value = self.new_big(fraction)
        scale = self.new_big(1)
        gap = self.new_big(1)
        self.shift_big(value, max(exponent, 0) + 2)
        self.shift_big(scale, max(-exponent, 0) + 2)
        self.shift_big(gap, max(exponent, 0) + 1)
        lower = self.copy_big(gap)
        if narrow:
            self.rt_memory_free(lower)
            lower = self.new_big(1)
            self.shift_big(lower, max(exponent, 0))

        even = fraction & 1 == 0
        places = self.estimate_places(fraction, exponent)
        if places > 0:
            self.raise_big(scale, places)
        else:
            self.raise_big(value, -places)
            self.raise_big(gap, -places)
            self.raise_big(lower, -places)
        if self.reaches(value, gap, scale, even):
            places += 1
        else:
            self.multiply_big(value, 10)
            self.multiply_big(gap, 10)
            self.multiply_big(lower, 10)

        digits = 0
        while true:
            digit = self.divide_big(value, scale)
            places -= 1
            order = self.compare_big(value, lower)
            low = order < 0 or order == 0 and even
            high = self.reaches(value, gap, scale, even)
            if low or high:
                if high and (not low or self.is_upper_half(value, scale, digit)):
                    digit += 1
                digits = digits * 10 + digit
                break
            digits = digits * 10 + digit
            self.multiply_big(value, 10)
            self.multiply_big(gap, 10)
            self.multiply_big(lower, 10)
        Memory.store_64(decimal, digits)
        Memory.store_64(decimal + 8, places)
        self.rt_memory_free(value)
        self.rt_memory_free(scale)
        self.rt_memory_free(gap)
        self.rt_memory_free(lower)

    # At most the number of digits before the point, and at most one too few.
    estimate_places(fraction=int, exponent=int) -> int:
        bits = exponent + (Machine.float_bits(float(fraction)) >> 52) - 1023
        return int(ceil(float(bits) * 0.30102999566398114 - 1e-10))

    # Does value + gap reach the scale? Equal counts when `even`.
    reaches(value=int, gap=int, scale=int, even=bool) -> bool:
        sum = self.copy_big(value)
        self.add_big(sum, gap)
        order = self.compare_big(sum, scale)
        self.rt_memory_free(sum)
        return order > 0 or order == 0 and even

    # Is the rest more than half of the scale, or just half behind an odd digit?
    is_upper_half(rest=int, scale=int, digit=int) -> bool:
        double = self.copy_big(rest)
        self.add_big(double, rest)
        order = self.compare_big(double, scale)
        self.rt_memory_free(double)
        return order > 0 or order == 0 and digit & 1 == 1

    new_big(value=int) -> int:
        big = self.rt_memory_alloc(BigNumber.size)
        Memory.store_64(big + 8, value & 0xffffffff)
        Memory.store_64(big + 16, value >> 32 & 0xffffffff)
        Memory.store_64(big, 2 if value >> 32 != 0 else 1)
        return big

    copy_big(big=int) -> int:
        copy = self.rt_memory_alloc(BigNumber.size)
        Memory.copy_memory(copy, big, 8 + Memory.load_i64(big) * 8)
        return copy

    # Stores a last part when it is not zero.
    extend_big(big=int, count=int, part=int):
        if part != 0:
            Memory.store_64(big + 8 + count * 8, part)
            Memory.store_64(big, count + 1)

    # By a factor below 2^31.
    multiply_big(big=int, factor=int):
        count = Memory.load_i64(big)
        carry = 0
        for i in range(1, count + 1):
            product = Memory.load_i64(big + i * 8) * factor + carry
            Memory.store_64(big + i * 8, product & 0xffffffff)
            carry = product >> 32
        self.extend_big(big, count, carry)

    # By a power of ten.
    raise_big(big=int, power=int):
        left = power
        while left >= 9:
            self.multiply_big(big, 1000000000)
            left -= 9
        while left > 0:
            self.multiply_big(big, 10)
            left -= 1

    # By a power of two.
    shift_big(big=int, power=int):
        parts = power / 32
        count = Memory.load_i64(big)
        if parts > 0:
            Memory.move_memory(big + 8 + parts * 8, big + 8, count * 8)
            Memory.fill_memory(big + 8, 0, parts * 8)
            Memory.store_64(big, count + parts)
        left = power % 32
        while left > 0:
            step = min(left, 30)
            self.multiply_big(big, 1 << step)
            left -= step

    add_big(big=int, other=int):
        count = Memory.load_i64(big)
        other_count = Memory.load_i64(other)
        while count < other_count:
            count += 1
            Memory.store_64(big + count * 8, 0)
        Memory.store_64(big, count)
        carry = 0
        for i in range(1, count + 1):
            sum = Memory.load_i64(big + i * 8) + carry
            if i <= other_count:
                sum += Memory.load_i64(other + i * 8)
            Memory.store_64(big + i * 8, sum & 0xffffffff)
            carry = sum >> 32
        self.extend_big(big, count, carry)

    compare_big(left=int, right=int) -> int:
        i = max(Memory.load_i64(left), Memory.load_i64(right))
        while i > 0:
            difference = self.part_of_big(left, i) - self.part_of_big(right, i)
            if difference != 0:
                return difference
            i -= 1
        return 0

    part_of_big(big=int, index=int) -> int:
        return Memory.load_i64(big + index * 8) if index <= Memory.load_i64(big) else 0

    # Takes `other` away as often as possible, which is less than ten times, and gives how often.
    divide_big(big=int, other=int) -> int:
        quotient = 0
        while self.compare_big(big, other) >= 0:
            borrow = 0
            for i in range(1, Memory.load_i64(big) + 1):
                part = Memory.load_i64(big + i * 8) - self.part_of_big(other, i) - borrow
                borrow = part >> 63 & 1
                Memory.store_64(big + i * 8, part & 0xffffffff)
            quotient += 1
        return quotient

    rt_string_parse_int(text=string, result=int) -> bool:
        parser = self.open_parser(text)
        negative = self.parse_sign(parser)
        value = 0
        valid = self.at_digit(parser)
        while valid and self.at_digit(parser):
            digit = self.next_digit(parser)
            if value > 922337203685477580 or value == 922337203685477580 and digit > 7:
                valid = negative and value == 922337203685477580 and digit == 8 and not self.at_digit(parser)
            value = value * 10 + digit
        valid = self.close_parser(parser) and valid
        if valid:
            Memory.store_64(result, -value if negative else value)
        return valid

    rt_string_parse_float(text=string, result=int) -> bool:
        parser = self.open_parser(text)
        negative = self.parse_sign(parser)
        decimal = self.new_big(0)
        digits = 0
        scale = 0
        valid = self.at_digit(parser)
        while self.at_digit(parser):
            digit = self.next_digit(parser)
            if self.take_digit(decimal, digits, digit):
                digits += 1
            elif digits > 0:
                scale += 1
        if valid and self.at_byte(parser, 46):
            self.skip_byte(parser)
            valid = self.at_digit(parser)
            while self.at_digit(parser):
                digit = self.next_digit(parser)
                if self.take_digit(decimal, digits, digit):
                    digits += 1
                if digits < 800:
                    scale -= 1
        if valid and (self.at_byte(parser, 101) or self.at_byte(parser, 69)):
            self.skip_byte(parser)
            below = self.parse_sign(parser)
            valid = self.at_digit(parser)
            exponent = 0
            while self.at_digit(parser):
                exponent = min(exponent * 10 + self.next_digit(parser), 100000000)
            scale += -exponent if below else exponent
        valid = self.close_parser(parser) and valid
        if valid:
            value = self.nearest_float(decimal, digits, scale)
            valid = self.is_finite(value)
            Memory.store_f64(result, -value if negative else value)
        self.rt_memory_free(decimal)
        return valid

    # Leading zeros count for nothing; of the digits behind the 799th only matters whether one of
    # them is not zero, which a last digit of 1 says.
    take_digit(decimal=int, digits=int, digit=int) -> bool:
        if digits == 0 and digit == 0:
            return false
        if digits >= 799:
            if digits == 799 and digit != 0:
                self.multiply_big(decimal, 10)
                self.add_small(decimal, 1)
                return true
            return false
        self.multiply_big(decimal, 10)
        self.add_small(decimal, digit)
        return true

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
        if digits <= 15 and abs(scale) <= 22:
            value = float(Memory.load_i64(decimal + 8) | self.part_of_big(decimal, 2) << 32)
            power = 1.0
            for _ in range(abs(scale)):
                power = power * 10.0
            return value * power if scale >= 0 else value / power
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

    # Was everything read?
    close_parser(parser=int) -> bool:
        complete = Memory.load_i64(parser) == Memory.load_i64(parser + TextParser.end)
        self.rt_memory_free(parser)
        return complete

    at_byte(parser=int, byte=int) -> bool:
        at = Memory.load_i64(parser)
        return at < Memory.load_i64(parser + TextParser.end) and Memory.load_u8(at) == byte

    skip_byte(parser=int):
        Memory.store_64(parser, Memory.load_i64(parser) + 1)

    at_digit(parser=int) -> bool:
        at = Memory.load_i64(parser)
        return at < Memory.load_i64(parser + TextParser.end) and self.is_digit(Memory.load_u8(at))

    is_digit(byte=int) -> bool:
        return byte >= 48 and byte <= 57

    next_digit(parser=int) -> int:
        at = Memory.load_i64(parser)
        digit = Memory.load_u8(at) - 48
        self.skip_byte(parser)
        if self.at_byte(parser, 95) and self.is_digit(Memory.load_u8(at + 2)):
            self.skip_byte(parser)
        return digit

    # True for a minus sign.
    parse_sign(parser=int) -> bool:
        negative = self.at_byte(parser, 45)
        if negative or self.at_byte(parser, 43):
            self.skip_byte(parser)
        return negative

TextParser:
    at = 0
    end = 8
    size = 16
