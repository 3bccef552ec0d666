# Lists, maps, tuples, arrays and texts.

Point:
    public x = 1
    public tags = ["t"]

    less_than(other=Point) -> bool:
        return self.x < other.x

    to_text() -> string:
        return f"<{self.x}>"

Collections:
    numbers = [1, 2]

    grow() -> int:
        for i in range(1000):
            self.numbers.push(i)
        return 5

    texts():
        words = ["one", "two", "three"]
        words[1] = words[0] + words[2]
        words[0] += f"{length(words)}{words[1]}_"
        words[2] += f"_{1}"
        last = words.pop()
        print(words, last, min(words), "one" in words, last not in words)
        text = ""
        for character in "héy":
            text = f"{character}{text}"
        text.insert(1, "--")
        text.replace("-", "ab")
        print(text, text.upper().slice(0, 2), ", ".join(text.split("a")))

    maps():
        lists = ["k": ["v"]]
        lists["l"] = ["w", "x"]
        lists["k"].push(lists["l"][1])
        found = lists.get("k")
        removed = lists.remove("k")
        print(lists, found, removed, lists.keys(), lists.values())
        counts = [string: int]
        for word in ["a", "b", "a"]:
            counts[word] = counts.get(word).or_default(0) + 1
        counts["b"] += 5
        titles = ["x": "y"]
        titles["x"] += "z"
        titles["x"] = titles["x"] + titles.get("q").or_default("w")
        print(counts, titles)

    tuples():
        pair = ("l", 2)
        first, second = pair
        second, _ = (5, first)
        pairs = [(1, "one"), (2, "two")]
        for number, name in pairs:
            print(number, name, first, second)
        fixed = ["u", "v"; 2]
        fixed[0] += "w"
        filled = ["f"; 3]
        filled.fill(fixed[0])
        print(fixed, fixed.get(1), fixed.get(2), filled, "v" in fixed, max(fixed))

    records():
        points = [Point(), Point(), Point()]
        points[0].x = 3
        points[1].x += points[0].x
        points[2] = points[0]
        points[2].tags.push("u")
        points.sort()
        copy = points.copy()
        copy.remove_at(0)
        print(points, copy, points[2].tags, points.get(7) == null)

    run():
        self.texts()
        self.maps()
        self.tuples()
        self.records()
        self.numbers[0] += self.grow()
        print(self.numbers[0], length(self.numbers))
        self.numbers = [1, 2]
