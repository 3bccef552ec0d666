# A failure in a script names its function.
# shows: failure: Page.title: Cannot read properties of null (reading 'textContent')
# shows: console: failure: Page.title: Cannot read properties of null (reading 'textContent')
# shows: exit code 101

foreign Page("host"):
    title() -> string = "document.querySelector('h1').textContent"

Main:
    init(args=[string]):
        print(Page.title())
