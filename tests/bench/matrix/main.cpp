/*
 * Multiplies two 300 by 300 matrices, held row by row in one vector each, and prints the trace of
 * the product.
 */
#include <cstdio>
#include <vector>

struct Matrix {
  long size;
  std::vector<double> cells;

  Matrix(long size, double factor) : size(size) {
    for (long i = 0; i < size * size; i++) cells.push_back(double(i % 7) * factor);
  }

  Matrix multiplied(const Matrix& other) const {
    // Filled with zeros first, so that the cells exist and can be assigned by index below.
    Matrix product(size, 0.0);
    for (long row = 0; row < size; row++) {
      for (long column = 0; column < size; column++) {
        double sum = 0.0;
        for (long i = 0; i < size; i++) {
          sum += cells[row * size + i] * other.cells[i * size + column];
        }
        product.cells[row * size + column] = sum;
      }
    }
    return product;
  }

  double trace() const {
    double sum = 0.0;
    for (long i = 0; i < size; i++) sum += cells[i * size + i];
    return sum;
  }
};

int main() {
  std::printf("%.1f\n", Matrix(300, 0.5).multiplied(Matrix(300, 0.25)).trace());
}
