# Habits from other languages, and advice that can be followed to the letter.

from files import Files, read_text  # error: the module files has no 'read_text' # note: it is a function of Files: import Files and write Files.read_text(...)
from random import Random, _Seeds  # error: the module random has no '_Seeds' # note: it has Random, SecureRandom
from time import sleep  # error: the module time has no 'sleep' # note: 'sleep' is there without an import

interface Shape:
    area() -> float

Circle(Shape):
    radius = 1.0
    area() -> float:
        return self.radius

Square(Shape):
    side = float  # error: nothing gives the field 'side' a value
    area() -> float:
        return self.side

Vector:
    MAX_SIZE = 3  # error: field 'MAX_SIZE' must be written snake_case # note: write max_size
    debug = True  # error: undeclared name 'True' # note: write 'true'
    x = 0
    grow():
        Vector.x += 1  # error: 'x' is no field of a value and cannot be changed; write self.x
    toString() -> string:  # error: function 'toString' must be written snake_case # note: write to_text
        return "v"

Timer:
    event tick()
    step():
        self.tick()  # error: Timer has no function 'tick' # note: 'tick' is an event; write emit tick(...)

Main:
    timer = &Timer()
    counts = ["a": 1]

    average(sum=int, values=[int]) -> float:
        return sum / length(values)  # error: the returned value must be float, not int # note: '/' between whole numbers drops the rest; write float(...) around both of its sides

    on_tick():
        self.timer.tick += self.on_tick  # error: Timer has no field 'tick' # note: 'tick' is an event; 'on object.tick():' runs a block whenever it is emitted

    init(args=[string]):
        print(Square(2.0).side, Vector(1).x, Vector(2).x)  # error: Vector takes no arguments: it has no 'init'
        number = args[0]
        print(number + 1)  # error: the operator '+' does not take string and int # note: write to_text(...) around the right side # note: to add numbers: text.to_int().or_default(0) reads a whole number, to_float() one with a fraction
        print(int(number))  # error: int(...) cannot convert string # note: text.to_int().or_default(0) reads a whole number, to_float() one with a fraction
        name = number or "nobody"  # error: 'or' joins conditions; it chooses no value # note: a choice is written 'a if condition else b'
        print(self.counts.get("a", 0))  # error: get takes 1 argument, not 2 # note: write get(key).or_default(other) for another value
        print(self.counts["a"].or_default(0))  # error: int has no function 'or_default' # note: value[...] is always there, or the program ends; write value.get(...).or_default(...)
        print(self.counts.a)  # error: [string: int] has no field 'a' # note: write value["a"]
        print(Files.read_text("x").or_default(""))  # error: outcome(string) has no function 'or_default' # note: write value().or_default(...)
        print(self.counts.get("a").to_text())  # error: null(int) has no function 'to_text' # note: the value may be null; 'if name := value:' gives it a name when it is not
        print(args == null, sort(args))  # error: the operator '==' does not take [string] and null # note: [string] is never null; length(value) == 0 tells whether it is empty # error: undeclared name 'sort' # note: it is called on a value: value.sort(...)
        print(Random(1).bits)  # error: Random has no field 'bits'
        print(args.map(self.on_tick), name)  # error: [string] has no function 'map' # note: a loop fills a new list with push(...)
        print(self.average(6, 1, 2, 3))  # error: argument 'values' must be [int], not int # note: a list is written in brackets: [a, b]
        shapes = [Shape]
        for shape in shapes:
            if shape == Circle:  # error: 'Circle' is a type, not a value # note: 'if name := value as Circle:' runs when the value of an interface is one
                pass
            match shape:  # error: match takes whole numbers, char and string, not Shape # note: 'if name := value as Name:' runs when the value is a Name
                case Circle:
                    pass
        count = 3
        --count  # error: there is no '--'; write '-= 1'
        print(process.run("ls"))  # error: undeclared name 'process' # note: write 'from process import Process' at the beginning of the file, and Process.name(...)
        size = count > 2 and "big" or "small"  # error: 'and' joins conditions; it chooses no value # note: a choice is written 'a if condition else b'
        print(size, args.pop(0), args[0][0].upper())  # error: pop takes 0 arguments, not 1 # note: remove_at(position) takes out an element at another place than the end # error: char has no function 'upper' # note: write to_text(value).upper(...)
        args.sort(reverse=true)  # error: sort takes 0 arguments, not 1 # note: records are sorted by their function less_than; reverse() turns a sorted list around
        return 1  # error: init returns no value # note: exit(1) ends the program with that code
