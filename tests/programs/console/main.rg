# The input line by line, then the rest of it.

from console import Console

Main:
    init(args=[string]):
        for _ in range(4):
            print([Console.read_line()])
        Console.write("no line end,")
        Console.write_error("not compared\n")
        print([Console.read_all(), Console.read_all()], Console.read_line())
