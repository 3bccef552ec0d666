# options: --library
from shapes import Corner

Point:
    x = 0
    class = 1  # error: the field class of Point would be 'class' in the C header, but C or C++ keeps that for itself

public Geometry("geometry"):
    length(point=Point, double=float) -> float:  # error: the parameter double of length would be 'double' in the C header, but C or C++ keeps that for itself
        return double + float(point.x)

    title(corner=Corner) -> string:  # error: the function that frees texts and the function free_text would both be 'free_text' in the C header
        return f"{corner.point.x}"

    free_text(count=int):
        print(count)

    write(text=string):  # warning: programs that link the library would call this function in place of 'write' of the C library
        print(text)

    main():  # error: 'main' is where the C program begins that uses the library
        print("start")

    int(flag=bool) -> &Point:  # error: the function int would be 'int' in the C header, but C or C++ keeps that for itself
        print(flag)
        return &Point()
