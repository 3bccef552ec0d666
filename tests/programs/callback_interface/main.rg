interface Comparer:
    skipped(a=string) -> string
    compare(a=int, b=int) -> i32

foreign C("libc.so.6"):
    callback Compare = Comparer.compare
    qsort(values=[i64], count=uword, size=uword, compare=Compare)

foreign Memory("intrinsic"):
    load_i64(address=int) -> int

Up(Comparer):
    factor = 1
    skipped(a=string) -> string:
        return a
    compare(a=int, b=int) -> i32:
        return i32((Memory.load_i64(a) - Memory.load_i64(b)) * self.factor)

Down(C.Compare):
    skipped(a=string) -> string:
        return a
    compare(a=int, b=int) -> i32:
        return i32(Memory.load_i64(b) - Memory.load_i64(a))

Main:
    sort(comparer=Comparer, values=[i64]):
        C.qsort(values, length(values), 8, comparer)
        print(values)

    init(args=[string]):
        numbers = [5, 1, 4, 2, 3]
        C.qsort(numbers, length(numbers), 8, Up())
        print(numbers)
        C.qsort(numbers, length(numbers), 8, &Down())
        print(numbers)
        self.sort(Up(), numbers)
        print(length(args))
