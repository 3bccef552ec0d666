# References that could outlive what they refer to.

Point:
    public x = 1

Door:
    public spot = Point()
    spots = [Point]
    last = @Point

    destroy():
        print("closed")

    me() -> &Door:
        return &self

    bad() -> &Door:
        return self  # error: Door is only used through references

    keep(point=&Point) -> &Point:
        self.last = point
        return point

    read(point=&Point) -> int:
        return point.x

    use():
        print(self.read(&self.spot), self.read(&self.spots[0]))
        self.keep(&self.spot)  # error: a reference to a field or element may only be read, not kept
        self.keep(&self.spots[0])  # error: a reference to a field or element may only be read, not kept
        point = Point()
        self.keep(&point)

Main:
    init(args=[string]):
        (&Door()).use()
