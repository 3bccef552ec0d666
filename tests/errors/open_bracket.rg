Main:
    init(args=[string]):
        print("a"  # error: this '(' is never closed
        x = 5
