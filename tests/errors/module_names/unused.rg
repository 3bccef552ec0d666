Nothing:
    x = 1
