# Objects whose tasks end in their `init`, and pools that are looked at meanwhile.

Log:
    public lines = [string]

# Holds the lock from the end of its `init` on.
Lock:
    lock = channel(int)
    init(lock=channel(int)):
        self.lock = lock
        self.lock.send(1)

    destroy():
        _ = self.lock.get()

Slow:
    init():
        pause

Late:
    names = ["late"]
    slow = &Slow()
    numbers = [1, 2]

    destroy():
        print("late ends", length(self.names), length(self.numbers))

Session:
    public log = &Log
    part = &Lock

    init(log=&Log, lock=channel(int), others=[&Session]):
        self.part = &Lock(lock)
        self.log = log
        others.push(&self)
        pause

    destroy():
        self.log.lines.push("session ends")

Server:
    sessions = pool(Session)
    late = pool(Late)

    open(log=&Log, lock=channel(int), others=[&Session]):
        start:
            session = self.sessions.get(log, lock, others)
            session.log.lines.push("session")
            _ = self.late.get()
            log.lines.push("late")
            sleep(10.0)

    show() -> string:
        lines = 0
        for session in self.sessions:
            lines += length(session.log.lines)
        return f"{length(self.sessions)} {lines} {length(self.late)}"

Unfinished:
    run(pauses=int, lock=channel(int)):
        log = &Log()
        others = [&Session]
        if pauses >= 0:
            server = &Server()
            server.open(log, lock, others)
            for _ in range(pauses):
                pause
            log.lines.push(server.show())
        pause
        log.lines.push(to_text(length(lock)))
        others.clear()
        print(pauses, log.lines, length(lock))

    run_all():
        lock = channel(int, 1)
        for pauses in range(5):
            self.run(pauses, lock)
        # Somebody else has the lock: a session that waits for it must not open it.
        lock.send(2)
        self.run(2, lock)
