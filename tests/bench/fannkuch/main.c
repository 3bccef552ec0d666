/*
 * Goes through all 10! orders of ten numbers, counts for each the reversals that bring 0 to the
 * front, and prints an alternating sum and the largest count.
 */
#include <stdio.h>

enum { size = 10 };

static long countTurns(long *cards) {
  long turns = 0;
  /* A first card of 3 reverses cards 0 to 3. */
  for (long first; (first = cards[0]) != 0; turns++) {
    for (long low = 0, high = first; low < high; low++, high--) {
      long card = cards[low];
      cards[low] = cards[high];
      cards[high] = card;
    }
  }
  return turns;
}

int main(void) {
  long order[size], cards[size], counts[size] = {0}, most = 0, sum = 0, left = size;
  for (int i = 0; i < size; i++) order[i] = i;
  for (long number = 0;; number++) {
    for (; left != 1; left--) counts[left - 1] = left;
    for (int i = 0; i < size; i++) cards[i] = order[i];
    long turns = countTurns(cards);
    if (turns > most) most = turns;
    sum += number % 2 == 0 ? turns : -turns;
    while (1) {
      if (left == size) {
        printf("%ld %ld\n", sum, most);
        return 0;
      }
      /* Moves the first number behind the next left ones; counts[left] tells how many such moves
         remain. */
      long first = order[0];
      for (long i = 0; i < left; i++) order[i] = order[i + 1];
      order[left] = first;
      if (--counts[left] > 0) break;
      left++;
    }
  }
}
