# Loops over lists that stand in the loop, whose elements may lose what else holds them, and over letters.
Item:
    public name = string
    init(name=string):
        self.name = name
    destroy():
        print("end of", self.name)

Card:
    public title = string
    public number = 1
    init(title=string):
        self.title = title

Main:
    kept = "kept"
    item = &Item("kept")
    rows = [[1, 2], [3]]

    count(above=string, middle=string, below=string) -> int:
        count = 0
        for x in range(length(middle)):
            for line in [above, middle, below]:
                if line[x] == char("#"):
                    count += 1
        return count

    forget():
        self.kept = "new"
        self.item = &Item("new")
        self.rows = [[7]]

    # Each of them goes while the loop needs it.
    texts(a=string, i=int) -> string:
        b = f"b{i}"
        result = ""
        for text in [a, b, self.kept, f"{i}"]:
            a = "gone"
            b += "?"
            self.forget()
            result += text + ","
        return result + b

    lists() -> int:
        sum = 0
        own = [4]
        for row in [self.rows[0], own, self.rows[length(self.rows) - 1]]:
            self.rows.clear()
            own.push(5)
            own = [6]
            for number in row:
                sum = sum * 10 + number
        return sum

    items():
        one = &Item("one")
        for item in [one, self.item, &Item("written")]:
            one = &Item("next")
            self.forget()
            print("in the loop:", item.name)
            if item.name == "kept":
                break
        print("behind the loop")

    cards(card=Card) -> int:
        sum = 0
        for other in [card, Card("new"), card]:
            card.title += "+"
            other.title += "-"
            sum = sum * 10 + length(other.title) + other.number
        return sum + length(card.title)

    hash(word=string) -> u32:
        hash = u32(5381)
        for letter in word:
            hash = hash * 33 + u32(int(letter))
        return hash

    # The text changes while the loop goes on through what it was.
    doubled(text=string) -> string:
        for letter in text:
            if letter == char("€"):
                continue
            text += to_text(letter)
            if length(text) > 12:
                break
        return text

    init(args=[string]):
        print(self.count("#.#é", "####", "é.#."), self.count("", "", ""))
        print(self.texts("first", 1), self.texts("first", 2))
        print(self.lists())
        self.items()
        print(self.cards(Card("old")))
        print(self.hash(""), self.hash("plain words"), self.hash("né€😀"), self.hash("z€"))
        print(self.doubled("abc"), self.doubled("né€😀"), self.doubled("0123456789abcdef"))
