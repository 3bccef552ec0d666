Corners:
    most() -> int:
        return 12
