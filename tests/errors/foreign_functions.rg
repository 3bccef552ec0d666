interface Shape:
    destroy()
    area() -> float
    scale(by=Shape)
    names() -> [string]

foreign C("libc.so.6", prefix="c_", case="camel"):
    handle File
    handle Count(number)
    File:  # error: the name 'File' is already taken
        size = i32
    Pair:
        left = i32
        names = [string]
    Ring:
        rest = C.ring()  # error: the type of this value depends on the field itself
    ring() -> Ring
    Size:
        width = i32
    callback Done(code=i32, text=string)
    callback Bad(count=out(i32), place=pointer(Pair), values=[int])  # error: the parameter 'count' of a callback cannot be an output parameter  # error: the parameter 'place' of a callback cannot be a pointer  # error: the parameter 'values' of a callback cannot be [int]
    callback Area = Shape.area
    callback End = Shape.destroy  # error: 'destroy' is called by itself, never by the program
    callback Missing = Shape.size  # error: the interface Shape has no function 'size'
    callback Scale = Shape.scale  # error: the parameter 'by' of a callback cannot be Shape
    callback Label(code=i32) -> string  # error: the callback Label cannot return string
    callback Names = Shape.names  # error: the callback Names cannot return [string]
    callback Wrong = Pair.left  # error: the callback Wrong can only name a function of an interface

    open_file(name=string) -> File
    open_file(name=string)  # error: the name 'open_file' is already taken
    read_all(values=[string], table=[string: int], pair=pointer(int), count=out(string), both=out(Pair))  # error: foreign functions do not take [string]  # error: foreign functions do not take [string: int]  # error: foreign functions do not take int behind a pointer  # error: foreign functions do not take string as an output parameter  # error: foreign functions do not take C.Pair as an output parameter
    plain(values=[i32], done=Done, count=out(i32), list=out([i32]), twice=inout(i32), pair=pointer(Pair))
    list() -> [int]  # error: foreign functions do not return [int]
    watch(file=File) -> registration  # error: watch returns a registration but takes no callback
    keep(done=Done) -> registration
    result(done=Done) -> registration(i32)
    twice(done=Done) -> registration(i32, i32)  # error: registration(...) takes one type
    named(done=Done) -> registration(type=i32)  # error: registration(...) takes one type
    table() = slot(1)  # error: table needs the object whose function it calls
    entry(count=Count) = slot(2)  # error: the first parameter of entry, a function with a slot, must be a handle
    pair(file=File) -> Size = slot(3)  # error: pair, a function with a slot, cannot return a struct
    good(file=File) -> i32 = slot(4)

foreign Page("host"):
    callback Label(code=i32) -> string
    Size:
        width = i32
    show(size=Size, count=out(i32))  # error: host functions do not take the struct Page.Size  # error: host functions have no output parameters
    measure() -> Size  # error: host functions do not return the struct Page.Size
    slotted(count=i32) = slot(1)  # error: a block "host" has no function tables
    fetch(path=string) -> outcome(string)  # error: foreign functions do not return outcome(string)
    callback Clicked()
    on_click(clicked=Clicked) -> registration

Clicks(Page.Clicked):
    call():
        pass

Window:
    clicks = [registration]

foreign Shop("libshop.so"):
    available() -> i32
foreign Spare("libspare.so", prefix="spare_", optional=true):
    available() -> i32  # error: 'available' tells whether the library is there (optional=true)  # note: write another name and this one behind it: is_there() -> i32 = "spare_available"

foreign Machine("vm"):
    read() -> i64  # error: services of the virtual machine are for the built-in library only

Main:
    init(args=[string]):
        print(args, Shop.available() + 1)
        Page.on_click(&Clicks())  # warning: the registration of 'on_click' is not kept, so its callbacks end at once
        _ = Page.on_click(&Clicks())
        lasting = [registration]
        lasting.pop()
        clicks = Page.on_click(&Clicks())  # error: the local 'clicks' is never used  # note: call it _clicks; its callbacks end when it does
        window = &Window()  # error: the local 'window' is never used  # note: call it _window; its callbacks end when it does
