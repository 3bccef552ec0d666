from random import Random

Entry:
    public key = 0
    public text = ""
    init(key=int, text=string):
        self.key = key
        self.text = text

# A map as a plain list of entries.
PlainMap:
    entries = [Entry]
    find(key=int) -> int:
        for i, entry in self.entries.indexed():
            if entry.key == key:
                return i
        return -1
    set(key=int, text=string):
        place = self.find(key)
        if place >= 0:
            self.entries[place].text = text
        else:
            self.entries.push(Entry(key, text))
    remove(key=int) -> bool:
        place = self.find(key)
        if place >= 0:
            self.entries.remove_at(place)
        return place >= 0
    to_text() -> string:
        parts = [string]
        for entry in self.entries:
            parts.push(f"{entry.key}={entry.text}")
        return " ".join(parts)

Trial:
    random = Random(7)
    maps(range_size=int) -> bool:
        plain = PlainMap()
        numbers = [int: string]
        words = [string: string]
        tuples = [(int, string): string]
        for step in range(3000):
            key = self.random.below(range_size) * 1024
            name = f"k{key}"
            kind = self.random.below(10)
            if kind < 5:
                text = f"v{step}"
                plain.set(key, text)
                numbers[key] = text
                words[name] = text
                tuples[(key, name)] = text
            elif kind < 9:
                removed = plain.remove(key)
                if numbers.remove(key) != removed or words.remove(name) != removed or tuples.remove((key, name)) != removed:
                    return false
            else:
                known = plain.find(key) >= 0
                if (key in numbers) != known or (name in words) != known or ((key, name) in tuples) != known:
                    return false
            if length(numbers) != length(plain.entries):
                return false
        texts = [string]
        for key, text in numbers.entries():
            texts.push(f"{key}={text}")
        others = [string]
        for key in tuples:
            others.push(f"{key[0]}={tuples[key]}")
        copy = words.copy()
        for word in words:
            copy.remove(word)
            copy[word] = words[word]
        return " ".join(texts) == plain.to_text() and " ".join(others) == plain.to_text() and copy == words

    # A loop visits each entry that was there when it began and still is, once, whatever changes meanwhile.
    loops(limit=int) -> bool:
        map = [string: int]  # when each entry was added
        time = 0
        for _ in range(200):
            keys = map.keys()
            births = map.values()
            place = 0
            for key in map:
                while place < length(keys) and map.get(keys[place]).or_default(-1) != births[place]:
                    place += 1
                if place == length(keys) or keys[place] != key:
                    return false
                place += 1
                for _ in range(self.random.below(3)):
                    map.remove(f"{self.random.below(limit)}")
                for _ in range(self.random.below(3)):
                    time += 1
                    name = f"{self.random.below(limit)}"
                    map[name] = map.get(name).or_default(time)
            for i in range(place, length(keys)):
                if map.get(keys[i]).or_default(-1) == births[i]:
                    return false
            for i in range(self.random.below(limit)):
                time += 1
                map[f"{i}"] = map.get(f"{i}").or_default(time)
        return true

    sorts(count=int, limit=int) -> bool:
        entries = [(int, int)]
        for i in range(count):
            entries.push((self.random.below(limit), i))
        entries.sort()
        for i in range(1, count):
            if not (entries[i - 1] < entries[i]):
                return false
        words = [string]
        for entry in entries:
            words.push(f"{entry[1] % limit}")
        words.sort()
        for i in range(1, count):
            if words[i] < words[i - 1]:
                return false
        floats = [float]
        bytes = [u8]
        for _ in range(count):
            floats.push(self.random.fraction() - 0.5)
            bytes.push(u8(self.random.below(256)))
        floats.sort()
        bytes.sort()
        for i in range(1, count):
            if floats[i] < floats[i - 1] or bytes[i] < bytes[i - 1]:
                return false
        return true

Main:
    init(args=[string]):
        trial = Trial()
        for size in [1, 3, 10, 50, 300, 2000]:
            print(size, trial.maps(size), trial.loops(size))
        for count in [0, 1, 2, 7, 8, 9, 15, 16, 17, 100, 1000, 4097]:
            print(count, trial.sorts(count, 3), trial.sorts(count, 1000000))
