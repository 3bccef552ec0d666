# Things that programs do every day with collections of collections.

foreign Forest("libforest-nowhere.so.1", optional=true):
    Tree:
        height = int
        branches = [Tree]

Item:
    public name = ""
    public tags = [string]
    public size = (0, 0)
    init(name=string):
        self.name = name
    to_text() -> string:
        return f"{self.name}{self.tags}"

Main:
    init(args=[string]):
        table = ["a": ["x": [1, 2]], "b": ["y": [3]]]
        table["a"]["x"].push(5)
        table["a"]["z"] = [9]
        copy = table.copy()
        copy["a"]["x"].clear()
        print(table, copy == table, table["a"].get("q"), table.get("c"))
        grid = [[[0; 2]; 2]; 2]
        grid[1][0][1] = 7
        other = grid
        other[0][0][0] = 1
        print(grid, other, grid == other)
        lists = [[[int]]]
        lists.push([[1], [2, 3]])
        lists[0].push([int])
        lists[0][2].push(4)
        print(lists, [[4],] in lists, [4,] in lists[0])
        items = [Item("k"), Item("l")]
        items[0].tags.push("t")
        first = items[0]
        first.name = "changed"
        first.tags.push("shared")
        items[1].size = (3, 4)
        print(items, first, items[1].size[1])
        maybe = [null(int), 3, null]
        words = [null(string), "w"]
        print(maybe, words, null(int) in maybe, maybe == [null(int), 3, null])
        pairs = [("a", [1, 2]), ("b", [int])]
        for name, values in pairs:
            values.push(length(name))
        print(pairs)
        counts = [(1, "a"): [char("x"): 2.5]]
        counts[(1, "a")][char("y")] = -0.0
        print(counts, counts == [(1, "a"): [char("y"): 0.0, char("x"): 2.5]])
        deep = [int: [int: [int: int]]]
        for i in range(30):
            if i % 3 not in deep:
                deep[i % 3] = [int: [int: int]]
            if i % 5 not in deep[i % 3]:
                deep[i % 3][i % 5] = [int: int]
            deep[i % 3][i % 5][i] = i * i
        print(deep[2][4], length(deep), length(deep[0]))
        order = [3, 1, 2]
        for value in order.copy():
            order.insert(0, value)
        order.reverse()
        order.remove_at(2)
        print(order, min(order), max([2.5, -1.0]), max(["b", "a"]), min(3, 1, 2))
        trees = [Forest.Tree(3, [Forest.Tree(1, [Forest.Tree])])]
        print(trees == trees.copy(), trees == [Forest.Tree(3, [Forest.Tree])])
        print([u8(200), 100][0] + 100, [1, 2] == [1, 2], [[1, 2], [3]] != [[1, 2], [3]])
