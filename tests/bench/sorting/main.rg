# Sorting numbers and texts.

Main:
    init(args=[string]):
        total = 0
        seed = 1
        for _ in range(25):
            numbers = [int]
            for _ in range(200000):
                seed = (seed * 1103515245 + 12345) % 2147483648
                numbers.push(seed)
            numbers.sort()
            total += numbers[1000]
        names = [string]
        for _ in range(300000):
            seed = (seed * 1103515245 + 12345) % 2147483648
            names.push(f"name {seed}")
        names.sort()
        print(total, names[500])
