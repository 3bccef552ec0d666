Limits:
    great = 3000000000

enum Color:
    red
    green = 10
    blue
    red  # error: the name 'red' is already taken
    black = 11  # error: the value 11 belongs to 'blue' already
    white = 2147483648  # error: 2147483648 does not fit into i32
    grey = "a"  # error: the value of 'grey' must be a constant whole number
    pink = Limits.great  # error: the value 3000000000 of 'pink' does not fit into i32
    rose
    brown = length("ab")  # error: the value of 'brown' must be a constant whole number
    last = 2147483647
    beyond  # error: the value 2147483648 of 'beyond' does not fit into i32
    further

enum Size:
    own = Size.own  # error: Size.own has no value yet
    early = Size.late  # error: Size.late has no value yet
    middle = 3
    late = Size.middle + 1

Main:
    paint(color=Color):
        print(color)

    init(args=[string]):
        self.paint("red")  # error: argument 'color' (Color) must be i32, not string
        print(args, Color.red, Color(1))  # error: Color cannot be called # note: its members are its values, and i32(number) is the member with that number
