Point:
    x = 0
    parts = [int]
    other = null(&Any)  # error: the field Point.other cannot have this type: &Any cannot be kept in a field

    add(other=Point, more=1) -> Point:  # error: the operator function 'add' must have exactly one parameter
        print(more)
        return other
    subtract(other=int) -> Point:
        print(other)
        return self
    less_than(other=Point) -> int:  # error: 'less_than' must be written less_than(other=Point) -> bool
        return self.x - other.x

interface Shape:
    area() -> float

Frame:
    shape = null(Shape)

foreign C("libc.so.6"):
    skip(count=uword)

Handler:
    call():
        pass

Main:
    init(args=[string]):
        small = u8(3)
        wide = 5
        missing = args[0].to_int()
        wide = missing  # error: the value of 'wide' must be int, not null(int)
        wide = small  # error: the value of 'wide' must be int, not u8
        wide = null  # error: the value of 'wide' must be int, not null
        wide = "a"  # error: the value of 'wide' must be int, not string
        small = wide  # error: the value of 'small' must be u8, not int
        a = Point()
        b = Point()
        print((a + b).x, (a + a).x)
        print((a - b).x)  # error: the right side of '-' must be int, not Point
        print(a < b, a <= b)
        print(a == b)
        print(a * b)  # error: the operator '*' does not take Point and Point
        C.skip(small)  # error: argument 'count' must be uword, not u8
        C.skip(wide)
        print(wide + small, missing + wide, wide + "a")  # error: the operator '+' does not take int and u8  # error: the operator '+' does not take int and string
        print([Handler()] == [Handler()], Frame() == Frame())  # error: the operator '==' does not take Frame and Frame
