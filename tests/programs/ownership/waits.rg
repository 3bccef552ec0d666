# Tasks end with their object, wherever they wait: within calls, literals, conditions and loops.

Part:
    name = string

    init(name=string):
        self.name = name

    destroy():
        print("end of", self.name)

Pack:
    part = &Part("packed")
    public text = "p"

Runner:
    steps = channel(int)
    seen = [string]
    part = &Part("field")

    wait(text=string) -> string:
        _ = self.steps.receive()
        return text + "!"

    join(part=&Part, text=string, pack=Pack) -> string:
        return part.name + text + pack.text

    run():
        first = &Part("first")
        for item in [&Part("item")]:
            for i, text in ["a" + first.name, "b"].indexed():
                pair = (text, &Part("pair"))
                both = f"{text}{self.wait(text + pair[0])}{i}"
                table = ["k": [self.wait(text), both]]
                if found := table.get("k"):
                    self.seen.push(found[0] + self.join(&Part("argument"), self.wait("b"), Pack()))
                match self.wait(text):
                    case "b!":
                        return
                    case _:
                        self.seen.push(self.wait("m") + self.wait(item.name))
                while length(self.wait("w")) == 2:
                    if self.wait("1") == "1!" or self.wait("2") == "2!":
                        break

    begin():
        start self.run()

    repeat():
        kept = &Part("kept")
        count = 0
        start:
            pack = Pack()
            while count < 9:
                count += 1
                pack.text += self.wait(kept.name)
                self.seen.push(pack.text)

    step(count=int):
        for i in range(count):
            self.steps.send(i)

Waits:
    run():
        for steps in range(13):
            runner = &Runner()
            runner.begin()
            runner.step(steps)
            pause
            print(steps, runner.seen)
        for steps in range(3):
            runner = &Runner()
            runner.repeat()
            runner.step(steps)
            pause
            print(steps, runner.seen)
        pause
