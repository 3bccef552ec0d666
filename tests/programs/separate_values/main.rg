# What goes to another thread shares nothing with what stays: whoever changes a value afterwards is
# alone with it. Each part repeats until threads that share memory would have destroyed it.

import pages

Part:
    public name = ""
    public values = [int]
    public notes = [string: [string]]
    init(name=string, values=[int]):
        self.name = name
        self.values = values
    grow(count=int):
        for i in range(count):
            self.values.push(i)
            self.notes[f"note {i % 5}"] = [self.name, f"{i}"]
        self.name += "+"
    join(others=[Part]) -> int:
        total = 0
        for other in others:
            total += length(other.name) + length(other.values)
        self.name += "+"
        self.values.push(total)
        return total

# Sends lists that it goes on changing.
Sender:
    run(count=int, output=channel([string])):
        words = ["first"]
        for i in range(count):
            output.send(words)
            words.push(f"word {i}")
            if length(words) > 9:
                words.clear()
        output.send(["end"])

Receiver:
    run(input=channel([string])) -> int:
        letters = 0
        while true:
            words = input.receive()
            if words == ["end"]:
                return letters
            words.push("more")
            for word in words:
                letters += length(word)

# A task that stays behind on the thread where it was started, with the list that the caller gets.
Keeper:
    rows = [[string]]
    init(rows=[[string]]):
        self.rows = rows
        start:
            while true:
                for row in self.rows:
                    row.push("kept")
                    if length(row) > 20:
                        row.clear()
                pause

Work:
    kept_rows() -> [[string]]:
        rows = [["a"], ["b"]]
        keeper = &Keeper(rows)
        for _ in range(3):
            pause
        print(length(rows[0]), keeper is keeper)
        return rows
    grow_all(parts=[Part]):
        for i in range(length(parts)):
            parts[i].grow(20)
    letters(words=[string]) -> int:
        total = 0
        for word in words:
            total += length(word)
        return total

# Reads its list while the calls change their chunks of it.
Field:
    cells = [string]
    init(count=int):
        for i in range(count):
            self.cells.push(f"{i % 10}")
    step(place=int, chunk=[string]):
        for i in range(length(chunk)):
            left = (place * 10 + i + length(self.cells) - 1) % length(self.cells)
            chunk[i] = self.cells[left].slice(0, 5) + chunk[i].slice(0, 5)
    run(rounds=int) -> string:
        starts = [[int]]
        for first in range(0, length(self.cells), 10):
            starts.push([int])
            for i in range(first, first + 10):
                starts[length(starts) - 1].push(i)
        for _ in range(rounds):
            parallel [self.step(i, group) for i, group in self.cells.groups(starts).indexed()]
        return " ".join(self.cells)

# A task of the same thread that changes a list on which a loop works.
Changer:
    run(words=[string], stop=channel(bool)):
        round = 0
        while not stop.get().or_default(false):
            for i in range(length(words)):
                words[i] = f"changed {round}"
            round += 1
            pause

Store:
    rows = [[string]]
    add(row=[string]) -> [string]:
        row.push("stored")
        self.rows.push(row)
        return row
    all() -> [[string]]:
        return self.rows

Main:
    channels():
        # Lists that wait in the channel already, and one whose sender waits.
        early = channel([string], 2)
        words = ["early"]
        early.send(words)
        early.send(words)
        start Sender.run(30000, early)
        pause
        print(parallel Receiver.run(early))
        print(words)
        # The other direction, from several threads at once.
        for _ in range(3):
            late = channel([string])
            sender = parallel Sending(late)
            sender.begin(3000)
            print(Receiver.run(late))

    loops():
        values = [1, 2, 3]
        parts = [Part]
        for i in range(60):
            parts.push(Part(f"{i}", values))
        for _ in range(20):
            parallel [part.grow(10) for part in parts]
            parallel [Work.grow_all(chunk) for chunk in parts.chunks(7)]
            parallel [part.join(parts) for part in parts]
        print(values, length(parts[0].values), length(parts[59].values), parts[7].name, length(parts[7].notes))

    tasks():
        words = [string]
        for i in range(2000):
            words.push(f"{i}")
        stop = channel(bool, 1)
        start Changer.run(words, stop)
        for _ in range(300):
            parallel [Work.letters(chunk) for chunk in words.chunks(50)]
            pause
        stop.send(true)
        print(length(words))

    init(args=[string]):
        self.channels()
        self.loops()
        self.tasks()
        print(Field(20).run(300))
        for _ in range(5):
            rows = parallel Work.kept_rows()
            for i in range(20000):
                rows[0].push(f"{i}")
            print(length(rows[0]))

        store = parallel Store()
        row = ["row"]
        for _ in range(1000):
            store.add(row).push("returned")
        all = store.all()
        all[0].push("out")
        print(row, all[0], store.all()[999])
        book = pages.Book()
        book.show()

# Sends from the thread on which it lives.
Sending:
    output = channel([string])
    init(output=channel([string])):
        self.output = output
    begin(count=int):
        start:
            Sender.run(count, self.output)
