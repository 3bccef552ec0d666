Point:
    x = 1
    public y = 2
    move():
        self = Point()
        self.x = 3

Main:
    point = Point()

    init(args=[string]):
        count = 1
        count = "a"
        point = Point()
        point.x = 3
        point.y = 3
        point.y = "a"
        text = "abc"
        text[0] = char("x")
        pair = (1, 2)
        pair[0] = 3
        args[0] = 3
        length(args) = 3
        Point.x = 3
        nothing = print("a")
        missing = null
        broken = failure("a")
        first, second = 3
        third, _, fifth = (1, 2)
        count, point.y = 5, 6
        left, right = 1, print("a")
        print(nothing, missing, broken, first, second, third, fifth, left, right)
        _tuple = (1, null)
        _sixth = (1, failure("a"))
