# Lists with some elements of another one, which changes before they end, or does not.

Filtered:
    names = [string]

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

    run():
        self.fill()
        last = self.read()
        print(self.replace())
        self.fill()
        print(self.take_from_new())
        print(self.clear())
        print(last)
