# Functions that return what the other gives, without end.

Main:
    init(args=[string]):
        print("before")
        print(self.even(length(args)))

    even(n=int) -> bool:
        return self.odd(n * n + 1)

    odd(n=int) -> bool:
        return self.even(n * 3 - 1)
