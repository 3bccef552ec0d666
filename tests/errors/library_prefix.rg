# options: --library
public Geometry("geometry", prefix="my-"):  # error: no name in C can begin with 'my-'
    area(width=float, double=float) -> float:
        return width * double
