/*
 * Approximates the largest factor by which a 1000 by 1000 matrix stretches a vector, by
 * multiplying again and again with the matrix and its transpose.
 */
#include <math.h>
#include <stdio.h>

enum { size = 1000 };

static double cell(long row, long column) {
  /* One of two neighbouring numbers is even, so the halving is exact: cell(1, 2) is 1 / (3 * 4 / 2
     + 2) = 1/8. */
  return 1.0 / ((row + column) * (row + column + 1) / 2 + row + 1);
}

static void multiply(const double *from, double *to) {
  for (long row = 0; row < size; row++) {
    double sum = 0;
    for (long column = 0; column < size; column++) sum += cell(row, column) * from[column];
    to[row] = sum;
  }
}

static void multiplyTransposed(const double *from, double *to) {
  for (long row = 0; row < size; row++) {
    double sum = 0;
    for (long column = 0; column < size; column++) sum += cell(column, row) * from[column];
    to[row] = sum;
  }
}

static void multiplyTwice(const double *from, double *to) {
  double between[size];
  multiply(from, between);
  multiplyTransposed(between, to);
}

int main(void) {
  double u[size], v[size] = {0}, product = 0, square = 0;
  for (int i = 0; i < size; i++) u[i] = 1;
  for (int i = 0; i < 30; i++) {
    multiplyTwice(u, v);
    multiplyTwice(v, u);
  }
  for (int i = 0; i < size; i++) {
    product += u[i] * v[i];
    square += v[i] * v[i];
  }
  /* u is v after one more double multiplication, so the quotient is the square of the factor. */
  printf("%.15g\n", sqrt(product / square));
}
