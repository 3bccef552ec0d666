Other:
    pass
