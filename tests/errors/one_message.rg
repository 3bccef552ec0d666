# One mistake gives one message, at the place where it was made.

interface Shape:
    area() -> float

Square(Shape):
    side = 1.0

    area() -> float:
        return self.side

Circle(Shape):
    radius = 1.0

    area() -> float:
        return self.radius

interface Sized:
    size(by=Strin) -> int  # error: undeclared name 'Strin'

Box(Sized):
    size(by=string) -> int:
        return length(by)

Label:
    text = ""

    equals(other=&Label) -> bool:  # error: 'equals' must be written equals(other=Label) -> bool
        return self.text == other.text

Door:
    destroy():
        pass

Tools:
    square(x=int) -> int:
        return x * x

    scale(length=int, factor=int) -> int:
        return length * factor

Point:
    x = 0

    Point(x=int):  # error: the function that makes an object is called 'init'
        self.x = x

Main:
    init(args=[string]):
        tools = Tools()
        print(tools.scale(leng=3, factor=2))  # error: Tools.scale has no parameter 'leng'
        print(tools.scale(1, length=2))  # error: the parameter 'length' is given twice
        print(tools.scale())  # error: missing arguments 'length', 'factor' of Tools.scale
        print(",".join([1, 2]))  # error: the element must be string, not int
        print([Square(), Circle(), Circle()][0].area())  # error: like the first element, this one must be Square, not Circle
        args.push  # error: 'push' is a function; call it: args.push(...)
        print("a".replace("a", "b"))  # error: 'replace' changes its value, which cannot be written here
        for i, y in [1, 2]:  # error: each pass gives 1 value, for which there are 2 names
            print(y)
        for x in range(0.0, 1.0, 0.1):  # error: an argument of range must be int, not float
            print(x)
        result = parallel tools.square  # error: 'square' is a function; call it: tools.square(...)
        print(result)
        for i in reversed(range(3)):  # error: undeclared name 'reversed'
            print(i)
        if length(args) or args:  # error: an operand of 'or' must be bool, not int
            print(ord("a"))  # error: undeclared name 'ord'
        square = Tools.square  # error: 'square' is a function, not a value
        print(square(1))
        if length(args) > 0:
            name = "a"
        else:
            name = "b"
        print(name)  # error: undeclared name 'name'
        count = 0
        for count in range(3):  # error: the name 'count' is already taken
            pass
        (left, right) = (1, 2)  # error: only a variable, a field or an element can stand before '=' # note: several targets stand without parentheses: a, b = f()
        [top, bottom] = 1, 2  # error: only a variable, a field or an element can stand before '=' # note: several targets stand without brackets: a, b = f()
        print(left + right, top, bottom, Label() == Label())
        numbers = List[int]  # error: undeclared name 'List'
        if 5 in range(10):  # error: 'in range(...)' stands behind 'for' only; write first <= x and x < end
            print(numbers)
        print([String: int], [int: Strin], chanel(int))  # error: undeclared name 'String'  # error: undeclared name 'Strin'  # error: undeclared name 'chanel'
        print(blend(1, 2, "a"), [@Squar])  # error: the argument of blend must be float, not string  # error: undeclared name 'Squar' # note: did you mean 'Square'?
        door = Door  # error: Door is used through references, because it has a 'destroy' # note: write &Door(...), which makes an object
        print(tools.square(1, 2, 3, 4))  # error: too many arguments: Tools.square has 1 parameter
        print(door.size)
