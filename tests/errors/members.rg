enum Color:
    red

Limits:
    size = 3
    public open = 4
    label = "a"
    helper():
        print("a")

foreign C("libc.so.6"):
    handle Stream
    abs(value=i32) -> i32

interface Shape:
    area() -> float

Main:
    init(args=[string]):
        _red = Color.red
        _blue = Color.blue
        _size = Limits.size
        _open = Limits.open
        _label = Limits.label
        _missing = Limits.missing
        _helper = Limits.helper
        _shape = Shape.area
        print(C.Stream)
        _function = C.abs
        _none = C.none
        limits = Limits()
        _field = limits.size
        _absent = limits.missing
        _method = limits.helper
        pair = (1, 2)
        _first = pair.first
        maybe = null(Limits)
        _maybe = maybe.size
        weak = @Main
        _weak = weak.size
        _number = args.size
