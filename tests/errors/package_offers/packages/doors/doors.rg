package doors "1.0"

from hinges import Hinge, C

foreign System("libc.so.6"):
    handle File
    fopen(path=string, mode=string) -> File
    Division:
        quotient = i64
        remainder = i64
    ldiv(number=i64, divisor=i64) -> Division
    callback Done(file=File, size=Division)
    each(done=Done)

Log(System.Done):
    call(file=System.File, size=System.Division):
        print(size.quotient)

interface Opener:
    open(file=[System.File])  # error: System.File belongs to foreign code, functions that others can call in doors cannot pass it on

Door:
    name = string
    hinge = null(Hinge)  # error: the field 'Door.hinge' needs Hinge, which only the package doors can see
    file = System.File

    init(name=string):
        self.name = name
        self.file = System.fopen(name, "r")
        System.each(Log())

    width() -> int:
        return length(self.name)

    take(hinge=Hinge) -> int:  # error: the function 'Door.take' needs Hinge, which only the package doors can see
        return hinge.size

    divide() -> System.Division:  # error: System.Division belongs to foreign code, functions that others can call in doors cannot pass it on
        return System.ldiv(4, 3)

    open():
        window = C.open_window(self.name)
        print(Hinge(window).size)
