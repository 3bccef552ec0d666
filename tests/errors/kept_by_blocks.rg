# A block keeps what it uses for its object, which must not be the object itself.

interface Filter:
    accepts(n=int) -> bool

Even(Filter):
    accepts(n=int) -> bool:
        return n % 2 == 0

Watcher(Filter):
    accepts(n=int) -> bool:
        return n > 0

    watch(filter=Filter):
        start:
            print(filter.accepts(3))

Main:
    init(args=[string]):
        watcher = &Watcher()
        watcher.watch(Even())
        watcher.watch(watcher)  # error: this value cannot get into a 'start:' block of Watcher # note: when no Watcher holds another, write 'interface Part(Filter):' with 'pass' below it, write Part for Filter in the type of 'filter', and name it in the records that go in, or keep all objects in a pool and link them by weak references, as in children = [@Node]
