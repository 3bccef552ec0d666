Program:  # error: the program has no record Main
    init(args=[string]):
        print(args)
