# Powers, logarithms and angles. Each result is worked out with more digits than a float has and
# rounded once at the end, so nearly every one is the float next to the true value. Estimates come
# first: the few that lie too near the middle between two floats are done again with twice the digits.
# No step depends on the machine, so all of them get the same results.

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

    # What a division leaves: `above` - `below` * `ratio`.
    remainder(above=float, below=float, ratio=float) -> float:
        a = Precise.upper_half(below)
        b = Precise.upper_half(ratio)
        c = below - a
        d = ratio - b
        return above - a * b - (a * d + c * ratio)

    # The 26 leading bits.
    upper_half(value=float) -> float:
        wide = value * 134217729.0
        return wide - (wide - value)

# A result that is off by less than `border`.
Estimate:
    high = float
    low = float
    border = float

    init(high=float, low=float, border=float):
        self.high = high
        self.low = low
        self.border = border

    divide(other=Estimate) -> Estimate:
        above = self.high + self.low
        above_rest = self.low - (above - self.high)
        below = other.high + other.low
        below_rest = other.low - (below - other.high)
        inverse = 1.0 / below
        ratio = above * inverse
        rest = Precise.remainder(above, below, ratio) + (above_rest - ratio * below_rest)
        return Estimate(ratio, rest * inverse, (self.border + abs(ratio) * other.border) * abs(inverse) * 1.01)

    widen(border=float):
        self.border += border

    # Whether all values within the border are rounded to the same float.
    is_sure() -> bool:
        return self.high + (self.low + self.border) == self.high + (self.low - self.border)

    rounded() -> float:
        return self.high + self.low

# What the sines of all angles that lie this far behind a known one have in common.
SmallAngle:
    size = float
    start = float   # with few digits
    behind = float  # the others
    odd = float     # the sine without `size`
    even = float    # 1 without the cosine
    border = float

    init(angle=Precise):
        x = angle.high
        square = x * x
        self.size = x
        self.start = x + 3145728.0 - 3145728.0
        self.behind = x - self.start
        self.odd = angle.low - x * square * (0.16666666666666666 - square * (0.008333333333333333 - square * 0.00019841145))
        self.even = x * angle.low + square * (0.5 - square * (0.041666666666666664 - square * (0.001388888888888889 - square * 0.0000248015873015873)))
        self.border = square + 5.960464477539063e-8

# Known values, from which those between them are a small step away. A thread makes each one when it
# first needs it. It is the sum of two floats; the first has so few digits that sums or products with it
# are exact.
KnownValues:
    powers = 0        # 2 ** (i / 32)
    logarithms = 512  # a factor near 64 / (i + 45), and what it takes off the logarithm
    angles = 1640     # the angle with the tangent i / 16
    size = 1912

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

    known_values() -> int:
        place = Machine.thread_block() + ThreadBlock.known_values
        if Memory.load_i64(place) == 0:
            table = self.rt_memory_alloc(KnownValues.size)
            Memory.fill_memory(table, 0, KnownValues.size)
            Memory.store_64(place, table)
        return Memory.load_i64(place)

    # `shift` is 1.5 * 2^n: the first part keeps 52 - n binary places.
    store_known(place=int, value=Precise, shift=float):
        first = value.high + shift - shift
        Memory.store_f64(place, first)
        Memory.store_f64(place + 8, value.high - first + value.low)

    rt_math_exp(value=float) -> float:
        if value > -700.0 and value < 709.0:
            steps = self.nearest_step(value * 46.16624130844683)
            result = self.power_near(Precise(value), steps)
            if result.is_sure():
                return result.rounded() * self.power_of_two(steps >> 5)
        if value != value or value > 710.0 or value < -746.0:
            return value if value != value else 0.0 if value < 0.0 else self.power_of_two(1024)
        return self.exponential(Precise(value))

    # The whole number next to a value that is not large.
    nearest_step(value=float) -> int:
        return Machine.float_bits(value + 6755399441055744.0) - 0x4338000000000000

    # e to the power of x = n * log(2) / 32 + r, without the factor 2 ** (n >> 5).
    power_near(value=Precise, steps=int) -> Estimate:
        known = self.known_values() + KnownValues.powers + (steps & 31) * 16
        if Memory.load_i64(known) == 0:
            angle = float((steps + 16 & 31) - 16)
            exact = self.power_series(Precise(0.02166084939249829, 7.247021293269686e-19) * Precise(angle))
            self.store_known(known, exact.scaled(2.0) if angle < 0.0 else exact, 100663296.0)
        first = Memory.load_f64(known)
        second = Memory.load_f64(known + 8)

        near = value.high - float(steps) * 0.021660849392446835
        part = float(steps) * 5.145609244655338e-14
        x = near - part
        rest = near - x - part + value.low
        square = x * x
        series = 0.5 + x * 0.16666666666666666 + square * (0.041666666666666664 + x * 0.008333333333333333 + square * (0.001388888888888889 + x * 0.0001984126984126984))
        start = x + 3145728.0 - 3145728.0
        step = first * start
        sum = first + step
        low = first - sum + step + (second + (first * (x - start) + second * x) + (first + second) * (square * series + rest + rest * (x + square * 0.5)))
        return Estimate(sum, low, (square + 3.725290298461914e-9) * 8.881784197001252e-16)

    # e to the power of x = k * log(2) + r: the series for r / 256, squared eight times.
    exponential(value=Precise) -> float:
        steps = floor(value.high * 1.4426950408889634 + 0.5)
        result = self.power_series(value - Precise(0.6931471805599453, 2.3190468138462996e-17) * Precise(steps))
        if steps < -1021.0:
            return self.round_small(result, int(steps))
        return self.scale_float(result.rounded(), int(steps))

    power_series(value=Precise) -> Precise:
        rest = value.scaled(0.00390625)
        x = rest.high
        tail = x * x * x * (0.16666666666666666 + x * (0.041666666666666664 + x * (0.008333333333333333 + x * 0.001388888888888889)))
        power = rest + (rest * rest).scaled(0.5) + Precise(tail)
        for _ in range(8):
            power = power.scaled(2.0) + power * power
        return power + Precise(1.0)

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
        if value > 1e-300:
            result = self.logarithm_near(value)
            if result.is_sure():
                return result.rounded()
        return self.logarithm(value).rounded()

    # log(m * 2^k) = k * log(2) - log(f) + log(m * f) with m near 1 and a known factor f near 1 / m.
    logarithm_near(value=float) -> Estimate:
        exponent = Machine.float_bits(value) - 0x3fe6a09e667f3bcd >> 52
        mantissa = Machine.float_bits(value) - (exponent << 52)
        place = self.nearest_step(Machine.float_from_bits(mantissa) * 64.0) - 45
        known = self.known_values() + KnownValues.logarithms + place * 24
        if Memory.load_i64(known) == 0:
            factor = floor(262144.0 / float(place + 45) + 0.5) * 0.000244140625
            Memory.store_f64(known, factor)
            self.store_known(known + 8, self.logarithm(factor).scaled(-1.0), 3072.0)
        factor = Memory.load_f64(known)

        upper = Machine.float_from_bits(mantissa & ~0x7ffffff)
        near = upper * factor - 1.0
        part = (Machine.float_from_bits(mantissa) - upper) * factor
        x = near + part
        rest = near - x + part
        square = x * x
        series = 0.3333333333333333 - x * 0.25 + square * (0.20000000000017865 - x * 0.16666666666683044 + square * (0.14285713836425795 - x * 0.12499999588150597 + square * (0.111147266746687 - x * 0.10003314276551749)))

        whole = float(exponent) * 0.6931471805601177 + Memory.load_f64(known + 8)
        second = float(exponent) * -1.7239444525614835e-13 + Memory.load_f64(known + 16)
        start = x + 786432.0 - 786432.0
        half = start * start * 0.5
        between = whole + x
        sum = between - half
        low = whole - between + x + (between - sum - half) + (x * square * series + (rest - rest * x + second) - (x - start) * (x + start) * 0.5)
        return Estimate(sum, low, (square + 8.673617379884035e-19 + whole * whole * 2.384185791015625e-7) * 6.938893903907228e-18)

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
        if size > 1e-300:
            logarithm = self.logarithm_near(size)
            estimate = Precise(logarithm.high, logarithm.low) * Precise(exponent)
            if abs(estimate.high) < 700.0:
                steps = self.nearest_step(estimate.high * 46.16624130844683)
                near = self.power_near(estimate, steps)
                near.widen(abs(exponent) * logarithm.border * 2.5)
                if near.is_sure():
                    result = near.rounded() * self.power_of_two(steps >> 5)
                    return -result if odd and base < 0.0 else result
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
        return value if abs(value) < 1e-8 else self.turned_sine(value, 0)

    rt_math_cos(value=float) -> float:
        return self.turned_sine(value, 1)

    # Puts the sine and behind it the cosine at `result`.
    rt_math_sine_pair(value=float, result=int):
        if abs(value) < 1e-8:
            Memory.store_f64(result, value)
            Memory.store_f64(result + 8, 1.0)
            return
        if abs(value) < 5000000.0:
            sines = self.known_sines()
            steps = self.nearest_step(value * 20.371832715762604)
            angle = SmallAngle(self.behind_steps(value, steps))
            sine = self.sine_near(sines, steps, angle)
            cosine = self.sine_near(sines, steps + 32, angle)
            Memory.store_f64(result, sine.rounded() if sine.is_sure() else self.turned_sine(value, 0))
            Memory.store_f64(result + 8, cosine.rounded() if cosine.is_sure() else self.turned_sine(value, 1))
            return
        Memory.store_f64(result, self.turned_sine(value, 0))
        Memory.store_f64(result + 8, self.turned_sine(value, 1))

    # The sine of an angle and so many right angles.
    turned_sine(value=float, turns=int) -> float:
        if abs(value) < 5000000.0:
            steps = self.nearest_step(value * 20.371832715762604)
            angle = self.behind_steps(value, steps)
            steps += turns * 32
            if steps & 63 == 0 and abs(angle.high) < 1e-9:
                return angle.rounded() if steps & 64 == 0 else -angle.rounded()
            result = self.sine_near(self.known_sines(), steps, SmallAngle(angle))
            if result.is_sure():
                return result.rounded()
        if not self.is_finite(value):
            return value - value
        angle = self.reduce_angle(value)
        return self.sine_of_quarter(angle.rest, angle.quarter + turns).rounded()

    rt_math_tan(value=float) -> float:
        if not self.is_finite(value):
            return value - value
        if abs(value) < 1e-8:
            return value
        if abs(value) < 5000000.0:
            steps = self.nearest_step(value * 20.371832715762604)
            angle = SmallAngle(self.behind_steps(value, steps))
            sines = self.known_sines()
            result = self.sine_near(sines, steps, angle).divide(self.sine_near(sines, steps + 32, angle))
            if result.is_sure():
                return result.rounded()
        angle = self.reduce_angle(value)
        sine = self.sine_of_quarter(angle.rest, angle.quarter)
        return (sine / self.sine_of_quarter(angle.rest, angle.quarter + 1)).rounded()

    # What is left of an angle when 64ths of pi are taken off. They are given as four parts, so that the
    # first three products are exact.
    behind_steps(value=float, steps=int) -> Precise:
        count = float(steps)
        near = value - count * 0.04908738564699888
        second = count * -4.34658364856233e-10
        third = count * 1.9135106037667482e-18
        part = second + third
        rest = near - part
        change = rest - near
        low = near - (rest - change) - (part + change) - (second - part + third) - count * 1.9900991135971718e-26
        return Precise(rest, low)

    # The sine of so many 64ths of pi and a small angle. `sines` are those of the 64ths.
    sine_near(sines=int, steps=int, angle=SmallAngle) -> Estimate:
        sine = Memory.load_f64(sines + (steps & 127) * 16)
        sine_rest = Memory.load_f64(sines + (steps & 127) * 16 + 8)
        cosine = Memory.load_f64(sines + (steps + 32 & 127) * 16)
        cosine_rest = Memory.load_f64(sines + (steps + 32 & 127) * 16 + 8)
        size = Memory.load_f64(sines + (steps & 63) * 16)
        step = cosine * angle.start
        sum = sine + step
        low = sine - sum + step + (sine_rest + (cosine * angle.behind + cosine_rest * angle.size)) + ((cosine + cosine_rest) * angle.odd - (sine + sine_rest) * angle.even)
        return Estimate(sum, low, angle.border * (size * 4.440892098500626e-16 + 1.3877787807814457e-17))

    # The sines of all 64ths of pi.
    known_sines() -> int:
        table = Memory.load_i64(Machine.thread_block() + ThreadBlock.known_sines)
        if table != 0:
            return table
        return self.make_known_sines()

    make_known_sines() -> int:
        table = self.rt_memory_alloc(2048)
        for i in range(17):
            angle = Precise(0.04908738521234052, 1.9135106236677394e-18) * Precise(float(i))
            self.store_sines(table, i, self.sine_series(angle))
            self.store_sines(table, 32 - i, self.cosine_series(angle))
        Memory.store_64(Machine.thread_block() + ThreadBlock.known_sines, table)
        return table

    # The sine of an angle up to the right one stands in four places.
    store_sines(table=int, steps=int, sine=Precise):
        self.store_known(table + steps * 16, sine, 100663296.0)
        self.store_known(table + (64 - steps) * 16, sine, 100663296.0)
        self.store_known(table + (64 + steps) * 16, sine.scaled(-1.0), 100663296.0)
        self.store_known(table + (128 - steps & 127) * 16, sine.scaled(-1.0), 100663296.0)

    # The sine of an angle that has been turned back by `quarter` right angles.
    sine_of_quarter(rest=Precise, quarter=int) -> Precise:
        result = self.cosine_series(rest) if quarter & 1 == 1 else self.sine_series(rest)
        return result.scaled(-1.0) if quarter & 2 == 2 else result

    sine_series(angle=Precise) -> Precise:
        if abs(angle.high) < 1e-9:
            return angle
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
        if self.is_moderate(abs(y)) and self.is_moderate(abs(x)):
            near = self.angle_near(abs(y), x)
            if near.is_sure():
                return -near.rounded() if y < 0.0 else near.rounded()
        angle = Precise(0.0)
        if y != 0.0:
            angle = self.steep_angle(abs(y), abs(x))
        if Machine.float_bits(x) < 0:
            angle = half - angle
        result = angle.rounded()
        return -result if Machine.float_bits(y) < 0 else result

    is_moderate(value=float) -> bool:
        return value > 1e-100 and value < 1e100

    # With the slope s = y / x and a known angle of slope t near it, the small one between them has the
    # slope (s - t) / (1 + s * t). Beyond 45 degrees the sum is taken off one or two right angles.
    angle_near(y=float, x=float) -> Estimate:
        width = abs(x)
        height = y
        base = 0.0
        base_rest = 0.0
        sign = 1.0
        if height > width:
            height = width
            width = y
            base = 1.5707963267950618
            base_rest = -1.6513995372426591e-13
            sign = -1.0
        if x < 0.0:
            sign = -sign
            if y <= -x:
                base = 3.1415926535901235
                base_rest = -3.3027990744853183e-13

        slope = height / width
        slope_rest = Precise.remainder(height, width, slope) / width
        step = self.nearest_step(slope * 16.0)
        known = self.known_values() + KnownValues.angles + step * 16
        tangent = float(step) * 0.0625
        if Memory.load_i64(known) == 0 and step > 0:
            self.store_known(known, self.steep_angle(tangent, 1.0), 3072.0)

        # The slope loses no digits when it is multiplied by the tangent in two parts.
        upper = Precise.upper_half(slope)
        below = 1.0 + tangent * slope
        below_rest = 1.0 - below + tangent * upper + tangent * (slope - upper)
        above = slope - tangent
        small = above / below
        rest = (Precise.remainder(above, below, small) + (slope_rest - small * (below_rest + tangent * slope_rest))) / below

        square = small * small
        series = square * (square * 0.19999999999999316 - 0.3333333333333333 + square * square * (square * (0.11111095072278293 - square * 0.09072142853448749) - 0.14285714280117903))
        whole = base + sign * Memory.load_f64(known)
        sum = whole + sign * small
        low = whole - sum + sign * small + (base_rest + sign * (Memory.load_f64(known + 8) + (rest - square * rest) + small * series))
        return Estimate(sum, low, (square + 1.4551915228366852e-11) * 1.3877787807814457e-17)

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
