# Arrays that no stack could hold.

Grid:
    public cells = [0; 100000]
    public name = "g"

    copy() -> Grid:
        result = Grid()
        for i in range(length(self.cells)):
            result.cells[i] = self.cells[i] + 1
        return result

    less_than(other=Grid) -> bool:
        return self.cells[7] < other.cells[7]

Deep:
    dig(depth=int) -> int:
        cells = [1; 20000]
        if depth == 0:
            return 0
        cells[3] = depth
        return self.dig(depth - 1) + cells[3] - cells[4]

    work(out=channel(int)):
        cells = [2; 50000]
        pause
        cells[1] = 5
        pause
        out.send(cells[1] + cells[2])

    make(n=int) -> [int; 30000]:
        cells = [n; 30000]
        return cells

    early(n=int) -> int:
        for i in range(n):
            cells = [i; 30000]
            if i == 5:
                return cells[9]
        return -1

Main:
    init(args=[string]):
        grid = Grid()
        other = grid.copy().copy()
        print(other.cells[99999], grid == other, other.name)
        list = [other, grid, other.copy()]
        list.sort()
        print(list[0].cells[1], list[2].cells[1])
        print(Deep.dig(300))
        out = channel(int)
        for _ in range(3):
            start Deep.work(out)
        print(out.receive() + out.receive() + out.receive())
        print(Deep.make(4)[29999], Deep.early(10))
        total = 0
        for i in range(200):
            total += Deep.make(i)[5]
        print(total)
        made = parallel Deep.make(9)
        print(made[3])
        x = shared(grid)
        print(x.cells[5], length(x.cells))
