# Where recursion begins may be a sum that was too large for its type, and then is less than 0.

Main:
    init(args=[string]):
        print(self.down(5))
        start = 9223372036854775807
        start += 4000000000
        print(self.down(start))

    down(n=int) -> int:
        if n == 0:
            return 0
        return 1 + self.down(n - 1)
