# Objects that end while their tasks wait in every way there is; what the tasks hold must end, too.

from sockets import Listener, Sockets
from time import Clock
from unfinished import Unfinished

Guard:
    name = string
    log = [string]
    init(name=string, log=[string]):
        self.name = name
        self.log = log
    destroy():
        self.log.push(self.name)

Call:
    finish(finished=channel(string)):
        sleep(0.001)
        finished.send("the call is over")

Worker:
    event done(text=string)
    log = [string]
    inbox = channel(string)
    outbox = channel([string], 1)
    public state = "new"

    init(log=[string]):
        self.log = log

    wait_to_receive():
        start:
            guard = &Guard("receive", self.log)
            words = [self.inbox.receive()]
            guard.log.push("never " + words[0])

    wait_to_send():
        start:
            guard = &Guard("send", self.log)
            for i in range(5):
                self.outbox.send([guard.name, to_text(i)])

    wait_to_sleep():
        start:
            for i in range(3):
                guard = &Guard(f"sleep {i}", self.log)
                if i == 1:
                    while true:
                        names = [guard.name: [guard]]
                        sleep(5.0)
                        names.clear()

    wait_for_callers(listener=&Listener):
        start:
            guard = &Guard("accept", self.log)
            if connection := listener.accept().value():
                guard.log.push("never")
                connection.close()

    wait_nested():
        start:
            outer = &Guard("outer", self.log)
            start:
                inner = &Guard("inner", self.log)
                text = self.inbox.receive() + outer.name
                inner.log.push(text)
            pause
            self.outbox.send([outer.name])
            self.outbox.send([outer.name])

    wait_for_call(finished=channel(string)):
        start:
            parallel Call.finish(finished)
            self.log.push("never")

    answer_itself():
        start:
            pause
            self.outbox.send(["answer"])
            self.log.push(self.outbox.receive()[0])

    handler(other=&Worker):
        guard = &Guard("handler", self.log)
        on other.done(text=string):
            self.log.push(guard.name + text)

    finish():
        emit done("!")

    destroy():
        self.log.push("worker ends")

Main:
    run(kind=int, listener=&Listener) -> [string]:
        log = [string]
        other = &Worker([string])
        if kind >= 0:
            worker = &Worker(log)
            match kind:
                case 0:
                    worker.wait_to_receive()
                case 1:
                    worker.wait_to_send()
                case 2:
                    worker.wait_to_sleep()
                case 3:
                    worker.wait_for_callers(listener)
                case 4:
                    worker.wait_nested()
                case 5:
                    worker.handler(other)
                    other.finish()
            pause
            pause
            log.push("leave")
        other.finish()
        for _ in range(5):
            pause
        sleep(0.02)
        return log

    # The task ends, but not the call that it waits for.
    leave_call(log=[string]) -> string:
        finished = channel(string, 1)
        if length(log) == 0:
            worker = &Worker(log)
            worker.wait_for_call(finished)
            pause
        return finished.receive()

    # The first task ends before it begins, and the next one looks whether that gives something back.
    leave_answers(log=[string]) -> [string]:
        for pauses in range(4):
            if pauses >= 0:
                worker = &Worker(log)
                worker.answer_itself()
                for _ in range(pauses):
                    pause
            pause
        return log

    init(args=[string]):
        port = 30000 + Clock.ticks() % 10000
        opened = Sockets.listen("127.0.0.1", port)
        while not opened.succeeded():
            port += 1
            opened = Sockets.listen("127.0.0.1", port)
        listener = opened.value().or_fail("no listener")
        for kind in range(6):
            print(kind, self.run(kind, listener))
        print(self.leave_call([string]))
        print(self.leave_answers([string]))
        Unfinished().run_all()
