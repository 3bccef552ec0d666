# A number that turns out to be a single digit when the loops are done, and no other text that grows by a character.

Marks:
    public weight = f32(1.0)
    letters = [char("é")]

    init(weight=f32):
        self.weight = weight

    to_text() -> string:
        return f"<{self.letters}>"

Mark:
    number = 100

    to_text() -> string:
        return f"<{self.number}>"

Main:
    heavier(marks=Marks) -> f32:
        for _ in range(2):
            pass
        return max(marks.weight, f32(3.5))

    init(args=[string]):
        print(f"{length([91, -2, 3])}{Marks(f32(120.75))}, ")
        square = 127 ** 2
        if length(args) > 5:
            if self.heavier(Marks(f32(0.0))) == 3.0:
                args.sort()
        else:
            print(f"{square}{Mark()}")
