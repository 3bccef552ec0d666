# A library that has a static library in it.
foreign Parts("libparts.a"):
    total_area() -> i32
    run_checks(seed=i32) -> string

foreign More("libmore.a"):
    pass

public Shape("shape", prefix="shape_"):
    area(side=i32) -> i32:
        checks = length(Parts.run_checks(1).split("\n"))
        return Parts.total_area() * side + i32(checks)
