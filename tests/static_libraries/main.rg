# Calls into static libraries made of first.c, second.c and shapes.cpp.

foreign Parts("libparts.a"):
    run_checks(seed=i32) -> string
    total_area() -> i32
    rt_init() -> i32

# Only the other library calls functions of this one.
foreign More("libmore.a"):
    pass

foreign C("libc.so.6"):
    realpath(path=string, place=null(string)) -> null(string)

Main:
    init(args=[string]):
        print(Parts.run_checks(2))
        print(Parts.total_area(), Parts.rt_init())
        print(C.realpath("/usr/..", null))
