Point:
    x = 1.0
    y = 2.0
    corners = [int; 4]

Named:
    name = "a"

public Geometry("geometry"):
    length(point=Point) -> float:
        return point.x
    label(named=Named) -> string:  # error: a public function cannot take or return Named
        return named.name
    count(items=[int]) -> int:  # error: a public function cannot take or return [int]
        return length(items)
    split(text=string) -> [string]:  # error: a public function cannot take or return [string]
        return text.split(",")
    nothing(flag=bool):
        print(flag)
    nothing(count=int):  # error: the name 'nothing' is already taken
        print(count)
        keep(&Point())  # error: undeclared name 'keep'
    keep(point=&Point):
        print(point.x, self)  # error: 'self' is allowed only in the functions of a record

foreign Maths("libm.so.6"):
    frexp(value=float, exponent=out(i32)) -> float
    modf(value=float, result=out(float)) -> float  # error: the name 'result' is taken by the result record of modf

Main:
    init(args=[string]):
        split = Maths.frexp(40.0)
        print(split.result, split.exponent, split.missing)  # error: Maths.frexpResult has no field 'missing'
        _given = Maths.frexp(40.0, 3)  # error: too many arguments: Maths.frexp has 1 parameter # note: 'exponent' comes back with the result: called = Maths.frexp(...), then called.exponent
        print(split == 40.0)  # error: the operator '==' does not take Maths.frexpResult and float # note: the call gives several values: write value.result; it has result, exponent
