interface Named:
    name() -> string

interface Shape(Named):
    area(scale=float, exact=true) -> float
    grow(by=int)

interface Resource:
    destroy()

File(Resource):
    destroy():
        print("closed")

interface Loop(Loop):  # error: the interface Loop cannot build on itself
    turn()
    turn(by=int)  # error: the name 'turn' is already taken

Wheel(Loop):
    turn():
        pass

Circle(Shape):
    name() -> string:
        return "circle"
    area(scale=float, exact=bool) -> float:  # error: Circle.area differs from the function of Shape
        return scale
    grow(by=int, more=int):  # error: Circle.grow differs from the function of Shape
        print(by, more)

Square(Shape, Named):  # error: Square lacks the function 'name' of Named
    area(factor=float, exact=true) -> float:  # error: Square.area differs from the function of Shape
        print(factor, exact)
        return 1.0
    grow(by=float):  # error: Square.grow differs from the function of Shape
        print(by)

Line(Named, Circle, int, Unknown):  # error: Line can only name interfaces and callback types here  # error: Line can only name interfaces and callback types here  # error: undeclared name 'Unknown' # note: write 'interface Circle:', with its functions as in 'area() -> float', without a body
    name() -> int:  # error: Line.name differs from the function of Named
        return 3

Halves(Shape):
    name() -> string:
        return "halves"
    area(scale=float, exact=bool) -> float:  # error: Halves.area differs from the function of Shape  # note: parameter 2 must be 'exact' of the type bool with a default
        return scale
    grow(by=1):  # error: Halves.grow differs from the function of Shape  # note: parameter 1 must be 'by' of the type int without a default
        print(by)

Good(Shape):
    name():
        return "good"
    area(scale=float, exact=true) -> float:
        print(exact)
        return scale
    grow(by=int):
        print(by)

Main:
    init(args=[string]):
        resource = Resource
        resource = &File()
        resource.destroy()  # error: 'destroy' is called by itself, never by the program
        start resource.destroy()  # error: 'destroy' is called by itself, never by the program
        shapes = [Shape]
        shapes = [Good(), Good()]
        goods = [Good(), Good()]
        shapes = goods  # error: the value of 'shapes' must be [Shape], not [Good] # note: a list of them begins as [Shape], and push(...) adds each one
        print(args, length(shapes))
