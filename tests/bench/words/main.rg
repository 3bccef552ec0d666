# Texts, maps and sorting: how often each word of a long text occurs.

Main:
    init(args=[string]):
        text = ""
        state = 1
        for _ in range(300_000):
            state = state * 1103515245 + 12345 & 0x7fffffff
            text += f"w{state / 65536 % 5000} "
        counts = [string: int]
        for word in text.split(" "):
            counts[word] = counts.get(word).or_default(0) + 1
        words = counts.keys()
        words.sort()
        print(length(text), length(words), words[1], counts[words[1]])
