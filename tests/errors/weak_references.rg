# A weak reference is opened by ':='; null belongs to null(T).

Node:
    public next = @Node

    cut():
        self.next = null  # error: the new value must be @Node, not null  # note: @Node alone is a reference to nothing

    following() -> null(&Node):
        return self.next  # error: the returned value must be null(&Node), not @Node  # note: 'if name := value:' gives the object of a weak reference while it lives

Main:
    nodes = pool(Node)

    init(args=[string]):
        node = self.nodes.get()
        print(node.next == null)  # error: the operator '==' does not take @Node and null  # note: 'if name := value:' gives the object of a weak reference while it lives
        print(node.next is null)  # error: 'is' compares objects, not @Node and null  # note: 'if name := value:' gives the object of a weak reference while it lives
        self.count = 1  # error: Main has no field 'count'  # note: a field stands in the record, in front of the functions, with its type or first value: count = 0
