# A library that calls back from threads of its own, while the program itself works on several. Each
# callback runs where it was registered, so it may use everything there.

foreign Native("./libnative.so", thread_safe=true):
    callback Tick(number=i32, text=string) -> i32
    start_ticking(tick=Tick) -> registration
    end_ticking() -> int
    count_up(n=int) -> int
    ring()
    listen_for_bell() -> int

Log(Native.Tick):
    words = [string: int]
    done = channel(int)
    init(done=channel(int)):
        self.done = done
    call(number=i32, text=string) -> i32:
        self.words[f"{text} {number % 7}"] = self.words.get(f"{text} {number % 7}").or_default(0) + 1
        if length(self.words) == 7 and self.sum() == 2000:
            self.done.send(self.words["tick 0"])
        return number % 10
    sum() -> int:
        sum = 0
        for count in self.words.values():
            sum += count
        return sum

Work:
    square(n=int) -> int:
        return n * n
    count(n=int) -> int:
        return Native.count_up(n)
    listen() -> int:
        return Native.listen_for_bell()

Bell:
    rings = 0
    ring() -> int:
        Native.ring()
        self.rings += 1
        return self.rings

Main:
    init(args=[string]):
        done = channel(int, 1)
        log = Log(done)
        ticking = Native.start_ticking(log)
        while length(log.words) == 0:
            sleep(0.001)
        for _ in range(50):
            if length(parallel [Work.square(n) for n in range(20)]) != 20:
                print("lost")
            pause
        print(done.receive(), Native.end_ticking())
        if ticking is ticking:
            print("done")

        # Foreign functions find on each thread what belongs to it.
        total = 0
        for result in parallel [Work.count(n) for n in range(1000)]:
            total += result
        print(total, parallel Work.count(1))

        # A long call holds up neither the other tasks of its caller nor parallel objects.
        start self.ring()
        print(parallel Work.listen())
        bell = parallel Bell()
        heard = channel(int)
        start self.listen(heard)
        sleep(0.01)
        print(bell.ring(), heard.receive())
    ring():
        sleep(0.01)
        Native.ring()
    listen(heard=channel(int)):
        heard.send(parallel Work.listen())
