enum Color:
    red

Limits:
    size = 3
    ratio = 0.5

Circle:
    radius = 1.0
    area() -> float:
        return self.radius
    unit() -> int:
        return 1

Gate:
    destroy():
        print("closed")
