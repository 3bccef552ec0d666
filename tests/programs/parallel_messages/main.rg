# Calls, objects and channels between threads, in great number.

Part:
    public low = 0
    public text = ""
    init(low=int, text=string):
        self.low = low
        self.text = text

Work:
    square(n=int) -> int:
        return n * n
    name(n=int) -> string:
        return f"number {n}"
    join(words=[string]) -> string:
        return " ".join(words)
    send(count=int, out=channel(int)):
        for i in range(count):
            out.send(i)
        out.send(-1)
    sum(input=channel(int)) -> int:
        total = 0
        while true:
            value = input.receive()
            if value < 0:
                return total
            total += value

Tally:
    count = 0
    names = [string: int]
    init(start=int):
        self.count = start
    record(name=string, by=int) -> int:
        self.count += by
        self.names[name] = self.names.get(name).or_default(0) + by
        return self.count
    report() -> int:
        return length(self.names)

Runner:
    results = channel(int)
    init(results=channel(int)):
        self.results = results
    call(n=int):
        start:
            self.results.send(parallel Work.square(n))

Main:
    init(args=[string]):
        total = 0
        for round in range(3000):
            for square in parallel [Work.square(n) for n in range(round % 20)]:
                total += square
        print(total)
        letters = 0
        for _ in range(300):
            for name in parallel [Work.name(n) for n in range(100)]:
                letters += length(name)
        print(letters)

        tallies = [parallel Tally(0), parallel Tally(1), parallel Tally(2)]
        for i in range(3000):
            for tally in tallies:
                tally.record(f"name {i % 10}", 1)
        for tally in tallies:
            print(tally.record("end", 1), tally.report())

        numbers = channel(int)
        start Work.send(2000, numbers)
        print(parallel Work.sum(numbers))
        buffered = channel(int, 16)
        start Work.send(20000, buffered)
        print(parallel Work.sum(buffered))

        results = channel(int)
        runner = &Runner(results)
        for i in range(200):
            runner.call(i)
        total = 0
        for _ in range(200):
            total += results.receive()
        print(total)
        print(length(parallel Work.join(["a", "b"])))
