Node:
    value = 0
    next = null(&Node)  # error: the field Node.next cannot have this type: Node would hold itself
    children = [Node]  # error: the field Node.children cannot have this type: Node would hold itself
    pairs = [int: (Node, Node)]  # error: the field Node.pairs cannot have this type: Node would hold itself
    back = @Node

interface Shape:
    area() -> float

Holder:
    anything = &Any  # error: the field Holder.anything cannot have this type: &Any cannot be kept in a field
    list = [&Any]  # error: the field Holder.list cannot have this type: &Any cannot be kept in a field
    shape = null(Shape)
    helper = parallel Holder  # error: the field Holder.helper cannot have this type: Holder would hold itself

foreign C("libc.so.6"):
    Outer:
        inner = Inner
        name = string
        bad = [string: int]  # error: a foreign struct cannot hold [string: int]
    Inner:
        size = i32
    Ring:
        size = i32
        next = Ring  # error: the field Ring.next cannot have this type: Ring would hold itself
        all = [Ring]
    First:
        second = Second
    Second:
        third = Third
    Third:
        first = First  # error: the field Third.first cannot have this type: Third would hold itself through First
    callback Done(code=i32)
    Hooks:
        done = Done
    run(hooks=Hooks)

Keeper:
    hooks = C.Hooks  # error: the field Keeper.hooks cannot have this type: the struct Hooks holds a callback
    plain = C.Inner  # error: nothing gives the field 'plain' a value

Main:
    init(args=[string]):
        print(args)
