Idle:
    pass
