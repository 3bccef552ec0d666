import reports
from assets import Assets
from counters import Box, Counter, Reader
from money import Money
from orders import Order
from shapes import Color, Limits, Scaled, Shape, Square
from titles import Texts

Main:
    init(args=[string]):
        order = Order("tea", 3)
        order.add(2)
        print(order.line())
        print(reports.Report().text([order]))
        self.shapes()
        self.counters()
        print(Texts.title("a word"), Texts.pair("x"), Texts.pair("x")[0])
        print(Money.sum([1, 2, 3]), Money.sum([1, 2, 3], 10), Money().currency)
        print(Assets.welcome(), Assets.pages())
        print(self.spiral(3))

    # Several values wait in a loop.
    spiral(rounds=int) -> int:
        width = Counter.double(rounds)
        height = 1
        for round in range(rounds):
            pause
            width += height * round
            height += width
        return width * 100 + height

    shapes():
        shapes = [Shape]
        shapes.push(Square(2.0))
        shapes.push(Scaled(1.5, 2.0))
        for shape in shapes:
            print(shape.name(), -abs(shape.area()))
        print(Color.green, Limits.corners, Limits().describe())

    counters():
        counter = Counter()
        counter.add(2)
        print(counter.count, Counter.double(4))
        boxes = [Box(1), Box(2)]
        boxes[1].fill(5)
        print(Reader.look(&boxes[0]), boxes[1].size, Reader.weigh(boxes))
