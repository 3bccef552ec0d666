Point:
    x = 1
    public y = 2
    move():
        self = Point()  # error: 'self' cannot be replaced; assign to its fields
        self.x = 3

Main:
    point = Point()

    init(args=[string]):
        count = 1  # error: the local 'count' is never used
        count = "a"  # error: the value of 'count' must be int, not string
        point = Point()
        point.x = 3  # error: only functions of Point may write the field 'x'
        point.y = 3
        point.y = "a"  # error: the new value must be int, not string
        point.y = 1.5  # error: the new value must be int, not float # note: a variable or field that begins with 0.0 keeps fractions
        point.y += 1.5  # error: the value behind the operator must be int, not float # note: a variable or field that begins with 0.0 keeps fractions
        text = "abc"
        text[0] = char("x")  # error: the characters of a string cannot be changed; join the parts around one: text.slice(0, i) + "x" + text.slice(i + 1, length(text))
        text[0] = "x"  # error: the characters of a string cannot be changed; join the parts around one: text.slice(0, i) + "x" + text.slice(i + 1, length(text))
        text[0] += "x"  # error: the characters of a string cannot be changed; join the parts around one: text.slice(0, i) + "x" + text.slice(i + 1, length(text))
        text += 3  # error: the value behind '+=' must be string, not int
        pair = (1, 2)
        pair[0] = 3  # error: the elements of a tuple cannot be changed
        args[0] = 3  # error: the new value must be string, not int
        length(args) = 3  # error: only a variable, a field or an element can stand before '='
        Point.x = 3  # error: 'x' is no field of a value and cannot be changed
        nothing = print("a")  # error: this call returns nothing
        missing = null  # error: null needs a type here
        broken = failure("a")  # error: this failure needs a type
        _cause = failure("a").error()  # error: this failure needs a type
        first, second = 3  # error: several targets need a tuple, not int
        third, _, fifth = (1, 2)  # error: (int, int) has 2 elements for 3 targets
        count, point.y = 5, 6
        left, right = 1, print("a")  # error: this call returns nothing
        print(nothing, missing, broken, first, second, third, fifth, left, right)
        _tuple = (1, null)  # error: null needs a type here
        _sixth = (1, failure("a"))  # error: this failure needs a type
