Reader:
    size = 1
