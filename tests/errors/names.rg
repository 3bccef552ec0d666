enum Color:
    red
    green

enum Empty:
    none

foreign C("libc.so.6"):
    abs(value=i32) -> i32

Point:
    x = 1
    y = 2
    total() -> int:
        return x + total()

Main:
    count = 0

    init(args=[string]):
        if length(args) > 0:
            inner = 1
            print(inner)
        print(inner)
        print(missing)
        print(length)
        print(Color)
        print(Point)
        print(C)
        print(int)
        print(count)
        count = 3
        print(count)
        print(self.count)
        deposit(3)
        show(3)

    show(value=int):
        print(value, self)
