Files:
    pass
