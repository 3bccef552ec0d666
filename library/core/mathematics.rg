# Powers, logarithms and angles. Each result is worked out with twice the digits of a float and
# rounded once at the end, so nearly every one is the float next to the true value.

# The sum of two floats that do not overlap.
Precise:
    high = float
    low = 0.0

    init(high=float, low=0.0):
        self.high = high
        self.low = low

    add(other=Precise) -> Precise:
        sum = self.high + other.high
        part = sum - self.high
        rest = self.high - (sum - part) + (other.high - part)
        return Precise.joined(sum, rest + (self.low + other.low))

    subtract(other=Precise) -> Precise:
        return self + Precise(-other.high, -other.low)

    multiply(other=Precise) -> Precise:
        product = self.high * other.high
        a = Precise.upper_half(self.high)
        b = Precise.upper_half(other.high)
        c = self.high - a
        d = other.high - b
        rest = a * b - product + a * d + c * b + c * d
        return Precise.joined(product, rest + (self.high * other.low + self.low * other.high))

    divide(other=Precise) -> Precise:
        quotient = self.high / other.high
        rest = self - other * Precise(quotient)
        return Precise.joined(quotient, (rest.high + rest.low) / other.high)

    # By a power of two.
    scaled(factor=float) -> Precise:
        return Precise(self.high * factor, self.low * factor)

    rounded() -> float:
        return self.high + self.low

    joined(high=float, low=float) -> Precise:
        sum = high + low
        return Precise(sum, low - (sum - high))

    # The 26 leading bits.
    upper_half(value=float) -> float:
        wide = value * 134217729.0
        return wide - (wide - value)

extend Runtime:
    rt_math_round(value=float) -> float:
        size = abs(value)
        whole = floor(size)
        if size - whole >= 0.5:
            whole += 1.0
        return -whole if Machine.float_bits(value) < 0 else whole

    is_finite(value=float) -> bool:
        return value - value == 0.0

    # A power of two; exponents outside the normal range give 0 or infinity.
    power_of_two(exponent=int) -> float:
        if exponent < -1022:
            return 0.0
        if exponent > 1023:
            return Machine.float_from_bits(0x7ff0000000000000)
        return Machine.float_from_bits(exponent + 1023 << 52)

    scale_float(value=float, exponent=int) -> float:
        if exponent < -1000:
            return value * self.power_of_two(exponent + 1000) * self.power_of_two(-1000)
        if exponent > 1000:
            return value * self.power_of_two(exponent - 1000) * self.power_of_two(1000)
        return value * self.power_of_two(exponent)

    rt_math_exp(value=float) -> float:
        if value != value or value > 710.0 or value < -746.0:
            return value if value != value else 0.0 if value < 0.0 else self.power_of_two(1024)
        return self.exponential(Precise(value))

    # e to the power of x = k * log(2) + r: the series for r / 256, squared eight times.
    exponential(value=Precise) -> float:
        steps = floor(value.high * 1.4426950408889634 + 0.5)
        rest = value - Precise(0.6931471805599453, 2.3190468138462996e-17) * Precise(steps)
        rest = rest.scaled(0.00390625)
        x = rest.high
        tail = x * x * x * (0.16666666666666666 + x * (0.041666666666666664 + x * 0.008333333333333333))
        power = rest + (rest * rest).scaled(0.5) + Precise(tail)
        for _ in range(8):
            power = power.scaled(2.0) + power * power
        result = power + Precise(1.0)
        if steps < -1021.0:
            return self.round_small(result, int(steps))
        return self.scale_float(result.rounded(), int(steps))

    # Below the normal range fewer bits remain: rounding twice could miss the nearest value.
    round_small(value=Precise, exponent=int) -> float:
        unit = self.power_of_two(-1074 - exponent + 1000)
        if exponent < -1076:
            return 0.0
        border = Precise(unit * self.power_of_two(-1000) * 4503599627370496.0 * 1.5)
        sum = border + value
        return self.scale_float(sum.high - border.high, exponent)

    rt_math_log(value=float) -> float:
        if value != value or value < 0.0:
            return Machine.float_from_bits(0x7ff8000000000000)
        if value == 0.0:
            return -self.power_of_two(1024)
        if not self.is_finite(value):
            return value
        return self.logarithm(value).rounded()

    # log(m * 2^k) = k * log(2) + 2 * artanh((m - 1) / (m + 1)) with m near 1.
    logarithm(value=float) -> Precise:
        bits = Machine.float_bits(value)
        exponent = 0
        if bits >> 52 == 0:
            bits = Machine.float_bits(value * 18014398509481984.0)
            exponent = -54
        exponent += (bits >> 52) - 1023
        mantissa = Machine.float_from_bits(bits & 0xfffffffffffff | 0x3ff0000000000000)
        if mantissa > 1.4142135623730951:
            mantissa = mantissa * 0.5
            exponent += 1
        ratio = Precise(mantissa - 1.0) / (Precise(mantissa) + Precise(1.0))
        square = ratio * ratio
        x = square.high
        tail = 0.0
        divisor = 37.0
        while divisor > 15.0:
            tail = (tail + 1.0 / divisor) * x
            divisor -= 2.0
        sum = Precise(tail)
        while divisor > 1.0:
            sum = (sum + Precise(1.0) / Precise(divisor)) * square
            divisor -= 2.0
        result = (ratio + ratio * sum).scaled(2.0)
        if exponent == 0:
            return result
        return Precise(0.6931471805599453, 2.3190468138462996e-17) * Precise(float(exponent)) + result

    rt_float_pow(base=float, exponent=float) -> float:
        if exponent == 0.0 or base == 1.0:
            return 1.0
        if base != base or exponent != exponent:
            return base + exponent
        odd = self.is_odd(exponent)
        size = abs(base)
        if size == 0.0 or not self.is_finite(size) or abs(exponent) > 1e30:
            result = self.extreme_power(size, exponent)
            return -result if odd and Machine.float_bits(base) < 0 else result
        if base < 0.0 and floor(exponent) != exponent:
            return Machine.float_from_bits(0x7ff8000000000000)
        power = self.logarithm(size) * Precise(exponent)
        result = 0.0
        if power.high > 710.0:
            result = self.power_of_two(1024)
        elif power.high > -746.0:
            result = self.exponential(power)
        return -result if odd and base < 0.0 else result

    # The power of 0, of infinity, or with a huge exponent; `size` is not negative.
    extreme_power(size=float, exponent=float) -> float:
        if size == 1.0:
            return 1.0
        return self.power_of_two(1024) if (size > 1.0) == (exponent > 0.0) else 0.0

    is_odd(value=float) -> bool:
        return abs(value) < 9007199254740992.0 and floor(value) == value and int(value) & 1 == 1

    rt_math_sin(value=float) -> float:
        if not self.is_finite(value):
            return value - value
        if abs(value) < 1e-8:
            return value
        angle = self.reduce_angle(value)
        return self.sine_of_quarter(angle.rest, angle.quarter).rounded()

    rt_math_cos(value=float) -> float:
        if not self.is_finite(value):
            return value - value
        angle = self.reduce_angle(value)
        return self.sine_of_quarter(angle.rest, angle.quarter + 1).rounded()

    rt_math_tan(value=float) -> float:
        if not self.is_finite(value):
            return value - value
        if abs(value) < 1e-8:
            return value
        angle = self.reduce_angle(value)
        sine = self.sine_of_quarter(angle.rest, angle.quarter)
        return (sine / self.sine_of_quarter(angle.rest, angle.quarter + 1)).rounded()

    # The sine of an angle that has been turned back by `quarter` right angles.
    sine_of_quarter(rest=Precise, quarter=int) -> Precise:
        result = self.cosine_series(rest) if quarter & 1 == 1 else self.sine_series(rest)
        return result.scaled(-1.0) if quarter & 2 == 2 else result

    sine_series(angle=Precise) -> Precise:
        return angle - angle * self.even_series(angle * angle, 21.0, 9.0)

    cosine_series(angle=Precise) -> Precise:
        return Precise(1.0) - self.even_series(angle * angle, 22.0, 8.0)

    # What sine and cosine have in common: x / (2 * 3) * (1 - x / (4 * 5) * (1 - ...)), worked out from the
    # last factor. Up to `exact` the digits of a float are enough.
    even_series(square=Precise, last=float, exact=float) -> Precise:
        tail = 0.0
        place = last
        while place > exact:
            tail = (1.0 - tail) * square.high / (place * (place - 1.0))
            place -= 2.0
        sum = Precise(tail)
        while place > 1.0:
            sum = (Precise(1.0) - sum) * square / Precise(place * (place - 1.0))
            place -= 2.0
        return sum

    # Turns an angle back by right angles until it lies within 45 degrees. Half of pi is given as
    # three parts whose first two have trailing zeros, so that the products are exact.
    reduce_angle(value=float) -> Angle:
        if abs(value) > 100000000.0:
            return self.reduce_large_angle(value)
        turns = floor(value * 0.6366197723675814 + 0.5)
        rest = Precise(value - turns * 1.5707963109016418)
        rest = rest - Precise(turns) * Precise(1.5893254773528196e-8, 6.36831716351095e-25)
        return Angle(rest, int(turns) & 3)

    # Multiplies the 53 bits of a large angle by the bits of 2 / pi that matter for it, in pieces of
    # 24 bits: bits that stand for whole turns are never formed.
    reduce_large_angle(value=float) -> Angle:
        bits = Machine.float_bits(value)
        mantissa = bits & 0xfffffffffffff | 0x10000000000000
        exponent = (bits >> 52 & 0x7ff) - 1075
        skipped = max(exponent - 2, 0) / 24
        sum = Precise(0.0)
        quarter = 0
        for i in range(7):
            digits = self.two_over_pi(skipped + i)
            shift = exponent - (skipped + i + 1) * 24
            low = (mantissa & 0x3ffffff) * digits
            high = (mantissa >> 26) * digits
            for part in [(low, shift), (high, shift + 26)]:
                number = part[0]
                place = part[1]
                if place >= 0:
                    quarter += number << min(place, 62) if place < 2 else 0
                elif place > -60:
                    quarter += number >> -place
                    fraction = number & (1 << -place) - 1
                    sum = sum + Precise(self.scale_float(float(fraction), place))
                else:
                    sum = sum + Precise(self.scale_float(float(number), place))
        whole = floor(sum.high + 0.5)
        rest = (sum - Precise(whole)) * Precise(1.5707963267948966, 6.123233995736766e-17)
        quarter += int(whole)
        if value < 0.0:
            return Angle(rest.scaled(-1.0), -quarter & 3)
        return Angle(rest, quarter & 3)

    # The given group of 24 bits behind the point of 2 / pi.
    two_over_pi(group=int) -> int:
        digits = "a2f9836e4e441529fc2757d1f534ddc0db6295993c439041fe5163abdebbc561b7246e3a424dd2e006492eea09d1921cfe1deb1cb129a73ee88235f52ebb4484e99c7026b45f7e413991d639835339f49c845f8bbdf9283b1ff897ffde05980fef2f118b5a0a6d1f6d367ecf27cb09b74f463f669e5fea2d7527bac7ebe5f17b3d0739f78a5292ea6bfb5fb11f8d5d0856033046fc7b6babf0cfbc209af4361da9e391615ee61b086599855f14a068408dffd8804d73273106061556"
        at = self.rt_string_data(digits) + group * 6
        value = 0
        for i in range(6):
            digit = Memory.load_u8(at + i)
            value = value << 4 | (digit - int(char("0")) if digit <= int(char("9")) else digit - int(char("a")) + 10)
        return value

    rt_math_atan2(y=float, x=float) -> float:
        if x != x or y != y:
            return x + y
        half = Precise(3.141592653589793, 1.2246467991473532e-16)
        if not self.is_finite(x) or not self.is_finite(y):
            return self.angle_at_infinity(y, x)
        angle = Precise(0.0)
        if y != 0.0:
            angle = self.steep_angle(abs(y), abs(x))
        if Machine.float_bits(x) < 0:
            angle = half - angle
        result = angle.rounded()
        return -result if Machine.float_bits(y) < 0 else result

    angle_at_infinity(y=float, x=float) -> float:
        eighths = 2.0
        if not self.is_finite(x):
            eighths = 0.0 if self.is_finite(y) else 1.0
            if x < 0.0:
                eighths = 4.0 - eighths
        result = 0.7853981633974483 * eighths
        return -result if Machine.float_bits(y) < 0 else result

    # An estimate in plain floats, then one step that turns the point (x, y) back by it: the height
    # that remains is the sine of what the estimate lacks.
    steep_angle(y=float, x=float) -> Precise:
        exponent = (Machine.float_bits(max(x, y)) >> 52) - 1023
        width = self.scale_float(x, -exponent)
        height = self.scale_float(y, -exponent)
        if x > 0.0 and y / x < 1e-150:
            return Precise(y / x)
        estimate = self.rough_angle(height, width)
        turned = Precise(estimate)
        complement = Precise(1.5707963267948966, 6.123233995736766e-17) - turned
        sine = self.sine_series(turned) if estimate < 0.8 else self.cosine_series(complement)
        cosine = self.cosine_series(turned) if estimate < 0.8 else self.sine_series(complement)
        across = Precise(height) * cosine - Precise(width) * sine
        along = Precise(width) * cosine + Precise(height) * sine
        rest = across / along
        x3 = rest.high * rest.high * rest.high
        return turned + (rest - Precise(x3 / 3.0))

    # Good to about 1e-7.
    rough_angle(y=float, x=float) -> float:
        if y > x:
            return 1.5707963267948966 - self.rough_angle(x, y)
        ratio = y / x
        if ratio > 0.41421356237309503:
            return 0.7853981633974483 + self.rough_series((ratio - 1.0) / (ratio + 1.0))
        return self.rough_series(ratio)

    rough_series(ratio=float) -> float:
        square = ratio * ratio
        sum = 0.0
        place = 17.0
        while place > 0.0:
            sum = 1.0 / place - sum * square
            place -= 2.0
        return sum * ratio

# An angle within 45 degrees, and the right angles that were taken off.
Angle:
    rest = Precise
    quarter = int

    init(rest=Precise, quarter=int):
        self.rest = rest
        self.quarter = quarter
