# Places where no other task may run.

interface Step:
    run(n=int) -> int

Slow(Step):
    run(n=int) -> int:
        sleep(0.1)
        return n

Point:
    x = 1

    walk():
        pause

    to_text() -> string:  # error: to_text must not wait
        self.walk()
        return ""

    equals(other=Point) -> bool:
        return self.x == other.x

Door:
    inbox = channel(int)

    destroy():  # error: destroy must not wait
        self.close()

    close():
        print(self.inbox.receive())

Tools:
    wait(n=int) -> int:
        parallel Tools.count(n)
        return n

    count(n=int):
        print(n)

    through(n=int, step=Step) -> int:
        return step.run(n)

    begin(n=int) -> int:
        start Tools.wait(n)
        return n

Main:
    init(args=[string]):
        step = Slow()
        print(parallel [Tools.wait(i) for i in range(3)])  # error: a parallel loop cannot call Tools.wait, which may wait
        parallel [Tools.count(i) for i in range(3)]
        print(step.run(1), Tools.through(2, step), Tools.begin(3))
        print(Point())
        (&Door()).close()
