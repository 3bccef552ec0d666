# Whole numbers in a long list: the primes below ten million, twelve times.

Main:
    init(args=[string]):
        total = 0
        for _ in range(12):
            total += self.count_primes(10_000_000)
        print(total)

    count_primes(limit=int) -> int:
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
        return count
