# options: --target linux-x86
foreign C("libc.so.6"):
    exit(code=0)  # warning: the parameter 'code' has 64 bits, C's int has 32
    seek(file=i32, place=i64)

Main:
    init(args=[string]):
        print(args)
