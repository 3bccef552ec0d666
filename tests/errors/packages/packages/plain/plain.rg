Plain:
    pass
