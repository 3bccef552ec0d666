enum Color:
    red

Point:
    x = 0
    public y = 0
    corner = [1, 2]

    move():
        self.x += 1
        self.corner[0] = 3

Box:
    point = Point()
    public note = ""

Main:
    point = Point()

    init(args=[string]):
        point = Point()
        point.x = 1  # error: only functions of Point may write the field 'x'
        point.y = 1
        self.point.y = 2
        self.point.x = 2  # error: only functions of Point may write the field 'x'
        box = Box()
        box.point.y = 3  # error: only functions of Box may write the field 'point'
        pair = (1, 2)
        pair[0] = 2  # error: the elements of a tuple cannot be changed
        text = "abc"
        text[0] = char("b")  # error: the characters of a string cannot be changed; join the parts around one: text.slice(0, i) + "x" + text.slice(i + 1, length(text))
        Color.red = 3  # error: 'red' is no field of a value and cannot be changed
        point.corner[0] += 1
        cells = [0; 4]
        cells[1] = 2
        table = shared([1, 2])
        table[0] = 3
        length(args) = 3  # error: only a variable, a field or an element can stand before '='
        Point().x = 3  # error: only functions of Point may write the field 'x'
        numbers = shared([0; 4])
        numbers[0] = 1  # error: a shared value cannot be changed
        corner = shared(Point())
        corner.y = 1  # error: a shared value cannot be changed
        pair[0].append("a")  # error: int has no function 'append'
        Color.append("a")  # error: 'Color' is an enumeration; write a member: Color.red
        print(cells, pair, text)
