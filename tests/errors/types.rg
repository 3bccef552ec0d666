Door:
    destroy():
        print("closed")

interface Shape:
    area() -> float

Circle:
    radius = 1.0

Room:
    first = Door  # error: nothing gives the field 'first' a value  # error: Door is used through references, because it has a 'destroy'
    second = &Door
    third = &int  # error: '&' needs a record, not int
    fourth = &[int]  # error: '&' makes no reference to [int]
    fifth = &Shape  # error: '&' needs a record, not Shape
    sixth = parallel int  # error: 'parallel' needs a record, not int
    seventh = @Shape  # error: '@' needs a record, not Shape
    eighth = (int, Unknown)  # error: undeclared name 'Unknown'
    ninth = null  # error: null needs a type here
    tenth = failure("a")  # error: this failure needs a type
    eleventh = print("a")  # error: this call returns nothing
    twelfth = out(int)  # error: out(T) is only allowed for parameters of foreign functions
    thirteenth = outcome(int)  # error: outcome(T) is only allowed as the result of a function
    fourteenth = shared(int)
    fifteenth = null(null(int))  # error: null(int) can be null already
    sixteenth = word  # error: word is allowed only inside a foreign block
    seventeenth = pool(Shape)  # error: pool(...) needs a record, not Shape
    eighteenth = channel(Unknown)  # error: undeclared name 'Unknown' # note: declare the record 'Unknown:', or import it: 'from ... import Unknown'
    nineteenth = shared(&Circle)  # error: &Circle cannot be shared between threads

    find(key=outcome(int)) -> inout(int):  # error: outcome(T) is only allowed as the result of a function  # error: inout(T) is only allowed for parameters of foreign functions
        return key  # error: the returned value must be int, not outcome(int)
    make(size=out(3)) -> pointer(Circle):  # error: out(...) needs a type  # error: pointer(T) is only allowed for parameters of foreign functions
        return size
    open() -> outcome(3):  # error: outcome(...) needs a type
        return success(3)

Main:
    init(args=[string]):
        print(args)
