# Fields of interface types hold only objects of records that are declared before.

interface Shape:
    area() -> int

interface Owner:
    add(shape=Shape)

interface Tag:
    name() -> string

interface Solid(Shape):
    weight() -> int

interface Listener:
    tell()
    next() -> Listener

# Nobody keeps those who use him, wherever they stand.
House(Listener):
    bells = [Bell()]

    open():
        self.bells[0].add(self)  # error: this value cannot go into a field of Bell # note: it may be House, which uses Bell # note: let Bell emit an event, or keep all objects in a pool and link them by weak references, as in children = [@Node]

    pass_on(listener=Listener):
        self.bells[0].add(listener.next())  # error: this value cannot go into a field of Bell # note: it may be any Listener, also House, which uses Bell # note: let Bell emit an event, or keep all objects in a pool and link them by weak references, as in children = [@Node]

    tell():
        pass

    next() -> Listener:
        return self

Pebble(Solid):
    area() -> int:
        return 1

    weight() -> int:
        return 1

Early(Shape, Tag):
    area() -> int:
        return 1

    name() -> string:
        return "early"

Holder(Shape, Owner):
    public shape = null(Shape)
    best = null(Shape)
    public tag = null(Tag)
    public pair = (1, null(Shape))
    shapes = [Shape]
    names = [string: Shape]

    area() -> int:
        return length(self.shapes)

    add(shape=Shape):
        self.shapes.push(shape)

    subtract(shape=Shape) -> int:
        self.best = shape
        return 1

    pass_on(shape=Shape, count=int):
        if count > 0:
            self.pass_back(shape, count - 1)

    pass_back(shape=Shape, count=int):
        self.add(shape)
        self.pass_on(shape, count)

    fill():
        self.shape = Early()
        self.shapes.push(Early())
        self.pass_on(Early(), 3)
        self.names["a"] = Early()
        self.shape = Holder()  # error: this value cannot go into a field of Holder # note: when no Holder holds another, write 'interface Part(Shape):' with 'pass' below it, write Part for Shape in the type of 'shape', and name it in the records that go in, or keep all objects in a pool and link them by weak references, as in children = [@Node]
        self.shapes.push(self.shapes[0])

    tagged(tag=Tag):
        self.tag = tag

    replaced(tag=Tag, other=Tag):
        tag = other
        self.tag = tag

    first() -> Shape:
        return self.shapes[0]

    chosen(shape=Shape, early=bool):
        if early:
            return shape
        return shape

    wrapped(shape=Shape) -> outcome(Shape):
        return success(shape)

Pairs:
    made(shape=Shape) -> (int, Shape):
        return (1, shape)

    found(shape=Shape):
        return (1, shape)

Keeper:
    pair = (1, null(Shape))

    fill(shape=Shape):
        self.pair = (2, shape)

Watcher:
    watch(shape=Shape):
        start:
            print(shape.area())

Frame:
    pair = (1, null(Shape))

    fill(pairs=Pairs):
        first = pairs.found(Early())
        self.pair = (first[0], first[1])
        second = pairs.made(Early())
        self.pair = (second[0], second[1])

Late(Shape, Tag):
    area() -> int:
        return 3

    name() -> string:
        return "late"

Stone(Solid):
    area() -> int:
        return 5

    weight() -> int:
        return 9

Maker:
    early():
        shape = Shape
        shape = Early()
        return shape

    late():
        first = Shape
        second = Shape
        first = Early()
        second = Early()
        for _ in range(2):
            first = second
            second = Late()
        return first

Shelf:
    shape = null(Shape)

    take(holder=&Holder):
        self.shape = holder.shape
        holder.shape = self.shape  # error: this value cannot go into a field of Holder

Bell:
    listeners = [Listener]

    add(listener=Listener):
        self.listeners.push(listener)

Main:
    init(args=[string]):
        holder = Holder()
        holder.fill()
        holder.shape = Late()  # error: this value cannot go into a field of Holder # note: declare Holder at the end of the file, or keep all objects in a pool and link them by weak references, as in children = [@Node]
        holder.pair = (1, Late())  # error: this value cannot go into a field of Holder
        holder.pass_on(Early(), 1)
        holder.pass_on(Late(), 1)  # error: this value cannot go into a field of Holder
        holder.shape = holder.first()
        holder.shape = holder.chosen(Early(), true)
        holder.shape = holder.chosen(Late(), true)  # error: this value cannot go into a field of Holder
        wrapped = holder.wrapped(Late())
        holder.shape = wrapped.value()  # error: this value cannot go into a field of Holder
        holder.tagged(Early())
        holder.tagged(Late())  # error: this value cannot go into a field of Holder
        holder.replaced(Early(), Late())  # error: this value cannot go into a field of Holder
        print(holder - Early())
        print(holder - Late())  # error: this value cannot go into a field of Holder
        holder.shape = Maker().early()
        holder.shape = Maker().late()  # error: this value cannot go into a field of Holder
        owner = Owner
        owner = holder
        owner.add(Early())
        owner.add(Late())  # error: this value cannot go into a field of Holder

        # The rule holds for every list of the interface type: it could become the field's.
        list = [Shape]
        list.push(Early())
        list.push(Late())  # error: this value cannot go into a field of Holder
        for shape in list:
            holder.add(shape)

        # An element of a derived interface can become one of its base.
        solids = [Solid]
        solids.push(Pebble())
        solids.push(Stone())  # error: this value cannot go into a field of Holder
        holder.shape = solids[0]

        # Values travel through locals, once around the loop for each of them.
        a = Shape
        b = Shape
        c = Shape
        a = Early()
        b = Early()
        c = Early()
        for _ in range(3):
            holder.shape = a  # error: this value cannot go into a field of Holder
            a = b
            b = c
            c = Late()
        (&Shelf()).take(&holder)

        # What a block keeps for later is held by the object that runs it.
        watcher = &Watcher()
        watcher.watch(Early())
        watcher.watch(Late())  # error: this value cannot get into a 'start:' block of Watcher
        Frame().fill(Pairs())
        Keeper().fill(Early())
