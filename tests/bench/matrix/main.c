/*
 * Multiplies two 800 by 800 matrices and prints the sum of the product's diagonal.
 */
#include <stdio.h>
#include <stdlib.h>

struct matrix {
  long size;
  double *cells;
};

static struct matrix newMatrix(long size, double factor) {
  struct matrix matrix = {size, malloc(sizeof(double) * size * size)};
  /* Cell 9 with factor 0.5 becomes 9 % 7 * 0.5 = 1; factor 0 gives a matrix of zeros. */
  for (long i = 0; i < size * size; i++) matrix.cells[i] = (double)(i % 7) * factor;
  return matrix;
}

static struct matrix multiplied(struct matrix a, struct matrix b) {
  struct matrix product = newMatrix(a.size, 0);
  for (long row = 0; row < a.size; row++) {
    for (long column = 0; column < a.size; column++) {
      double sum = 0;
      /* Cells lie row by row in one block, so a step down a column skips a.size cells. */
      for (long i = 0; i < a.size; i++) sum += a.cells[row * a.size + i] * b.cells[i * a.size + column];
      product.cells[row * a.size + column] = sum;
    }
  }
  return product;
}

int main(void) {
  struct matrix product = multiplied(newMatrix(800, 0.5), newMatrix(800, 0.25));
  double trace = 0;
  for (long i = 0; i < product.size; i++) trace += product.cells[i * product.size + i];
  printf("%.1f\n", trace);
}
