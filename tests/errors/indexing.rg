Main:
    init(args=[string]):
        pair = (1, "a")
        position = length(args)
        _first = pair[0]
        _last = pair[-1]
        _beyond = pair[2]  # error: there is no position 2 in (int, string), which has 2 elements
        _before = pair[-3]  # error: there is no position -3 in (int, string), which has 2 elements
        _variable = pair[position]  # error: the position in a tuple must be a constant
        _word = args["a"]  # error: the position must be a whole number, not string
        _place = args["1".to_int()]  # error: the position must be a whole number, not null(int) # note: the value may be null; 'if name := value:' gives it a name when it is not
        _character = "abc"[1.5]  # error: the position must be a whole number, not float
        _key = ["a": 1][1]  # error: the key must be string, not int
        _number = position[0]  # error: int has no elements to read with [...]
        _record = self[0]  # error: &Main has no elements to read with [...]
        _array = [0; 3]
        _elements = [1, 2, 3; 4]  # error: the array has 3 elements, but the length 4
        _none = [0; 0]  # error: an array has 1 to 16777216 elements
        _many = [0; 16777217]  # error: an array has 1 to 16777216 elements
        _unknown = [0; position]  # error: the length of an array must be a constant whole number
        _types = [string; 4]
        _points = [Main; 4]  # error: 'Main' is a type, not a value
        _mixed = [1, "a"; 2]  # error: like the first element, this one must be int, not string
