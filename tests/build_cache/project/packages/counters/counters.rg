Counter:
    count = 0

    add(count=int):
        self.count += count

    double(count=int) -> int:
        return count * 2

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
