from doors import Door

extend Door:
    weight = 3
