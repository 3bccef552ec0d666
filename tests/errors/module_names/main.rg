import shapes
import tools.files as files
import unused  # error: the import 'unused' is never used
from shapes import Circle

Main:
    init(args=[string]):
        _circle = shapes.Circle()
        _square = shapes.Square()  # error: the module shapes has no 'Square'
        _type = shapes.Circle
        _limit = shapes.Limits.size
        _color = shapes.Color.red
        _blue = shapes.Color.blue  # error: the enumeration Color has no member 'blue'
        _call = shapes.Circle.area()  # error: the functions of Circle cannot be called through the name of its module
        _ = shapes.Color()  # error: Color cannot be called
        _ = shapes.Gate()  # error: Gate is a reference record, because it has a 'destroy'
        _ = &shapes.Gate()
        print(shapes.Limits.ratio.bits())
        _direct = Circle.unit()
        _module = shapes  # error: 'shapes' is a module, not a value
        _path = files.Reader()
        _wrong = tools.files.Reader()  # error: undeclared name 'tools'
