Hinge:
    size = 3
