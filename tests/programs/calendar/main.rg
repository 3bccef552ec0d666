# Dates in both directions, and random numbers that every machine draws alike.

from random import Random
from time import Clock, Date

Main:
    leap_days = [int]

    init(args=[string]):
        for seconds in [0, 951782400, 1709211900, -1, -62135596800, 4102444799, 253402300800, -62167219201]:
            date = Date(seconds)
            print(date.to_text(), date.weekday, date.seconds() == seconds)
        wrong = 0
        for day in range(-800000, 800000, 13):
            date = Date(day * 86400 + 86399)
            if date.seconds() != day * 86400 + 86399 or date.day < 1 or date.day > 31 or date.month > 12:
                wrong += 1
        print(wrong, Clock.now() > 1700000000.0, Clock.ticks() <= Clock.ticks())

        random = Random(42)
        print(random.below(10), random.below(1), random.below(1000000), random.fraction())
        counts = [0; 5]
        for _ in range(50000):
            counts[random.below(5)] += 1
        print(min(counts) > 9700, max(counts) < 10300)
        seen = [int: bool]
        for _ in range(1000):
            seen[Random().below(1000000000000)] = true
        print(length(seen))
        # Nothing else in the program makes a list.
        for day in range(20000):
            if Date(day * 86400).month == 2 and Date(day * 86400).day == 29:
                self.leap_days.push(day)
        print(length(self.leap_days), self.leap_days[0], self.leap_days[12])
