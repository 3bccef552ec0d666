# Integers wrap, divisions round as the operator says, shifts take the count modulo the width.

Signed:
    show(a=int, b=int):
        print(a + b, a - b, a * b, a / b, a // b, a % b, a & b, a | b, a ^ b)

    narrow(a=i8, b=i8):
        print(a + b, a - b, a * b, a / b, a // b, a % b, a << b, a >> b, a ** b, -a, ~a)

    unsigned(a=u8, b=u8):
        print(a + b, a - b, a * b, a / b, a // b, a % b, a << b, a >> b, a ** b, ~a)

    wide(a=u64, b=u64):
        print(a / b, a % b, a >> b, a > b, a ** b)

Floats:
    # Each place could be missing, and the program end there.
    turn(angle=float, places=[float]) -> [float]:
        places[0] = cos(angle)
        places[1] = -sin(angle)
        if angle > 1.0:
            places[2] = sin(angle)
        places[3] = cos(angle + places[1]) + cos(angle)
        return places

    show(a=float, b=float):
        print(a + b, a - b, a * b, a / b, a // b, a % b, a ** b, -a)
        print(a == b, a != b, a < b, a <= b, a > b, a >= b)

    narrow(a=f32, b=f32):
        print(a + b, a / b, a // b, a % b, a ** b, a < b)

    convert(value=float):
        print(u8(value), i8(value), i32(value), u32(value), int(value), u64(value))
        print(u16(f32(value)), i16(value), clamp(value, -2.5, 100.0), clamp(value, 5.0, 1.0))

# Each division begins with what the last one left.
Chains:
    remainders(divisor=int, values=[int]) -> int:
        rest = 0
        sum = 0
        for value in values:
            total = rest * 10 + value
            sum = sum * 31 + total / divisor
            rest = total % divisor
        return sum * 31 + rest

    quotients(divisor=int, values=[int]) -> int:
        last = 0
        for value in values:
            last = (value - last) / divisor
        return last

    # The quotient is only needed where the remainder says so.
    without(divisor=int, number=int) -> int:
        for _ in range(70):
            if number % divisor != 0:
                return number
            number = number / divisor
        return -number

    fixed(values=[int]) -> int:
        over = 0
        sum = 0
        for value in values:
            total = value + over
            sum = sum * 31 + total % 1000000007
            over = total // 1000000007
            sum = sum * 31 + value // 7 * 3 + value % 10
        return sum + over

    # The quotient counts for some numbers only.
    week(day=int) -> int:
        if day < 0:
            return 1
        return day / 7

    common(a=int, b=int) -> int:
        while b != 0:
            rest = a % b
            a = b
            b = rest
        return a

Steady:
    # Quotients that stay the same in each round, where a test comes first.
    behind_tests(a=int, b=int, rounds=int) -> int:
        sum = 0
        for i in range(rounds):
            if b != 0:
                sum = sum * 31 + a / b + a % b * 3
            if b > 0:
                sum = sum * 31 + a // b + a % b * 5
            if i > 2 and b != 0:
                sum ^= a // b
            if b != 0 and a % b == i:
                sum += 7
        return sum

    positive(a=int, b=int, rounds=int) -> int:
        sum = 0
        for i in range(rounds):
            if b > 0 and a > 0:
                sum = sum * 31 + a / b + a % b
            if a >= 0 and b != 0 and i > 1:
                sum = sum * 31 + a / b + a % b
        return sum

    # Places on a ring: with 3 no sum is negative, with 2 one is.
    ring(width=int) -> int:
        sum = 0
        for x in range(width):
            for step in range(-3, 4):
                sum = sum * 3 + (x + step + 3) % 7 + (x + step + 2) % 7 * 5 + (x + step + 2) / 2
                sum ^= (step + 2) % 5 + (step - x + 9) % 4 + (x - step + 3) // 2
        return sum

    narrow(a=i32, b=i32, rounds=int) -> int:
        sum = 0
        for i in range(rounds):
            for j in range(i):
                if b != 0 and j != 1:
                    sum = sum * 31 + int(a / b) + int(a % b) + int(a // b)
        return sum

    unsigned(a=u64, b=u64, rounds=int) -> int:
        sum = 0
        for i in range(rounds):
            for j in range(i):
                if b != 0 and j != 1:
                    sum = sum * 31 + int(a / b) + int(a % b)
        return sum

Main:
    init(args=[string]):
        least = -9223372036854775807 - 1
        Signed.show(7, -2)
        Signed.show(-7, 2)
        Signed.show(least, -1)
        Signed.narrow(-128, -1)
        Signed.narrow(100, 3)
        Signed.unsigned(200, 100)
        Signed.unsigned(3, 9)
        Signed.wide(0xffffffffffffffff, 2)
        Floats.show(7.5, -2.0)
        Floats.show(0.0, 0.0)
        Floats.narrow(7.5, 2.0)
        for value in [300.0, -1.5, 3e9, 1e30, -1e30, 0.0 / 0.0]:
            Floats.convert(value)
        one = 1
        print(one << 65, i32(one) << 33, least >> 63, u64(1) << 63, 2 ** 62 * 4, (0 - one) ** -3)
        print(i8(one * 200), u8(0 - one), u16(one * 70000), char(one + 64), float(u64(least)), f32(one))
        print(abs(0 - one), abs(-1.5), abs(least), min(3, one, 2), max(1.5, float(one)), clamp(9, 1, 5))
        print(sqrt(2), floor(-1.5), ceil(-0.5), round(2.5), round(-2.5), blend(2.0, 4.0, 0.5))
        print(min("b", "a"), max([3, 9, 4]), atan2(0.0, -1.0), exp(0.0), log(1.0), sin(0.0), cos(0.0))
        print((1.5).bits(), float.from_bits(u64(0x3ff8000000000000)), f32(1.5).bits())
        print(not true, true and false, true or false, (5 > 3) == true)
        print(2 * 1.5, 1 + 3 / 2.0, 1 < 1.5)
        print(float(1 << 24), float(~0), f32(6 & 3), float(9 / (1 | 2)))
        zero = 0.0
        print(abs(-zero), round(-zero), -5.0 % 5.0, 5.0 % -5.0, -5.0 % (1.0 / zero), 1e300 % 7.0)
        print(200.0 ** 1.5e308, -0.5 ** 1.5e308, 0.5 ** -1e40, (-2.0) ** 3.0)
        print(u8(one) << (one + 1), one << u8(3), i16(-300) >> (one + 17), u8(200) >> u32(9))
        half = f32(5.5)
        print(half % 0.1, half / 0.3, f32(0.1) == 0.1, abs(1.5 + 2.5), min(1.5 + 2.5, 2.0 * 3.0))

        # Results that lie next to the middle between two floats, then ordinary ones.
        print(sin(7.977912), cos(6.311303), tan(7.960657), exp(1.352346), log(2.503953), atan2(9.883545, 3.0), 3.483789 ** 2.3)
        for x in [0.001, 0.7, 2.5, 700.25, 123456789.0]:
            print(sin(x), cos(x), tan(x), exp(x - 3.0), log(x), atan2(x, -2.0), atan2(-1.0, x), x ** 0.3, x ** -7.1)

        for x in [0.0, -0.0, 0.5, 2.5, 1e300, 0.0 / 0.0]:
            print(Floats.turn(x, [0.0, 0.0, 0.0, 0.0]))

        edges = [7, -7, 1, -1, 1000000007, -1000000007, 9223372036854775807, least, 3]
        for divisor in edges:
            print(Chains.remainders(divisor, edges), Chains.quotients(divisor, edges), Chains.common(least, divisor), Chains.common(divisor, -84))
        print(Chains.fixed(edges), least // 3, least % 3, -7 // 7, -7 % 7)
        for divisor in [2, -2, 1, -1, 7, least]:
            print(Chains.without(divisor, least), Chains.without(divisor, 686), Chains.without(divisor, -7), Chains.without(divisor, 0))
        for number in edges:
            print(Chains.week(number), number % 7, number / 7, number // 7, u32(number) % 65521, u32(number) / 7, (number & 0xffff) / 10, u64(number) / 641)
        for a in [0, 1, -7, 1000, least]:
            for b in [0, 1, -1, 3, -5, least]:
                sum = 0
                for rounds in range(6):
                    sum = sum * 17 + Steady.behind_tests(a, b, rounds) + Steady.positive(a, b, rounds)
                    sum ^= Steady.narrow(i32(a), i32(b), rounds) + Steady.unsigned(u64(a), u64(b), rounds)
                    sum += Steady.narrow(i32(-2147483648), i32(b), rounds)
                print(a, b, sum)
        print(Steady.ring(1), Steady.ring(6), Steady.ring(length(args) + 2))
