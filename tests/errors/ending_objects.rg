# An object that ends must not be kept by anyone.

Tools:
    take(door=&Any):
        print(door is door)

    count(rooms=int):
        print(rooms)

Door:
    rooms = 1
    last = @Door

    destroy():  # error: destroy calls 'lock', which hands out 'self'  # error: destroy calls 'begin', which hands out 'self'
        Tools.count(self.rooms)
        self.close()
        self.lock()
        self.lock()
        self.begin()
        Tools.take(&self)  # error: the object ends here, nothing may keep its 'self'
        start Tools.take(&self)  # error: the object ends here, nothing may keep its 'self'
        start self.close()  # error: the object ends here, nothing may keep its 'self'
        start Tools.count(self.rooms)

    close():
        self.rooms = 0

    lock():
        self.remember()

    remember():
        self.last = &self

    begin():
        start self.close()

Window:
    panes = 2

    destroy():
        self.clean()
        print("closed", self.panes)

    clean():
        self.panes -= 1

    me() -> &Window:
        return &self

Main:
    init(args=[string]):
        (&Door()).close()
        print(Window().me() is &Window())
