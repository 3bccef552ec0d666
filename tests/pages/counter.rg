# A callback hands over to the program, which waits for it.
# shows: clicked 3 times
# shows: three clicks ["a&b c"]
# shows: exit code 0

foreign Page("host"):
    handle Element
    callback Clicked()
    button(text=string) -> Element = "let b = document.createElement('button'); b.textContent = text; document.body.append(b); return b"
    show(element=Element, text=string) = "element.textContent = text"
    on_click(element=Element, clicked=Clicked) -> registration = "element.addEventListener('click', clicked)"
    click(element=Element) = "element.click()"

Clicks(Page.Clicked):
    public inbox = channel(int, 10)

    call():
        start:
            self.inbox.send(1)

Counter:
    button = Page.Element
    clicks = &Clicks
    attached = registration

    init():
        self.button = Page.button("click me")
        self.clicks = &Clicks()
        self.attached = Page.on_click(self.button, self.clicks)

    run(limit=int):
        count = 0
        while count < limit:
            count += self.clicks.inbox.receive()
            Page.show(self.button, f"clicked {count} times")

    click():
        Page.click(self.button)

Main:
    init(args=[string]):
        counter = &Counter()
        for _ in range(3):
            counter.click()
        counter.run(3)
        print("three clicks", args)
