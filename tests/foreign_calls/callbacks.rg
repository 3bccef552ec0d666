# Callbacks that wait, on the program's own thread and on others, in a program without parallel code.

foreign Native("./libnative.so"):
    callback Tick(number=i32, text=string) -> i32
    callback Compare(a=i32, b=i32) -> i32
    tick_at_once(tick=Tick) -> int
    start_ticking(tick=Tick) -> registration
    end_ticking() -> int
    sort_numbers(numbers=[i32], count=int, compare=Compare)

Log(Native.Tick):
    public words = [string: int]
    public count = 0
    call(number=i32, text=string) -> i32:
        self.count += 1
        self.words[f"{text} {number % 7}"] = self.words.get(f"{text} {number % 7}").or_default(0) + 1
        return number % 10

# Sends each number to the program, which takes one at a time.
Reporter(Native.Tick):
    out = channel(int)
    init(out=channel(int)):
        self.out = out
    call(number=i32, text=string) -> i32:
        if number % 100 == 0:
            sleep(0.001)
        elif number % 100 == 1:
            pause
        if number % 100 == 2:
            start self.report_later(int(number))
        else:
            self.out.send(int(number))
        return 0
    report_later(number=int):
        pause
        self.out.send(number)

# Lets other tasks sort, too, before it goes deeper into the stack than they did.
Order(Native.Compare):
    calls = 0
    call(a=i32, b=i32) -> i32:
        self.calls += 1
        if self.calls % 3 == 0:
            pause
            return self.compare(int(a), int(b), self.calls % 50)
        return a - b
    compare(a=int, b=int, depth=int) -> i32:
        return i32(a - b) if depth == 0 else self.compare(a, b, depth - 1)

Main:
    sorted = channel(bool)
    init(args=[string]):
        log = &Log()
        print(Native.tick_at_once(log), log.count, length(log.words))

        numbers = channel(int)
        ticking = Native.start_ticking(Reporter(numbers))
        sum = 0
        for _ in range(2000):
            sum += numbers.receive()
        if ticking is ticking:
            print(sum, Native.end_ticking())

        for i in range(5):
            start self.sort(i)
        for _ in range(5):
            if not self.sorted.receive():
                print("not sorted")
    sort(seed=int):
        numbers = [i32]
        for i in range(40):
            numbers.push(i32((i * 7919 + seed * 31) % 101))
        Native.sort_numbers(numbers, length(numbers), Order())
        before = i32(0)
        for number in numbers:
            if number < before:
                self.sorted.send(false)
                return
            before = number
        self.sorted.send(true)
