Reader:
    path = ""
