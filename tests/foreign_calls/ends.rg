# A library ends the process: what was printed before arrives all the same.

foreign Native("./libnative.so"):
    leave(code=i32)

Main:
    init(args=[string]):
        print("the result is 42")
        Native.leave(3)
        print("never")
