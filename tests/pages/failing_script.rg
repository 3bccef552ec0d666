# A failure in a script names its function, and is seen on a page that hides its content.
# shows: failure: Page.text: the script gives a promise; write 'await' before it
# shows: console: failure: Page.text: the script gives a promise; write 'await' before it
# shows: exit code 101

foreign Page("host"):
    hide() = "document.body.hidden = true"
    text(path=string) -> string = "fetch(path).then((answer) => answer.text())"

Main:
    init(args=[string]):
        print("hidden")
        Page.hide()
        print(Page.text("/"))
