interface Named:
    get_name() -> string

Item(Named):
    public name = string
    public link = @Item  # noticed
    init(name=string):
        self.name = name
    get_name() -> string:
        return self.name
    destroy():  # noticed
        print("end", self.name)  # noticed

Plain:
    public title = string
    public item = &Item
    public marks = [string]
    init(title=string, item=&Item):
        self.title = title
        self.item = item
        self.marks.push(title)
        old = self.title
        self.title = "new"
        self.marks.push(old)
    get_item() -> &Item:
        return self.item
    retitled(title=string) -> Plain:
        if title == self.title:
            return self
        plain = self
        plain.title = title + "+"
        return plain
    grown(text=string) -> string:
        text += self.title
        return text

Holder:
    public plain = Plain
    public item = &Item
    public items = [&Item]
    public by_name = [string: &Item]
    public counts = [string: int]
    public maybe = null(&Item)
    public named = [Named]
    public pairs = [(string, &Item)]
    event changed(item=&Item)
    init(title=string, item=&Item):
        self.item = item
        self.plain = Plain(title, item)
        self.items.push(item)
        old = self.plain.title
        self.plain.title = title + "!"
        self.by_name[old] = self.item
        self.named.push(item)
    destroy():  # noticed
        print("holder", self.plain.title)  # noticed
    get_item() -> &Item:
        return self.item
    label() -> string:
        return self.plain.title
    exchange(item=&Item) -> &Item:
        old = self.item
        self.item = item
        return old
    store(item=&Item, name=string):
        self.by_name[name] = item
        self.items.push(item)
        self.plain.marks.push(name)
        if length(self.items) > 6:
            self.items.clear()
    press(item=&Item):
        emit changed(item)
    find(name=string) -> null(&Item):
        for item in self.items:
            if item.name == name:
                return item
        return null

Work:
    holder = &Holder("first", &Item("base"))
    steps = 0
    loops = 0
    turns = 0
    pipe = channel(&Item, 4)

    tired() -> bool:
        self.steps += 1
        return self.steps > 400
    enter() -> bool:
        self.loops += 1
        return self.loops < 200
    turn(size=int) -> bool:
        self.turns += 1
        return self.turns % size == 0
    send(item=&Item):
        if length(self.pipe) < 4:
            self.pipe.send(item)
    watch(holder=&Holder):
        on holder.changed(item=&Item):
            old = self.holder.item
            self.holder.item = item
            print("changed", old.name, item.name)
    note(item=&Item, text=string) -> string:
        self.holder.plain.title = text
        return item.name
    choose(first=&Item, second=&Item) -> &Item:
        return first if self.turn(2) else second
    search(item=&Item, left=int, best=null(&Item)) -> null(&Item):
        if left <= 0:
            return best
        if found := best:
            if found.name == item.name:
                return self.search(found, left - 2, null)
            self.holder.item = item
            return self.search(found, left - 1, item)
        if next := item.link:  # noticed
            return self.search(next, left - 1, item)  # noticed
        return self.search(self.holder.item, left - 1, self.holder.find(item.name))
    change(plain=Plain, title=string) -> Plain:
        plain.title = title
        plain.marks.push(title)
        return plain

