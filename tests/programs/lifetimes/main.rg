# Values that are still in use when whatever held them lets go, and loops that need not count.

interface Named:
    title() -> string

Item(Named):
    public name = string
    init(name=string):
        self.name = name
    title() -> string:
        return self.name
    destroy():
        print("end of", self.name)

Person(Named):
    public name = string
    public age = 0
    init(name=string, age=int):
        old = name + "?"
        self.name = old
        kept = self.name
        self.name = name
        self.age = age + length(kept) - length(old)
    title() -> string:
        return self.name

Label:
    public text = string
    init(text=string):
        self.text = text
    grow():
        self.text = self.text + self.text

Club:
    people = [&Person]
    seen = [Named]

    add(person=&Person):
        self.people.push(person)
    member(at=int) -> &Person:
        return self.people[at]

    longest() -> int:
        best = 0
        for person in self.people:
            name = person.name
            if length(name) + person.age > best:
                best = length(name) + person.age
        return best

    total() -> int:
        sum = 0
        for at in range(length(self.people)):
            sum += self.member(at).age
        return sum

    enter(name=string) -> int:
        person = &Person(name, 50)
        self.people.push(person)
        person.age += 1
        return self.longest() + person.age

    # Keeps the person only for a while.
    greet(person=&Person) -> string:
        self.people.push(person)
        self.people.clear()
        return "hello " + person.name

    show(what=Named) -> string:
        self.seen.push(what)
        self.seen.clear()
        return what.title()

Room:
    public name = string
    items = [&Item]
    labels = [Label]

    init(name=string):
        self.name = name

    rename(name=string):
        self.name = name + "!"

    renamed(name=string) -> string:
        old = self.name
        self.rename(name)
        return old + " " + self.name

    add(item=&Item):
        self.items.push(item)

    pass_through(name=string) -> string:
        item = &Item(name)
        self.items.push(item)
        self.items.clear()
        return item.name + " was here"

    first_after_clear() -> string:
        item = self.items[0]
        name = item.name
        self.items.clear()
        print("cleared")
        return name + item.name

    label_after_change() -> string:
        self.labels.push(Label(self.name + "a"))
        text = self.labels[0].text
        self.labels[0].text = self.name + "b"
        whole = self.labels[0]
        self.labels[0] = Label(self.name + "c")
        return text + whole.text + self.labels[0].text

interface Titled:
    retitle(title=string)

interface Sized(Titled):
    size() -> int

Box(Sized):
    public title = string
    init(title=string):
        self.title = title
    retitle(title=string):
        self.title = title
    size() -> int:
        return length(self.title)

# What the call changes is only known as something larger.
Labeller:
    swap(box=&Box, titled=Titled) -> string:
        old = box.title
        titled.retitle("not " + old)
        return old + ", " + box.title

# Its end changes what others are about to read.
Spoiler:
    room = &Room
    init(room=&Room):
        self.room = room
    destroy():
        self.room.rename("spoilt")

# Nobody but the pool keeps the links.
Link:
    public next = @Link

Ring:
    links = pool(Link)
    fill(count=int) -> &Link:
        first = self.links.get()
        last = first
        for _ in range(count):
            link = self.links.get()
            last.next = link
            last = link
        return first
    count(link=&Link) -> int:
        if next := link.next:
            return 1 + self.count(next)
        return 0
    turn(link=&Link):
        if next := link.next:
            if last := next.next:
                next.next = last.next
                last.next = next
                link.next = last

# Its lists are parts of the object.
Drawer:
    number = 7
    names = [string]
    sizes = [int]
    text = "drawer"
    destroy():
        print("end of", self.text, self.number, self.names.copy())
    add(name=string):
        self.names.push(name)
        self.sizes.push(length(name))
        if length(self.names) > 3:
            self.names.remove_at(0)
    size() -> int:
        sum = 0
        for size in self.sizes:
            sum += size
        return sum

Entry:
    public title = string
    public place = string
    public day = 0
    init(title=string, place=string, day=int):
        self.title = title + "."
        self.place = place
        self.day = day

Diary:
    public entries = [Entry]
    at = 0

    add(entry=Entry):
        self.entries.push(entry)

    next() -> Entry:
        entry = self.entries[self.at]
        self.at += 1
        return entry

    read_two() -> string:
        first = self.next()
        return first.title + self.next().title

    # Holds one entry after the other, without a copy of any.
    longest_gap() -> int:
        previous = self.entries[0]
        gap = 0
        for entry in self.entries:
            if entry.day - previous.day > gap:
                gap = entry.day - previous.day
            previous = entry
        return gap

    last_title() -> string:
        last = Entry("nothing", "nowhere", -1)
        for entry in self.entries:
            if entry.day > last.day:
                last = entry
        return last.title

    swap(a=int, b=int):
        entry = self.entries[a]
        self.entries[a] = self.entries[b]
        self.entries[b] = entry

    exchange(a=int, b=int):
        self.entries[a], self.entries[b] = self.entries[b], self.entries[a]

    sort():
        for i in range(1, length(self.entries)):
            entry = self.entries[i]
            at = i
            while at > 0 and self.entries[at - 1].title > entry.title:
                self.entries[at] = self.entries[at - 1]
                at -= 1
            self.entries[at] = entry

    # Copies stay what they were, whatever happens to the entries.
    held() -> string:
        entry = self.entries[0]
        self.entries.reverse()
        text = entry.title
        entry = self.entries[0]
        for i in range(9):
            self.entries.push(Entry(f"{i}", "end", i))
        text += entry.title
        entry = self.entries[1]
        self.entries[1].title += "changed"
        text += entry.title
        entry = self.entries[1]
        self.swap(1, 2)
        text += entry.title
        entry = self.entries[2]
        self.entries.clear()
        return text + entry.title + entry.place

Words:
    count(text=string) -> string:
        counts = [string: int]
        longest = ""
        for word in text.split(" "):
            counts[word] = counts.get(word).or_default(0) + 1
            if length(word) > length(longest):
                longest = word + "."
        return f"{counts} {longest}"

    numbers(text=string) -> string:
        numbers = [string: int]
        for word in text.split(" "):
            if word not in numbers:
                numbers.remove("a")
                numbers[word] = length(numbers)
        return f"{numbers}"

    built(count=int) -> string:
        text = "start"
        shown = ""
        for i in range(count):
            if i % 2 == 0:
                text = shown + to_text(i)
            shown = text
        return shown

    turned(rounds=int, first=[int], second=[int]) -> string:
        row = first.copy()
        next = second.copy()
        for i in range(rounds):
            row, next = next, row
            kept = row
            row = next
            next = kept
            next.push(i)
        return f"{row} {next}"

    lengths(texts=[string]) -> int:
        sum = 0
        for text in texts:
            sum += length(text)
        return sum

# Records and texts that functions take, change and give back.
Walker:
    public name = ""
    public way = ""
    public steps = 0
    init(name=string):
        self.name = name

    moved(steps=int) -> Walker:
        walker = self
        walker.steps = self.steps + steps
        return walker

    turned(way=string) -> Walker:
        if way == self.way:
            return self
        walker = self
        walker.way = way + "."
        return walker

Walks:
    walkers = [Walker]

    go(walker=Walker, way=string) -> Walker:
        if way == "":
            return walker.moved(1)
        return walker.moved(2).turned(way)

    renamed(walker=Walker, name=string) -> Walker:
        walker.name += name
        return walker

    extended(text=string, count=int) -> string:
        text += to_text(count)
        return text

    show() -> string:
        walker = Walker("Eve")
        first = walker
        text = ""
        for i in range(4):
            walker = self.go(walker, "left" if i % 2 == 1 else "")
            walker = self.renamed(walker, to_text(i))
            self.walkers.push(walker)
            self.walkers[0] = self.walkers[0].moved(10).turned("right")
            text = self.extended(text, i)
            before = text
            text = self.extended(text + "-", i)
            text = self.extended(before, length(text))
        for other in self.walkers:
            text += f" {other.name} {other.way} {other.steps}"
        return f"{text} {walker.name} {first.name}{first.way}{first.steps}"

# A text that is emptied and grows again, while others hold what it was.
Letters:
    word = ""
    public words = [string]

    end_word() -> int:
        size = length(self.word)
        self.word = ""
        return size

    # The empty text goes on to somebody else.
    exchanged(text=string) -> string:
        word = ""
        for letter in text:
            word += to_text(letter)
            self.words.push(word)
            word = ""
            word, self.word = self.word, word
        return f"{word}{self.words}"

    # The words stay while the loop needs them, though their list has lost them.
    in_turn(first=string) -> string:
        self.words.push(first + "a longer word")
        self.words.push(first + "another word")
        text = ""
        for word in [self.words[1], self.words[0]]:
            self.words.clear()
            text += word
            self.words.push(text)
        return text

    # What the text was when its bytes were asked for, whatever becomes of it meanwhile.
    bytes_before(text=string, is_first=bool) -> string:
        self.word = text
        bytes = self.word.bytes()
        for byte in self.word.bytes():
            self.word += f"{byte}"
        if not is_first:
            bytes = self.word.bytes()
        _ = self.end_word()
        self.word += "other letters"
        for i in range(length(bytes)):
            self.word += f" {bytes[i]}"
        return self.word

    read(text=string) -> string:
        sizes = ""
        last = ""
        longest = ""
        for letter in text:
            if letter != char(" "):
                self.word += to_text(letter)
                last += to_text(letter)
                continue
            if length(last) % 2 == 0:
                self.words.push(self.word)
            if length(last) > length(longest):
                longest = last
            last = ""
            sizes += to_text(self.end_word())
            sizes += last + ","
        return f"{sizes} {longest} {self.words}"

# Changes what it is given, while it reads itself.
Sheet:
    public mark = 0
    public rows = [1, 2, 3]

    compare(depth=int, other=Sheet) -> int:
        other.mark += depth
        if depth <= 0:
            return other.mark
        others = [[depth], [depth]]
        return self.compare(depth - 1, other) * 1000 + length(self.rows) * 100 + length(others)

    # Loses its rows, which the other may have as well.
    renew(other=Sheet) -> string:
        self.rows = [self.mark, 8]
        rows = [[self.mark, 9], [7]]
        return f"{other.rows}{self.rows}{length(rows)}"

    # The last use of the sheet is a call on it that gets it as well.
    compared(depth=int) -> int:
        sheet = Sheet()
        if depth == 0:
            return 0
        return sheet.compare(depth, sheet)

Member:
    public name = string
    init(name=string):
        self.name = name + "."
    joined(depth=int, other=string) -> string:
        names = [f"{depth}", f"{depth + 1}"]
        return self.name + other if depth < 5 else self.joined(depth - 1, other) + names[0]

Group:
    count = 0
    named(depth=int, member=null(&Member)) -> string:
        self.count += depth
        if depth > 5:
            return self.named(depth - 1, member)
        if found := member:
            return found.name
        return ""
    # The member is last named in an argument of a call on it.
    run(depth=int) -> string:
        member = &Member(f"member {depth}")
        return member.joined(depth, self.named(depth, member))
    # The name was read before.
    frame(depth=int) -> string:
        member = &Member(f"framed {depth}")
        name = member.name
        return f"{name}{length(self.named(depth, member))}{name}"

Main:
    init(args=[string]):
        club = &Club()
        for i in range(30):
            club.add(&Person(f"person {i}", i))
        print(club.longest(), club.total(), club.enter("Cid"))
        print(club.greet(&Person("Ann", 1)), club.show(&Person("Bob", 2)), club.show(&Item("thing")))

        room = &Room("room")
        print(room.renamed("hall"), room.label_after_change())
        room.add(&Item("lamp"))
        print(room.first_after_clear(), room.pass_through("chair"))
        spoilers = [&Spoiler(room)]
        name = room.name
        spoilers.clear()
        print(name, room.name)

        first = &Item("first")
        second = first
        watched = @Item
        watched = first
        first = &Item("other")
        print(second.name, first.name)
        second = first
        if item := watched:
            print("still there", item.name)
        else:
            print("gone")

        box = &Box("box " + to_text(length(args)))
        sized = [Sized]
        sized.push(box)
        print(Labeller().swap(box, sized[0]), sized[0].size())

        ring = Ring()
        start = ring.fill(100)
        ring.turn(start)
        print(ring.count(start))
        drawer = &Drawer()
        for i in range(20):
            drawer.add(f"sock {i}")
        print(drawer.size())

        diary = Diary()
        for i in range(7):
            diary.add(Entry(f"day {i}", "here", i * i % 11))
        diary.swap(0, 6)
        diary.swap(2, 2)
        diary.exchange(1, 3)
        diary.exchange(3, 1)
        diary.exchange(4, 4)
        print(diary.read_two(), diary.longest_gap(), diary.last_title())
        print(diary.held())
        for i in range(9):
            diary.add(Entry(f"{i * 5 % 9}", "there", i))
        diary.sort()
        for entry in diary.entries:
            print(entry.title, entry.day)

        print((&Walks()).show())
        print((&Letters()).read("a bcde fg ñandú hi "), (&Letters()).exchanged("abc"))
        print((&Letters()).bytes_before("aé", true), (&Letters()).bytes_before("aé", false), (&Letters()).bytes_before("", false))
        print((&Letters()).in_turn("*"))
        print(Words().count("a bb a ccc bb a"), Words().numbers("a bb a ccc bb a"), Words().built(5), Words().turned(3, [1], [2]))
        texts = ["one" + to_text(1), "two"]
        print(Words().lengths(texts), parallel Words.lengths(texts), texts)
        labels = [Label("x" + texts[0]), Label("y")]
        whole = labels[0]
        text = labels[0].text
        parallel [label.grow() for label in labels]
        print(text, whole.text, labels[0].text)
        print(Sheet().compared(2), Sheet().compared(0), Sheet().compared(3))
        sheet = Sheet()
        sheets = [Sheet()]
        print(sheet.renew(sheet), sheet.rows, parallel [each.renew(each) for each in sheets], sheets[0].rows)
        group = &Group()
        print(group.run(3), group.run(7), group.frame(3), group.frame(7))
