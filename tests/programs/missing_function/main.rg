# A program runs until it calls a function that the library does not have.

foreign C("libc.so.6"):
    strlen(text=string) -> uword
    no_such_function(number=int) -> int

Main:
    init(args=[string]):
        print(C.strlen("abc"))
        print(C.no_such_function(3))
