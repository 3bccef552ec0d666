# The program leaves no name on the page, and its functions see those of the page: it runs there twice,
# beside a script with names of its own, the second time as a module.
# shows: a greeting of the second program
# shows: List heap memory Text
# shows: exit code 0

foreign Page("host"):
    begin_another() -> string = "return globalThis.greet ? '' : await new Promise((resolve) => { globalThis.greet = resolve; const add = (values) => document.head.append(Object.assign(document.createElement('script'), values)); add({text: `class List {} const heap = 'heap', memory = 'memory', functions = []`}); add({type: 'module', src: document.querySelector('script[src]').src}); })"
    greet(text=string)
    own_names() -> string = "[List.name, heap, memory, new Text('Text').data, ...functions].join(' ')"

Main:
    init(args=[string]):
        greeting = Page.begin_another()
        if greeting == "":
            Page.greet("a greeting of the second program")
            sleep(60.0)
        print(greeting)
        print(Page.own_names())
