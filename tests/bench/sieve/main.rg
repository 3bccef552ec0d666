<<<<<<< HEAD
# Loops over a list of truth values.

Primes:
    count(limit=int) -> int:
        composite = [bool]
        for _ in range(limit + 1):
            composite.push(false)
        count = 0
        for number in range(2, limit + 1):
            if not composite[number]:
                count += 1
                multiple = number * number
                while multiple <= limit:
                    composite[multiple] = true
                    multiple += number
        return count

Main:
    init(args=[string]):
        total = 0
        for _ in range(5):
            total += Primes.count(2000000)
        print(total)
=======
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
>>>>>>> main
