Main:
    init(args=[string]):
        count = length(args)
        _same = int(count)  # warning: the value is int already; the conversion does nothing
        _none = int()  # error: int takes 1 argument, not 0
        _two = int(1, 2)  # error: int takes 1 argument, not 2
        _named = int(value=1)  # error: the arguments of int have no names
        _text = int("3")  # error: int(...) cannot convert string
        _float = float("3")  # error: float(...) cannot convert string
        _flag = int(true)  # error: int(...) cannot convert bool
        _letter = int(char("a"))
        _fraction = float(char("a"))  # error: float(...) cannot convert char
        _character = char("ab")  # error: char(...) takes a text of exactly one character
        _empty = char("")  # error: char(...) takes a text of exactly one character
        _point = char(1.5)  # error: char(...) takes a text or a whole number, not float
        _code = char(65)
        _large = u8(300)  # error: 300 does not fit into u8
        _wraps = u8(200 + 100)
        _cut = u8(300.0)
        _pointer = word(3)  # error: word is allowed only inside a foreign block
