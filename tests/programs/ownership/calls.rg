# References, values behind them, conditions and results.

interface Change:
    run()

Part:
    name = string

    init(name=string):
        self.name = name

    rename(name=string):
        self.name = name

    name_after(change=Change) -> string:
        change.run()
        return self.name

    destroy():
        print("end of", self.name)

Vector:
    public x = 1
    public label = "v"

    add(other=&Vector) -> Vector:
        sum = Vector()
        sum.x = self.x + other.x
        sum.label = self.label + other.label
        return sum

    equals(other=Vector) -> bool:
        return self.x == other.x

    to_text() -> string:
        return f"{self.label}{self.x}"

# The vector that a call reads loses its holder meanwhile.
Keeper:
    best = &Vector()

    replace():
        self.best = &Vector()

    read(vector=&Vector) -> string:
        vector.label = "kept " + vector.label
        self.replace()
        return vector.label

    read_best() -> string:
        return self.read(self.best) + self.best.label

# Others replace the car around it while its functions run.
Engine:
    vector = Vector()
    part = &Part("engine")

    init(label=string):
        self.vector.label = label

    labels(change=Change) -> string:
        vector = self.vector
        label = self.vector.label
        change.run()
        return vector.label + label + self.vector.label

    part_after(change=Change) -> string:
        return self.part.name_after(change)

Car:
    public engine = Engine
    init(label=string):
        self.engine = Engine(label)

Garage(Change):
    public car = Car("old ")
    public cars = [Car("left "), Car("right ")]
    public pair = [Car("one "); 2]
    next = Car("new ")

    run():
        self.pair.fill(self.next)
        self.car = self.next
        self.cars.reverse()

# Only the variable on which a function runs keeps its part then.
Parts(Change):
    public all = [&Part("lower"), &Part("upper")]

    run():
        self.all.clear()

interface Named:
    name() -> string

Plain(Named):
    name() -> string:
        return "plain"

Long(Named):
    title = "long"

    name() -> string:
        return self.title + "er"

Holder:
    part = null(&Part)
    last = @Part
    vector = Vector()
    texts = ["a", "b"]

    put(part=&Part) -> string:
        old = "nothing"
        if held := self.part:
            old = held.name
        self.part = part
        self.last = part
        return old

    drop():
        self.part = null

    find(text=string) -> null(string):
        for candidate in self.texts:
            if candidate == text:
                return candidate
        return null

    read() -> outcome(string):
        if length(self.texts) > 2:
            return failure("too many " + self.texts[0])
        return success(self.texts[1])

    kind(text=string) -> string:
        match text.trim():
            case "a", "b":
                return self.texts[0] + "!"
            case _:
                longer = text + "?"
                return longer

Calls:
    change(text=string) -> string:
        text += "+"
        text = text + "-"
        return text

    pick(first=bool, text=string) -> string:
        return text if first else text + "x"

    describe(vector=&Vector, other=&Vector) -> string:
        return f"{vector} {other.label}" + to_text(other.x)

    keep(vector=&Vector) -> &Vector:
        return vector

    references():
        holder = Holder()
        first = &Part("first")
        second = &Part("second")
        print(holder.put(first), holder.put(second), holder.put(&Part("third")))
        if last := holder.last:
            last.rename("renamed")
        if held := holder.part:
            print(held.name, held is second, holder.last == held)
        holder.drop()
        if last := holder.last:
            print("still there", last.name)
        print(holder.last == @Part, first.name)

    vectors():
        a = Vector()
        b = &Vector()
        c = &a
        c.label = "shared"
        print(a, b, a + b, a + &a, *c + &Vector())
        print(self.describe(&a, b), self.describe(b, c), a == *b, a == *c)
        d = self.keep(b)
        d.x += 4
        print(b.x, (*d).x, c is b, d is b)
        print(Keeper().read_best())

    changes():
        garage = &Garage()
        print(garage.car.engine.labels(garage), garage.cars[0].engine.labels(garage))
        garage = &Garage()
        print(garage.pair[1].engine.labels(garage))
        garage = &Garage()
        print(garage.car.engine.part_after(garage))
        parts = &Parts()
        highest = parts.all[0]
        for part in parts.all:
            highest = part
        print(highest.name_after(parts))

    results():
        holder = Holder()
        print(holder.find("b").or_default("none"), holder.find("c").or_default(self.change("none")))
        read = holder.read()
        print(read.succeeded(), read.value(), read.error())
        holder.texts.push("c")
        read = holder.read()
        print(read.succeeded(), read.value(), read.error())
        print(holder.kind(" a "), holder.kind("z"), self.pick(true, "t"), self.pick(false, "t"))

    kept(vector=Vector) -> null(Vector):
        return vector

    missing():
        other = &Vector()
        vectors = [Vector]
        if vector := self.kept(vectors.get(5).or_default(*other)):
            vector.label += "?"
            print(vector, other.label)

    interfaces():
        names = [Named]
        names.push(Plain())
        names.push(Long())
        long = Long()
        names.push(&long)
        for i, named in names.indexed():
            print(i, named.name())
            if found := named as Long:
                print(found.title, named is names[i])

    conditions():
        passes = 0
        while passes < 3 and Vector().label != Holder().texts[0]:
            passes += 1
        maybe = null(Vector)
        print(passes, maybe == null, maybe is null)
        maybe = Vector()
        if vector := maybe:
            vector.label = "inner"
            print(vector)
        print(maybe.or_fail("nothing"))

    run():
        self.references()
        self.vectors()
        self.changes()
        self.results()
        self.missing()
        self.interfaces()
        self.conditions()
