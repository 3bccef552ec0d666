# Tasks, channels with and without room, and tasks that end with their object.

Producer:
    count(limit=int, out=channel(int)):
        for i in range(limit):
            out.send(i)
        out.send(-1)

    label(words=[string], out=channel(string)):
        for word in words:
            out.send(word + "!")
            pause

Measure:
    weigh(result=&Result, times=int, out=channel(int)):
        pause
        out.send(length(result.text) * times)

Result:
    public text = ""
    public values = [int]

Sorter:
    sort(values=[int], out=channel(Result)):
        copy = values.copy()
        copy.sort()
        result = Result()
        result.text = f"{length(copy)} sorted"
        result.values = copy
        out.send(result)

Climber:
    climb(height=int, out=channel(int)):
        out.send(self.steps(height, 1))

    steps(height=int, step=int) -> int:
        return 0 if height == 0 else step + self.steps(height - 1, step)

Clock:
    public ticks = 0
    log = [string]
    init(log=[string]):
        self.log = log
    run():
        start:
            while true:
                self.ticks += 1
                self.log.push(f"tick {self.ticks}")
                sleep(0.001)
    destroy():
        self.log.push("stopped")

Sensor:
    read() -> int:
        sleep(0.001)
        return 20

Reading:
    value = Sensor().read()

Station:
    log = [string]
    init(log=[string]):
        self.log = log
    run():
        start:
            while true:
                reading = Reading()
                self.log.push(f"read {reading.value}")
    destroy():
        self.log.push("closed")

Main:
    init(args=[string]):
        numbers = channel(int)
        start Producer.count(5, numbers)
        sum = 0
        while true:
            value = numbers.receive()
            if value < 0:
                break
            sum += value
        print("sum", sum, length(numbers), numbers.get())

        buffered = channel(string, 2)
        start Producer.label(["a", "b", "c", "d"], buffered)
        pause
        pause
        pause
        print(length(buffered), buffered.get(), buffered.receive(), buffered.receive(), buffered.receive())

        results = channel(Result)
        start Sorter.sort([3, 1, 2], results)
        start Sorter.sort([9, 8], results)
        for _ in range(2):
            result = results.receive()
            print(result.text, result.values)

        log = [string]
        if length(args) == 0:
            clock = &Clock(log)
            clock.run()
            while clock.ticks < 3:
                sleep(0.001)
        sleep(0.01)
        print(log[0], log[2], log[length(log) - 1])
        count = length(log)
        sleep(0.01)
        print(length(log) == count)

        readings = [string]
        if length(args) == 0:
            station = &Station(readings)
            station.run()
            while length(readings) < 2:
                sleep(0.001)
        sleep(0.01)
        print(readings[1], readings[length(readings) - 1])

        # The stack of a task grows with its calls.
        heights = channel(int)
        for i in range(1, 4):
            start Climber.climb(i * 20000, heights)
        print(heights.receive(), heights.receive(), heights.receive())

        # What a task is only given to read, it holds itself.
        weights = channel(int, 3)
        texts = [Result()]
        texts[0].text = "four"
        Measure.weigh(&texts[0], 1, weights)
        for i in range(2, 4):
            result = Result()
            start Measure.weigh(&result, i, weights)
            result.text = "sixsix"
        print(weights.receive(), weights.receive(), weights.receive())
