# Loops whose elements follow from earlier ones of the same list.

Recurrences:
    sums(values=[int]) -> [int]:
        result = [0]
        for i in range(length(values)):
            result.push(result[i] + values[i])
        return result

    back(count=int) -> [int]:
        result = [1, 1]
        for i in range(2, count):
            result.push(result[i - 1] * 3 - result[i - 2])
        return result

    halves(count=int) -> [float]:
        result = [1.0]
        for i in range(count):
            result.push(result[i] / 2.0 + float(i))
        return result

    own(count=int) -> [int]:
        result = [3]
        for i in range(count):
            result.push(result[length(result) - 1] + result[0] + i)
        return result

    twice(count=int) -> [int]:
        result = [int]
        for i in range(count):
            result.push(i)
            result.push(-i)
        return result

    found(wanted=int, values=[int]) -> int:
        seen = [int]
        for i in range(length(values)):
            if values[i] == wanted:
                return length(seen)
            seen.push(values[i])
        return -length(seen)

    swapped(count=int) -> [int]:
        before = [int]
        for j in range(count):
            before.push(j)
        for i in range(count):
            row = [i]
            for j in range(count - 1):
                row.push(min(row[j], before[j + 1]) + before[j] % 7)
            before = row
        return before

    show(n=int):
        print(self.sums([3, 1, 4, 1, 5]), self.sums([int]), self.back(12 + n), self.back(n), self.halves(6 + n))
        print(self.own(9 + n), self.own(n), self.twice(5 + n), self.found(6, [4, 5, 6]), self.found(9, [4, 5, 6]))
        print(self.swapped(9 + n))
