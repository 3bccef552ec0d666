foreign Memory("intrinsic"):
    load_u8(address=int) -> int
    load_u16(address=string) -> int  # error: parameter 1 of load_u16 must be int
    load_u32(address=int, offset=int) -> int  # error: load_u32 takes 1 argument, not 2
    load_i64(address=int) -> float  # error: load_i64 returns int
    store_8(address=int, value=out(i64))  # error: parameter 2 of store_8 must be int
    no_such_thing()  # error: there is no intrinsic 'no_such_thing'
    memory_fence()  # error: the intrinsic 'memory_fence' is for the built-in library only
    call_platform_2(function=int, first=int, second=int) -> int
    system_call_7(number=int) -> int  # error: there is no intrinsic 'system_call_7'
    fence() = "trap"  # error: the intrinsic 'trap' is for the built-in library only
    copy_memory(to=int, from_address=int, count=int) -> int  # error: copy_memory returns nothing

Main:
    init(args=[string]):
        print(args)
