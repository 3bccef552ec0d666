# options: --target web
# The host page calls these functions and cannot wait for them.

foreign Page("host"):
    callback Clicked(x=i32)
    on_click(clicked=Clicked)

foreign Loader("host"):
    fetch(path=string) -> string = "await fetch(path)"
    callback Loaded(size=i32)
    callback Chosen(size=i32) -> i32
    on_load(loaded=Loaded)
    on_choice(chosen=Chosen)

Clock:
    ticks = 0

    tick():
        sleep(0.1)
        self.ticks += 1

    count():
        self.ticks += 1

Slow(Page.Clicked):
    call(x=i32):  # error: Slow.call is called by the host page and must not wait  # note: put what waits into a 'start:' block, which runs as a task of its own
        clock = Clock()
        clock.tick()

Quick(Page.Clicked):
    call(x=i32):
        clock = Clock()
        clock.count()

# The host page waits for functions of this block, so its callbacks may wait, too: they become tasks.
Late(Loader.Loaded):
    call(size=i32):
        print(Loader.fetch("a"), size)

# But not for a result.
Choosing(Loader.Chosen):
    call(size=i32) -> i32:  # error: Choosing.call is called by the host page and must not wait
        print(Loader.fetch("b"))
        return size

public Page2("page"):
    show(text=string):  # error: Page2.show is called by the host page and must not wait
        print(Loader.fetch(text))

    hide(text=string):
        print(text)

Main:
    init(args=[string]):
        Page.on_click(Slow())
        Page.on_click(Quick())
        Loader.on_load(Late())
        Loader.on_choice(Choosing())
