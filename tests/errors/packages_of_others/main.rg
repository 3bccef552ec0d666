package house "1.0"
requires doors "1.0"

from doors import Door

Main:
    init(args=[string]):
        door = Door()
        print(door.width, door.weight)  # error: the field 'weight' of Door can be used only inside the package doors
        _window = door.window  # error: only the package of Door can read its field 'window'
