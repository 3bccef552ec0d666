package house "1.0"
requires doors "1.0"

from doors import Door, Locks, Hinge, Missing  # error: Locks is a foreign block, which only its own package can use  # error: the module doors has no 'Hinge'  # error: the module doors has no 'Missing'

Main:
    init(args=[string]):
        print(args, Door().width)
