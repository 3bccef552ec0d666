# What the optimiser rewrites gives the same as before: chains of tests, recursion, loops, records.

Point:
    public x = 0
    public y = 0
    public z = 0
    public w = 0

    init(x=int, y=int):
        self.x = x
        self.y = y
        self.w = x * y

    moved(dx=int) -> Point:
        copy = self
        copy.x = self.x + dx
        return copy

Main:
    init(args=[string]):
        for code in range(0, 9):
            print(self.name(code), self.small(u8(code + 198)))
        print(self.name(-1), self.name(9223372036854775807))

        print(self.factorial(10), self.sum(10000), self.power(3, 20), self.gcd(1071, 462))
        print(self.bits(255), self.count_down(20000))

        p = Point(3, 4)
        for i in range(0, 5):
            p = p.moved(i)
        print(p.x, p.y, p.z, p.w)

        grid = [int]
        for i in range(0, 20):
            grid.push(i * i % 7)
        print(self.first_repeat(grid), self.weigh(3, grid))
        empty = [int]
        print(self.first_repeat(empty), self.weigh(3, empty))
        while length(grid) < 25:
            grid.push(length(grid))
        print(length(grid), grid[24])

        print(self.negated(2.0, 3.0, 10.0, 100.0), self.within(9), self.within(11))
        print(self.climb(20001))

    # The table of the function that it calls may not stand on the stack once for each step.
    climb(steps=int) -> int:
        if steps == 0:
            return 0
        return (self.climb(steps - 1) + self.tally(steps)) % 1000

    tally(step=int) -> int:
        table = [1; 100]
        table[step % 100] = 3
        total = 0
        for number in table:
            total += number
        return total

    # A minus that two sums share may not vanish for only one of them.
    negated(x=float, y=float, z=float, w=float) -> float:
        product = -(-((-x) * y))
        return (z + product) * 1000.0 + (w + product)

    within(value=u64) -> string:
        if value > 18446744073709551615 and value <= 10:
            return "above everything"
        return "no"

    name(code=int) -> string:
        if code == 1:
            return "one"
        elif code == 2:
            return "two"
        elif code == 3:
            return "three"
        elif code == 5:
            return "five"
        elif code == 6:
            return "six"
        return "other"

    small(code=u8) -> int:
        if code == 200:
            return 1
        elif code == 201:
            return 2
        elif code == 202:
            return 4
        elif code == 203:
            return 8
        return 0

    factorial(n=int) -> int:
        if n < 2:
            return 1
        return n * self.factorial(n - 1)

    sum(n=int) -> int:
        if n == 0:
            return 0
        return self.sum(n - 1) + n

    power(base=int, exponent=int) -> int:
        if exponent == 0:
            return 1
        if exponent % 2 == 0:
            return self.power(base * base, exponent / 2)
        return base * self.power(base, exponent - 1)

    gcd(a=int, b=int) -> int:
        if b == 0:
            return a
        return self.gcd(b, a % b)

    bits(n=int) -> int:
        if n == 0:
            return 0
        return (n & 1) + self.bits(n >> 1)

    count_down(n=int) -> string:
        if n <= 0:
            return "done"
        return self.count_down(n - 1)

    first_repeat(values=[int]) -> int:
        for i in range(0, length(values)):
            for j in range(i + 1, length(values)):
                if values[i] == values[j]:
                    return i * 100 + j
        return -1

    weigh(factor=int, values=[int]) -> int:
        total = 0
        at = 0
        while at < length(values):
            total += values[at] * (factor * factor + 1)
            values[at] = total % 11
            at += 1
        return total + at
