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
        text.push("b")
        text.append(1)
        text.append("b", "c")
        text.append(text="b")
        "a".append("b")
        self.label.append("b")
        pair = ("a", "b")
        pair[0].append("b")
        _parts = text.split()
        _found = text.contains("a")
        args.push(1)
        args.insert(1)
        _has = args.contains("a")
        _decoded = args.decode()
        _bytes = text.bytes().decode(1)
        points = [Point(1)]
        points.sort()
        nested = [null(int)]
        _element = nested.get(0)
        ages = ["a": 1]
        _age = ages.get(1)
        _removed = ages.has_key("a")
        missing = args.get(0)
        _upper = missing.upper()
        _value = missing.or_default(1)
        _failed = missing.or_fail()
        objects = pool(Point)
        _object = objects.get()
        _wrong = objects.get("a")
        plains = pool(Plain)
        _plain = plains.get(3)
        objects.discard(3)
        weak = @Point
        weak = objects.get(1)
        _x = weak.x
        _moved = weak.move()
        cells = [0; 3]
        cells.fill("a")
        _inside = cells.contains(1)
        numbers = channel(int)
        numbers.send("a")
        _bits = (1.5).bits(2)
        _count = 3.bits()
