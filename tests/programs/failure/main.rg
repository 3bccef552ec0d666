# A failure writes what was printed and ends the program; nothing is destroyed.

Guard:
    destroy():
        print("never")

Main:
    init(args=[string]):
        guard = &Guard()
        print("before", guard is guard)
        parts = length(args)
        for round in range(2):
            print("round", round)
            print(round / parts)
        print("after")
