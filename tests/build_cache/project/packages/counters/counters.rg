from money import Money

Counter:
    count = 0

    add(count=int):
        self.count += count

    double(count=int) -> int:
        return count * 2

    ends(counts=[int]) -> string:
        return Money.ends(counts)

Box:
    size = int

    init(size=int):
        self.size = size

    fill(size=int):
        self.size += size

Reader:
    look(box=&Box) -> int:
        return box.size

    weigh(boxes=[Box]) -> int:
        sum = 0
        for box in boxes:
            sum += box.size
        return sum

# Nothing names these four at first.
Drawer:
    shelves = [Shelf]
    notes = ["a",
"b"
]

    init(count=int):
# a comment that begins no line of its block
        for _ in range(count):
            self.shelves.push(Shelf())

    widest():
        return self.shelves[0].label()

Shelf:
    width = 3

    label():
        return Label(self.width)

Label:
    text = """
Empty:
    pass
"""
    width = int

    init(width=int):
        self.width = width

Closet:
    drawers = [Drawer]
