# The largest eigenvalue of an endless matrix, by repeated products.

Main:
    init(args=[string]):
        size = 1000
        u = [float]
        v = [float]
        for _ in range(size):
            u.push(1.0)
            v.push(0.0)
        for _ in range(30):
            self.multiply_twice(u, v)
            self.multiply_twice(v, u)
        product = 0.0
        square = 0.0
        for i in range(size):
            product += u[i] * v[i]
            square += v[i] * v[i]
        print(sqrt(product / square))

    cell(row=int, column=int) -> float:
        return 1.0 / float((row + column) * (row + column + 1) // 2 + row + 1)

    multiply(source=[float], result=[float]):
        for row in range(length(result)):
            sum = 0.0
            for column in range(length(source)):
                sum += self.cell(row, column) * source[column]
            result[row] = sum

    multiply_transposed(source=[float], result=[float]):
        for row in range(length(result)):
            sum = 0.0
            for column in range(length(source)):
                sum += self.cell(column, row) * source[column]
            result[row] = sum

    multiply_twice(source=[float], result=[float]):
        between = source.copy()
        self.multiply(source, between)
        self.multiply_transposed(between, result)
