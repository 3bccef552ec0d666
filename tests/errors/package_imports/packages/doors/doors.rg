package doors "1.0"

from hinges import Hinge

foreign Locks("liblocks.so"):
    open() -> i32

Door:
    width = 1
    hinge() -> int:
        return Hinge().size
