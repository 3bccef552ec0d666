interface Runner:
    run()

Plain(Runner):
    run():
        print("run")
    announce():
        emit changed(1)

Bell:
    event rang(times=int)
    event silent()
    count = 0

    ring(again=int):
        emit rang(1)
        emit rang("a")
        emit missing(1)
        emit ring(1)
        if on rang:
            print("on")
        if on missing:
            print("on")
        start self.ring(3)
        start print("a")
        start self

    destroy():
        start:
            print("no")

    listen(bell=&Bell, plain=Plain, any=&Any):
        on bell.rang(times=int):
            print(times)
        on bell.rang(count=int):
            print(1)
        on bell.missing():
            print(1)
        on bell.ring():
            print(1)
        on plain.rang():
            print(1)
        off bell.rang
        off bell.missing
        off plain.rang
        start:
            print(bell is any)
        runner = Runner
        runner = plain
        start runner.run()

public Api("api"):
    work():
        start:
            print("a")

Main:
    init(args=[string]):
        print("a")
