# A failure ends the program, not only the click.
# shows: one
# shows: two
# shows: pages/failing_click.rg:17:15: failure: index 2 is out of range, length 2
# shows: console: pages/failing_click.rg:17:15: failure: index 2 is out of range, length 2
# shows: exit code 101

foreign Page("host"):
    callback Clicked()
    on_click(clicked=Clicked) -> registration = "document.addEventListener('click', () => { clicked(); })"
    click() = "setTimeout(() => { for (let i = 0; i < 5; i++) document.body.click(); }, 10)"

List(Page.Clicked):
    names = ["one", "two"]
    at = 0
    call():
        print(self.names[self.at])
        self.at += 1

Main:
    init(args=[string]):
        list = &List()
        _clicks = Page.on_click(list)
        Page.click()
        sleep(1.0)
        print("never printed")
