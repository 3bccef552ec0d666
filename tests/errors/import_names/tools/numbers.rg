Sum:
    value = 1
