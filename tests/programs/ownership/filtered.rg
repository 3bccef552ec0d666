# Lists with some elements of another one, which changes before they end, or does not.

interface Chooser:
    choose(names=[string]) -> [string]

# One function, called directly, through an interface and for a parallel call.
Longer(Chooser):
    choose(names=[string]) -> [string]:
        result = [string]
        for name in names:
            if length(name) > 6:
                result.push(name)
        return result

Every(Chooser):
    choose(names=[string]) -> [string]:
        return names

Filtered:
    names = [string]
    pair = ["", ""; 2]

    fill():
        self.names.clear()
        for i in range(4):
            self.names.push(f"name {i * 1000}")

    read_only(limit=int) -> [string]:
        result = [string]
        for name in self.names:
            if length(name) > limit:
                result.push(name)
        return result

    outliving(limit=int) -> [string]:
        result = [string]
        for name in self.names:
            if length(name) > limit:
                result.push(name)
        return result

    replaced(limit=int) -> [string]:
        result = [string]
        for name in self.names:
            if length(name) > limit:
                result.push(name)
        return result

    of_others(limit=int, names=[string]) -> [string]:
        result = [string]
        for name in names:
            if length(name) > limit:
                result.push(name)
        return result

    read() -> string:
        last = ""
        for name in self.read_only(6):
            last = name
        return last

    clear() -> string:
        found = self.outliving(6)
        self.names.clear()
        others = [f"other {length(found)}", f"other {length(found) + 1}"]
        return f"{found} {others}"

    replace() -> string:
        text = ""
        for name in self.replaced(6):
            for i in range(length(self.names)):
                self.names[i] = f"new {i * 1000}"
            text.append(name + " ")
        return text

    take_from_new() -> string:
        text = ""
        for name in self.of_others(6, [f"made {length(self.names)}", f"made {self.names[1]}"]):
            other = f"made {length(text)}"
            text.append(f"{name} {other} ")
        return text

    choose_directly() -> string:
        last = ""
        for name in Longer().choose(self.names):
            last = name
        return last

    choose_on_all_ways() -> string:
        text = self.choose_directly()
        choosers = [Chooser]
        choosers.push(Every())
        choosers.push(Longer())
        found = choosers[length(self.names) - 3].choose(self.names)
        made = parallel Longer().choose(self.names)
        self.names.clear()
        others = [f"other {length(found)}", f"other {length(found) + 1}"]
        return f"{text} {found} {made} {others}"

    change_array() -> string:
        self.pair[0] = f"first {length(self.names)}"
        pairs = [self.pair,]
        self.pair[0] = f"other {length(self.names)}"
        text = f"third {length(self.names)}"
        for pair in pairs:
            text.append(" " + pair[0])
        return text

    run():
        self.fill()
        last = self.read()
        print(self.replace())
        self.fill()
        print(self.take_from_new())
        print(self.clear())
        print(last)
        print(self.change_array())
        self.fill()
        print(self.choose_on_all_ways())
