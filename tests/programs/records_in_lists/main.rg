# Functions that take records out of lists and fields, and give back others for the same places.

Row:
    public x = 0.0
    public y = 0.0
    public z = 0.0
    public w = 0.0
    init(x=0.0, y=0.0, z=0.0, w=0.0):
        self.x, self.y, self.z, self.w = x, y, z, w
    dot(other=Row) -> float:
        return self.x * other.x + self.y * other.y + self.z * other.z + self.w * other.w

Joint:
    public rows = [[2, 3]; 12]
    public turn = [f32(0); 12]

    near(other=Joint) -> int:
        sum = 0
        for i in range(12):
            sum = sum * 3 + int(self.turn[i] - other.turn[i])
        return sum
    # The rows of the first joint in a list stand where a list of rows would have them.
    links(other=Joint) -> int:
        sum = 0
        for i in range(12):
            sum = sum * 3 + self.rows[i][0] + length(self.rows[i]) - other.rows[i][1]
        return sum

Joints:
    public all = [Joint]

    init():
        for i in range(3):
            joint = Joint()
            for k in range(12):
                joint.turn[k] = f32(i * 12 + k)
            self.all.push(joint)

Square:
    public a = Row(1.0, 0.0, 0.0, 0.0)
    public b = Row(0.0, 1.0, 0.0, 0.0)
    public c = Row(0.0, 0.0, 1.0, 0.0)
    public d = Row(0.0, 0.0, 0.0, 1.0)

    turned() -> Square:
        r = Square()
        r.a = Row(self.a.x, self.b.x, self.c.x, self.d.x)
        r.b = Row(self.a.y, self.b.y, self.c.y, self.d.y)
        r.c = Row(self.a.z, self.b.z, self.c.z, self.d.z)
        r.d = Row(self.a.w, self.b.w, self.c.w, self.d.w)
        return r
    apply(row=Row) -> Row:
        return Row(self.a.dot(row), self.b.dot(row), self.c.dot(row), self.d.dot(row))
    multiply(other=Square) -> Square:
        columns = other.turned()
        r = Square()
        r.a = columns.apply(self.a)
        r.b = columns.apply(self.b)
        r.c = columns.apply(self.c)
        r.d = columns.apply(self.d)
        return r
    # Changes itself before it reads the other, which may be the same one.
    add(other=Square) -> Square:
        self.a.x += 1.0
        self.d.w += other.a.x
        return self
    code() -> string:
        return f"{self.a.x} {self.a.y} {self.b.x} {self.b.w} {self.c.z} {self.d.x} {self.d.w}"

Ship:
    public place = Row(1.0, 2.0, 3.0, 4.0)
    public speed = Row(0.5, -0.25, 0.125, 0.0)
    public turns = 0
    public ratio = f32(0.5)
    public code = i32(7)

    moved(time=float) -> Ship:
        result = self
        result.place.x += self.speed.x * time
        result.place.y += self.speed.y * time
        if result.place.y < 1.0:
            result.speed.y = -result.speed.y
            result.turns += 1
        result.ratio += f32(0.25)
        return result

Space:
    public squares = [Square]
    public ships = [Ship]
    public top = Square()

    init(count=int):
        for i in range(count):
            square = Square()
            square.a.y = float(i)
            square.b.w = 0.5 - float(i)
            self.squares.push(square)
            self.ships.push(Ship())

    # What they are given is in the list that they change.
    replaced(i=int, given=Square) -> Square:
        self.squares[i].a.x = 100.0
        r = Square()
        r.d.x = given.a.x
        return r
    grown(given=Square) -> Square:
        for _ in range(100):
            self.squares.push(Square())
        r = Square()
        r.d.x = given.a.y
        r.d.w = given.b.w
        return r
    emptied(given=Square, top=Square) -> Square:
        self.squares.clear()
        self.top = Square()
        r = Square()
        r.a = given.a
        r.b = top.b
        return r

# Most of its fields only go from place to place.
Card:
    public x = i32(0)
    public y = i32(0)
    public wide = f32(0)
    public high = f32(0)
    public order = i32(0)
    public layer = i32(0)
    public id = i32(0)
    public size = i32(0)
    init(id=int):
        self.id = i32(id)
        self.x, self.y = i32(id * 3), i32(-id)
        self.wide, self.high = f32(id) * f32(0.5), f32(-0.0)
        self.order = i32(id * 7 % 5)
        self.layer = self.order + self.id
        self.size = 1000 - self.id

Mark:
    public distance = -1.0
    public place = Row()
    public color = Row()

Main:
    space = Space(4)

    sort(cards=[Card]):
        for i in range(1, length(cards)):
            card = cards[i]
            j = i
            while j > 0 and cards[j - 1].order > card.order:
                cards[j] = cards[j - 1]
                j -= 1
            cards[j] = card

    # Each card goes one place on, but for the last one; what a card gets first is read again.
    shift(cards=[Card]):
        for i in range(1, length(cards)):
            cards[i].x = cards[i - 1].x
            cards[i].y = cards[i - 1].y
            cards[i].wide = cards[i - 1].wide
            cards[i].high = cards[i].wide
            cards[i - 1].layer = cards[i].id
            cards[i - 1].id = cards[i].layer

    mark(ship=Ship, limit=float) -> Mark:
        mark = Mark()
        if ship.place.x * ship.place.x > limit:
            return mark
        mark.distance = ship.place.x - limit
        mark.place = ship.place
        mark.color = ship.speed
        return mark

    nearest(limit=float, ships=[Ship]) -> Mark:
        best = Mark()
        for ship in ships:
            mark = self.mark(ship, limit)
            if mark.distance > -0.5 and (best.distance < 0.0 or mark.distance < best.distance):
                best = mark
        return best

    cards():
        cards = [Card]
        for i in range(9):
            cards.push(Card(i))
        self.sort(cards)
        for _ in range(2):
            for card in cards:
                print(card.x, card.y, card.wide, card.high, card.order, card.layer, card.id, card.size)
            self.shift(cards)

    marks():
        ships = [Ship]
        for i in range(6):
            ship = Ship()
            ship.place = Row(float(i) * 0.5 + 0.25, 1.0, float(i), 3.0)
            ship.speed.w = float(i)
            ships.push(ship)
        for limit in [0.0, 0.25, 0.75, 1.0, 9.0]:
            found = self.nearest(limit, ships)
            print(found.distance, found.place.x, found.place.z, found.color.x, found.color.w)

    steps():
        squares = self.space.squares
        for _ in range(3):
            for i in range(length(squares)):
                squares[i] = squares[0] * squares[i]
                squares[i] = squares[i] * squares[length(squares) - 1 - i]
        self.space.top = squares[1] * self.space.top
        self.space.top = self.space.top * self.space.top
        squares[2] = squares[2] + squares[2]
        for square in squares:
            print(square.code())
        print(self.space.top.code())

    changes():
        squares = self.space.squares
        squares[1] = self.space.replaced(1, squares[1])
        print(squares[1].code())
        squares[3] = self.space.replaced(2, squares[2])
        print(squares[2].code(), squares[3].code())
        squares[0] = self.space.grown(squares[0])
        print(length(squares), squares[0].code())
        last = self.space.emptied(squares[3], self.space.top)
        print(length(squares), last.code(), self.space.top.code())

    flights():
        ships = self.space.ships
        for round in range(40):
            for i in range(length(ships)):
                ships[i].speed = Row(ships[i].speed.x * 1.5, ships[i].speed.y - 0.125, ships[i].speed.z, float(i))
                ships[i] = ships[i].moved(0.25)
            ships[round % 4] = ships[(round + 1) % 4]
        for ship in ships:
            print(int(ship.place.x), ship.place.y, ship.place.z, ship.speed.y, ship.speed.w, ship.turns, ship.ratio, ship.code)

    # The last rows are too short: what comes before the end is written all the same.
    fill(rows=[[float]], given=[float]):
        for row in rows:
            row[0] = given[0] * 2.0
            row[1] = given[1] + row[0]
            row[2] = given[2] - row[1]
            print(row)

    # What was taken out stays as it is when its place changes.
    bends():
        joints = Joints()
        joint = joints.all[1]
        turn = joints.all[2].turn
        others = joints
        joints.all[1].turn[3] = 50
        joints.all[2] = Joint()
        print(joint.turn[3], joint.near(joints.all[1]), turn[11], joints.all[2].turn[11])
        for i in range(3):
            turn = joints.all[i].turn
            joints.all[i].turn[i] = turn[i + 1] + 7
            before = turn[i]
            turn = joints.all[i].turn
            print(before, turn[i], turn[(i * 5) % 12])
            joints.all.push(joints.all[i])
        joints = Joints()
        print(others.all[1].near(others.all[4]), length(others.all), joints.all[1].near(others.all[1]))
        print(joints.all[0].links(joints.all[length(others.all) % 3]))

    init(args=[string]):
        self.steps()
        self.changes()
        self.flights()
        self.cards()
        self.marks()
        row = [1.0, 2.0, 3.0]
        self.bends()
        self.fill([[0.0, 0.0, 0.0], row, [5.0, 6.0]], row)
