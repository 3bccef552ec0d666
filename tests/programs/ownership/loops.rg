# Every way out of every loop.

Item:
    public name = "item"

Name:
    public text = ""
    public parts = [string]
    init(text=string):
        self.text = text
        self.parts = [text + "+"]

Loops:
    texts = ["a", "b", "c"]
    levels = ["low": 1, "high": 9]

    search(limit=int) -> string:
        for i in range(10):
            for name, level in self.levels.entries():
                if level > limit:
                    return name + f"{i}"
                if i > 2:
                    break
                continue
        return "none"

    all_sources() -> string:
        log = ""
        for text in self.texts:
            if text == "b":
                continue
            log += text
        for i, text in ["x", "y"; 2].indexed():
            log += f"{i}{text}"
        for name in self.levels:
            log += name
            if name == "low":
                break
        for character in "ab":
            for text in self.texts:
                if char("b") == character:
                    return log + text
        return log

    steps():
        for i in range(i8(100), i8(127), i8(20)):
            print(i)
        for i in range(u8(250), u8(255)):
            print(i)
        down = -3
        for i in range(5, -5, down):
            print(i)
        for i in range(i8(-100), i8(-128), i8(-20)):
            print(i)
        for i in range(0, 0, down):
            print("never", i)

    pools() -> string:
        items = pool(Item)
        for i in range(4):
            item = items.get()
            item.name = f"item {i}"
        seen = ""
        for item in items:
            seen += item.name
            items.discard(item)
        for _item in items:
            return "never"
        kept = items.get()
        items.discard(kept)
        return seen + kept.name + f"{length(items)}"

    endless(n=int):
        held = [n]
        if n > 0:
            while true:
                n += 1
        elif n < -1:
            names = [f"{n}"]
            while true:
                for name in names:
                    n += length(name)
                    if n == 0:
                        continue
                if n < -100:
                    fail("too small")
        print(held)

    # What it keeps outlives the list, also when the first one stays.
    longest(names=[Name]) -> Name:
        best = names[0]
        for name in names:
            if length(name.text) > length(best.text):
                best = name
        return best

    longest_names():
        for first in ["a", "abcdef"]:
            names = [Name(f"{first}."), Name("b"), Name("bcd")]
            best = self.longest(names)
            names.clear()
            others = [Name(f"{first}!"), Name(f"{first}?")]
            print(best.text, best.parts, length(others))

    run():
        self.longest_names()
        self.endless(0)
        print(self.search(0), self.search(5), self.search(9))
        print(self.all_sources())
        self.steps()
        print(self.pools())
