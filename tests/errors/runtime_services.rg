# command: lir

foreign Services("runtime"):
    now() -> float = "wall_clock"
    no_such_service()  # error: the runtime has no service 'no_such_service'

Main:
    init(args=[string]):
        print(args)
