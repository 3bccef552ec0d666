# options: --target web
foreign Memory("intrinsic"):
    call_platform_0(function=int) -> int  # error: the intrinsic 'call_platform_0' does not exist on the web
    system_call_1(number=int, first=int) -> int  # error: the intrinsic 'system_call_1' exists on Linux and Android only

foreign Text("host"):
    width(text=string) -> i32

Main:
    init(args=[string]):
        print(args, Text.width("a"))
