Main:  # error: Main needs the function init(args=[string])
    count = 0
