# Arrays that begin with the same value in all places: short and long ones, alone and in records.
Short:
    public floats = [1.5; 16]
    public bytes = [u8(200); 16]
    public numbers = [-7; 17]

Long:
    public floats = [-0.0; 67]
    public bytes = [u8(9); 513]
    public small = [i16(-2); 130]
    public numbers = [3; 513]
    public texts = ["né"; 18]

Cell:
    public weight = f32(0.5)
    public on = true
    public marks = [4; 3]

Board:
    public cells = [Cell(); 20]
    public rows = [Short(); 5]
    public last = Long()

Main:
    shorts(i=int) -> float:
        row = Short()
        row.floats[i % 16] = 4.0
        row.numbers[i % 17] += 1
        row.bytes[i % 16] = u8(i & 255)
        return row.floats[(i + 1) % 16] + row.floats[i % 16] + float(row.numbers[i % 17]) + float(int(row.bytes[3]))

    longs(i=int) -> int:
        row = Long()
        row.numbers[i % 513] = i
        row.small[129] += i16(i)
        row.texts[i % 18] += "!"
        sum = int(row.small[0]) + int(row.small[129]) + int(row.bytes[512]) + length(row.texts[17]) + length(row.texts[0])
        for number in row.numbers:
            sum += number
        for byte in row.bytes:
            sum += int(byte)
        return sum

    # What the array is filled with comes out of it.
    again(i=int) -> int:
        numbers = [i; 40]
        numbers[7] = 70
        numbers.fill(numbers[7] + i)
        pairs = [(i, "p"); 9]
        pairs[3] = (5, "q")
        pairs.fill(pairs[3])
        return numbers[0] + numbers[39] + pairs[0][0] + length(pairs[8][1])

    init(args=[string]):
        total = 0.0
        for i in range(40):
            total += self.shorts(i)
        print(total, self.longs(0), self.longs(17), self.again(3))
        board = Board()
        board.cells[19].marks[2] = 9
        board.rows[4].floats[15] = 0.25
        print(board.cells[18].marks, board.cells[19].marks, board.cells[0] == board.cells[18], board.cells[0] == board.cells[19])
        print(board.cells[19].weight, board.cells[19].on, board.rows[4].floats[14], board.rows[4].floats[15], board.rows[3].floats[15])
        print(1.0 / board.last.floats[66], board.last.texts[17], board.last.small[64], board.last == Long(), Short() == board.rows[0])
