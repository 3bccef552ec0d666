# A listener hears the page as long as its registration lasts, and there can be many.
# shows: first hears a
# shows: second hears b
# shows: 300 buttons, pressed 300 times
# shows: exit code 0

foreign Page("host"):
    callback Pressed(key=string)
    callback Clicked()
    on_key(pressed=Pressed) -> registration = "addEventListener('keydown', (event) => pressed(event.key))"
    press(key=string) = "dispatchEvent(new KeyboardEvent('keydown', {key}))"
    on_click(clicked=Clicked) -> registration = "document.body.append(document.createElement('button')); document.body.lastChild.onclick = clicked"
    click_all() = "document.querySelectorAll('button').forEach((button) => button.click())"

Dialog(Page.Pressed):
    name = ""
    init(name=string):
        self.name = name

    call(key=string):
        print(self.name, "hears", key)

Counter(Page.Clicked):
    public count = 0

    call():
        self.count += 1

Main:
    show(name=string, key=string):
        _listening = Page.on_key(Dialog(name))
        Page.press(key)

    init(args=[string]):
        self.show("first", "a")
        self.show("second", "b")
        Page.press("c")
        counter = &Counter()
        clicks = [registration]
        for _ in range(300):
            clicks.push(Page.on_click(counter))
        Page.click_all()
        print(length(clicks), "buttons, pressed", counter.count, "times")
