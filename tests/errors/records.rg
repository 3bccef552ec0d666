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
    room = "hall"  # error: the name 'room' is already taken
    open = false  # error: the name 'open' is already taken
    init(room=string) -> int:  # error: init has no result
        self.room = room
    destroy(now=true):  # error: destroy has no parameters
        print(self.room, now)
    open():
        pass
    close():
        pass
    close():  # error: the name 'close' is already taken
        pass

Button:
    size = 1
    event clicked(times=int)
    event size()  # error: the name 'size' is already taken
    event clicked()  # error: the name 'clicked' is already taken
    event press()  # error: the name 'press' is already taken
    press():
        emit clicked(1)

Reader:
    read(path="", length=int):  # error: the required parameter 'length' stands behind an optional one
        print(path, length)
    write(path="", path=""):  # error: the name 'path' is already taken
        print(path)

Main:
    init(args=[string]):
        print(args, Point().x)
