# Parallel work of every kind at once. The threads must neither lose nor mix up anything.

Part:
    public values = [int]
    public name = ""
    init(count=int):
        for i in range(count):
            self.values.push(i)
        self.name = f"part {count}"
    grow(by=int):
        for i in range(length(self.values)):
            self.values[i] += by
    sum() -> int:
        total = 0
        for value in self.values:
            total += value
        return total

Place:
    public number = 0
    less_than(other=Place) -> bool:
        return self.number < other.number
    add(places=[Place]) -> int:
        self.number += 1
        return length(places)
    # Works on the place where it stands, whatever the others do with its contents.
    arrange(sorts=bool, places=[Place]) -> [int]:
        if sorts:
            places.sort()
        else:
            _counts = parallel [place.add(places) for place in places]
        others = [int]
        for i in range(16):
            others.push(i)
        self.number = 12345
        return others

Work:
    words(count=int) -> [string: int]:
        result = [string: int]
        for i in range(count):
            result[f"word {i % 50}"] = i
        return result
    total(parts=[Part]) -> int:
        sum = 0
        for part in parts:
            sum += part.sum()
        return sum
    look_up(table=shared([string: int]), i=int) -> int:
        return table[f"word {i % 50}"]
    produce(first=int, out=channel(string)):
        for i in range(first, first + 500):
            out.send(f"{i}")
        out.send("")

Account:
    balance = 0
    history = [string]
    init(balance=int):
        self.balance = balance
    deposit(amount=int) -> int:
        self.balance += amount
        self.history.push(f"+{amount}")
        return self.balance
    entries() -> int:
        return length(self.history)
    destroy():
        self.history.clear()

Client:
    account = parallel Account
    done = channel(int)
    init(account=parallel Account, done=channel(int)):
        self.account = account
        self.done = done
    run(times=int):
        start:
            for _ in range(times):
                self.account.deposit(1)
            self.done.send(times)

Main:
    init(args=[string]):
        parts = [Part]
        for i in range(200):
            parts.push(Part(i))
        for round in range(20):
            parallel [part.grow(round) for part in parts]
        print(Work.total(parts), parallel [Work.total(chunk) for chunk in parts.chunks(33)])
        sums = 0
        for sum in parallel [Work.total(group) for group in parts.groups([[0, 199], [5], [100, 50, 25]])]:
            sums += sum
        print(sums)

        sizes = 0
        for _ in range(20):
            for words in parallel [Work.words(i) for i in range(40)]:
                sizes += length(words)
        table = shared(Work.words(50))
        hits = 0
        for value in parallel [Work.look_up(table, i) for i in range(5000)]:
            hits += value
        print(sizes, hits)

        places = [Place]
        for i in range(16):
            places.push(Place())
            places[i].number = 16 - i
        print(places[0].arrange(true, places), places[0].number)
        print(places[0].arrange(false, places), places[0].number, places[1].number)

        done = channel(int)
        account = parallel Account(100)
        clients = [&Client(account, done)]
        for _ in range(20):
            clients.push(&Client(account, done))
        for client in clients:
            client.run(50)
        total = 0
        for _ in clients:
            total += done.receive()
        print(total, account.deposit(0), account.entries())

        lines = channel(string, 10)
        for i in range(8):
            start Work.produce(i * 500, lines)
        ends = 0
        numbers = 0
        while ends < 8:
            line = lines.receive()
            if line == "":
                ends += 1
            else:
                numbers += line.to_int().or_default(0)
        print(numbers)
