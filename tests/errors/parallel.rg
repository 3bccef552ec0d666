interface Worker:
    work() -> int

Thing:
    event changed()

Task(Worker):
    factor = 2
    thing = @Thing
    work() -> int:
        return self.factor

Tools:
    square(value=int) -> int:
        return value * value
    hold(thing=&Thing) -> int:
        return 3
    make() -> &Thing:
        return &Thing()
    show(value=int):
        print(value)

Tally:
    total = 0
    init(total=0, thing=null(&Thing)):
        self.total = total
    record(value=int) -> int:
        return self.total + value

Sum:
    public total = 0
    record(value=int) -> int:
        return self.total + value
    hold(thing=&Thing):
        print("a")

Main:
    field = parallel Tools.square(3)
    fields = parallel [Tools.square(x) for x in range(3)]

    init(args=[string]):
        _number = parallel args
        _ready = parallel Tools.square(3)
        task = Task()
        _task = parallel task.work()
        worker = Worker
        worker = task
        _worker = parallel worker.work()
        _hold = parallel Tools.hold(&Thing())
        _make = parallel Tools.make()
        _print = parallel length(args)
        _tally = parallel Tally(3)
        sum = parallel Sum()
        _sum = parallel sum.record(3)
        _total = sum.total
        _missing = sum.missing()
        _field = sum.total()
        sum.hold(&Thing())
        _squares = parallel [Tools.square(x) for x in range(10)]
        _names = parallel [Tools.square(x) for x, y in range(10)]
        _indexed = parallel [Tools.square(x) for x in args.indexed()]
        _part = parallel [Tools.square(x + 1) for x in range(10)]
        _call = parallel [Tools.square(length(args)) for x in range(10)]
        _plain = parallel [length(args) for x in range(10)]
        _interface = parallel [worker.work() for _ in range(10)]
        _object = parallel [sum.record(x) for x in range(10)]
        _made = parallel [Tools.make() for _ in range(10)]
        parallel [Tools.show(x) for x in range(10)]
        _source = parallel [Tools.square(x) for x in 3]
        _chunks = parallel [Tools.square(length(x)) for x in args.chunks()]
        _groups = parallel [Tools.square(1) for _ in args.groups([1])]
        _text = parallel [Tools.square(1) for _ in "abc".chunks(3)]
