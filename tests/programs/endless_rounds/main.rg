# Recursion that the optimiser turns into a loop still ends when it would need too much of the stack.

Main:
    init(args=[string]):
        print(self.count_down(100000), self.sum(100000, 5))
        print(self.forever(0))

    count_down(n=int) -> int:
        if n == 0:
            return 0
        return self.count_down(n - 1) + 1

    sum(n=int, total=int) -> int:
        if n == 0:
            return total
        return self.sum(n - 1, total + n)

    forever(n=int) -> int:
        return self.forever(n + 1) + 1
