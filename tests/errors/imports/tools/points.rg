Point:
    x = 0
