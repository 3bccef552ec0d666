# Many small objects: binary trees that are built, counted and thrown away.

Node:
    public left = @Node
    public right = @Node

    count() -> int:
        total = 1
        if left := self.left:
            total += left.count()
        if right := self.right:
            total += right.count()
        return total

Tree:
    nodes = pool(Node)

    grow(depth=int) -> &Node:
        node = self.nodes.get()
        if depth > 0:
            node.left = self.grow(depth - 1)
            node.right = self.grow(depth - 1)
        return node

Main:
    init(args=[string]):
        lasting = Tree()
        root = lasting.grow(18)
        for depth in range(4, 19, 4):
            total = 0
            for _ in range(1 << (20 - depth)):
                tree = Tree()
                total += tree.grow(depth).count()
            print(depth, total)
        print(root.count())
