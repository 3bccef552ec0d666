# Functions that change their record are called only where the change stays.

Counter:
    count = 0

    add_all(n=int):
        for _ in range(n):
            self.step()

    step():
        self.bump()

    bump():
        self.count += 1

    show():
        print(self.count)

Box:
    counter = Counter()
    public open = Counter()
    list = [Counter()]

    copy() -> Counter:
        return self.counter

    grow():
        self.counter.step()
        self.list[0].step()

Main:
    init(args=[string]):
        box = Box()
        box.copy().add_all(3)  # error: the function 'add_all' changes its record, but this value is stored nowhere
        box.copy().show()
        box.counter.step()  # error: the function 'step' changes its record, but only functions of Box may change Box.counter
        box.counter.show()
        box.open.bump()
        box.grow()
        Counter().add_all(3)
        (&Counter()).add_all(3)

        pair = (Counter(), 1)
        pair[0].step()  # error: the function 'step' changes its record, but the elements of a tuple cannot be changed
        pair[0].show()

        cell = shared(Counter())
        cell.add_all(3)  # error: a shared value cannot be changed, which the function 'add_all' does
        cell.show()

        counter = Counter()
        parallel counter.add_all(3)  # error: Counter.add_all changes its record and cannot run in parallel on this one
        parallel counter.show()
        parallel Counter().add_all(3)
        parallel box.copy().add_all(3)  # error: the function 'add_all' changes its record, but this value is stored nowhere
        self.use(counter)

    use(counter=Counter):
        counter.add_all(2)
        counter.show()
        start Counter().step()
