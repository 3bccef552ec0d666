# A search that reads a list and tests what it finds becomes a loop, too, and ends all the same.

Main:
    init(args=[string]):
        print(self.finds(0, 3, [1, 2, 3]))
        print(self.finds(0, 9, [1, 2, 3]))

    finds(at=int, wanted=int, items=[int]) -> bool:
        return items[at % 3] == wanted or self.finds(at + 1, wanted, items)
