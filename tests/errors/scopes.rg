Main:
    init(args=[string]):
        count = 1
        if count > 0:
            inner = 3
            print(inner)
        inner = 4  # error: the local 'inner' is never used
        for args in args:  # error: the name 'args' is already taken
            print(args)
        if value := args[0].to_int():
            value, count = (1, 2)
            print(value)
        for count in range(3):  # error: the name 'count' is already taken
            print(count)
        for item in args:
            print(item)
        for item in args:
            print(item)
        if count := args[0].to_int():  # error: the name 'count' is already taken
            print(count)
        for _ in range(3):
            _ = print  # error: 'print' is a built-in function, not a value
        print(item)  # error: undeclared name 'item'
