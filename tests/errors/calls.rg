interface Named:
    name() -> string

Person(Named):
    label = string
    public age = 3
    init(label=string):
        self.label = label
    name() -> string:
        return self.label
    greet(other=string, times=1):
        print(other, times)

Tools:
    square(value=int) -> int:
        return value * value
    when comptime.is_windows:
        registry() -> string:
            return "registry"

Recursion:
    down(count=int):
        return 0 if count == 0 else self.down(count - 1)  # error: the result of Recursion.down is not known yet
    walk(count=int):
        if count > 0:
            self.walk(count - 1)

Counter:
    event changed(value=int)
    total = 0
    add(value=int):
        self.total += value

foreign C("libc.so.6"):
    abs(value=i32) -> i32
    Pair:
        first = i32
        second = i32

foreign Fast("libfast.so", optional=true, resolver="find"):
    handle Context
    handle Number(number)
    work()

public Api("api"):
    twice(value=int) -> int:
        return value * 2

Main:
    init(args=[string]):
        _nullable = null()  # error: null(...) takes one type: null(int)
        _named = null(a=int)  # error: null(...) takes one type: null(int)
        _twice = null(null(int))  # error: null(int) can be null already
        _value = null(3)  # error: null(...) needs a type
        print = 3
        print(print)  # error: 'print' is the local of line 55 here, which hides the function print
        text = "a"
        text(1)  # error: the local 'text' cannot be called
        (1 + 2)()  # error: only functions and types can be called
        (text)()  # error: the local 'text' cannot be called
        _bits = int.from_bits(3)  # error: int has no function 'from_bits'
        _wrong = float.to_bits(3)  # error: float has no function 'to_bits'
        _right = float.from_bits(3)
        _static = Person.name()  # error: 'name' needs an object
        _missing = Person.surname()  # error: Person has no function 'surname'
        _constructor = Person.init("a")  # error: 'init' needs an object
        _fresh = Tools.square(3)
        _absent = Tools.cube(3)  # error: Tools has no function 'cube'
        _left = Tools.registry()  # error: Tools has no function 'registry' # note: a 'when' leaves out code with 'registry' for this target
        person = Person("Ann")
        person.surname()  # error: Person has no function 'surname'
        person.age()  # error: Person has no function 'age'
        person.init("b")  # error: 'init' is called by itself, never by the program
        person.greet()  # error: missing argument 'other' of Person.greet
        person.greet("a", 1, 2)  # error: too many arguments: Person.greet has 2 parameters
        person.greet("a", count=2)  # error: Person.greet has no parameter 'count'
        person.greet("a", other="b")  # error: the parameter 'other' is given twice
        person.greet(3)  # error: argument 'other' must be string, not int
        named = Named
        named = person
        named.surname()  # error: the interface Named has no function 'surname'
        counter = &Counter()
        counter.changed(3)  # error: Counter has no function 'changed'
        counter.add(value="a")  # error: argument 'value' must be int, not string
        _ = Api.twice(3)  # error: the functions of Api are for users of the library; the program cannot call them
        _ = C.available()  # error: C is always available; write optional=true in its parentheses to run without it
        _ = Fast.available()
        _ = Fast.resolve(1, 2)  # error: resolve takes 0 to 1 arguments, not 2
        _ = Fast.resolve("a")  # error: the argument of resolve must be int or a handle, not string
        number = Fast.Number
        _ = Fast.resolve(number)  # error: the argument of resolve must be int or a handle, not Fast.Number
        _ = C.resolve()  # error: C has no function 'resolve'
        _ = C.strlen("a")  # error: C has no function 'strlen'
        _ = C.abs(value=3)  # error: the arguments of C.abs have no names
        _ = C.Pair(1)  # error: missing field 'second' of C.Pair
        _ = C.Pair(1, 2, 3)  # error: C.Pair has no field for this argument
        _ = C.Pair(1, third=3, second=2)  # error: C.Pair has no field for this argument
        _ = Named()  # error: no value of Named can be made; make one of a record that names it in parentheses
        _ = Tools(3)  # error: Tools takes no arguments: it has no 'init'
        _ = Counter()  # error: Counter is a reference record, because it has an event
        _ = C()  # error: C cannot be called
        _ = 3.abs()  # error: int has no function 'abs'
