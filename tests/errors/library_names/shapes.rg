Point:  # error: the record Point and the record Point would both be 'Point' in the C header  # note: the record Point is declared in line 4 of main.rg
    public x = 0

Corner:
    public point = Point()
