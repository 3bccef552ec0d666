# Functions that work on an element in place must leave the container as it is.

from files import Files
from sockets import Sockets

interface Store:
    fill()

Door:
    event opened()

    open():
        emit opened()

Item:
    values = [1]

    enter(door=&Door):
        same = door
        same.open()
        self.values.push(1)

    grow(items=[Item]):
        items.push(Item())

    grow_far(store=Store):
        store.fill()

    read(items=[Item]) -> int:
        return length(items) + self.values[0]

    # No task runs while a file is read, but while a connection is made.
    load(path=string):
        self.values.push(length(Files.read_text(path).error()))

    call():
        self.values.push(length(Sockets.connect("127.0.0.1", 1).error()))

    append(value=int):
        self.values.push(value)

Row:
    count = 0

    enter(door=&Door):
        same = door
        same.open()
        self.count += 1

Guest:
    items = [Item]

    init(items=[Item]):
        self.items = items

    stay():
        print("stays")

    destroy():
        self.items.push(Item())

Box(Store):
    items = [Item]
    by_name = ["a": Item()]

    fill():
        self.items.push(Item())

    work():
        self.items[0].append(1)
        self.items[0].grow(self.items)  # error: this call works on an element of a [Item] and may add elements to such a container or remove them
        self.by_name["a"].append(2)
        self.by_name["a"].grow(self.items)

Main:
    init(args=[string]):
        items = [Item(), Item()]
        print(items[0].read(items))
        items[1].append(3)
        items[0].grow(items)  # error: this call works on an element of a [Item] and may add elements to such a container or remove them
        box = Box()
        box.work()
        items[0].grow_far(box)  # error: this call works on an element of a [Item] and may add elements to such a container or remove them
        rooms = &Rooms()
        rooms.open()

Rooms:
    items = [Item()]
    rows = [Row()]

    # Who lets go of a door ends what its handler keeps.
    visit(door=&Door):
        guest = &Guest(self.items)
        on door.opened():
            guest.stay()
        self.rows[0].enter(&Door())
        self.items[0].enter(&Door())  # error: this call works on an element of a [Item] and may add elements to such a container or remove them

    open():
        start self.add()
        self.items[0].load("none")
        self.items[0].call()  # error: this call works on an element of a [Item] and may add elements to such a container or remove them

    add():
        self.items.push(Item())
