# Whole numbers in a long list: the primes below ten million.

Main:
    init(args=[string]):
        limit = 10_000_000
        crossed = [bool]
        for _ in range(limit):
            crossed.push(false)
        count = 0
        for number in range(2, limit):
            if crossed[number]:
                continue
            count += 1
            multiple = number * number
            while multiple < limit:
                crossed[multiple] = true
                multiple += number
        print(count)
