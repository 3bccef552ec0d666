# Counting the words of a text.

Main:
    init(args=[string]):
        text = self.make_text(400000)
        counts = [string: int]
        for _ in range(10):
            for line in text.split("\n"):
                for word in line.split(" "):
                    counts[word] = counts.get(word).or_default(0) + 1
        most = 0
        total = 0
        for word, count in counts.entries():
            total += count * length(word)
            most = max(most, count)
        print(length(counts), most, total)

    # Words of one to nine letters, some of them often.
    make_text(words=int) -> string:
        text = ""
        seed = 1
        for i in range(words):
            seed = (seed * 1103515245 + 12345) % 2147483648
            number = seed // 65536 % 5000
            number = number * number // 5000
            while number > 0:
                text += to_text("etaoinshrdlu"[number % 12])
                number = number // 12
            text += "\n" if i % 10 == 9 else " "
        return text
