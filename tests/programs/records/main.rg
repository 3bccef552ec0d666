# Records as values, as objects, and with functions that the compiler calls.

import levels

Inner:
    public text = ""
    public list = [int]
    init(text=string):
        self.text = text

Outer:
    public inner = Inner("start")
    public count = u8(1)
    public ratio = 0.5
    rename(text=string):
        self.inner.text = text

Empty:
    describe() -> string:
        return "empty"

Version:
    major = 0
    minor = 0
    init(major=int, minor=int):
        self.major = major
        self.minor = minor
    equals(other=Version) -> bool:
        return self.major == other.major
    less_than(other=Version) -> bool:
        return self.major < other.major or self.major == other.major and self.minor < other.minor
    to_text() -> string:
        return f"v{self.major}.{self.minor}"

Tiny:
    public a = u8(1)
    public b = u8(2)
    public c = u8(3)

Dot:
    public x = i16(1)
    public y = i16(-2)
    public color = u32(3)
    moved(n=int) -> Dot:
        result = self
        if n % 3 == 1:
            result.x = self.y
            return result
        result.y -= i16(n)
        result.color += 0xff000001
        return result

Maker:
    large(n=int) -> Outer:
        result = Outer()
        result.rename(f"made {n}")
        return result
    tiny() -> Tiny:
        result = Tiny()
        result.b = 9
        return result
    sum(tiny=Tiny, outer=Outer, scale=float) -> float:
        return float(tiny.a + tiny.b + tiny.c) * scale + outer.ratio

Door:
    room = string
    init(room=string):
        self.room = room
        print("opened", room)
    destroy():
        print("closed", self.room)

House:
    doors = [&Door]
    add(room=string):
        self.doors.push(&Door(room))

Grid:
    width = 3
    height = 4

Point:
    public is = 1.0
    public handle = null(int)
    public when = [0.5, 1.5]
    public null = ["a": 0.5]
    reset():
        self.is, self.handle = 3, null
        self.when[0], self.null["b"] = 4, 5

Main:
    systems():
        point = Point()
        point.reset()
        windows_only = [0; (Grid.width + 1) * Grid.height + 1]
        when comptime.is_windows:
            if windows_only[0] > 0:
                print(windows_only)
        for level in levels.Level:
            point.is, point.when[1] = 2, 7
            print(level, point.is, point.handle, point.when, point.null)

    repeated(flag=bool):
        chosen = [1 if flag else 0; 4]
        print([-0.0; 2], [0.0; 2], [3; 5], chosen, [false; 2], [null(int); 2], [Tiny(); 3][2].b)
        names = [f"{flag}"; 3]
        names[1] = ""
        pairs = [(0, "x"); 3]
        pairs[2] = (7, names[2])
        bytes = [u8(0); 7]
        versions = [Version(1, 2); 5]
        for i in range(3):
            sums = [0; 4]
            sums[i] += i + 1
            copy = sums
            copy[3] += 5
            bytes.fill(u8(i))
            versions[i] = Version(i, 0)
            print(sums, copy, bytes, versions)
        versions.fill(versions[2])
        names.fill(names[2])
        print(names, pairs, versions)

    last_dot(times=int) -> string:
        dot = Dot()
        for n in range(times):
            dot = dot.moved(n)
        return f"{dot.x} {dot.y} {dot.color}"

    init(args=[string]):
        self.systems()
        self.repeated(length(args) == 0)
        first = Outer()
        second = first
        second.rename("second")
        second.inner.list.push(5)
        second.count += 255
        print(first.inner.text, second.inner.text, first.inner.list, second.count)
        print(Maker.large(3).inner.text, Maker.tiny().b, Maker.sum(Maker.tiny(), first, 2.0))
        print(self.last_dot(0), self.last_dot(40))
        print(Empty.describe(), Empty().describe(), first == second, Tiny() == Tiny(), Empty() == Empty())

        versions = [Version(2, 1), Version(1, 9), Version(2, 0)]
        print(max(1, 2), Version(2, 1) == Version(2, 7), Version(1, 0) != Version(2, 0))
        versions.sort()
        print(versions, Version(1, 9) < Version(2, 0), (Version(1, 0), 2), Version(2, 5) in versions)

        shared = &Version(3, 4)
        copy = *shared
        print(shared, copy, shared is shared)

        house = House()
        house.add("kitchen")
        house.add("hall")
        if length(args) == 0:
            garage = &Door("garage")
            again = garage
            print(again.room, again is garage)
        print("inside")
        house.doors.remove_at(0)
        print("leaving")
