# Changes of copies that nothing reads, and such that something does.

Box:
    public count = 0
    public sides = [0; 3]
    public names = [string]

    set(count=int):
        self.count = count

    show():
        self.count += 1
        print(self.count)

Main:
    boxes = [Box()]

    reset(box=Box):
        box.count = 0  # warning: this change is lost: nothing reads 'box' afterwards # note: the function has a copy; to change the caller's, it takes a reference: box=&Box

    filled(box=Box) -> Box:
        box.count = 4
        return box

    lose():
        for box in self.boxes:
            if box.count < 3:
                box.count = 3  # warning: this change is lost: nothing reads 'box' afterwards # note: the variable has a copy; name the original in full, as in list[i].name = value
        for box in self.boxes:
            box.set(5)  # warning: this change is lost: nothing reads 'box' afterwards
        if box := self.boxes.get(0):
            box.sides[1] += 4  # warning: this change is lost: nothing reads 'box' afterwards
        grid = [[0; 3]; 3]
        row = grid[1]
        row[2] = 5  # warning: this change is lost: nothing reads 'row' afterwards
        self.reset(self.filled(self.boxes[0]))
        print(grid)

    init(args=[string]):
        self.lose()
        for i, box in self.boxes.indexed():
            box.count = i
            self.boxes[i] = box
        for box in self.boxes:
            box.names.push("a")
            box.show()
        last = self.boxes[0]
        for i in range(length(args)):
            if i > 0:
                print(last.count)
            next = last
            print(next.count)
            next.count = i  # warning: this change is lost: nothing reads 'next' afterwards
            for side in range(3):
                last.sides[side] = i
        made = Box()
        made.count = 5
        elsewhere = self.boxes[0]
        elsewhere.count = 5
        when comptime.is_windows:
            print(elsewhere.count)
        counter = self.boxes[0]
        while counter.count < 3:
            counter.count += 1
        seen = self.boxes[0]
        reference = &seen
        seen.count = 5
        print(reference.count)
        waited = self.boxes[0]
        start:
            sleep(0.01)
            print(waited.count)
        waited.count = 5
        sleep(0.02)
