/*
 * Prints shape_area(3) as an int, cast to match %d.
 */
#include "shape.h"

#include <stdio.h>

int main(void) {
  printf("%d\n", (int)shape_area(3));
  return 0;
}
