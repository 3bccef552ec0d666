# Numbers as text, and the arithmetic that processors lack.

extend Runtime:
    append_number(builder=int, value=int):
        if value < 0:
            self.append_byte(builder, 45)
            self.append_unsigned(builder, -value)
        else:
            self.append_unsigned(builder, value)

    # The digits are found from the last to the first.
    append_unsigned(builder=int, value=int):
        digits = 1
        rest = value
        if value < 0:
            rest = self.unsigned_tenth(value)
            digits = 2
        while rest >= 10:
            rest = rest / 10
            digits += 1
        at = self.extend_builder(builder, digits) + digits
        rest = value
        if value < 0:
            rest = self.unsigned_tenth(value)
            at -= 1
            Memory.store_8(at, 48 + value - rest * 10)
        while rest >= 10:
            next = rest / 10
            at -= 1
            Memory.store_8(at, 48 + rest - next * 10)
            rest = next
        Memory.store_8(at - 1, 48 + rest)

    unsigned_tenth(value=int) -> int:
        return int(u64(value) / 10)

    append_float(builder=int, value=float):
        bits = Machine.float_bits(value)
        if self.append_special(builder, value):
            return
        if bits < 0:
            self.append_byte(builder, 45)
        exponent = bits >> 52 & 0x7ff
        fraction = bits & 0xfffffffffffff
        if exponent != 0:
            fraction = fraction | 0x10000000000000
        else:
            exponent = 1
        narrow = fraction == 0x10000000000000 and exponent > 1
        decimal = self.shortest_decimal(abs(value), fraction, exponent - 1075, narrow, false)
        self.append_decimal(builder, decimal)

    append_float32(builder=int, value=f32):
        wide = float(value)
        bits = Machine.float_bits(wide)
        if self.append_special(builder, wide):
            return
        if bits < 0:
            self.append_byte(builder, 45)
        exponent = (bits >> 52 & 0x7ff) - 1023
        fraction = (bits & 0xfffffffffffff | 0x10000000000000) >> 29
        narrow = fraction == 0x800000 and exponent > -126
        if exponent < -126:
            fraction = fraction >> -126 - exponent
            exponent = -126
        decimal = self.shortest_decimal(abs(wide), fraction, exponent - 23, narrow, true)
        self.append_decimal(builder, decimal)

    # Writes what has no digits of its own.
    append_special(builder=int, value=float) -> bool:
        if value != value:
            self.append_text(builder, "nan")
        elif value == 0.0:
            self.append_text(builder, "-0.0" if Machine.float_bits(value) < 0 else "0.0")
        elif value - value != 0.0:
            self.append_text(builder, "inf" if value > 0.0 else "-inf")
        else:
            return false
        return true

    # Writes the digits of a decimal record: plainly from 1e-4 up to 1e16, else with an exponent.
    append_decimal(builder=int, decimal=int):
        digits = Memory.load_i64(decimal)
        scale = Memory.load_i64(decimal + 8)
        self.rt_memory_free(decimal)
        while digits % 10 == 0:
            digits = digits / 10
            scale += 1
        count = self.digit_count(digits)
        exponent = scale + count - 1
        if exponent < -4 or exponent >= 16:
            self.append_with_point(builder, digits, count, 1)
            self.append_byte(builder, 101)
            self.append_number(builder, exponent)
        elif exponent < 0:
            self.append_text(builder, "0.")
            for _ in range(-1 - exponent):
                self.append_byte(builder, 48)
            self.append_unsigned(builder, digits)
        elif scale >= 0:
            self.append_unsigned(builder, digits)
            for _ in range(scale):
                self.append_byte(builder, 48)
            self.append_text(builder, ".0")
        else:
            self.append_with_point(builder, digits, count, exponent + 1)

    append_with_point(builder=int, digits=int, count=int, before=int):
        power = 1
        for _ in range(count - before):
            power *= 10
        self.append_unsigned(builder, digits / power)
        if count > before:
            self.append_byte(builder, 46)
            rest = digits % power
            for _ in range(count - before - self.digit_count(rest)):
                self.append_byte(builder, 48)
            self.append_unsigned(builder, rest)

    digit_count(value=int) -> int:
        count = 1
        rest = value
        while rest >= 10:
            rest = rest / 10
            count += 1
        return count

    rt_float_mod(left=float, right=float) -> float:
        if right == 0.0 or left - left != 0.0 or right != right:
            return (left - left) / (right - right)
        if right - right != 0.0:
            return left if left == 0.0 or (left < 0.0) == (right < 0.0) else right
        rest = self.float_remainder(abs(left), abs(right))
        if left < 0.0:
            rest = -rest
        return rest + right if rest != 0.0 and (rest < 0.0) != (right < 0.0) else rest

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
