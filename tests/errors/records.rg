Point:
    x = 0

Point:  # error: the name 'Point' is already taken
    y = 0

Account:
    owner = string  # error: nothing gives the field 'owner' a value
    holder = string
    balance = 0

Door:
    room = ""
    room = "hall"  # error: the field 'room' is there already
    open = false  # error: the field 'open' has the name of a function
    init(room=string) -> int:  # error: init has no result
        self.room = room
    destroy(now=true):  # error: destroy has no parameters
        print(self.room, now)
    open():
        pass
    close():
        pass
    close():  # error: the function 'close' is there already
        pass

Button:
    size = 1
    event clicked(times=int)
    event size()  # error: the name of the event 'size' is already taken
    event clicked()  # error: the name of the event 'clicked' is already taken
    event press()  # error: the name of the event 'press' is already taken
    press():
        emit clicked(1)

Reader:
    read(path="", length=int):  # error: the required parameter 'length' stands behind an optional one
        print(path, length)
    write(path="", path=""):  # error: the parameter 'path' is there already
        print(path)

Main:
    init(args=[string]):
        print(args, Point().x)
