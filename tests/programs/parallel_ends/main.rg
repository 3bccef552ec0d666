# The program ends when the parallel objects have ended that it gave up last, here one after the other.

Log:
    lines = [string]

    add(line=string):
        self.lines.push(line)

    destroy():
        print("lines:", length(self.lines))

Writer:
    log = parallel Log

    init(log=parallel Log):
        self.log = log

    write(count=int):
        for i in range(count):
            self.log.add(f"line {i}")

    destroy():
        print("a writer has ended")

Main:
    init(args=[string]):
        log = parallel Log()
        writers = [parallel Writer]
        for i in range(4):
            writer = parallel Writer(log)
            writer.write(i)
            writers.push(writer)
        log.add("the last line")
