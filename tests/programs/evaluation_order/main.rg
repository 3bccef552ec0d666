# Operands keep the value that they had when they were evaluated, whatever runs behind them.

Counter:
    public count = 1
    public label = "c"

    grow() -> int:
        self.count += 1
        self.label = self.label + "!"
        return self.count

    grown() -> Counter:
        _ = self.grow()
        return self

    equals(other=Counter) -> bool:
        return self.count == other.count

    to_text() -> string:
        return f"{self.label}{self.count}"

Tools:
    join(first=Counter, second=int, third="") -> string:
        return f"{first} {second} {third}"

    pair(first=Counter, second=Counter) -> string:
        return f"{first} {second}"

    sum(more=int, numbers=[Counter(); 2]) -> int:
        return numbers[0].count + more

# Its text changes only the value that it is made from: a copy.
Teller:
    calls = 0

    to_text() -> string:
        self.calls += 1
        return f"told {self.calls}"

# Lines that are printed while another one is made come before it.
Talker:
    inner = [Counter]

    to_text() -> string:
        print("talks", self.inner, "on")
        return "talker"

# Texts with more behind them, which may come from the same text or change it meanwhile.
Book:
    public text = ""

    part(i=int) -> string:
        self.text += "<"
        return to_text(i)

    change(i=int):
        self.text = self.text + self.part(i) + "!"
        self.text = self.text + self.text
        self.text = f"{self.text}{i}{self.text}|"
        self.text = self.text + to_text(i) + "-" + to_text(char("é")) + to_text(1.5)
        self.text = (self.text + "a") + ("b" + self.text)
        self.text += self.text.slice(0, 2) + self.part(i) + f"{i}{self.text.slice(0, 1)}" + to_text(i)

# Whoever shows it changes the book.
Marker:
    book = &Book
    init(book=&Book):
        self.book = book

    to_text() -> string:
        return self.book.part(0)

Main:
    field = Counter()
    numbers = [int]

    replace() -> int:
        self.field = Counter()
        self.field.count = 50
        return 7

    change() -> int:
        self.numbers = [100]
        return 7

    init(args=[string]):
        old = self.numbers
        self.numbers.push(self.change())
        print(old, self.numbers)
        counter = Counter()
        print(Tools.join(counter, counter.grow(), counter.label), Tools.pair(counter, counter.grown()))
        print(Tools.join(self.field, self.replace()), self.field)
        print(counter == counter.grown(), counter.grown() == counter, counter in [counter.grown()])
        counters = [counter; 2]
        print(counters, counters[0].grow(), counters)
        print(Tools.sum(counters[0].grow(), counters), length(args))
        tellers = [Teller(), Teller()]
        print(tellers, tellers, tellers[0], (tellers[1], 1))
        talker = Talker()
        print("first\nsecond", [talker], (1, [talker]), "last")
        talker.inner.push(Counter())
        print([talker], talker)
        book = &Book()
        for i in range(2):
            book.change(i)
        text = book.text.slice(0, 9)
        kept = text
        text = text + book.part(7) + kept + text
        pages = [&Book(), book]
        for i in range(2):
            pages[i].text = pages[i].text.slice(0, 3) + to_text(i)
            pages[i].text = pages[i].text + text.slice(0, i) + pages[1 - i].text
            book.text = book.text + pages[i].text
        lines = ["a", "b"]
        for i in range(4):
            lines[i / 2] = lines[i / 2] + lines[1]
            lines[0] = f"{lines[0]}{i}"
        print(lines, pages[0].text, pages[1].text)
        print(book.text, text, kept)
        short = &Book()
        for i in range(6):
            short.text += to_text(short.text[0]) if short.part(i) == "2" else "ü" if i == 3 else "."
            short.text += "+" if short.part(i) < "2" else to_text(char("ß")) if i % 2 == 0 else to_text(short.text[i])
        short.text = short.text + (":" if length(short.text) > 20 else ";")
        short.text = short.text.slice(30, 34)
        for i in range(60):
            short.text = to_text(char(49 + i % 9)) + short.text
        kept = short.text
        short.text = short.part(5) + short.text
        short.text = kept.slice(0, 2) + "ß" + short.text
        short.text.insert(1, short.text)
        short.text.insert(0, "|")
        short.text = kept + short.text
        print(short.text, length(short.text), length(kept))
        print(short.text + short.part(1) + short.text + short.part(2) + f"{short.text}{short.part(3)}{short.text}")
        short.text = "a"
        marker = Marker(short)
        short.text = f"{short.text}{marker}"
        short.text = short.text + "b" + f"{marker}{1.5}"
        print(f"{marker}{short.text}")
