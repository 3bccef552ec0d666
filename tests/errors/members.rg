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
        _blue = Color.blue  # error: the enumeration Color has no member 'blue'
        _size = Limits.size
        _open = Limits.open  # error: Limits.open is no constant; read it from a value # note: fields that are marked 'public' can change; Limits().open reads the field of a new value
        _label = Limits.label  # error: Limits.label is no constant; read it from a value # note: only numbers are constants; Limits().label reads the field of a new value
        _missing = Limits.missing  # error: Limits has no field 'missing'
        _helper = Limits.helper  # error: 'helper' is a function, not a value
        _shape = Shape.area  # error: nothing can be read from the type Shape
        print(C.Stream)  # error: C.Stream is a type, not a value
        _function = C.abs  # error: C.abs is a function; call it: C.abs(...)
        _none = C.none  # error: C has no 'none'
        limits = Limits()
        _field = limits.size
        _absent = limits.missing  # error: Limits has no field 'missing'
        _method = limits.helper  # error: 'helper' is a function; call it: limits.helper(...)
        pair = (1, 2)
        _first = pair.first  # error: (int, int) has no field 'first'
        maybe = null(Limits)
        _maybe = maybe.size  # error: the value may be null: it is null(Limits)
        weak = @Main
        _weak = weak.size  # error: the object may be gone: it is @Main
        _number = args.size  # error: [string] has no field 'size'
