from money import Money
from words import Words

Order:
    name = string
    count = int

    init(name=string, count=int):
        self.name = name
        self.count = count

    add(count=int):
        self.count += count

    line() -> string:
        return Words.join([self.name, f"{self.count}", Money.price(self.count)])
