Point:
    x = 1
    init(x=int):
        self.x = x

Plain:
    x = 1

Main:
    public label = ""

    init(args=[string]):
        text = "a"
        text.push("b")  # error: string has no function 'push'
        text.append(1)  # error: the argument of append must be string, not int
        text.append("b", "c")  # error: append takes 1 argument, not 2
        text.append(text="b")  # error: the arguments of append have no names
        "a".append("b")  # error: 'append' changes its value, which cannot be written here
        self.label.append("b")
        pair = ("a", "b")
        pair[0].append("b")  # error: the elements of a tuple cannot be changed
        _parts = text.split()  # error: split takes 1 argument, not 0
        _found = text.contains("a")  # error: string has no function 'contains'
        args.push(1)  # error: the argument of push must be string, not int
        args.insert(1)  # error: insert takes 2 arguments, not 1
        _has = args.contains("a")  # error: 'contains' is written 'in': value in list
        _decoded = args.decode()  # error: 'decode' cannot read [string]
        _bytes = text.bytes().decode(1)  # error: 'decode' lacks the end
        points = [Point(1)]
        points.sort()  # error: Point has no order to sort by
        nested = [null(int)]
        _element = nested.get(0)  # error: the result would be null(null(T)), and nullable values do not nest
        ages = ["a": 1]
        _age = ages.get(1)  # error: the argument of get must be string, not int
        _removed = ages.has_key("a")  # error: 'has_key' is written 'in': value in map
        missing = args.get(0)
        _upper = missing.upper()  # error: null(string) has no function 'upper'
        _value = missing.or_default(1)  # error: the argument of or_default must be string, not int
        _failed = missing.or_fail()  # error: or_fail takes 1 argument, not 0
        objects = pool(Point)
        objects.add(3)  # error: pool(Point) has no function 'add' # note: get(...) makes an object that the pool keeps
        _object = objects.get()  # error: missing argument 'x' of Point.init
        _wrong = objects.get("a")  # error: argument 'x' must be int, not string
        plains = pool(Plain)
        _plain = plains.get(3)  # error: Plain takes no arguments: it has no 'init'
        objects.discard(3)  # error: the argument of discard must be &Point, not int
        weak = @Point
        weak = objects.get(1)
        _x = weak.x  # error: the object may be gone: it is @Point
        _moved = weak.move()  # error: @Point has no function 'move'
        cells = [0; 3]
        cells.fill("a")  # error: the argument of fill must be int, not string
        _inside = cells.contains(1)  # error: 'contains' is written 'in': value in list
        numbers = channel(int)
        numbers.send("a")  # error: the argument of send must be int, not string
        _bits = (1.5).bits(2)  # error: bits takes 0 arguments, not 1
        _count = 3.bits()  # error: int has no function 'bits'
