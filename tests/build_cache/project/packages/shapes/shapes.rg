from corners import Corners

enum Color:
    red
    green
    blue

interface Shape:
    name() -> string
    area() -> float

Square(Shape):
    side = float

    init(side=float):
        self.side = side

    name() -> string:
        return "square"

    area() -> float:
        return self.side * self.side

Scaled(Shape):
    side = float
    factor = float

    init(side=float, factor=float):
        self.side = side
        self.factor = factor

    name() -> string:
        return f"scaled by {self.factor}"

    area() -> float:
        return self.side * self.side * self.factor

Limits:
    corners = 4

    describe() -> string:
        return f"{self.corners} of {Corners.most()}"
