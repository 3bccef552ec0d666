# Functions of records that stand for operators: what they are given, in which order, and what stays
# as it was; and the types of shifted numbers.

Price:
    public cents = 0
    note = ""
    init(cents=int):
        self.cents = cents
        self.note = f"price {cents}"
    less_than(other=Price) -> bool:
        return self.cents < other.cents
    add(other=Price) -> Price:
        self.cents += other.cents
        self.note += " and more"
        return self
    subtract(other=&Price) -> int:
        self.cents -= 1
        return self.cents - other.cents
    multiply(factor=float) -> Price:
        return Price(int(float(self.cents) * factor))
    negate() -> int:
        self.cents = -self.cents
        return self.cents
    raised() -> Price:
        self.cents += 100
        return self
    to_text() -> string:
        return f"{self.cents} ({self.note})"

Shop:
    public price = Price(10)
    public prices = [Price(1), Price(2)]
    next = 0
    read() -> Price:
        self.next += 1
        return Price(self.next)
    change() -> Price:
        self.price = Price(20)
        self.prices[0] = Price(30)
        return Price(15)

Gate:
    values = channel(int)
    add(other=int) -> int:
        return self.values.receive() + other
    subtract(other=int) -> Gate:
        self.values.send(other)
        return self

Waiter:
    gate = Gate()
    waits(adds=bool):
        if adds:
            print("never", self.gate + 1)
        self.gate -= 1
        print("never")
    init(adds=bool):
        start:
            self.waits(adds)
    destroy():
        print("ended")

Main:
    leave(adds=bool):
        _waiter = &Waiter(adds)
        pause

    masks(mask=u64) -> u64:
        return mask

    shifts():
        flags = u8(0xff)
        wide = u64(63)
        for bit in [u8(3), u8(20)]:
            print(1 << bit, 1000 >> bit, ~(1 << bit), (1 << bit) << 2, flags & ~(1 << bit))
        mask = u64(1)
        mask |= 1 << wide
        print(mask, self.masks(1 << wide), max(1 << flags, mask), u32(1) << wide, mask >> (1 << flags))
        mask = 1 << wide if flags > 3 else 0
        for i in range(1 << u8(1)):
            print(i, 1 << wide == mask, float(1 << i) * 1.5)

    # Members decide from the left; those that cannot be compared count as equal.
    orders():
        none = 0.0 / float(self.masks(0))
        pairs = [(1.0, u8(200)), (1.0, 100), (none, 3), (none, 4), (0.0, 5), (-0.0, 4), (-1.0, 9)]
        words = [("b", (1, none), char("x")), ("b", (1, 2.0), char("é")), ("b", (0, 3.0), char("a")), ("", (7, 0.0), char("a"))]
        for a in pairs:
            line = ""
            for b in pairs:
                line += f" {a < b} {a <= b} {a > b} {a >= b},"
            print(line)
        for a in words:
            line = ""
            for b in words:
                line += f" {a < b} {a <= b} {a > b} {a >= b},"
            print(line)

    init(args=[string]):
        shop = &Shop()
        print(shop.read() > shop.read(), shop.read() <= shop.read())
        print(shop.price > shop.change(), shop.price > shop.change(), shop.change() > shop.prices[0])
        shop = &Shop()
        print(shop.prices[0] > shop.change(), shop.change() <= shop.price)

        price = Price(5)
        print(price + price, price, shop.price + price, shop.price, price - &price, -price, -shop.price, price)
        print(price * 2, price + price.raised(), price)
        price += price.raised()
        shop.price += shop.price.raised()
        print(price, shop.price)
        price *= 2
        print(price.cents)

        self.leave(true)
        self.leave(false)
        pause
        self.shifts()
        self.orders()
