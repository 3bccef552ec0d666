# A tree. A record cannot hold itself, so a pool owns the nodes, and weak references link them.

Node:
    public name = string
    public size = 0
    public parent = @Node
    public children = [@Node]

    init(name=string, size=0):
        self.name = name
        self.size = size

    total() -> int:
        sum = self.size
        for child in self.children:
            if node := child:
                sum += node.total()
        return sum

    # What leads to the node, from the root on.
    path() -> string:
        if parent := self.parent:
            return f"{parent.path()}/{self.name}"
        return self.name

    show(indent=""):
        print(f"{indent}{self.name} {self.total()}")
        for child in self.children:
            if node := child:
                node.show(indent + "  ")

Tree:
    nodes = pool(Node)

    add(name=string, parent=@Node, size=0) -> &Node:
        node = self.nodes.get(name, size)
        node.parent = parent
        if above := parent:
            above.children.push(node)
        return node

    find(name=string) -> null(&Node):
        for node in self.nodes:
            if node.name == name:
                return node
        return null

    # Takes a node out with all that is below it. The weak references to it become empty.
    remove(node=&Node):
        for child in node.children:
            if below := child:
                self.remove(below)
        self.nodes.discard(node)

Main:
    tree = Tree()

    fill():
        root = self.tree.add("home")
        music = self.tree.add("music", root)
        self.tree.add("notes.txt", root, 3)
        self.tree.add("song.mp3", music, 40)
        old = self.tree.add("old", music)
        self.tree.add("first.mp3", old, 25)

    init(args=[string]):
        self.fill()
        for name in ["home", "old"]:
            if node := self.tree.find(name):
                node.show()
                print(node.path())
        if old := self.tree.find("old"):
            self.tree.remove(old)
        if home := self.tree.find("home"):
            home.show()
        print(length(self.tree.nodes), "nodes")
