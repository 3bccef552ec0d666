Point:
    x = 1

Main:
    init(args=[string]):
        count = length(args)
        print(Point(), 1)  # error: Point has no text
        print(print())  # error: this call returns nothing
        _length = length(3)  # error: int has no length
        _lengths = length(args, 2)  # error: length takes 1 argument, not 2
        _least = min()  # error: min takes a list, or two or more values
        _points = min([Point()])  # error: min takes a list of numbers, characters or texts, not [Point]
        _less = min(Point(), Point())  # error: min cannot compare Point # note: a loop that compares by '<' finds it, or sort() puts it at an end of the list
        _flags = max(true, false)  # error: max cannot compare bool
        _mixed = max(count, "a")  # error: the argument of max must be int, not string
        _absolute = abs("a")  # error: abs takes numbers, not string
        _unsigned = abs(u8(count))  # warning: abs does nothing: u8 is never negative
        _root = sqrt(count)  # error: sqrt takes float or f32, not int
        _roots = sqrt("a")  # error: sqrt takes float or f32, not string
        _power = exp(value=2)  # error: the arguments of exp have no names
        _angle = atan2(1)  # error: atan2 takes 2 arguments, not 1
        _clamped = clamp("a", "b", "c")  # error: clamp takes numbers, not string
        _blended = blend(1, 2, count)  # error: blend takes float or f32, not int
        _text = to_text(Point())  # error: Point has no text
        _success = success(print())  # error: this call returns nothing
        _failure = self.load()
        _empty = success(null)  # error: null needs a type here
        sleep("a")  # error: the argument of sleep must be float, not string
        _word = string(3)  # error: 'string' is a type and makes no value
        _truth = bool(3)  # error: 'bool' is a type and makes no value
        _output = out(3)  # error: 'out' is a type and makes no value
        print(outcome(3))  # error: 'outcome' is a type and makes no value
        _pool = pool()  # error: pool(...) takes the name of one record: pool(Name)
        _pools = pool(3)  # error: pool(...) needs a type
        _lists = pool([int])  # error: a pool holds objects of one record
        _numbers = pool(int)  # error: pool(...) needs a record, not int
        _channel = channel()  # error: channel(...) takes a type and a capacity
        _channels = channel(3)  # error: channel(...) needs a type
        _capacity = channel(int, "a")  # error: the capacity must be int, not string
        _named = channel(type=int)  # error: channel(...) takes a type and a capacity
        _shared = shared()  # error: shared(...) takes one value
        _null = shared(null)  # error: null needs a type here
        _self = shared(&Point())  # error: &Point cannot be shared between threads
        if count > 3:
            fail(3)  # error: the argument of fail must be string, not int
        exit("a")  # error: the argument of exit must be int, not string

    load() -> outcome(int):
        return failure(3)  # error: the text of a failure must be string, not int
