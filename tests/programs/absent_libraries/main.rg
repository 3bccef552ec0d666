# A program that asks for its libraries runs where there are none: with all kinds of calls behind the
# question.

foreign Films("libfilms-nowhere.so.1", optional=true):
    Size:
        width = int
        height = f32
    handle Film
    callback Watch(minute=int) -> int
    title() -> string
    resize(size=Size, name=string, changed=out(Size)) -> null(string)
    watch(watch=Watch) -> registration
    open() -> Film
    minutes(film=Film, start=int) -> int = slot(0)
    frames(numbers=[i32], size=pointer(Size), values=out([i32]), count=int)

foreign Pictures("libpictures-nowhere.so.1", resolver="find"):
    clear(mask=u32)

Watcher(Films.Watch):
    call(minute=int) -> int:
        return minute * 2

Main:
    init(args=[string]):
        if Films.available():
            print(Films.title())
            size = Films.Size(1, 2.0)
            resized = Films.resize(size, "wide")
            print(resized.result, resized.changed.width)
            watching = Films.watch(Watcher())
            films = ["first": Films.open()]
            print(watching is watching, Films.minutes(films["first"], 3), Films.frames([i32(1)], size, 2, 2).values)
        else:
            print("no films")
        if Pictures.resolve():
            Pictures.clear(3)
        else:
            print("no pictures")
        if length(args) > 0:
            print(Films.title())
