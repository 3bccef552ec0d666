# A library with tasks, which threads of its host call at the same time, and which starts threads of its own.

when comptime.is_windows:
    foreign System("kernel32"):
        callback Body(argument=word) -> word
        start_thread(security=word, stack=word, body=Body, argument=word, flags=u32, number=word) -> registration(word) = "CreateThread"
        wait_for(thread=word, milliseconds=u32) -> u32 = "WaitForSingleObject"
else:
    foreign System("libc.so.6"):
        callback Body(argument=word) -> word
        start_thread(thread=out(uword), attributes=word, body=Body, argument=word) -> registration(i32) = "pthread_create"
        wait_for(thread=uword, result=word) -> i32 = "pthread_join"

Counter:
    words = [string: int]
    total = 0

    add(word=string):
        self.words[word] = self.words.get(word).or_default(0) + 1
        self.total += 1

Work:
    send(count=int, results=channel(int)):
        for i in range(count):
            results.send(self.depth(i))

    # Deep enough for more than one piece of stack.
    depth(n=int) -> int:
        return 0 if n == 0 else 1 + self.depth(n - 1)

# Runs on a thread of the system, but never while the library computes.
Helper(System.Body):
    counter = &Counter
    news = channel(int, 1)

    init(counter=&Counter, news=channel(int)):
        self.counter = counter
        self.news = news

    # The message comes when this thread has gone.
    tell(number=int):
        sleep(0.05)
        self.news.send(number)

    call(argument=int) -> int:
        for i in range(argument):
            self.counter.add(f"helper {i % 100}")
            if i == argument / 2:
                start self.tell(i)
                sleep(0.001)
        return 0

public Tasks("tasks", prefix="tasks_", case="camel"):
    sum(count=int) -> int:
        results = channel(int)
        start Work().send(count, results)
        total = 0
        for _ in range(count):
            total += results.receive()
        return total

    new_counter() -> &Counter:
        return &Counter()

    count(counter=&Counter, word=string) -> int:
        counter.add(f"{word} {counter.total % 10}")
        return counter.total

    # Both threads fill the record.
    fill(counter=&Counter, count=int) -> int:
        news = channel(int, 1)
        helper = &Helper(counter, news)
        when comptime.is_windows:
            thread = System.start_thread(0, 0, helper, count, 0, 0)
        else:
            thread = System.start_thread(0, helper, count)
        for i in range(count):
            counter.add(f"own {i % 100}")
        middle = news.receive()
        for i in range(count):
            counter.add(f"own {i % 100}")
        when comptime.is_windows:
            System.wait_for(thread.result, 0xffffffff)
        else:
            System.wait_for(thread.thread, 0)
        return counter.total + middle

    # Ends the host, whose own output must arrive.
    leave():
        exit(0)
