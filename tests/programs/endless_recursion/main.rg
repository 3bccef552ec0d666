# The failure message goes to the error stream; the exit code tells of it.

Main:
    init(args=[string]):
        print("before")
        print(self.forever(0))

    forever(depth=int) -> int:
        return 1 + self.forever(depth + 1)
