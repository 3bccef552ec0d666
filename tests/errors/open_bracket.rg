Main:
    init(args=[string]):
        print("a"
        x = 5  # error: the '(' of line 3 is never closed