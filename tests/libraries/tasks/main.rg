# A library with tasks, which threads of its host call at the same time.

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

    # Ends the host, whose own output must arrive.
    leave():
        exit(0)
