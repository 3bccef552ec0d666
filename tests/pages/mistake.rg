# One function with a mistake in its script keeps the whole program away.
# shows: failure: Unexpected token ')', line N of mistake.js
# shows: console: SyntaxError: Unexpected token ')'
# shows: exit code 101

foreign Page("host"):
    title(text=string) = "document.title = text +"

Main:
    init(args=[string]):
        Page.title("never shown")
