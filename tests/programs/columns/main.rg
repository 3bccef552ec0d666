# Loops that go from row to row of a list of lists, whose rows may be as long or not.

Table:
    rows = [[int]]
    ends = [bool]

    init(states=int, letters=int):
        for state in range(states):
            row = [int]
            for letter in range(letters):
                row.push((state * 3 + letter) % states)
            self.rows.push(row)
            self.ends.push(state % 2 == 0)

    run(word=[int]) -> int:
        state = 0
        for letter in word:
            state = self.rows[state][letter]
        return state if self.ends[state] else -state

# Through an interface, each function calls those of the others, thousands deep.
interface Step:
    go(depth=int, rows=[[int]], steps=[Step]) -> int

Column(Step):
    go(depth=int, rows=[[int]], steps=[Step]) -> int:
        sum = 0
        for j in range(length(rows[0])):
            for i in range(length(rows)):
                sum = sum * 3 % 1000003 + rows[i][j]
        return sum + steps[depth % 3].go(depth - 1, rows, steps) % 1000

Pass(Step):
    go(depth=int, rows=[[int]], steps=[Step]) -> int:
        return steps[depth % 3].go(depth - 1, rows, steps) + 1

Stop(Step):
    go(depth=int, rows=[[int]], steps=[Step]) -> int:
        return depth if depth <= 0 else steps[0].go(depth - 1, rows, steps) - 1

Main:
    log = [string]

    product(a=[[float]], b=[[float]]) -> [[float]]:
        result = [[float]]
        for i in range(length(a)):
            row = [float]
            for j in range(length(b[0])):
                sum = 0.0
                for k in range(length(b)):
                    sum += a[i][k] * b[k][j]
                row.push(sum)
            result.push(row)
        return result

    # Only so many columns as the caller wants: the other rows may be longer or shorter.
    sums(columns=int, rows=[[int]]) -> int:
        sum = 0
        for j in range(columns):
            for i in range(length(rows)):
                sum = sum * 3 % 1000003 + rows[i][j]
        return sum

    # The loop changes what it reads: elements, whole rows, and the length of one.
    changed(kind=int, rows=[[int]]) -> int:
        sum = 0
        for j in range(5):
            for i in range(length(rows)):
                sum = sum * 3 % 1000003 + rows[i][j]
                if kind == 1:
                    rows[(i + 1) % length(rows)][j] = sum
            if kind == 2:
                rows[j % length(rows)] = [j, sum, 3, 4, 5]
            elif kind == 3:
                rows[j % length(rows)].push(sum)
        return sum

    # Two functions that call each other, thousands deep.
    descend(depth=int, columns=int, rows=[[int]]) -> int:
        sum = depth
        for j in range(columns):
            for i in range(length(rows)):
                sum = sum * 3 % 1000003 + rows[i][j]
        return sum if depth == 0 else self.choose(depth, sum, columns, rows) % 1000

    choose(depth=int, sum=int, columns=int, rows=[[int]]) -> int:
        if sum % 4 == 0:
            self.log.push("a " + to_text(sum))
            return self.descend(depth - 1, columns, rows) + 1
        if sum % 4 == 1:
            self.log.push("b " + to_text(sum))
            return self.descend(depth - 1, columns, rows) + sum
        if sum % 4 == 2:
            self.log.push("c " + to_text(sum))
            return self.descend(depth - 1, columns, rows) * 3
        self.log.push("d " + to_text(sum))
        return self.descend(depth - 1, columns, rows) * sum

    # Goes on from row to row, and with a certain one where there is no way, which may be missing.
    states(letters=[int], rows=[[int]]) -> int:
        state = 0
        sum = 0
        for letter in letters:
            to = rows[state][letter]
            if to < 0:
                sum = sum * 3 % 1000003 + state + 1
                to = rows[2][letter]
            state = to
        return sum * 10 + state

    # The row of the last round is read behind the loop.
    last(row=int, rows=[[int]]) -> int:
        for _ in range(4):
            for i in range(4):
                row ^= i & 1
                unread = 0
                unread += rows[row][2]
        return rows[row][3]

    letters(words=[[char]]) -> string:
        text = ""
        for j in range(4):
            for i in range(length(words)):
                text += to_text(words[i][j])
        return text

    grid(height=int, width=int) -> [[int]]:
        rows = [[int]]
        for y in range(height):
            row = [int]
            for x in range(width):
                row.push((y * 7 + x * 5) % 11)
            rows.push(row)
        return rows

    init(args=[string]):
        for size in [1, 2, 5, 9, 40]:
            a = [[float]]
            for i in range(size):
                row = [float]
                for j in range(size):
                    row.push(float((i * 7 + j * 3) % 5) / 2.0)
                a.push(row)
            b = self.product(a, self.product(a, a))
            print(size, b[0][0], b[size - 1][size / 2])
        for height in [1, 3, 1024, 1025, 1100]:
            print(height, self.sums(6, self.grid(height, 6)), self.sums(9, self.grid(height, 12)))
        uneven = self.grid(8, 6)
        uneven[7].push(5)
        print(self.sums(6, uneven), self.sums(0, [[int]]), self.sums(4, [[int]]))
        for kind in range(4):
            print(self.changed(kind, self.grid(4, 5)), self.changed(kind, self.grid(7, 6)))
        print(self.last(length(args), self.grid(2, 5)), self.last(1, self.grid(2, 5)))
        letters = [0, 1, 2, 1, 0, 2, 2, 1, 0, 0, 1, 2]
        print(self.states(letters, [[1, -1, 0], [-1, 2, 2], [0, 1, 0]]), self.states(letters, [[1, -1, 0], [-1, 2, 2], [0, 1, 0, 5]]))
        print(self.states([0, 0, 1, 0, 1, 0], [[0, 1], [1, 0]]), self.states([0], [[7]]))
        print(self.letters([[char("a"), char("b"), char("ü"), char("d")], [char("1"), char("2"), char("3"), char("€")]]))
        table = Table(7, 3)
        word = [int]
        states = [int]
        for i in range(100):
            states.push(table.run(word))
            word.push(i * i % 3)
        print(states)
        print(self.choose(3000, 1, 5, self.grid(8, 6)), length(self.log))
        steps = [Step]
        steps.push(Column())
        steps.push(Pass())
        steps.push(Stop())
        print(steps[0].go(6000, [[1, 2, 3], [4, 5, 6], [7, 8, 9], [3, 2, 1]], steps))
        print(self.sums(7, uneven))
