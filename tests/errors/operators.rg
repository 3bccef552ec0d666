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
    less_than(other=Money) -> int:  # error: 'less_than' must be written less_than(other=Money) -> bool
        return self.cents - other.cents
    subtract(a=Money, b=Money) -> Money:  # error: the operator function 'subtract' must have exactly one parameter
        return a
    to_text(width=int) -> string:  # error: 'to_text' must be written to_text() -> string
        return f"{width}"
    multiply(factor=int) -> int:
        return self.cents * factor

Total:
    add(other=Total, note="text") -> Total:  # error: the operator function 'add' must have exactly one parameter  # note: an operator calls it in line 97
        print(note)
        return other
    negate(factor=int) -> int:  # error: the operator function 'negate' must have no parameters
        return factor
    divide() -> Total:
        return Total()

Channels:
    values = channel(int)

Main:
    init(args=[string]):
        self.compare(&Square(), args)

    compare(any=&Any, args=[string]):
        small = u8(3)
        count = length(args)
        _number = count + 2.5  # error: the operator '+' does not take int and float
        _text = "a" + 1  # error: the operator '+' does not take string and int
        _narrow = small + count  # error: the operator '+' does not take u8 and int
        _literal = small + 1
        count = 2 * 1.5  # error: the value of 'count' must be int, not float
        _mixed = small + 300  # error: 300 does not fit into u8
        _bits = 1.5 & 2.5  # error: the operator '&' does not take float and float
        _mask = small & count  # error: the operator '&' does not take u8 and int # note: numbers do not convert by themselves; write int(...) around the left side
        _shift = 1.5 << 2  # error: the operator '<<' does not take float and float
        _count = 1 << 2.0  # error: the operator '<<' does not take int and float
        _same = count == "a"  # error: the operator '==' does not take int and string
        _less = "a" < 1  # error: the operator '<' does not take string and int
        _order = true < false  # error: the operator '<' does not take bool and bool
        channels = Channels()
        _channels = channels == Channels()  # error: the operator '==' does not take Channels and Channels
        _pair = (1, channels) == (1, channels)  # error: the operator '==' does not take (int, Channels) and (int, Channels) # note: the elements of the type Channels cannot be compared
        money = Money()
        _sum = money + 3  # error: the right side of '+' must be Money, not int
        _sorted = money < Money()
        _difference = money - money
        _quotient = money / money  # error: the operator '/' does not take Money and Money
        shape = Shape
        shape = Square()
        _shapes = shape == shape  # error: values of Shape have no equality
        _cast = shape as count  # error: 'as' needs a type behind it
        _plain = count as Square  # error: 'as' needs a value of an interface, not of int
        _unrelated = shape as Money  # error: Money does not name the interface Shape, so the value is never one
        _interface = shape as Other
        _value = any as Square  # error: &Any holds references only, never Square
        _reference = any as &Square
        _identity = count is 3  # error: 'is' compares objects, not int and int
        _negated = "a" is not "b"  # error: 'is' compares objects, not string and string
        _null = count == null  # error: the operator '==' does not take int and null
        _inside = 3 in "abc"  # error: a text holds characters and texts, not int
        _element = "a" in [1, 2]  # error: the element must be int, not string
        _containers = channels in [channels]  # error: the elements of [Channels] cannot be compared
        _key = 1 in ["a": 1]  # error: the key must be string, not int
        _nowhere = 1 in count  # error: nothing can be 'in' int
        _negative = -small  # error: a value of u8 cannot be negated
        _minus = -"a"  # error: '-' needs a number, not string
        _complement = ~1.5  # error: '~' needs a whole number, not float
        _copied = *count  # error: '*' copies no value out of int
        _entry = *&Main(args)  # error: '*' copies no value out of &Main
        _ref = &count  # error: '&' makes no reference to int
        _list = &args  # error: '&' makes no reference to [string]
        square = &Square()
        _again = &square  # error: '&' makes no reference to &Square
        _weak = @count  # error: '@' needs the name of a record
        _strong = @int  # error: '@' needs a record, not int
        _record = @Main
        total = Total()
        total += Total()
        print(-total, -total)
        total = total.divide()
        money += Money()
        money *= 3  # error: 'multiply' returns int, not Money
        money /= 3  # error: '/=' does not take Money
        count += "a"  # error: the value behind the operator must be int, not string
        count <<= 1.5  # error: the shift count must be a whole number, not float
        small <<= count
        _opposite = -channels  # error: '-' needs a number, not Channels # note: records have this operator when they have a function 'negate'
        _object = &money + money  # error: the operator '+' does not take &Money and Money # note: '*' in front of a reference gives a copy of its value, which has this operator
        _found = money in [&money]  # error: a value is never in [&Money] # note: a loop finds the object with an equal one: *object == value
        flag = true
        flag += true  # error: '+=' does not take bool
        print(flag, small, count, money.owner)
