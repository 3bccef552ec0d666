# Records that go back into their list after a change: to the same place or another one.

Row:
    public name = ""
    public count = 0

Table:
    rows = [Row]
    spare = [Row]
    at = 0

    fill():
        self.rows.clear()
        for i in range(6):
            row = Row()
            row.name = f"row {i}"
            self.rows.push(row)

    next() -> int:
        self.at += 1
        return self.at - 1

    next_place() -> string:
        row = self.rows[self.at]
        row.count += 1
        self.at += 1
        self.rows[self.at] = row
        return row.name

    place_before() -> string:
        at = self.at
        self.at += 1
        row = self.rows[at]
        row.count += 1
        self.rows[self.at] = row
        return row.name

    place_of_call() -> string:
        row = self.rows[self.next()]
        row.count += 1
        self.rows[self.at] = row
        return row.name

    shifted() -> string:
        row = self.rows[2]
        row.count += 1
        self.rows.insert(0, Row())
        self.rows[2] = row
        return row.name + f"{length(self.rows)}"

    reversed() -> string:
        row = self.rows[2]
        self.rows.reverse()
        row.count += 1
        self.rows[2] = row
        return row.name

    other_list() -> string:
        row = self.rows[1]
        self.rows = self.spare
        row.count += 1
        self.rows[1] = row
        return row.name

    taken_out() -> string:
        row = self.rows[1]
        last = self.rows.pop()
        self.rows.push(row)
        row.count += length(last.name)
        self.rows[1] = row
        return row.name

    last_first() -> string:
        last = self.rows.pop()
        self.rows[0] = last
        return last.name

    several_places() -> string:
        text = ""
        row = self.rows[0]
        for i in range(4):
            row.count += i
            self.rows[i] = row
            text += row.name
        return text

    others_after() -> string:
        text = ""
        for i in range(4):
            row = self.rows[i]
            for j in range(i, 5):
                row.count += j
                self.rows[j] = row
                text += f"{row.count}"
            text += row.name
        return text

    take(other=Table):
        self.spare = other.rows

    show(text=string):
        print(text)
        for row in self.rows:
            print(row.name, row.count)

    run():
        spare = Table()
        spare.fill()
        self.take(spare)
        self.fill()
        self.show(self.next_place())
        self.fill()
        self.show(self.place_before())
        self.fill()
        self.show(self.place_of_call())
        self.fill()
        self.show(self.shifted())
        self.fill()
        self.show(self.reversed())
        self.fill()
        self.show(self.taken_out())
        self.fill()
        self.show(self.last_first())
        self.fill()
        self.show(self.several_places())
        self.fill()
        self.show(self.others_after())
        self.fill()
        self.show(self.other_list())

Place:
    public street = ""
    public number = 0

Part:
    public label = ""
    public size = 0

Item:
    public name = ""
    public home = Place()
    public second = null(Place)
    public parts = [Part(); 3]
    public tags = [string]
    public weight = 0.5
    public flag = false
    public small = u8(3)

# Their parts change, numbers and texts.
Items:
    items = [int: Item]
    rows = [Item]

    change(key=int) -> string:
        item = self.items[key]
        item.home.number += 5
        item.parts[1].size += 7
        item.weight *= 2.0
        item.flag = not item.flag
        item.small += u8(1)
        self.items[key] = item
        return item.name

    change_row(key=int) -> string:
        item = self.rows[key]
        item.home.number += 5
        item.parts[1].size += 7
        item.weight *= 2.0
        item.flag = not item.flag
        item.small += u8(1)
        self.rows[key] = item
        return item.name

    rename(key=int) -> string:
        item = self.items[key]
        item.home.street = f"new {key}"
        item.parts[2].label = f"part {key}"
        self.items[key] = item
        return item.name

    move(key=int) -> string:
        item = self.items[key]
        item.second = item.home
        item.tags.push(f"moved {key}")
        item.small = u8(9)
        self.items[key] = item
        return item.name

    show(item=Item):
        print(item.name, item.home.street, item.home.number, item.parts[1].label, item.parts[1].size, item.parts[2].label, item.tags, item.weight, item.flag, item.small)
        if place := item.second:
            print(place.street, place.number)

    run():
        for i in range(4):
            item = Item()
            item.name = f"item {i}"
            item.home.street = f"street {i}"
            item.parts[1].label = f"label {i}"
            self.items[i] = item
            item.tags = [f"row {i}"]
            self.rows.push(item)
        names = ""
        for i in range(4):
            names += self.change(i) + self.change_row(i) + self.change(3 - i) + self.rename(i)
            names += self.move(i) + self.change(i)
        print(names)
        for _, item in self.items.entries():
            self.show(item)
        for item in self.rows:
            self.show(item)
