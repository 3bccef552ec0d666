# A failure in a script names its function.
# shows: failure: Page.text: the script gives a promise; write 'await' before it
# shows: console: failure: Page.text: the script gives a promise; write 'await' before it
# shows: exit code 101

foreign Page("host"):
    text(path=string) -> string = "fetch(path).then((answer) => answer.text())"

Main:
    init(args=[string]):
        print(Page.text("/"))
