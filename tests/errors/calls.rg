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

Recursion:
    down(count=int):
        return 0 if count == 0 else self.down(count - 1)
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
        _nullable = null()
        _named = null(a=int)
        _twice = null(null(int))
        _value = null(3)
        print = 3
        print(print)
        text = "a"
        text(1)
        (text)()
        _bits = int.from_bits(3)
        _wrong = float.to_bits(3)
        _right = float.from_bits(3)
        _static = Person.name()
        _missing = Person.surname()
        _constructor = Person.init("a")
        _fresh = Tools.square(3)
        _absent = Tools.cube(3)
        person = Person("Ann")
        person.surname()
        person.age()
        person.init("b")
        person.greet()
        person.greet("a", 1, 2)
        person.greet("a", count=2)
        person.greet("a", other="b")
        person.greet(3)
        named = Named
        named = person
        named.surname()
        counter = &Counter()
        counter.changed(3)
        counter.add(value="a")
        _ = Api.twice(3)
        _ = C.available()
        _ = Fast.available()
        _ = Fast.resolve(1, 2)
        _ = Fast.resolve("a")
        number = Fast.Number
        _ = Fast.resolve(number)
        _ = C.resolve()
        _ = C.strlen("a")
        _ = C.abs(value=3)
        _ = C.Pair(1)
        _ = C.Pair(1, 2, 3)
        _ = C.Pair(1, third=3, second=2)
        _ = Named()
        _ = Tools(3)
        _ = Counter()
        _ = C()
        _ = 3.abs()
