enum Level:
    low
    high = 5
