# A loop that pauses gives the page its turn: it draws, and its clicks arrive.
# shows: stopped after three frames
# shows: exit code 0

foreign Page("host"):
    callback Clicked()
    on_click(clicked=Clicked) -> registration = "addEventListener('click', clicked); const click = (rest) => requestAnimationFrame(() => rest > 0 ? click(rest - 1) : document.body.click()); click(3)"

Stop(Page.Clicked):
    public wanted = false

    call():
        self.wanted = true

Main:
    init(args=[string]):
        stop = &Stop()
        _clicks = Page.on_click(stop)
        while not stop.wanted:
            pause
        print("stopped after three frames")
