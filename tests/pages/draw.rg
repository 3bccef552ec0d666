# Host objects, texts in both directions, and a function that waits for the page.
# shows: one pen true
# shows: 255 0 0 255
# shows: 0 0 0 0
# shows: größe null
# shows: console: a line without an end
# shows: exit code 0

from console import Console

foreign Page("host"):
    handle Canvas
    handle Pen
    canvas(width=int, height=int) -> Canvas = "let c = document.createElement('canvas'); c.width = width; c.height = height; document.body.append(c); return c"
    pen(canvas=Canvas) -> Pen = "canvas.getContext('2d')"
    colour(pen=Pen, name=string) = "pen.fillStyle = name"
    box(pen=Pen, x=int, y=int, width=int, height=int) = "pen.fillRect(x, y, width, height)"
    pixel(pen=Pen, x=int, y=int) -> string = "pen.getImageData(x, y, 1, 1).data.join(' ')"
    frame() = "await new Promise(requestAnimationFrame)"
    put(key=string, value=string) = "localStorage.setItem(key, value)"
    take(key=string) -> null(string) = "localStorage.getItem(key)"

Main:
    init(args=[string]):
        canvas = Page.canvas(100, 50)
        pen = Page.pen(canvas)
        print("one pen", pen == Page.pen(canvas))
        Page.colour(pen, "rgb(255, 0, 0)")
        for i in range(5):
            Page.box(pen, i * 20, i * 10, 10, 10)
            Page.frame()
        print(Page.pixel(pen, 85, 45))
        print(Page.pixel(pen, 15, 45))
        Page.put("name", "größe")
        print(Page.take("name"), Page.take("other"))
        Console.write_error("a line without an end")
