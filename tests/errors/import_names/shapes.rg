Circle:
    radius = 1.0

Square:
    side = 1.0

Line:
    length = 1.0

enum Colour:
    red

Brush:
    paint(colour=Colour, edge=Colour.red):
        print(colour, edge)
