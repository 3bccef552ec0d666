# Counts the words of a file, or of the standard input, and prints a table:
#     rung examples/report/main.rg README.md

from console import Console
from files import Files
from texts import Texts

Row:
    word = string
    count = int

    init(word=string, count=int):
        self.word = word
        self.count = count

    # The most frequent word comes first.
    less_than(other=Row) -> bool:
        return self.word < other.word if self.count == other.count else self.count > other.count

Report:
    counts = [string: int]
    total = 0

    read(text=string):
        for line in text.split("\n"):
            for part in line.split(" "):
                word = part.trim().lower()
                if word != "":
                    self.counts[word] = self.counts.get(word).or_default(0) + 1
                    self.total += 1

    show():
        rows = [Row]
        for word, count in self.counts.entries():
            rows.push(Row(word, count))
        rows.sort()
        print(Texts.left("word", 12) + Texts.right("count", 7) + Texts.right("share", 9))
        print(Texts.repeat("-", 28))
        for row in rows:
            share = 100.0 * float(row.count) / float(self.total)
            print(Texts.left(row.word, 12) + Texts.right(to_text(row.count), 7) + Texts.right(Texts.fixed(share, 1) + " %", 9))

Main:
    init(args=[string]):
        report = Report()
        if length(args) == 0:
            report.read(Console.read_all())
        for name in args:
            contents = Files.read_text(name)
            if text := contents.value():
                report.read(text)
            else:
                Console.write_error(contents.error() + "\n")
                exit(1)
        report.show()
