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
    field = parallel Tools.square(3)  # error: 'parallel' is allowed only inside functions
    fields = parallel [Tools.square(x) for x in range(3)]  # error: a parallel loop is allowed only inside functions

    work() -> int:
        return 1

    init(args=[string]):
        _own = parallel self.work()  # error: &Main, a reference, cannot go to another thread # note: a function that uses no fields needs no object: parallel Main.name(...)
        _number = parallel args  # error: 'parallel' needs a call
        _ready = parallel Tools.square(3)
        task = Task()
        _task = parallel task.work()  # error: @Thing in Task.thing cannot go to another thread
        worker = Worker
        worker = task
        _worker = parallel worker.work()  # error: this call cannot run in parallel
        _hold = parallel Tools.hold(&Thing())  # error: a parallel call cannot take 'thing' of Tools.hold: &Thing cannot go to another thread
        _make = parallel Tools.make()  # error: a parallel call cannot return &Thing, which cannot come from another thread
        _print = parallel length(args)  # error: this call cannot run in parallel
        _tally = parallel Tally(3)  # error: a parallel object cannot take 'thing' of Tally.init: &Thing cannot go to another thread
        sum = parallel Sum()
        _sum = parallel sum.record(3)  # error: a call on a parallel object is written without 'parallel'
        _total = sum.total  # error: the fields of parallel Sum cannot be read
        _missing = sum.missing()  # error: Sum has no function 'missing'
        _field = sum.total()  # error: Sum has no function 'total'
        sum.hold(&Thing())  # error: a call on a parallel object cannot take 'thing' of Sum.hold: &Thing cannot go to another thread
        _squares = parallel [Tools.square(x) for x in range(10)]
        _names = parallel [Tools.square(y) for x, y in range(10)]  # error: each element gives 1 value, for which there are 2 names
        _indexed = parallel [Tools.square(x) for x in args.indexed()]  # error: each element gives 2 values, for which there is 1 name
        _part = parallel [Tools.square(x + 1) for x in range(10)]  # error: 'x' stands for an element and must be a whole argument: x or &x
        _call = parallel [Tools.square(length(args)) for x in range(10)]  # error: an argument of a parallel loop must be simple, without a call # error: the local 'x' is never used
        _plain = parallel [length(args) for x in range(10)]  # error: a parallel loop needs a call of a record's function # error: the local 'x' is never used
        _interface = parallel [worker.work() for _ in range(10)]  # error: a parallel loop needs a call of a record's function
        _object = parallel [sum.record(x) for x in range(10)]  # error: a parallel loop cannot call a parallel object
        _made = parallel [Tools.make() for _ in range(10)]  # error: a parallel loop cannot return &Thing, which cannot come from another thread
        parallel [Tools.show(x) for x in range(10)]
        _source = parallel [Tools.square(x) for x in 3]  # error: a parallel loop cannot go over int
        _chunks = parallel [Tools.square(length(x)) for x in args.chunks()]  # error: an argument of a parallel loop must be simple, without a call # error: chunks(...) takes the number of elements in a chunk
        _groups = parallel [Tools.square(1) for _ in args.groups([1])]  # error: the element must be [int], not int
        _positions = parallel [Tools.square(1) for _ in args.groups()]  # error: groups(...) takes a list of lists of positions
        _text = parallel [Tools.square(1) for _ in "abc".chunks(3)]  # error: 'chunks' is a function of lists, not of string
