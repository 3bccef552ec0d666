Hinge:
    size = 1
