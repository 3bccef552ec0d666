# Whole numbers of any length, for the floats that need them: a count of parts and, behind it, the
# parts of 32 bits in words of 8 bytes, the lowest first.

BigNumber:
    size = 1400

extend Runtime:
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

    # Divides by a number below 2^31 and drops the rest.
    divide_by_small(big=int, divisor=int):
        i = Memory.load_i64(big)
        rest = 0
        while i > 0:
            part = rest << 32 | Memory.load_i64(big + i * 8)
            quotient = part / divisor
            Memory.store_64(big + i * 8, quotient)
            rest = part - quotient * divisor
            i -= 1
        while Memory.load_i64(big) > 1 and Memory.load_i64(big + Memory.load_i64(big) * 8) == 0:
            Memory.store_64(big, Memory.load_i64(big) - 1)
