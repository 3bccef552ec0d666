# Loops may wait until another thread has done something, also when there is one processor only. The program
# ends although a task of a parallel object never does.

Producer:
    fill(line=channel(int, 9)) -> bool:
        sleep(0.3)
        line.send(1)
        return true

    # Ends when all have begun.
    meet(count=int, begun=channel(int, 99)) -> bool:
        begun.send(1)
        while length(begun) < count:
            pause
        return true

    watch(line=channel(int, 9)) -> int:
        rounds = 0
        while length(line) == 0:
            rounds += 1
        return rounds

Counter:
    run():
        while true:
            pass

Watcher:
    run(line=channel(int, 9)):
        _ = parallel Producer.watch(line)

Starter:
    calls = 0

    begin():
        start Counter().run()

    watch(line=channel(int, 9)):
        start Watcher().run(line)

    count() -> int:
        self.calls += 1
        return self.calls

Main:
    line = channel(int, 9)

    work():
        parallel Producer.fill(self.line)

    init(args=[string]):
        start self.work()
        pause
        rounds = 0
        while length(self.line) == 0:
            rounds += 1
        print("seen", length(self.line))
        begun = channel(int, 99)
        done = channel(bool, 99)
        for _ in range(20):
            start:
                done.send(parallel Producer.meet(20, begun))
        while length(done) < 20:
            pause
        print("met", length(done))
        starter = parallel Starter()
        line = channel(int, 9)
        starter.watch(line)
        sleep(0.01)
        print("counted", starter.count())
        line.send(1)
        starter.begin()
