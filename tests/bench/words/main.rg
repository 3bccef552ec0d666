# Counting in maps, with texts and with numbers as keys.

Main:
    init(args=[string]):
        words = [string]
        for i in range(5000):
            words.push(f"word{i * 7919 % 5000}")
        counts = [string: int]
        for _ in range(200):
            for word in words:
                counts[word] = counts.get(word).or_default(0) + 1
        squares = [int: int]
        seed = 1
        for _ in range(1000000):
            seed = (seed * 1103515245 + 12345) % 2147483648
            squares[seed % 100000] = seed
        print(length(counts), counts["word17"], length(squares))
