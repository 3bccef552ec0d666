enum Color:
    red
    green

Main:
    init(args=[string]):
        count = length(args)
        match count:
            case 1..3:
                print("few")
            case count:  # error: the pattern must be a constant
                print("same")
            case "a":  # error: the pattern must be int, not string
                print("text")
            case Color.red:  # error: the pattern must be int, not i32
                print("red")
            case 1.5..2:  # error: the pattern must be int, not float
                print("float")
        match "a":
            case "a".."b":  # error: a range needs a whole number, not string
                print("range")
            case count:  # error: the pattern must be string, not int
                print("count")
            case "c":
                print("c")
        match Color.red:  # warning: not every member of Color has a case
            case Color.red:
                print("red")
