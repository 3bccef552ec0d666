Cover:
    pass
