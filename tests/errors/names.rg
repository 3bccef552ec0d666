enum Color:
    red
    green

enum Empty:
    none

foreign C("libc.so.6"):
    abs(value=i32) -> i32
    enum Status:
        failed = 5

Point:
    x = 1
    y = 2
    total() -> int:
        return x + total()  # error: undeclared name 'x' # error: undeclared name 'total'

Main:
    count = 0

    init(args=[string]):
        if length(args) > 0:
            inner = 1
            print(inner)
        print(inner)  # error: undeclared name 'inner'
        print(missing)  # error: undeclared name 'missing'
        print(green)  # error: undeclared name 'green' # note: write Color.green
        print(failed)  # error: undeclared name 'failed' # note: write C.Status.failed
        print(length)  # error: 'length' is a built-in function, not a value
        print(Color)  # error: 'Color' is an enumeration; write a member: Color.red
        print(Point)  # error: 'Point' is a type, not a value
        print(C)  # error: 'C' is a block of functions, not a value
        print(int)  # error: 'int' is a type, not a value
        print(count)  # error: undeclared name 'count'
        count = 3
        print(count)
        print(self.count)
        deposit(3)  # error: undeclared name 'deposit'
        show(3)  # error: undeclared name 'show'

    show(value=int):
        print(value, self)  # error: &Main has no text
