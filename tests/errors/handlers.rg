Button:
    event clicked(x=int, label=string)
    event moved(y=int)
    press():
        emit clicked(1, "a")

Window:
    other = &Button()

    watch(button=&Button):
        on button.clicked(x=int):  # error: the event Button.clicked has 2 parameters, not 1
            print(x)
        on button.clicked(x=int, label=string, more=int):  # error: the event Button.clicked has 2 parameters, not 3
            print(x, label, more)
        on button.clicked(y=int, label=int):  # error: parameter 1 of Button.clicked is called 'x'  # error: parameter 'label' of Button.clicked has the type string, not int
            print(label)
        on button.clicked(x, label=string):  # error: parameter 1 of Button.clicked is called 'x'
            print(label)
        on button.clicked(left, label=string):  # error: parameter 1 of Button.clicked is called 'x'
            print(left, label)
        on button.clicked():
            print("clicked")
        on button.pressed(x=int):  # error: Button has no event 'pressed'  # note: its events are clicked, moved
            print(x)

    nest(button=&Button, x=int):
        on button.clicked(x=int, label=string):  # error: the name 'x' is already taken # note: rename the other one, or leave the parameters out: 'on button.clicked():'
            print(label)
        on button.moved(y=int):
            on self.other.moved(y=int):  # error: the name 'y' is already taken # note: put this block into a function of its own, or leave the parameters out: 'on self.other.moved():'
                print(x, y)
            on button.moved():
                print(y)

Main:
    init(args=[string]):
        print(args)
