enum Color:
    red

Main:
    init(args=[string]):
        for a in range():
            print(a)
        for a in range(1, 2, 3, 4):
            print(a)
        for a in range(1.5):
            print(a)
        for a in range(end=3):
            print(a)
        for a in range(length(args), u8(3)):
            print(a)
        for a in range("a", length(args)):
            print(a)
        for a in range(length(args), length("a") > 0):
            print(a)
        for a in 3:
            print(a)
        for a, b in args:
            print(a, b)
        for a in args.indexed():
            print(a)
        for a, b in [(1, 2)]:
            print(a, b)
        for a, b in [(1, 2, 3)]:
            print(a, b)
        for a, b in ["a": 1].indexed():
            print(a, b)
        for a, b in args.entries():
            print(a, b)
        for a in Color:
            print(a)
        for args in args:
            print(args)
        numbers = range(3)
        print(numbers)
        while length(args):
            break
        if value := length(args):
            print(value)
        if value := args.get(0):
            print(value)
            return
            print("never")
        return
        print("never")
        print("never either")
