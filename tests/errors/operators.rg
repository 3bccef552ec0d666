interface Shape:
    area() -> float

interface Other:
    size() -> int

Square(Shape):
    side = 1.0
    items = [int]
    area() -> float:
        return self.side * self.side

Money:
    cents = 0
    public owner = "nobody"
    add(other=Money) -> Money:
        return *&Money()
    less_than(other=Money) -> int:
        return self.cents - other.cents
    subtract(a=Money, b=Money) -> Money:
        return a
    multiply(factor=int) -> int:
        return self.cents * factor

Channels:
    values = channel(int)

Main:
    init(args=[string]):
        self.compare(&Square(), args)

    compare(any=&Any, args=[string]):
        small = u8(3)
        count = length(args)
        _number = count + 2.5
        _text = "a" + 1
        _narrow = small + count
        _literal = small + 1
        _mixed = small + 300
        _bits = 1.5 & 2.5
        _shift = 1.5 << 2
        _same = count == "a"
        _less = "a" < 1
        _order = true < false
        channels = Channels()
        _channels = channels == Channels()
        money = Money()
        _sum = money + 3
        _sorted = money < Money()
        _difference = money - money
        _quotient = money / money
        shape = Shape
        shape = Square()
        _shapes = shape == shape
        _cast = shape as count
        _plain = count as Square
        _unrelated = shape as Money
        _interface = shape as Other
        _value = any as Square
        _reference = any as &Square
        _identity = count is 3
        _negated = "a" is not "b"
        _null = count == null
        _inside = 3 in "abc"
        _element = "a" in [1, 2]
        _containers = channels in [channels]
        _key = 1 in ["a": 1]
        _nowhere = 1 in count
        _negative = -small
        _minus = -"a"
        _complement = ~1.5
        _copied = *count
        _entry = *&Main(args)
        _ref = &count
        _list = &args
        square = &Square()
        _again = &square
        _weak = @count
        _strong = @int
        _record = @Main
        money += Money()
        money *= 3
        money /= 3
        count += "a"
        count <<= 1.5
        small <<= count
        flag = true
        flag += true
        print(flag, small, count, money.owner)
