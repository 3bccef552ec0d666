# Places where no other task may run.

from sockets import Sockets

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

Meter:
    value = 0

    add(n=int) -> Meter:
        sleep(0.1)
        result = Meter()
        result.value = self.value + n
        return result

Lamp:
    init():
        pause

    glow():
        print("on")

Kettle:
    heat = Slow().run(1)

Tools:
    boil(n=int) -> int:
        return Kettle().heat + n

    sum(n=int) -> int:
        meter = Meter()
        meter += n
        return n

    call(n=int) -> bool:
        return Sockets.connect("127.0.0.1", n).succeeded()

    light(n=int):
        lamps = pool(Lamp)
        for _ in range(n):
            lamps.get().glow()

    wait_first(n=int, first=Tools.wait(1)) -> int:
        return n + first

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
        print(parallel [Tools.sum(i) for i in range(3)])  # error: a parallel loop cannot call Tools.sum, which may wait
        parallel [Tools.light(i) for i in range(3)]  # error: a parallel loop cannot call Tools.light, which may wait
        print(parallel [Tools.boil(i) for i in range(3)])  # error: a parallel loop cannot call Tools.boil, which may wait
        print(parallel [Tools.wait_first(i) for i in range(3)])  # error: a parallel loop cannot call Tools.wait_first, which may wait
        print(parallel [Tools.call(i) for i in range(3)])  # error: a parallel loop cannot call Tools.call, which may wait
        print(step.run(1), Tools.through(2, step), Tools.begin(3))
        print(Point())
        (&Door()).close()
