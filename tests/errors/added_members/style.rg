Style:
    end = "."
