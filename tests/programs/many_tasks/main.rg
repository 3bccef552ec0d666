# Thousands of tasks, tasks that wait for each other in rings, sleepers in order, and the end of
# objects whose tasks wait.

Ring:
    pass_on(limit=int, input=channel(int), output=channel(int)):
        while true:
            value = input.receive()
            output.send(value + 1)
            if value > limit:
                return

Sleeper:
    wake(after=float, name=string, log=channel(string)):
        sleep(after)
        log.send(name)

Waiter:
    kind = 0
    inbox = channel(string)
    log = [string]
    init(kind=int, inbox=channel(string), log=[string]):
        self.kind = kind
        self.inbox = inbox
        self.log = log
        start:
            held = &Guard(f"guard {kind}", log)
            if self.kind == 0:
                self.log.push(self.inbox.receive())
            elif self.kind == 1:
                self.inbox.send("from the waiter")
            elif self.kind == 2:
                sleep(100.0)
            else:
                while true:
                    pause
            self.log.push(f"never {held.name}")

Guard:
    public name = ""
    log = [string]
    init(name=string, log=[string]):
        self.name = name
        self.log = log
    destroy():
        self.log.push(self.name + " gone")

Counter:
    public total = 0
    add(times=int, done=channel(int)):
        for _ in range(times):
            self.total += 1
            pause
        done.send(1)

Main:
    init(args=[string]):
        # 2000 tasks pass a number around.
        first = channel(int)
        input = first
        for _ in range(2000):
            output = channel(int)
            start Ring.pass_on(4000, input, output)
            input = output
        start Ring.pass_on(4000, input, first)
        first.send(0)
        sleep(0.3)
        print("ring", length(first))

        done = channel(int)
        counters = [&Counter()]
        for i in range(5000):
            counter = &Counter()
            counters.push(counter)
            start counter.add(i % 7, done)
        for _ in range(5000):
            done.receive()
        sum = 0
        for counter in counters:
            sum += counter.total
        print(sum)

        names = channel(string)
        start Sleeper.wake(0.6, "third", names)
        start Sleeper.wake(0.02, "first", names)
        start Sleeper.wake(0.3, "second", names)
        start Sleeper.wake(-1.0, "at once", names)
        print(names.receive(), names.receive(), names.receive(), names.receive())

        log = [string]
        inbox = channel(string)
        for kind in range(4):
            if kind >= 0:
                waiter = &Waiter(kind, inbox, log)
                pause
                pause
                if waiter is waiter:
                    pause
            sleep(0.0)
            print(log)
            log.clear()
        print(length(inbox), inbox.get())

        # Two busy tasks do not keep the others from their time.
        left = channel(int)
        right = channel(int)
        start Ring.pass_on(1000000000, left, right)
        start Ring.pass_on(1000000000, right, left)
        left.send(1)
        sleep(0.01)
        print("awake")
