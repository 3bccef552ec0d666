# Interface values over records and objects, conversions between them, and back.

interface Named:
    name() -> string

interface Shape(Named):
    area() -> float
    scaled(factor=float) -> Box
    grow(by=float)

Box:
    public width = 0.0
    public height = 0.0
    public depth = 0.0
    init(width=float, height=float, depth=float):
        self.width = width
        self.height = height
        self.depth = depth

Square(Shape):
    side = 1.0
    init(side=float):
        self.side = side
    area() -> float:
        return self.side * self.side
    name() -> string:
        return "square"
    scaled(factor=float) -> Box:
        return Box(self.side * factor, self.side, 0.0)
    grow(by=float):
        self.side += by

Disk(Shape):
    radius = 1.0
    label = ""
    init(radius=float, label=string):
        self.radius = radius
        self.label = label
    area() -> float:
        return self.radius * self.radius * 3.0
    name() -> string:
        return "disk " + self.label
    scaled(factor=float) -> Box:
        return Box(factor, self.radius, 1.0)
    grow(by=float):
        self.radius += by
    destroy():
        print("gone", self.label)

Counter:
    number = 0
    count() -> int:
        self.number += 1
        return self.number

Shapes:
    show(shape=Shape):
        print(shape.name(), shape.area(), shape.scaled(2.0).width)

    describe(named=Named) -> string:
        return f"[{named.name()}]"

    classify(shape=Shape) -> string:
        if square := shape as Square:
            return f"square of {square.side}"
        if disk := shape as &Disk:
            return f"disk of {disk.radius}"
        return "other"

    any(thing=&Any) -> string:
        if counter := thing as &Counter:
            return f"counter {counter.count()}"
        if disk := thing as &Disk:
            return disk.name()
        return "something"

Main:
    init(args=[string]):
        square = Square(3.0)
        shape = Shapes.classify(square)
        print(shape)
        disk = &Disk(2.0, "a")
        shapes = [Shape]
        shapes.push(square)
        shapes.push(disk)
        shapes.push(Square(1.0))
        for item in shapes:
            item.grow(1.0)
            Shapes.show(item)
            print(Shapes.classify(item), Shapes.describe(item))
        print(square.area(), disk.area(), shapes[1] is disk, shapes[0] is shapes[2])
        counter = &Counter()
        print(Shapes.any(counter), Shapes.any(counter), Shapes.any(disk), counter.count())
        shapes.clear()
        print("cleared")
