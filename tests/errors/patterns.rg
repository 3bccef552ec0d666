enum Color:
    red
    green

Main:
    init(args=[string]):
        count = length(args)
        match count:
            case 1..3:
                print("few")
            case count:
                print("same")
            case "a":
                print("text")
            case 1.5..2:
                print("float")
        match "a":
            case "a".."b":
                print("range")
            case "c":
                print("c")
        match Color.red:
            case Color.red:
                print("red")
