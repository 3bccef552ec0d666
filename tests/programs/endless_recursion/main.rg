# The failure message goes to the error stream; the exit code tells of it.

Main:
    init(args=[string]):
        print("before")
        print(self.forever(0, [int]))

    # What it does with the result keeps the optimiser from making a loop of it.
    forever(depth=int, seen=[int]) -> int:
        seen.push(depth)
        return self.forever(depth + 1, seen) * seen[depth] - depth
