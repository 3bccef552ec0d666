# An overflow of the stack below foreign code.

foreign C("libc.so.6"):
    callback Compare(a=word, b=word) -> i32
    qsort(base=[i32], count=uword, size=uword, compare=Compare)

Order(C.Compare):
    forever(depth=int, seen=[int]) -> int:
        seen.push(depth)
        return self.forever(depth + 1, seen) * seen[depth] - depth
    call(a=int, b=int) -> i32:
        return i32(self.forever(0, [int]))

Main:
    init(args=[string]):
        list = [i32(3), 2, 1]
        print("start")
        C.qsort(list, 3, 4, Order())
        print(list)
