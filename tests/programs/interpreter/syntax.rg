# The tree of a program: nodes in one list, named by position.

enum Node:
    number
    text
    name
    call
    function
    let
    block
    choice
    loop
    binary
    assign
    truth

Tree:
    public kind = Node.number
    public name = ""
    public number = 0
    public children = [int]
    public parameters = [string]

Syntax:
    nodes = [Tree]

    add(kind=i32, name="", number=0, children=[int], parameters=[string]) -> int:
        tree = Tree()
        tree.kind = kind
        tree.name = name
        tree.number = number
        tree.children = children
        tree.parameters = parameters
        self.nodes.push(tree)
        return length(self.nodes) - 1
