# What parallel calls and loops must not do, and what they may.

foreign C("libc.so.6"):
    abs(x=i32) -> i32

foreign Safe("libc.so.6", thread_safe=true):
    labs(x=i64) -> i64

Item:
    public count = 0
    names = [string]

    add(n=int):
        self.count += n
        self.names.push("")

    copy_from(other=&Item):
        self.count = other.count

Source:
    event made(n=int)

    make(n=int) -> int:
        emit made(n)
        return n

    begin(n=int) -> int:
        start self.make(n)
        return n

Tools:
    push(n=int, list=[int]) -> int:
        list.push(n)
        return n

    push_deep(n=int, list=[int]) -> int:
        return Tools.push(n, list)

    read(n=int, list=[int]) -> int:
        return list[n]

    root(n=int) -> int:
        return int(C.abs(i32(n)))

    safe_root(n=int) -> int:
        return Safe.labs(n)

    widen(part=[int]):
        part.push(3)

    double(part=[int]):
        for i in range(length(part)):
            part[i] *= 2

    keep(part=[int]) -> [int]:
        return part

    change(item=&Item, n=int):
        item.add(n)

    make(n=int) -> int:
        return Source().make(n)

    begin(n=int) -> int:
        return Source().begin(n)

Worker:
    root(n=int) -> int:
        return Tools.root(n)

Main:
    kept = [[int]]

    init(args=[string]):
        numbers = [1, 2, 3]
        items = [Item(), Item()]
        print(parallel [Tools.push(i, numbers) for i in range(3)])  # error: Tools.push changes parameter 'list'
        print(parallel [Tools.push_deep(i, numbers) for i in range(3)])  # error: Tools.push_deep changes parameter 'list'
        print(parallel [Tools.read(i, numbers) for i in range(3)])
        print(parallel [Tools.root(i) for i in range(3)])  # error: Tools.root calls foreign code in a parallel loop
        print(parallel [Tools.safe_root(i) for i in range(3)])
        print(parallel Tools.root(3))  # error: a parallel call cannot run Tools.root, which calls foreign code
        worker = parallel Worker()
        print(worker.root(3))  # error: a parallel object cannot run Worker.root, which calls foreign code
        parallel [Tools.widen(part) for part in numbers.chunks(2)]  # error: Tools.widen adds elements to its part of the list or removes them: parameter 'part'
        parallel [Tools.double(part) for part in numbers.chunks(2)]
        print(parallel [Tools.keep(part) for part in numbers.groups([[0, 1]])])  # error: Tools.keep keeps its part of the list: parameter 'part'
        parallel [item.add(1) for item in items]
        parallel [Tools.change(&item, 1) for item in items]  # error: '&item' cannot be passed to Tools.change, which does more than read 'item'
        print(parallel [Tools.make(i) for i in range(3)])  # error: Tools.make emits an event in a parallel loop
        print(parallel [Tools.begin(i) for i in range(3)])  # error: Tools.begin starts a task in a parallel loop
        table = shared([[1], [2]])
        row = table[0]
        row.push(2)  # error: this changes the value in a shared cell
        self.kept.push(table[1])  # error: this changes the value in a shared cell or keeps a part of it
        print(*table, length(table[0]))
