# Floats as texts: the fewest digits that read back as the same number, among these the nearest.

# Digits and a power of ten that they are multiplied by.
Decimal:
    digits = 0
    exponent = 0

    init(digits=int, exponent=int):
        self.digits = digits
        self.exponent = exponent

extend Runtime:
    append_float(builder=int, value=float):
        if self.append_special(builder, value):
            return
        bits = Machine.float_bits(value)
        self.append_parts(builder, bits >> 52 & 0x7ff, bits & 0xfffffffffffff, 52)

    append_float32(builder=int, value=f32):
        if self.append_special(builder, float(value)):
            return
        bits = int(value.bits())
        self.append_parts(builder, bits >> 23 & 0xff, bits & 0x7fffff, 23)

    # Writes a float from its stored exponent and the bits of its fraction. All but the smallest floats
    # have one more bit, which is not stored; where it stands alone, the next smaller float is only half
    # as far away as the next larger one.
    append_parts(builder=int, exponent=int, fraction=int, bits=int):
        hidden_bit = 1 << bits if exponent > 0 else 0
        narrow = fraction == 0 and exponent > 1
        bias = 1075 if bits == 52 else 150
        self.append_decimal(builder, self.shortest_decimal(fraction + hidden_bit, max(exponent, 1) - bias, narrow))

    # Writes what has no digits of its own, and the sign of all others.
    append_special(builder=int, value=float) -> bool:
        if value != value:
            self.append_text(builder, "nan")
            return true
        if Machine.float_bits(value) < 0:
            self.append_letter(builder, char("-"))
        if value == 0.0:
            self.append_text(builder, "0.0")
        elif value - value != 0.0:
            self.append_text(builder, "inf")
        else:
            return false
        return true

    # The digits of fraction * 2^exponent; `narrow` says that the next smaller float is so near.
    #
    # What lies closer to the value than to its neighbours reads back as the value. Value and borders
    # are scaled so that their whole part has 16 or 17 digits, and taken four times, which makes the
    # borders whole, too. Then the last digit can be dropped when a multiple of ten lies between the
    # borders; there is one at most.
    shortest_decimal(fraction=int, exponent=int, narrow=bool) -> Decimal:
        scale = exponent * 1262611 - (524031 if narrow else 0) >> 22
        power = self.power_of_ten(-scale)
        shift = exponent + (-scale * 1741647 >> 19) + 1
        odd = fraction & 1
        value = self.scale_up(power, fraction * 4 << shift)
        low = self.scale_up(power, fraction * 4 - (1 if narrow else 2) << shift) + odd
        high = self.scale_up(power, fraction * 4 + 2 << shift) - odd

        digits = value >> 2
        short = digits / 10
        if digits >= 10:
            below = low <= short * 40
            above = short * 40 + 40 <= high
            if below != above:
                return Decimal(short + 1 if above else short, scale + 1)
        below = low <= digits * 4
        above = digits * 4 + 4 <= high
        if below == above:
            middle = digits * 4 + 2
            above = value > middle or value == middle and digits & 1 == 1
        return Decimal(digits + 1 if above else digits, scale)

    # The upper 64 of the 192 bits of power * factor; the lowest bit also says whether anything lies
    # below.
    scale_up(power=int, factor=int) -> int:
        high = Memory.load_i64(power)
        carry = self.upper_product(Memory.load_i64(power + 8), factor)
        lower = u64(high * factor) + u64(carry)
        upper = self.upper_product(high, factor)
        if lower < u64(carry):
            upper += 1
        return upper | 1 if lower > 1 else upper

    # The upper half of the product of two unsigned numbers.
    upper_product(left=int, right=int) -> int:
        left_high = left >> 32 & 0xffffffff
        left_low = left & 0xffffffff
        right_high = right >> 32 & 0xffffffff
        right_low = right & 0xffffffff
        middle = left_high * right_low + (left_low * right_low >> 32 & 0xffffffff)
        other = left_low * right_high + (middle & 0xffffffff)
        return left_high * right_high + (middle >> 32 & 0xffffffff) + (other >> 32 & 0xffffffff)

    # Writes a decimal number: plainly from 1e-4 up to 1e16, else with an exponent.
    append_decimal(builder=int, decimal=Decimal):
        digits = decimal.digits
        scale = decimal.exponent
        while digits % 10000 == 0:
            digits = digits / 10000
            scale += 4
        while digits % 10 == 0:
            digits = digits / 10
            scale += 1
        count = self.digit_count(digits)
        exponent = scale + count - 1
        if exponent < -4 or exponent >= 16:
            self.append_with_point(builder, digits, count, 1)
            self.append_letter(builder, char("e"))
            self.append_number(builder, exponent)
        elif exponent < 0:
            self.append_text(builder, "0.")
            self.append_zeros(builder, -1 - exponent)
            self.append_unsigned(builder, digits)
        elif scale >= 0:
            self.append_unsigned(builder, digits)
            self.append_zeros(builder, scale)
            self.append_text(builder, ".0")
        else:
            self.append_with_point(builder, digits, count, exponent + 1)

    # Writes the digits one place too far, then moves those before the point back.
    append_with_point(builder=int, digits=int, count=int, before=int):
        if count == before:
            self.append_unsigned(builder, digits)
        else:
            place = self.extend_builder(builder, count + 1)
            self.write_digits(place + count + 1, digits, count)
            Memory.move_memory(place, place + 1, before)
            Memory.store_8(place + before, int(char(".")))

    append_zeros(builder=int, count=int):
        Memory.fill_memory(self.extend_builder(builder, count), int(char("0")), count)

# The powers of ten with 128 bits each, the highest of them 1, the last rounded up. Each is made when
# a number first needs it.
PowerTable:
    lowest = -292
    size = 9872

extend Runtime:
    # The address of the upper half; the lower one stands behind it.
    power_of_ten(exponent=int) -> int:
        place = Machine.thread_block() + ThreadBlock.powers
        if Memory.load_i64(place) == 0:
            table = self.rt_memory_alloc(PowerTable.size)
            Memory.fill_memory(table, 0, PowerTable.size)
            Memory.store_64(place, table)
        power = Memory.load_i64(place) + (exponent - PowerTable.lowest) * 16
        if Memory.load_i64(power) == 0:
            self.make_power(exponent, power)
        return power

    # Negative powers are a power of two, large enough for all bits, over the positive one.
    make_power(exponent=int, power=int):
        big = self.new_big(1)
        if exponent >= 0:
            self.shift_big(big, 128)
            self.raise_big(big, exponent)
        else:
            self.shift_big(big, (-exponent * 1741647 >> 19) + 160)
            self.lower_big(big, -exponent)
        self.shift_big(big, -self.bits_of_big(big) & 31)
        count = Memory.load_i64(big)
        high = self.part_of_big(big, count) << 32 | self.part_of_big(big, count - 1)
        low = self.part_of_big(big, count - 2) << 32 | self.part_of_big(big, count - 3)
        if exponent < 0 or exponent > 55:
            low += 1
            if low == 0:
                high += 1
        Memory.store_64(power + 8, low)
        Memory.store_64(power, high)
        self.rt_memory_free(big)

    # Divides by a power of ten.
    lower_big(big=int, power=int):
        left = power
        while left >= 9:
            self.divide_by_small(big, 1000000000)
            left -= 9
        while left > 0:
            self.divide_by_small(big, 10)
            left -= 1
