# The C library calls back while the program ends.

foreign C("libc.so.6"):
    callback Ending(code=i32, data=word)
    on_exit(ending=Ending, data=word) -> registration

Farewell(C.Ending):
    call(code=i32, data=int):
        print("ends with", code, "and", data)

Main:
    farewell = registration
    init(args=[string]):
        self.farewell = C.on_exit(Farewell(), 7)
        print("begins")
        exit(3)
