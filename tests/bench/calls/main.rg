# Recursive calls.

Numbers:
    fibonacci(n=int) -> int:
        if n < 2:
            return n
        return self.fibonacci(n - 1) + self.fibonacci(n - 2)

Main:
    init(args=[string]):
        print(Numbers.fibonacci(43))
