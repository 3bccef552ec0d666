Program:  # error: the program has no record Main # note: --library makes a library for C programs
    init(args=[string]):
        print(args)

public Api("api"):
    one() -> int:
        return 1
