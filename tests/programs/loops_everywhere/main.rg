# Parallel loops in places whose callers cannot wait, and beside tasks that change what they work on.

interface Summer:
    sum(values=[int]) -> int

Work:
    square(n=int) -> int:
        return n * n
    # Heavy enough to be worth a thread.
    spin(n=int) -> int:
        total = 0
        for i in range(3000):
            total = (total * 31 + i * n) % 1000003
        return total
    squares(n=int) -> int:
        total = 0
        for square in parallel [Work.square(i) for i in range(n)]:
            total += square
        return total

Parallel(Summer):
    sum(values=[int]) -> int:
        total = 0
        for value in parallel [Work.spin(value) for value in values]:
            total += value
        return total

Plain(Summer):
    sum(values=[int]) -> int:
        total = 0
        for value in values:
            total += Work.spin(value)
        return total

Ending:
    destroy():
        print("end", Work.squares(10))

Item:
    public values = [1, 2, 3]
    to_text() -> string:
        return f"item {Work.squares(length(self.values))}"

Changer:
    append(list=[int], stop=channel(bool)):
        while not stop.get().or_default(false):
            list.push(length(list))
            pause

Main:
    init(args=[string]):
        summers = [Summer]
        summers.push(&Parallel())
        summers.push(&Plain())
        for summer in summers:
            print(summer.sum([1, 2, 3, 4, 5, 6, 7]))

        print(parallel [Work.squares(n) for n in range(8)])
        ending = &Ending()
        print(Item(), ending is ending)

        list = [1, 2, 3]
        stop = channel(bool, 1)
        start Changer.append(list, stop)
        for _ in range(20):
            count = length(list)
            if length(parallel [Work.spin(value) for value in list]) != count:
                print("the list changed")
            pause
        stop.send(true)
        print("done")
