# A loop may wait until another thread has filled a channel.

Producer:
    fill(line=channel(int, 9)) -> bool:
        sleep(0.3)
        line.send(1)
        return true

Main:
    line = channel(int, 9)

    work():
        parallel Producer.fill(self.line)

    init(args=[string]):
        start self.work()
        pause
        rounds = 0
        while length(self.line) == 0:
            rounds += 1
        print("seen", length(self.line))
