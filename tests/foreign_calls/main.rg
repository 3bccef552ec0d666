# Calls into library.c: how every kind of value crosses, in both directions.

foreign Native("./libnative.so"):
    Vector:
        x = f32
        y = f32
        z = f32
    Range:
        a = float
        b = float
    Mixed:
        count = int
        ratio = float
    Large:
        id = i32
        weight = f32
        size = int
        factor = float
    Small:
        a = i8
        b = i8
        c = i8
    Person:
        name = string
        age = i32
        note = null(string)
    Nested:
        cells = [i16; 3]
        small = Small
    Pair:
        a = int
        b = int
    Box:
        x = float
        y = float
        width = float
        height = float
    Parcel:
        label = string
        range = null(Range)
        sizes = [int]
        marks = [Small]
        code = uword
        weight = float
    Block:
        cells = [int; 80]
    Sheet:
        cells = [int; 9000]
    handle Counter
    callback Turn(vector=Vector, by=f32) -> Vector
    callback Widen(value=Large, pair=Pair) -> Large
    callback Pick(a=int, b=int, c=int, d=int, e=int, pair=Pair, last=int) -> Small
    callback Tip(box=Box, by=float) -> Box
    callback Fold(so_far=float, item=i32, text=string) -> float
    callback Sign(value=i16) -> i8
    callback Notify(code=i32)
    callback Visit(parent=null(Counter), id=i32) -> i32

    many_integers(a=int, b=i32, c=i16, d=i8, e=u8, f=u16, g=u32, h=int, i=i32) -> int
    many_floats(a=float, b=f32, c=float, d=f32, e=float, f=f32, g=float, h=f32, i=float, j=f32) -> float
    alternating(a=i32, b=float, c=int, d=f32, e=Mixed, f=Vector, g=u8, h=Large, i=float) -> float
    split(a=int, b=int, c=int, d=int, e=int, f=Mixed, g=int, h=Nested) -> int

    scale(v=Vector, by=f32) -> Vector
    order(a=float, b=float) -> Range
    mix(ratio=float, count=int) -> Mixed
    grow(value=Large, by=int) -> Large
    turn(value=Small) -> Small
    nest(first=i16) -> Nested

    describe(person=pointer(Person), unused=null(string)) -> i32
    age_of(person=Person) -> i32
    behind(text=string, mark=i8) -> null(string)
    negate(values=[i32], count=uword)
    join_words(list=[word], array=[word; 2]) -> int
    raise_sizes(parcel=pointer(Parcel), count=i32, notify=Notify) -> float
    swap_words(words=[uword])
    swap_array(words=[uword; 2]) = "swap_words"
    swap_cells(words=inout([uword; 2])) = "swap_words"

    divide(a=i32, b=i32, rest=out(i32), exact=out(float)) -> i32
    advance(counter=inout(int), mixed=inout(Mixed))
    fill(start=i32, values=out([i32]), count=int) -> i32

    fold(items=[i32], count=int, step=Fold) -> float
    apply(sign=Sign, value=i16) -> int
    call_turn(turn=Turn) -> float
    call_widen(widen=Widen) -> float
    call_pick(pick=Pick) -> int
    call_tip(tip=Tip) -> float
    call_visit(visit=Visit) -> i32
    last(first=i32, block=Block) -> int
    new_sheet(first=int) -> Sheet
    keep(notify=Notify) -> registration
    fire(code=i32)

    new_counter(start=int) -> Counter
    counter_add(counter=Counter, by=int) -> int = slot(0)
    counter_where(counter=Counter, x=f32, place=out(Vector)) = slot(1)

foreign Wide("./libnative.so", text="utf16"):
    first_unit(text=string) -> u16

foreign Found("./libnative.so", resolver="find"):
    twice(n=int) -> int
    thrice(n=int) -> int

foreign Bound("./libnative.so", resolver="find_for"):
    handle Counter
    twice(n=int) -> int

foreign Unknown("./libnative.so", resolver="find"):
    fourfold(n=int) -> int

foreign Opener("./libnative.so"):
    new_counter(start=int) -> Bound.Counter

foreign Missing("./libmissing.so", optional=true):
    anything() -> int

Summer(Native.Fold):
    texts = [string]
    call(so_far=float, item=i32, text=string) -> float:
        self.texts.push(text)
        return so_far * 2.0 + float(item)

Negator(Native.Sign):
    call(value=i16) -> i8:
        return i8(-value)

Turner(Native.Turn):
    call(vector=Native.Vector, by=f32) -> Native.Vector:
        return Native.Vector(vector.y * by, vector.z * by, vector.x * by)

Widener(Native.Widen):
    call(value=Native.Large, pair=Native.Pair) -> Native.Large:
        return Native.Large(value.id + 1, value.weight * 2.0, value.size + pair.a, value.factor + float(pair.b))

Picker(Native.Pick):
    call(a=int, b=int, c=int, d=int, e=int, pair=Native.Pair, last=int) -> Native.Small:
        return Native.Small(i8(a + b + c + d + e), i8(pair.a * 10 + pair.b), i8(last))

Tipper(Native.Tip):
    call(box=Native.Box, by=float) -> Native.Box:
        return Native.Box(box.y + by, box.x, box.height, box.width)

Visitor(Native.Visit):
    call(parent=null(Native.Counter), id=i32) -> i32:
        return id if parent is null else id + 2

Logger(Native.Notify):
    log = [int]
    init(log=[int]):
        self.log = log
    call(code=i32):
        self.log.push(int(code))

Keeper:
    notify = registration
    init(log=[int]):
        self.notify = Native.keep(Logger(log))
    code() -> int:
        return 1

Shelf:
    parcel = Native.Parcel
    parcels = [Native.Parcel]
    cells = [6, 5; 2]

    init():
        self.parcel = Native.Parcel("first", null, [1, 2], [Native.Small(0, 0, 5), Native.Small(0, 0, 6)], 7, 0.5)
        self.parcels.push(Native.Parcel("second", Native.Range(3.0, 4.0), [3], [Native.Small(0, 0, 7)], 8, 1.5))

    raise():
        Native.swap_array(self.cells)
        print(self.cells)
        for _ in range(2):
            first = Native.raise_sizes(self.parcel, 2, Logger(self.parcel.sizes))
            print(first, Native.raise_sizes(self.parcels[0], 1, Logger(self.parcels[0].sizes)))
            for parcel in [self.parcel, self.parcels[0]]:
                print(parcel.label, parcel.sizes, parcel.marks[0].c, parcel.code, parcel.weight)
                if range := parcel.range:
                    print(range.a, range.b)

Main:
    # Where the stack of a task has little room.
    pass_block(done=channel(int)):
        done.send(Native.last(1, Native.Block([7; 80])))

    init(args=[string]):
        print(Native.many_integers(1, -2, 3, -4, 5, 6, 0xffffffff, -8, 9))
        print(Native.many_floats(1.0, 2.5, 3.0, 4.5, 5.0, 6.5, 7.0, 8.5, 9.0, 10.5))
        mixed = Native.Mixed(5, 0.5)
        vector = Native.Vector(1.0, 2.0, 4.0)
        large = Native.Large(1, 1.5, 100, 8.0)
        print(Native.alternating(1, 0.5, 2, 0.25, mixed, vector, 7, large, 1.0))
        nested = Native.nest(4)
        print(nested.cells, nested.small.c, Native.split(1, 2, 3, 4, 5, mixed, 6, nested))

        scaled = Native.scale(vector, 2.5)
        print(scaled.x, scaled.y, scaled.z)
        range = Native.order(2.0, 1.0)
        other = Native.mix(1.25, 41)
        print(range.a, range.b, other.count, other.ratio)
        grown = Native.grow(large, 11)
        print(grown.id, grown.weight, grown.size, grown.factor, large.size)
        small = Native.turn(Native.Small(1, -2, 3))
        print(small.a, small.b, small.c)

        ann = Native.Person("Ännchen", 31, null)
        bob = Native.Person("Bob", 9, "note")
        print(Native.describe(ann, null), Native.describe(bob, "x"), Native.age_of(bob))
        print(Native.behind("key=value", 61), Native.behind("key", 61))
        print(Wide.first_unit("ü"))
        values = [i32(1), -2, 3]
        Native.negate(values, 3)
        numbers = [4, 3]
        print(values, Native.join_words(numbers, [2, 1; 2]))
        Native.swap_words(numbers)
        print(numbers, Native.swap_cells([6, 5; 2]).words)
        Shelf().raise()

        divided = Native.divide(17, 5)
        print(divided.result, divided.rest, divided.exact)
        advanced = Native.advance(10, mixed)
        print(advanced.counter, advanced.mixed.count, advanced.mixed.ratio, mixed.count)
        filled = Native.fill(7, 4, 4)
        print(filled.result, filled.values)

        summer = &Summer()
        print(Native.fold([i32(1), 2, 3], 3, summer), summer.texts)
        print(Native.apply(Negator(), 5), Native.apply(Negator(), -6))
        print(Native.call_turn(Turner()), Native.call_widen(Widener()), Native.call_pick(Picker()))
        print(Native.call_tip(Tipper()), Native.call_visit(Visitor()))
        blocks = channel(int)
        start self.pass_block(blocks)
        print(blocks.receive(), Native.last(2, Native.Block([7; 80])), Native.new_sheet(10).cells[0])
        log = [int]
        if length(args) == 0:
            keeper = Keeper(log)
            Native.fire(5)
            Native.fire(6)
            print(keeper.code())
        Native.fire(7)
        print(log)

        counter = Native.new_counter(10)
        where = Native.counter_where(counter, 2.5)
        print(Native.counter_add(counter, 5), Native.counter_add(counter, 1), where.place.x, where.place.y)
        print(Found.resolve(), Found.twice(4), Found.thrice(4), Unknown.resolve())
        print(Bound.resolve(Opener.new_counter(0)), Bound.resolve(Opener.new_counter(1)), Bound.twice(5))
        print(Missing.available())
        if length(args) > 0:
            print(Missing.anything())
        print(Unknown.fourfold(1))
