# What parallel calls and loops must not do, and what they may.

foreign C("libc.so.6"):
    abs(x=i32) -> i32

foreign Safe("libc.so.6", thread_safe=true):
    labs(x=i64) -> i64
    double(values=[int], size=uword) -> int
    Time:
        seconds = int
    gmtime(time=pointer(Time)) -> word
    Zone:
        name = string
    find_zone(zone=pointer(Zone))

Item:
    public count = 0
    names = [string]

    add(n=int):
        self.count += n
        self.names.push("")

    copy_from(other=&Item):
        self.count = other.count

Source:
    event made(n=int)

    make(n=int) -> int:
        emit made(n)
        return n

    begin(n=int) -> int:
        start self.make(n)
        return n

# Their functions run by themselves: when an object ends, and when records are compared or printed.
interface Kept:
    keep()

Entry(Kept):
    log = [int]

    init(log=[int]):
        self.log = log

    keep():
        self.log.push(0)

    destroy():
        self.log.push(1)

Noise:
    n = 0

    work(i=int) -> int:
        return i + self.n

    destroy():
        self.n = int(C.abs(1))

Word:
    public text = ""
    public seen = [int]

    equals(other=Word) -> bool:
        self.seen.push(1)
        return self.text == other.text

    less_than(other=Word) -> bool:
        self.seen.push(1)
        return self.text < other.text

    to_text() -> string:
        self.seen.push(1)
        return self.text

Key:
    public name = ""
    tries = 0

    equals(other=Key) -> bool:
        self.tries += 1
        return self.name == other.name

Book:
    public pages = 1

    destroy():
        self.pages = 0

Shelf:
    public entry = null(&Entry)
    public books = [&Book]

    add(book=&Book):
        self.books.push(book)

Endings:
    list(n=int, log=[int]) -> int:
        entries = [&Entry(log), &Entry(log)]
        return n + length(entries)

    field(n=int, log=[int]) -> int:
        shelf = Shelf()
        shelf.entry = &Entry(log)
        return n

    map(n=int, log=[int]) -> int:
        entries = [1: &Entry(log)]
        entries[1] = &Entry([int])
        return n

    tuple(n=int, log=[int]) -> int:
        pair = (n, &Entry(log))
        return pair[0]

    behind_interface(n=int, log=[int]) -> int:
        kept = [Kept]
        kept.push(&Entry(log))
        return n + length(kept)

    pool(n=int, items=pool(Item)) -> int:
        items.get().add(n)
        return n

Readings:
    find(n=int, words=[Word]) -> int:
        return n if words[0] in words else 0

    compare(n=int, words=[Word]) -> int:
        return n if (n, words[0]) == (n, words[1]) else 0

    sort(n=int, words=[Word]) -> int:
        words.copy().sort()
        return n

    show(n=int, words=[Word]) -> string:
        return f"{n} {words}"

    look_up(n=int, map=[Key: int]) -> int:
        return n + map[Key()]

# What fills values of its own changes nothing that others have.
Own:
    first(i=int, rows=[[int]]) -> int:
        row = rows.get(i).or_default([0, 0])
        return row[0]

    pages(i=int, books=[&Book]) -> int:
        all = [books[i], books[0]]
        return all[0].pages

    collect(i=int, books=[&Book]) -> int:
        shelf = Shelf()
        shelf.add(books[i])
        shelf.add(books[0])
        shelf.books.clear()
        return length(shelf.books)

    outside(i=int, numbers=[int]) -> int:
        copy = numbers.copy()
        return i + Safe.double(copy, length(copy))

    longest(i=int, rows=[[int]]) -> int:
        own = [i]
        own.push(i)
        best = own
        for row in rows:
            if length(row) > length(best):
                best = row
        own.push(length(best))
        return length(best)

# The changed object has a second way to it, on which it got the list.
Series:
    public numbers = [int]

Ways:
    element(i=int, numbers=[int]) -> int:
        series = &Series()
        all = [series]
        if found := all.get(0):
            found.numbers = numbers
        series.numbers.push(i)
        return i

    copied(i=int, numbers=[int]) -> int:
        all = [&Series()]
        all.copy()[0].numbers = numbers
        all[0].numbers.push(i)
        return i

    weak(i=int, numbers=[int]) -> int:
        series = &Series()
        weak = @Series
        weak = series
        if found := weak:
            found.numbers = numbers
        series.numbers.push(i)
        return i

    fill(all=[&Series], numbers=[int]):
        for series in all:
            series.numbers = numbers

    called(i=int, numbers=[int]) -> int:
        series = &Series()
        Ways.fill([series], numbers)
        series.numbers.push(i)
        return i

    beside(i=int, numbers=[int]) -> int:
        own = [[i]]
        all = [own, [numbers]]
        own[0].push(length(all))
        return i

Tools:
    push(n=int, list=[int]) -> int:
        list.push(n)
        return n

    push_deep(n=int, list=[int]) -> int:
        return Tools.push(n, list)

    read(n=int, list=[int]) -> int:
        return list[n]

    root(n=int) -> int:
        return int(C.abs(i32(n)))

    outside(n=int, numbers=[int]) -> int:
        return n + Safe.double(numbers, length(numbers))

    safe_root(n=int) -> int:
        return Safe.labs(n)

    widen(part=[int]):
        part.push(3)

    double(part=[int]):
        for i in range(length(part)):
            part[i] *= 2

    keep(part=[int]) -> [int]:
        return part

    keep_twice(part=[int]) -> [[int]; 2]:
        return [part; 2]

    change(item=&Item, n=int):
        item.add(n)

    make(n=int) -> int:
        return Source().make(n)

    begin(n=int) -> int:
        return Source().begin(n)

Worker:
    root(n=int) -> int:
        return Tools.root(n)

# Who could change the value in a shared cell later.
List:
    public numbers = [int]

Cells:
    lists = [&List]

    new_list() -> &List:
        list = &List()
        self.lists.push(list)
        return list

    keep(source=&Source):
        cell = shared([[1, 2]])
        part = cell[0]
        on source.made(n=int):  # error: this keeps a part of the value in a shared cell
            part.push(n)
        on source.made():
            print(cell[0])
        start:
            cell = shared([[3]])
        self.new_list().numbers = cell[0]  # error: this keeps a part of the value in a shared cell
        lists = pool(List)
        list = lists.get()
        list.numbers = cell[0]
        for other in lists:
            other.numbers.push(9)  # error: this changes the value in a shared cell
        cells = [[shared([1, 2])]]
        cells[0].push(shared([3]))
        print(length(cells[0][1]))

# C may write through a pointer, but most functions only read there. Two that put texts into one structure
# would free the old one twice.
Moment:
    time = Safe.Time(1)
    others = [Safe.Time(2)]
    zone = Safe.Zone("here")

    find() -> int:
        return Safe.gmtime(self.time) + Safe.gmtime(self.others[0])

    find_zone() -> int:
        Safe.find_zone(self.zone)
        return self.find()

Moments:
    find(i=int, moments=[Moment]) -> int:
        return i + moments[0].find()

    find_zone(i=int, moments=[Moment]) -> int:
        return i + moments[0].find_zone()

Main:
    kept = [[int]]

    init(args=[string]):
        numbers = [1, 2, 3]
        items = [Item(), Item()]
        print(parallel [Tools.push(i, numbers) for i in range(3)])  # error: Tools.push changes parameter 'list'
        print(parallel [Tools.push_deep(i, numbers) for i in range(3)])  # error: Tools.push_deep changes parameter 'list'
        print(parallel [Tools.read(i, numbers) for i in range(3)])
        print(parallel [Tools.root(i) for i in range(3)])  # error: Tools.root calls foreign code in a parallel loop
        print(parallel [Tools.safe_root(i) for i in range(3)])
        print(parallel [Tools.outside(i, numbers) for i in range(3)])  # error: Tools.outside changes parameter 'numbers'
        print(parallel Tools.root(3))  # error: a parallel call cannot run Tools.root, which calls foreign code
        worker = parallel Worker()
        print(worker.root(3))  # error: a parallel object cannot run Worker.root, which calls foreign code
        parallel [Tools.widen(part) for part in numbers.chunks(2)]  # error: Tools.widen adds elements to its part of the list or removes them: parameter 'part'
        parallel [Tools.double(part) for part in numbers.chunks(2)]
        print(parallel [Tools.keep(part) for part in numbers.groups([[0, 1]])])  # error: Tools.keep keeps its part of the list: parameter 'part'
        print(parallel [Tools.keep_twice(part) for part in numbers.chunks(2)])  # error: Tools.keep_twice keeps its part of the list: parameter 'part'
        parallel [item.add(1) for item in items]
        parallel [Tools.change(&item, 1) for item in items]  # error: '&item' cannot be passed to Tools.change, which does more than read 'item'
        print(parallel [Tools.make(i) for i in range(3)])  # error: Tools.make emits an event in a parallel loop
        print(parallel [Tools.begin(i) for i in range(3)])  # error: Tools.begin starts a task in a parallel loop
        print(parallel [Noise().work(i) for i in range(3)])  # error: Noise.destroy calls foreign code in a parallel loop
        log = [int]
        print(parallel [Endings.list(i, log) for i in range(3)])  # error: Endings.list changes parameter 'log'
        print(parallel [Endings.field(i, log) for i in range(3)])  # error: Endings.field changes parameter 'log'
        print(parallel [Endings.map(i, log) for i in range(3)])  # error: Endings.map changes parameter 'log'
        print(parallel [Endings.tuple(i, log) for i in range(3)])  # error: Endings.tuple changes parameter 'log'
        print(parallel [Endings.behind_interface(i, log) for i in range(3)])  # error: Endings.behind_interface changes parameter 'log'
        items_kept = pool(Item)
        print(parallel [Endings.pool(i, items_kept) for i in range(3)])  # error: Endings.pool changes parameter 'items'
        words = [Word(), Word()]
        print(parallel [Readings.find(i, words) for i in range(3)])  # error: Readings.find changes parameter 'words'
        print(parallel [Readings.compare(i, words) for i in range(3)])  # error: Readings.compare changes parameter 'words'
        print(parallel [Readings.sort(i, words) for i in range(3)])  # error: Readings.sort changes parameter 'words'
        print(parallel [Readings.show(i, words) for i in range(3)])  # error: Readings.show changes parameter 'words'
        keys = [Key(): 1]
        print(parallel [Readings.look_up(i, keys) for i in range(3)])  # error: Readings.look_up changes parameter 'map'
        rows = [numbers]
        print(parallel [Own.first(i, rows) for i in range(3)])
        books = [&Book(), &Book()]
        print(parallel [Own.pages(i, books) for i in range(2)])
        print(parallel [Own.collect(i, books) for i in range(2)])
        print(parallel [Own.longest(i, rows) for i in range(3)])
        print(parallel [Own.outside(i, numbers) for i in range(3)])
        print(parallel [Ways.element(i, log) for i in range(3)])  # error: Ways.element changes parameter 'numbers'
        print(parallel [Ways.copied(i, log) for i in range(3)])  # error: Ways.copied changes parameter 'numbers'
        print(parallel [Ways.weak(i, log) for i in range(3)])  # error: Ways.weak changes parameter 'numbers'
        print(parallel [Ways.called(i, log) for i in range(3)])  # error: Ways.called changes parameter 'numbers'
        print(parallel [Ways.beside(i, log) for i in range(3)])
        moments = [Moment()]
        print(parallel [moment.find() for moment in moments])
        print(parallel [moment.find_zone() for moment in moments])
        print(parallel [Moments.find(i, moments) for i in range(3)])
        print(parallel [Moments.find_zone(i, moments) for i in range(3)])  # error: Moments.find_zone changes parameter 'moments'
        (&Cells()).keep(&Source())
        table = shared([[1], [2]])
        row = table[0]
        row.push(2)  # error: this changes the value in a shared cell
        self.kept.push(table[1])  # error: this keeps a part of the value in a shared cell
        print(*table, length(table[0]))
