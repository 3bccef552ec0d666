interface Runner:
    run()

Plain(Runner):
    run():
        print("run")
    announce():
        emit changed(1)  # error: 'emit' is allowed only in the functions of a reference record
        if on changed:  # error: 'on' with an event is allowed only in the functions of a reference record
            print("on")

Bell:
    event rang(times=int)
    event silent()
    count = 0

    ring(again=int):
        emit rang(1)
        emit rang("a")  # error: argument 'times' must be int, not string
        emit missing(1)  # error: Bell has no event 'missing'
        emit ring(1)  # error: Bell has no event 'ring'
        if on rang:
            print("on")
        if on missing:  # error: Bell has no event 'missing'
            print("on")
        start self.ring(3)
        start print("a")  # error: 'start' needs a call of a function of an object
        start self  # error: 'start' needs a call of a function of an object

    destroy():
        start:  # error: 'start:' is not allowed in 'destroy'
            print("no")

    listen(bell=&Bell, plain=Plain, any=&Any):
        on bell.rang(times=int):
            print(times)
        on bell.rang(count=int):  # error: parameter 1 of Bell.rang is called 'times'
            print(1)
        on bell.missing():  # error: Bell has no event 'missing'
            print(1)
        on bell.ring():  # error: Bell has no event 'ring'
            print(1)
        on plain.rang():  # error: Plain has no events
            print(1)
        off bell.rang
        off bell.missing  # error: Bell has no event 'missing'
        off plain.rang  # error: Plain has no events
        other = parallel Plain()
        off other.rang  # error: parallel Plain has no events
        start other.run()  # error: 'start' cannot call a parallel object
        start:
            print(bell is any)  # error: a 'start:' block of Bell cannot use 'bell', which holds a Bell # error: a 'start:' block cannot use 'any', which holds &Any
        runner = Runner
        runner = plain
        start runner.run()  # error: 'start' needs a call of a function of an object

public Api("api"):
    work():
        start:  # error: 'start:' is allowed only in the functions of a reference record
            print("a")

Main:
    init(args=[string]):
        print("a")
