# Functions whose parameters go step by step to a number and end there. Who begins behind it never ends.

Main:
    init(args=[string]):
        print(self.paths(5, 6), self.paths(0, -3), self.paths(-3, 0))
        print(self.down(50, 20), self.up(3, 3000, 0), self.power(100), self.ackermann(2, 9))
        print(self.paths(-1, 5))

    paths(x=int, y=int) -> int:
        if x == 0 or y == 0:
            return 1
        return self.paths(x - 1, y) + self.paths(x, y - 1)

    down(n=int, end=int) -> int:
        if n == end:
            return 0
        return 1 + self.down(n - 1, end)

    up(n=int, end=int, sum=int) -> int:
        return sum if n == end else self.up(n + 1, end, sum + n)

    power(n=int) -> int:
        if n == 0:
            return 1
        return self.power(n - 2) * 3

    ackermann(m=int, n=int) -> int:
        if m == 0:
            return n + 1
        if n == 0:
            return self.ackermann(m - 1, 1)
        return self.ackermann(m - 1, self.ackermann(m, n - 1))
