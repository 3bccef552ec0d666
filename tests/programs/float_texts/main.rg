# Floats as texts: they read back as the same number, and no shorter text does.

from random import Random
from texts import Texts

Check:
    reads_back(text=string, value=float) -> bool:
        return text.to_float().or_default(0.0) == value

    # The same number with one digit less, rounded down and up.
    shorter(text=string) -> [string]:
        parts = text.split("e")
        digits = parts[0]
        if length(digits) < 4:
            return [string]
        exponent = "e" + parts[1] if length(parts) > 1 else ""
        down = digits.slice(0, length(digits) - 1)
        last = down.slice(length(down) - 1, length(down)).to_int().or_default(9)
        if last == 9:
            return [down + exponent,]
        return [down + exponent, down.slice(0, length(down) - 1) + to_text(last + 1) + exponent]

Main:
    init(args=[string]):
        for value in [5e-324, 2.2250738585072014e-308, 1.7976931348623157e308, 9007199254740993.0, 4503599627370496.5]:
            print(value, -value)
        for value in [1e23, 9.5e-5, 0.00012345, 123456789012345680.0, 1e21, 1e22, 100.0, 1234567.125, 1.0 / 3.0]:
            print(value, f32(value))
        print(f32.from_bits(1), f32.from_bits(0x7f7fffff), f32.from_bits(0x00800000), f32(16777216.0), f32(0.3))
        power = 1.0
        powers = [string]
        for _ in range(25):
            powers.push(to_text(power))
            power *= 10.0
        print(powers)

        # On both sides of 2**52, halves, and numbers that only look like halves.
        for value in [0.0, -0.0, -0.004, 0.005, 1.005, 2.5, -0.125, 0.0625, 999.995, 5e-324, 4503599627370495.5, 4503599627370496.0]:
            print(Texts.fixed(value, -1), Texts.fixed(value, 0), Texts.fixed(value, 1), Texts.fixed(value, 2), Texts.fixed(value, 3), Texts.fixed(value, 4))

        random = Random(11)
        wrong = 0
        for i in range(20000):
            value = float.from_bits(u64(random.below(0x7fffffffffffffff)))
            if i % 2 == 0:
                value = random.fraction() * float(random.below(1000000) + 1)
            if value - value == 0.0:
                text = to_text(value)
                if not Check.reads_back(text, value):
                    wrong += 1
                for short in Check.shorter(text):
                    if "." in short and Check.reads_back(short, value):
                        wrong += 1
        print(wrong)
