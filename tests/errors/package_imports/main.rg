package house "1.0"
requires doors "1.0"

from doors import Door, Locks, Hinge, Missing  # error: Locks is a foreign block, which only its own package can use  # error: the module doors has no 'Hinge'  # note: it is declared in packages/doors/hinges.rg; other packages see the package's root file only  # error: the module doors has no 'Missing'  # note: it has Door

Main:
    init(args=[string]):
        print(args, Door().width)
