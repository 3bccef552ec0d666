# The message names the record whose field is written, also when another one could hold the value.

interface Value:
    text() -> string

Items(Value):
    public values = [Value]

    text() -> string:
        return f"{length(self.values)} items"

Fields(Value):
    public values = [string: Value]

    text() -> string:
        return f"{length(self.values)} fields"

Main:
    read(depth=int) -> Value:
        if depth == 0:
            items = Items()
            items.values.push(self.read(1))  # error: this value cannot go into a field of Items
            return items
        fields = Fields()
        fields.values["a"] = self.read(0)  # error: this value cannot go into a field of Fields
        return fields

    init(args=[string]):
        print(self.read(length(args)).text())
