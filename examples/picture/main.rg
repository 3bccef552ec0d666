# A page with a picture that all processors compute together, row by row. Each click goes nearer.
# `rung run --target web examples/picture/main.rg` prints its address.

foreign Page("host"):
    handle Pen
    callback Clicked(x=int, y=int)
    new_pen(width=int, height=int) -> Pen = "let c = document.createElement('canvas'); c.width = width; c.height = height; document.body.append(c); return c.getContext('2d')"
    draw_row(pen=Pen, y=int, colours=[u8]) = "pen.putImageData(new ImageData(new Uint8ClampedArray(colours), colours.length / 4), 0, y)"
    on_click(pen=Pen, clicked=Clicked) -> registration = "pen.canvas.addEventListener('click', (event) => { clicked(event.offsetX, event.offsetY); })"

Point:
    public x = 0.0
    public y = 0.0
    init(x=float, y=float):
        self.x = x
        self.y = y

# The page cannot wait for a click to be dealt with, so a channel takes it to the program.
Clicks(Page.Clicked):
    public inbox = channel(Point, 10)

    call(x=int, y=int):
        start:
            self.inbox.send(Point(float(x), float(y)))

Picture:
    size = 480
    middle = Point(-0.6, 0.0)
    width = 2.8

    # How long a point stays near the middle while it is squared and moved again and again.
    steps(x=float, y=float) -> int:
        a = 0.0
        b = 0.0
        for step in range(400):
            if a * a + b * b > 4.0:
                return step
            next = a * a - b * b + x
            b = 2.0 * a * b + y
            a = next
        return 0

    row(y=int) -> [u8]:
        colours = [u8]
        scale = self.width / float(self.size)
        for x in range(self.size):
            steps = self.steps(self.middle.x + (float(x) - 240.0) * scale, self.middle.y + (float(y) - 240.0) * scale)
            colours.push(u8(steps * 9 % 256))
            colours.push(u8(steps * 5 % 256))
            colours.push(u8(min(steps * 12, 255)))
            colours.push(255)
        return colours

    rows() -> [[u8]]:
        return parallel [self.row(y) for y in range(self.size)]

    approach(click=Point):
        scale = self.width / float(self.size)
        self.middle.x += (click.x - 240.0) * scale
        self.middle.y += (click.y - 240.0) * scale
        self.width /= 3.0

Main:
    pen = Page.Pen
    picture = Picture()

    draw():
        for y, colours in self.picture.rows().indexed():
            Page.draw_row(self.pen, y, colours)

    init(args=[string]):
        self.pen = Page.new_pen(480, 480)
        clicks = &Clicks()
        _attached = Page.on_click(self.pen, clicks)
        self.draw()
        print("click into the picture")
        while length(args) == 0:
            self.picture.approach(clicks.inbox.receive())
            self.draw()
