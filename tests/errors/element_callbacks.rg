# While a function that works on an element in place waits, foreign code may call back what it keeps.
# options: --target web

foreign Page("host"):
    handle Element
    callback Clicked()
    find(selector=string) -> Element = "document.querySelector(selector)"
    show(element=Element, text=string) = "element.textContent = text"
    wait_for_click(selector=string) = "await new Promise(done => document.querySelector(selector).onclick = done)"
    on_click(clicked=Clicked) -> registration = "document.addEventListener('click', () => clicked())"

Button(Page.Clicked):
    event clicked()

    call():
        emit clicked()

Row:
    element = Page.Element
    listening = registration

    init(selector=string, button=&Button):
        self.element = Page.find(selector)
        self.listening = Page.on_click(button)

    show(text=string):
        Page.show(self.element, text)

Cell:
    element = Page.Element

    init(selector=string):
        self.element = Page.find(selector)

    show(text=string):
        Page.show(self.element, text)

    rest():
        sleep(1.0)

    wait():
        Page.wait_for_click("td")

    name() -> string:
        return "cell"

Main:
    rows = [Row]
    cells = [Cell]
    shared = [&Cell]

    init(args=[string]):
        button = &Button()
        on button.clicked():
            self.rows[0].show("clicked")
            self.cells.push(Cell("td"))
            self.shared.push(&Cell("td"))
        self.rows.push(Row("tr", button))
        self.rows[0].show("a")
        self.cells.push(Cell("td"))
        self.cells[0].show("b")
        self.cells[0].rest()  # error: this call works on an element of a [Cell] and may add elements to such a container or remove them
        self.cells[0].wait()  # error: this call works on an element of a [Cell] and may add elements to such a container or remove them
        print(self.cells[0].name())
        self.shared.push(&Cell("td"))
        self.shared[0].show("c")
