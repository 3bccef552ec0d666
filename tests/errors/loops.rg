enum Color:
    red

Main:
    init(args=[string]):
        for a in range():  # error: range takes 1 to 3 arguments, not 0
            print(a)
        for a in range(1, 2, 3, 4):  # error: range takes 1 to 3 arguments, not 4
            print(a)
        for a in range(1.5):  # error: an argument of range must be int, not float
            print(a)
        for a in range(end=3):  # error: the arguments of range have no names
            print(a)
        for a in range(length(args), u8(3)):  # error: an argument of range must be u8, not int
            print(a)
        for a in range("a", length(args)):  # error: an argument of range must be int, not string
            print(a)
        for a in range(length(args), length("a") > 0):  # error: range(...) takes whole numbers, not bool
            print(a)
        for a in 3:  # error: 'for' cannot go over int
            print(a)
        for a in channel(int):  # error: 'for' cannot go over channel(int) # note: receive() takes one value after the other, in a 'while'
            print(a)
        for a, b in args:  # error: each pass gives 1 value, for which there are 2 names
            print(a, b)
        for a in args.indexed():  # error: each pass gives 2 values, for which there is 1 name # note: 'for i, row in list.indexed():' takes both; without indexed() each pass gives the element
            print(a)
        for a, b in [(1, 2)]:
            print(a, b)
        for a, b in [(1, 2, 3)]:  # error: each pass gives 1 value, for which there are 2 names # note: 'for row in rows:' takes each tuple, and below it 'a, b, c = row' takes it apart
            print(a, b)
        for a, b in ["a": 1].indexed():  # error: 'for' cannot go over [string: int] with indexed()
            print(a, b)
        for a, b in args.entries():  # error: 'for' cannot go over [string] with entries()
            print(a, b)
        for a in Color:
            print(a)
        for args in args:  # error: the name 'args' is already taken
            print(args)
        numbers = range(3)  # error: range(...) is allowed only as what a 'for' goes over
        print(numbers)
        while length(args):  # error: the condition must be bool, not int
            break
        if value := length(args):  # error: ':=' needs a value that may be missing, not int
            print(value)
        if value := args.get(0):
            print(value)
            return
            print("never")
        return
        print("never")  # warning: this code is never reached
        print("never either")
