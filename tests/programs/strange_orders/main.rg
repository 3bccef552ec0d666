# Orders that contradict themselves, and one that changes the list while it is sorted.

Odd:
    value = 0
    asked = [int]
    init(value=int, asked=[int]):
        self.value = value
        self.asked = asked
    less_than(other=Odd) -> bool:
        self.asked.push(self.value)
        return (self.value * 7919 ^ other.value * 104729 ^ length(self.asked)) % 3 == 0

# Beats the next of three, which beats the one after it.
Hand:
    public value = 0
    public place = 0
    init(value=int, place=int):
        self.value = value
        self.place = place
    less_than(other=Hand) -> bool:
        return (other.value - self.value) % 3 == 1

Guest:
    public place = 0
    public name = ""
    less_than(other=Guest) -> bool:
        return self.name < other.name

Bell:
    event rung()
    ring():
        emit rung()

Item:
    public value = 0
    bell = &Bell
    init(value=int, bell=&Bell):
        self.value = value
        self.bell = bell
    less_than(other=Item) -> bool:
        self.bell.ring()
        return self.value < other.value

Meddler:
    bell = &Bell()
    items = [Item]
    clears = false
    init(clears=bool):
        self.clears = clears
        on self.bell.rung():
            if self.clears:
                self.items.clear()
            elif length(self.items) < 3:
                self.items.push(Item(-1, self.bell))
    sort() -> [int]:
        for i in range(20):
            self.items.push(Item(i * 7 % 20, self.bell))
        self.items.sort()
        values = [int]
        for item in self.items:
            values.push(item.value)
        return values

Main:
    init(args=[string]):
        asked = [int]
        list = [Odd]
        for i in range(3000):
            list.push(Odd(i, asked))
        list.sort()
        sum = 0
        for item in list:
            sum += item.value
        print(length(list), sum, length(asked) < 3000 * 14)

        hands = [Hand]
        for i in range(10000):
            hands.push(Hand(i * 7919 % 10007, i))
        hands.sort()
        sum = 0
        for i in range(length(hands)):
            sum = (sum * 31 + hands[i].place) % 1000000007
        print(sum)

        print(Meddler(true).sort())
        print(Meddler(false).sort())

        # What is no number stands at the end, and equal zeros keep their order.
        zero = 0.0
        for floats in [[2.5, zero / zero, -1.0, 1e300, -1.0 / zero, 0.5], [zero / zero, 0.0, -zero, -1.0, -zero, 0.0], [1.0, zero / zero, 2.0]]:
            floats.sort()
            print(floats)

        # Many texts: some equal, some longer by a character that counts for nothing elsewhere.
        texts = [string]
        for i in range(3000):
            texts.push(f"number {i * 7919 % 1000}" + ("\0" if i % 3 == 0 else ""))
        texts.sort()
        falling = 0
        for i in range(1, length(texts)):
            falling += 1 if texts[i] < texts[i - 1] else 0
        print(falling, texts[0].bytes(), length(texts[2]), texts[3].bytes(), texts[2999].bytes())

        # Records that are ordered by a text, which some do not have.
        guests = [Guest]
        for i in range(500):
            guest = Guest()
            guest.place = i
            if i % 5 != 0:
                guest.name = f"guest {i * 7919 % 100}"
            guests.push(guest)
        guests.sort()
        misplaced = 0
        for i in range(1, length(guests)):
            are_equal = guests[i].name == guests[i - 1].name
            if guests[i] < guests[i - 1] or (are_equal and guests[i].place < guests[i - 1].place):
                misplaced += 1
        print(misplaced, guests[99].place, guests[100].name, guests[499].name)
