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
