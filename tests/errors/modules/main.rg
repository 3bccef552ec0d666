import shapes
import tools.files as files
import unused
from shapes import Circle

Main:
    init(args=[string]):
        _circle = shapes.Circle()
        _square = shapes.Square()
        _type = shapes.Circle
        _limit = shapes.Limits.size
        _color = shapes.Color.red
        _blue = shapes.Color.blue
        _call = shapes.Circle.area()
        _direct = Circle.unit()
        _module = shapes
        _path = files.Reader()
        _wrong = tools.files.Reader()
