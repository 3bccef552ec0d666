Point:
    x = 1

Main:
    init(args=[string]):
        _small = u8(255)
        _fits = i8(-128)
        _bits = i8(0xff)
        _unsigned = u8(-0)
        _large = u8(256)
        _negative = i8(-129)
        _minus = u8(-1)
        _pattern = i8(0x1ff)
        _huge = 99999999999999999999
        _text = f"{Point()} and {length(args)}"
        _empty = []
        _nothing = [null, 1]
        _mixed = [1, "a", 2.5]
        _keys = [1.5: "a"]
        _map = ["a": 1, 2: "b"]
        _branches = 1 if length(args) > 0 else "none"
        _condition = 1 if length(args) else 2
        _both = 1 and true
        _either = true or "a"
        _not = not 1
