/*
 * Supplies the strong hook, the initialized limit and the larger common room; other_half adds to
 * counted on each call, so starting from 0 it returns 2 * 2 + 38 = 42.
 */
#include "parts.h"

#include <stdlib.h>
#include <string.h>

int limit = 5;
char room[4096] __attribute__((common));
int counted;
static void (*const known[])(void *) = {free};

int hook(void) { return 7; }

void fill_room(void) { memset(room, 21, sizeof room); }

int is_release(void (*function)(void *)) { return function == known[0] && function == free; }

FILE *error_stream(void) { return stderr; }

static inline int square(int number) { return number * number; }

int other_half(void) {
  counted += 2;
  return square(counted) + (int)strtol("38", NULL, 10);
}
