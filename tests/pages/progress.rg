# A loop that pauses gives the page its turn: it draws, and its clicks arrive. Parallel work never stops it,
# however short it was before.
# shows: stopped after three frames
# shows: drawn during a call true
# shows: drawn during a loop true
# shows: drawn during the loop of a click true
# shows: exit code 0

foreign Page("host", module="let frames = 0; const count = () => { frames++; requestAnimationFrame(count); }; count()"):
    frames() -> int = "frames"
    callback Clicked()
    on_click(clicked=Clicked) -> registration = "addEventListener('click', clicked); const click = (rest) => requestAnimationFrame(() => rest > 0 ? click(rest - 1) : document.body.click()); click(3)"

Stop(Page.Clicked):
    public wanted = false

    call():
        self.wanted = true

Work:
    spin(steps=int) -> int:
        x = steps
        for _ in range(steps):
            x = x * 6364136223846793005 + 1
        return x

Spinner(Page.Clicked):
    public before = 0
    public spun = false

    call():
        self.before = Page.frames()
        steps = [300000000; 1]
        self.spun = length(parallel [Work.spin(n) for n in steps]) == 1

Main:
    work = Work()
    clicks = registration

    init(args=[string]):
        stop = &Stop()
        self.clicks = Page.on_click(stop)
        while not stop.wanted:
            pause
        print("stopped after three frames")
        before = 0
        for steps in [10, 10, 300000000]:
            before = Page.frames()
            _ = parallel Work.spin(steps)
        print("drawn during a call", Page.frames() - before > 2)
        for steps in [10, 10, 300000000]:
            before = Page.frames()
            once = [steps]
            _ = parallel [self.work.spin(n) for n in once]
        print("drawn during a loop", Page.frames() - before > 2)
        spinner = &Spinner()
        _spins = Page.on_click(spinner)
        while not spinner.spun:
            pause
        print("drawn during the loop of a click", Page.frames() - spinner.before > 2)
