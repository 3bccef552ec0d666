Loader:
    load() -> outcome(int):
        return success(1)
    start_all():
        start:
            return 3  # error: a 'start:' block returns no value
        start:
            return
    event done()
    finish():
        emit done()
    follow(other=&Loader):
        on other.done():
            return 3  # error: an 'on' block returns no value

Main:
    init(args=[string]):
        loader = &Loader()
        loader.load()  # error: the outcome of 'load' must be used, it may be a failure
        _ = loader.load()
        &loader.load()  # error: '&' makes no reference to outcome(int)
        3  # error: the value of this expression is not used
        args  # error: the value of 'args' is not used
        length(args) == 2  # error: the value of this expression is not used
        unknown  # error: undeclared name 'unknown'
        break  # error: break is only allowed in a loop
        continue  # error: continue is only allowed in a loop
        while true:
            start:
                break  # error: break is only allowed in a loop
            break
        return 3  # error: init returns no value

    plain():
        return
        print("a")  # warning: this code is never reached

    silent() -> int:
        return  # error: a value of the type int must be returned here

    talk() -> string:
        return 3  # error: the returned value must be string, not int

    destroy():
        return 3  # error: destroy returns no value
