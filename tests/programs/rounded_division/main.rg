# Quotients and remainders are rounded down, also by powers of two.

Main:
    wrapped(x=int, size=int) -> int:
        return (x + size - 1) % size

    init(args=[string]):
        a = [0, 1, -1, 7, -7, 8, -8, 9223372036854775807, -9223372036854775807 - 1, 4294967296, -4294967297]
        for x in a:
            print(x, x % 8, x // 8, x % 2, x // 2, x % 1, x // 1, x % 4611686018427387904, x // 4611686018427387904, x // 4294967296, x % 4294967296, x % 3, x // 3)
        for x in a:
            b = i8(x % 256 - 128)
            c = i32(x % 4294967296 - 2147483648)
            print(b, b % i8(16), b // i8(16), b % i8(64), c, c % i32(1024), c // i32(1024), c // i32(1073741824))
        for x in a:
            print((x + 300) % 300, (x + 299) % 300, (x - 1 + 900) % 300, (x + 4) % 300, self.wrapped(x, 300), self.wrapped(x, -300))
        for x in a:
            u = u64(x)
            print(u / 3, u / 7, u % 7, u / 10, u % 26, u % 641, u / 12345678901234, u / 9223372036854775807, u % 4096)
        even = 0
        other = 0
        for x in range(-100, 101):
            if x % 2 == 0:
                even += x * x
            if x % 8 != 0:
                other += x * 3 + 1
            if x % 1 == 0 and x % 4611686018427387904 == 0:
                other += 1000000
        print(even, other)
