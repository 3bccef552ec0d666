/*
 * Prints four fixed lines, one with a computed sum and one empty.
 */
#include <stdio.h>

int main(void) {
  printf("Hello, world!\n");
  printf("2 + 3 is %d\n", 2 + 3);
  printf("\n");
  printf("Goodbye.\n");
}
