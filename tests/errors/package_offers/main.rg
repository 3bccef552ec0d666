package house "1.0"
requires doors "1.0"

from doors import Door

Main:
    init(args=[string]):
        door = Door("oak")
        print(door.width())
