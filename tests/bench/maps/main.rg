# Maps with texts as keys: entries are made, found, changed and removed.

Main:
    init(args=[string]):
        keys = [string]
        for i in range(200000):
            keys.push(f"customer {i * 7919 % 1000003}")
        total = 0
        for _ in range(10):
            accounts = [string: int]
            for key in keys:
                accounts[key] = length(key)
            for round in range(3):
                for key in keys:
                    accounts[key] += round
            for i in range(0, length(keys), 2):
                accounts.remove(keys[i])
            for key in keys:
                total += accounts.get(key).or_default(1)
        print(total)
