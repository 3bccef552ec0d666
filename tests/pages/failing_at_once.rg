# The page calls back while the program calls the page, and the callback fails: the program ends there. The
# page has removed what stood on it before.
# shows: clicked
# shows: pages/failing_at_once.rg:20:15: failure: division by zero
# shows: console: pages/failing_at_once.rg:20:15: failure: division by zero
# shows: exit code 101

foreign Page("host"):
    callback Clicked()
    on_click(clicked=Clicked) -> registration = "document.body.addEventListener('click', () => clicked())"
    clear() = "document.body.textContent = ''"
    click() = "for (let i = 0; i < 3; i++) document.body.click()"

Clicks(Page.Clicked):
    rest = 1

    call():
        print("clicked")
        self.rest -= 1
        print(10 / self.rest)

Main:
    init(args=[string]):
        _clicks = Page.on_click(&Clicks())
        print("removed")
        Page.clear()
        Page.click()
        print("never printed")
