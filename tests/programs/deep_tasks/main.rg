# The stack of a task grows as deep as its calls, and is used again by the next task.

Main:
    init(args=[string]):
        done = channel(int, 8)
        start self.dig(300000, done)
        print(done.receive())
        start self.dig(500000, done)
        start self.dig(10, done)
        print(done.receive() + done.receive())

        for i in range(0, 3000):
            start self.dig(i % 50, done)
        sum = 0
        for _i in range(0, 3000):
            sum += done.receive()
        print(sum)

    dig(depth=int, done=channel(int)):
        done.send(self.count(depth, 1, 2, 3, 4, 5))

    count(depth=int, a=int, b=int, c=int, d=int, e=int) -> int:
        if depth == 0:
            return a + b + c + d + e - 15
        return 1 + self.count(depth - 1, a, b, c, d, e)
