Point:
    x = 1.0
    y = 2.0
    corners = [int; 4]

Named:
    name = "a"

public Geometry("geometry"):
    length(point=Point) -> float:
        return point.x
    label(named=Named) -> string:
        return named.name
    count(items=[int]) -> int:
        return length(items)
    split(text=string) -> [string]:
        return text.split(",")
    nothing(flag=bool):
        print(flag)
    keep(point=&Point):
        print(point.x, self)

foreign Maths("libm.so.6"):
    frexp(value=float, exponent=out(i32)) -> float
    modf(value=float, result=out(float)) -> float

Main:
    init(args=[string]):
        split = Maths.frexp(40.0)
        print(split.result, split.exponent, split.missing)
        _given = Maths.frexp(40.0, 3)
