# A failure writes what was printed and ends the program; nothing is destroyed.

Guard:
    destroy():
        print("never")

Main:
    init(args=[string]):
        guard = &Guard()
        print("before", guard is guard)
        list = [1, 2, 3]
        index = length(list)
        print(list[index])
        print("after")
