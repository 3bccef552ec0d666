Point:
    x = 1

Main:
    init(args=[string]):
        _small = u8(255)
        _fits = i8(-128)
        _bits = i8(0xff)
        _unsigned = u8(-0)
        _large = u8(256)  # error: 256 does not fit into u8
        _negative = i8(-129)  # error: -129 does not fit into i8
        _minus = u8(-1)  # error: -1 does not fit into u8
        _pattern = i8(0x1ff)  # error: 511 does not fit into i8
        _huge = 99999999999999999999  # error: the number does not fit into int
        _text = f"{Point()} and {length(args)}"  # error: Point has no text
        _empty = []  # error: an empty list needs the type of its elements
        _nothing = [null, 1]  # error: null needs a type here
        _mixed = [1, "a", 2.5]  # error: like the first element, this one must be int, not string
        _keys = [1.5: "a"]  # error: float cannot be the key of a map
        _map = ["a": 1, 2: "b"]  # error: the key must be string, not int # error: the value must be int, not string
        _branches = 1 if length(args) > 0 else "none"  # error: the two values have different types: int and string
        _condition = 1 if length(args) else 2  # error: the condition must be bool, not int
        _both = 1 and true  # error: an operand of 'and' must be bool, not int
        _either = true or "a"  # error: 'or' joins conditions; it chooses no value
        _missing = not "1".to_int()  # error: the operand of 'not' must be bool, not null(int) # note: write 'value == null'
        _earlier = (true, 1) < (false, 2)  # error: the operator '<' does not take (bool, int) and (bool, int) # note: tuples have an order when all their elements have one; bool has none
        _not = not 1  # error: the operand of 'not' must be bool, not int
