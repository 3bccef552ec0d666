# Locals and fields that are read before they have a value.

Point:
    public x = 0

    move():
        self.x += 1

House:
    door = Point()  # warning: the field 'door' of House has a default that init always replaces
    name = string
    size = int
    area = 0

    init(name=string, kind=int):
        self.door = Point()
        if kind == 1:
            self.name = name
            return  # error: the field 'size' has no value when init returns here
        self.show()  # error: 'show' is called before all fields have a value
        print(self.name, self.area)  # error: the field 'name' is read before it has a value
        self.name = name
        self.size = 3
        self.show()

    show():
        print(self.name, self.size, self.door.x)

Shed:
    name = string
    spot = Point

    init(name=string):  # error: the field 'spot' has no value at the end of init
        if length(name) > 3:
            self.name = "long"
            self.spot = Point()
        else:
            self.name = name

Barn:
    name = string
    yard = Point()
    spot = Point

    init(name=string):
        match length(name):
            case 0:
                fail("a barn has a name")
            case _:
                self.name = name
                self.yard = Point()
        self.spot = Point()
        self.spot.x = length(self.name)
        self.show()

    show():
        print(self.name, self.spot.x, self.yard.x)

Yard:  # init relies on these defaults, though it sets the fields
    spot = Point()
    gate = Point()

    init(name=string):
        self.spot.move()
        self.spot = Point()
        if name == "":
            return
        self.gate = Point()

Bell:
    event rung()

    ring():
        emit rung()

Door:
    name = string

    init(bell=&Bell):
        on bell.rung():  # error: an 'on' block is attached before all fields have a value
            print("open", self.name)
        self.name = "door"

Clock:
    name = string

    init():
        start:  # error: a 'start:' block begins before all fields have a value
            print("tick")
        self.name = "clock"

Main:
    init(args=[string]):
        self.branches(length(args))
        self.cases(length(args))
        self.loops(length(args))
        _house = House("a", 1)
        _shed = Shed("a")
        _barn = Barn("a")
        _clock = &Clock()
        bell = &Bell()
        _door = &Door(bell)
        bell.ring()

    branches(count=int):
        one = Point
        if count > 1:
            one = Point()
        print(one.x)  # error: 'one' is read before it has a value
        print(one.x)
        both = Point
        if count > 1:
            both = Point()
        elif count == 1:
            return
        else:
            both = Point()
        both.move()
        print(both.x)

    cases(count=int):
        some = Point
        match count:
            case 0:
                some = Point()
            case 1..3:
                some = Point()
        print(some.x)  # error: 'some' is read before it has a value
        all = Point
        match count:
            case 0:
                all = Point()
            case 1:
                exit(3)
            case _:
                all = Point()
        print(all.x)

    loops(count=int):
        inside = Point
        for _ in range(count):
            inside = Point()
            print(inside.x)
        start Main.show(inside)  # error: 'inside' is read before it has a value
        behind = Point
        while count > 1:
            behind = Point()
        behind.move()  # error: 'behind' is read before it has a value

    show(point=Point):
        print(point.x)
