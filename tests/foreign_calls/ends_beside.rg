# A library ends the process on a thread of its own: what was printed before arrives all the same, though the
# program computes and could be called back. Windows tells only threads of the program about the end.

foreign Native("./libnative.so"):
    callback Tick(number=i32, text=string) -> i32
    leave_beside(code=i32, tick=Tick)

Ticker(Native.Tick):
    call(number=i32, text=string) -> i32:
        return number

Main:
    init(args=[string]):
        print("the result is 42")
        Native.leave_beside(3, Ticker())
        sum = 1
        for i in range(20000000000):
            sum = sum * 31 + i
        print(sum)
