# One callback more than a C library can have is a failure, and the program still ends, calls back and all.

foreign C("libc.so.6"):
    callback Ending(code=i32, data=word)
    on_exit(ending=Ending, data=word) -> registration

Farewell(C.Ending):
    call(code=i32, data=int):
        pass

Main:
    init(args=[string]):
        farewells = [registration]
        for i in range(33):
            if i == 32:
                print(length(farewells), "callbacks")
            farewells.push(C.on_exit(&Farewell(), i))
        print("never printed")
