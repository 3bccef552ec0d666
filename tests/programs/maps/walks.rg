# Loops over maps that change meanwhile, so much that their entries move.

Walks:
    public numbers = [int: int]
    public names = [string: string]

    add(key=int):
        self.numbers[key] = key

    shrink(key=int):
        self.numbers.remove(key)

    walk(step=int, other=[int: int]) -> string:
        text = ""
        for key, value in other.entries():
            text += f"{key}:{value} "
            self.shrink(key)
            for i in range(step):
                self.add(key * 10 + i + 100)
                if i % 3 == 0:
                    self.shrink(key * 10 + i + 100)
            if length(text) > 400:
                break
        return text

    local(step=int) -> string:
        numbers = [int: int]
        for i in range(20):
            numbers[i] = i
        alias = numbers
        text = ""
        for key in numbers:
            text += f"{key} "
            alias.remove(key)
            for i in range(step):
                alias[key * 7 % 50 + i * 50 + 20] = i
            for inner in alias:
                if inner % 5 == 0:
                    alias.remove(inner)
                    alias[inner + 1000 * step] = 1
            if length(text) > 300:
                break
        return text

    nested() -> int:
        sum = 0
        for key in self.numbers:
            for other in self.numbers:
                sum = (sum * 3 + key + other) % 1000003
                if other % 4 == 1:
                    self.numbers.remove(other)
                    self.numbers[other + 3] = 5
            if sum % 11 == 0:
                self.numbers[key + 2000] = 1
            if length(self.numbers) > 300:
                break
        return sum

    texts() -> string:
        result = ""
        for name, value in self.names.entries():
            result += value
            self.names.remove(name)
            self.names[name + "x"] = name
            if length(result) > 200:
                return result
        return result

    made() -> [int: int]:
        return self.numbers

    # Entries that are looked for in all others, and leave.
    least() -> int:
        chosen = -1
        least = 0
        for key, value in self.numbers.entries():
            if chosen < 0 or value < least or value == least and key < chosen:
                least = value
                chosen = key
        return chosen

    shortest() -> string:
        chosen = ""
        for name in self.names.keys():
            if chosen == "" or length(self.names[name]) < length(self.names[chosen]):
                chosen = name
        return chosen

    drop_value(value=int) -> int:
        for key in self.numbers.keys():
            if self.numbers[key] == value:
                self.numbers.remove(key)
                return key
        return -1

    # The list keeps what has left the map.
    drop_odd() -> int:
        sum = 0
        for key in self.numbers.keys():
            if key % 2 == 1:
                self.numbers.remove(key + 1)
            sum = sum * 7 % 10007 + key
        keys = self.numbers.keys()
        self.numbers.clear()
        for key in keys:
            self.numbers[key * 3 % 50] = key
        return sum + length(keys)

    oldest() -> string:
        name = self.names.keys()[0]
        self.names.remove(name)
        last = self.names.keys()
        return f"{name} {self.names.values()[1]} {last[length(self.names) - 1]} {length(last)}"

    titles(count=int) -> [int: string]:
        titles = [int: string]
        for i in range(count):
            titles[i] = f"title {i}"
        return titles

    # The text stays when the map has ended, whose memory others take.
    title() -> string:
        title = self.titles(4).values()[2]
        first = f"first {length(title)}"
        third = f"third {length(first)}"
        return f"{title} {first} {third}"

    cache():
        for i in range(200):
            self.numbers[i * 37 % 41] = i * i % 23
            self.names[f"{i * 31 % 43}"] = f"{i * i * i}"
            if length(self.numbers) > 20:
                self.numbers.remove(self.least())
                self.names.remove(self.shortest())
            if i % 20 == 19:
                print(self.drop_value(i % 23), self.drop_odd(), self.oldest(), self.numbers.keys()[0], self.numbers.values())

    run():
        for round in range(14):
            for i in range(round % 9 + 2):
                self.add(i)
                self.names[f"n{i}"] = f"v{i}"
            print(self.walk(round % 7, self.numbers))
            print(self.local(round % 4))
            print(self.nested(), length(self.numbers), self.texts())
            count = 0
            for key in self.made():
                self.add(key + 1)
                self.shrink(key)
                count += key
                if count > 100000:
                    break
            print(count, self.numbers.keys())
        self.cache()
        print(self.title())
