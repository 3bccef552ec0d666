package doors "1.0"

from hinges import Hinge

foreign C("libc.so.6"):
    handle Window

Door in weights:
    width = 3
    window = C.Window
    hinge = Hinge()
    init():
        print("door")
