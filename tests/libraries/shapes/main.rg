from environment import Environment
from process import Process

Point:
    x = i8(0)
    y = 0.0

    init(x=i8, y=float):
        self.x = x
        self.y = y

Big:
    a = 0
    b = 0.0
    c = 0

    init(a=int, b=float, c=int):
        self.a = a
        self.b = b
        self.c = c

Pair:
    a = 0
    b = 0

    init(a=int, b=int):
        self.a = a
        self.b = b

Vector:
    x = f32(0.0)
    y = f32(0.0)
    z = f32(0.0)

    init(x=f32, y=f32, z=f32):
        self.x = x
        self.y = y
        self.z = z

Box:
    x = 0.0
    y = 0.0
    width = 0.0
    height = 0.0

    init(x=float, y=float, width=float, height=float):
        self.x = x
        self.y = y
        self.width = width
        self.height = height

Mixed:
    part = f32(0.0)
    whole = 0.0

    init(part=f32, whole=float):
        self.part = part
        self.whole = whole

Mark:
    init():
        pass

Grid:
    name = ""
    cells = [1, 2]

    init(name=string):
        self.name = name

    destroy():
        print("end of", self.name)

public Shapes("shapes", prefix="shapes_"):
    setting(name=string) -> string:
        return Environment.variable(name).or_default("not set")
    exit_code(shell=string, option=string, command=string) -> int:
        return Process.run(shell, [option, command]).value().or_default(-1)
    area(width=float, height=float) -> float:
        return width * height

    greet(name=string) -> string:
        return "hello " + name

    mirror(point=Point) -> Point:
        return Point(point.x + i8(1), -point.y)

    grow(big=Big, by=int) -> Big:
        return Big(big.a + by, big.b * 2.0, big.c - by)

    turn(vector=Vector) -> Vector:
        return Vector(vector.y, vector.z, vector.x)

    tip(box=Box) -> Box:
        return Box(box.y, box.x, box.height, box.width)

    swap(_mark=Mark, mixed=Mixed) -> Mixed:
        return Mixed(f32(mixed.whole), float(mixed.part))

    keep(point=Point) -> &Point:
        return &Point(point.x, point.y)

    kept(point=&Point) -> Point:
        return Point(point.x, point.y)

    many(a=int, b=float, c=i32, d=float, e=int, f=bool, g=int, h=int, i=i16, big=Big, j=float) -> float:
        print(a, b, c, d, e, f, g, h, i, big.a, big.b, big.c, j)
        return b + d + j + big.b

    pick(a=int, b=int, c=int, d=int, e=int, pair=Pair, last=int) -> i16:
        return i16(a + b + c + d + e + pair.a * 10 + pair.b * 100 + last * -1000)

    new_grid(name=string) -> &Grid:
        return &Grid(name)

    name_of(grid=&Grid) -> string:
        return grid.name

    reset():
        print("reset")
