# Floats in nested loops: the product of two square matrices.

Matrix:
    size = int
    cells = [float]

    init(size=int, factor=float):
        self.size = size
        for i in range(size * size):
            self.cells.push(float(i % 7) * factor)

    multiplied(other=Matrix) -> Matrix:
        product = Matrix(self.size, 0.0)
        for row in range(self.size):
            for column in range(self.size):
                sum = 0.0
                for i in range(self.size):
                    sum += self.cells[row * self.size + i] * other.cells[i * self.size + column]
                product.put(row, column, sum)
        return product

    put(row=int, column=int, value=float):
        self.cells[row * self.size + column] = value

    trace() -> float:
        sum = 0.0
        for i in range(self.size):
            sum += self.cells[i * self.size + i]
        return sum

Main:
    init(args=[string]):
        print(Matrix(800, 0.5).multiplied(Matrix(800, 0.25)).trace())
