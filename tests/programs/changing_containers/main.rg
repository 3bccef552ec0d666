# The functions that compare and print elements change the container that these are in: they ring a
# bell, and its handler clears the container, puts another one in its place, or makes it longer.

Bell:
    event rung()
    ring():
        emit rung()

Item:
    bell = &Bell
    name = string
    init(bell=&Bell, name=string):
        self.bell = bell
        self.name = f"item {name}"
    equals(other=Item) -> bool:
        self.bell.ring()
        return self.name == other.name
    less_than(other=Item) -> bool:
        self.bell.ring()
        return self.name < other.name
    to_text() -> string:
        self.bell.ring()
        return self.name

enum Change:
    none
    clear
    replace
    lengthen

Main:
    bell = &Bell()
    change = Change.none
    items = [Item]
    rows = [[Item]]
    pairs = [(1, Item(&Bell(), ""))]
    objects = [&Item]
    numbered = [int: Item]
    lists = [int: [Item]]
    few = [Item(&Bell(), ""); 2]
    choice = null(Item)

    item(name=string) -> Item:
        return Item(self.bell, name)

    # The next text or comparison of an item makes the change.
    fill(change=Change, prefix=string):
        self.change = Change.none
        self.items = [self.item(prefix + "c"), self.item(prefix + "a"), self.item(prefix + "b")]
        self.rows = [[self.item(prefix + "1")], [self.item(prefix + "2"), self.item("3")]]
        self.pairs = [(1, self.item(prefix + "left")), (2, self.item("right"))]
        self.objects = [&self.item(prefix + "first"), &self.item("second")]
        self.numbered = [1: self.item(prefix + "small"), 2: self.item("large")]
        self.lists = [1: [self.item(prefix + "inside")]]
        self.few[0] = self.item(prefix + "x")
        self.few[1] = self.item(prefix + "y")
        self.choice = self.item(prefix + "chosen")
        self.change = change

    clear():
        for row in self.rows:
            row.clear()
        self.items.clear()
        self.rows.clear()
        self.pairs.clear()
        self.objects.clear()
        self.numbered.clear()
        self.lists.clear()
        self.choice = null

    lengthen():
        self.numbered.remove(1)
        for i in range(6):
            item = self.item(f"{i}")
            self.items.push(item)
            self.rows[0].push(item)
            self.rows.push([item])
            self.pairs.push((i, item))
            self.objects.push(&item)
            self.numbered[i + 3] = item
            self.lists[i + 2] = [item]

    show(change=Change):
        self.fill(change, "")
        print(self.items)
        self.fill(change, "")
        print(f"{self.rows}")
        self.fill(change, "")
        print(to_text(self.pairs))
        self.fill(change, "")
        print(self.objects, self.choice)
        self.fill(change, "")
        print(self.few)
        self.fill(change, "")
        print(self.items, self.items[1], length(self.items))
        self.fill(change, "")
        print(f"{self.numbered}".slice(0, 15), f"{self.lists}".slice(0, 16))

    search(change=Change):
        self.fill(change, "")
        print(self.item("b") in self.items)
        self.fill(change, "")
        print([self.item("2"), self.item("3")] in self.rows)
        self.fill(change, "")
        print((2, self.item("right")) in self.pairs)
        self.fill(change, "")
        print(self.item("y") not in self.few)

    compare(change=Change):
        self.fill(change, "")
        self.items.sort()
        print(self.items)
        self.fill(change, "")
        print(self.items == [self.item("c"), self.item("a"), self.item("b")])
        self.fill(change, "")
        print([[self.item("1")], [self.item("2"), self.item("3")]] == self.rows)
        self.fill(change, "")
        print(self.pairs[0] == (1, self.item("left")))
        self.fill(change, "")
        print(self.few != self.few, self.choice == self.choice)

        # What the comparison of a map says that grows meanwhile is left open.
        self.fill(change, "")
        same = self.numbered == [1: self.item("small"), 2: self.item("large")]
        self.fill(change, "")
        same_lists = [1: [self.item("inside")]] == self.lists
        print((same, same_lists) if change != Change.lengthen else (true, true))

    init(args=[string]):
        on self.bell.rung():
            change = self.change
            self.change = Change.none
            match change:
                case Change.clear:
                    self.clear()
                case Change.replace:
                    self.fill(Change.none, "new ")
                case Change.lengthen:
                    self.lengthen()
                case _:
                    pass
        for change in [Change.clear, Change.replace, Change.lengthen]:
            self.show(change)
            self.search(change)
            self.compare(change)
