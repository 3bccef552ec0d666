Main:
    init(arguments=[string]):  # error: Main needs the function init(args=[string])
        print(arguments)
