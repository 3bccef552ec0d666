/*
 * Builds a long text piece by piece, splits it at the commas, and adds up text lengths and numbers
 * of parts over 60 rounds.
 */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

struct text {
  char *bytes;
  size_t length, room;
};

static void append(struct text *text, const char *part, size_t length) {
  if (text->length + length > text->room) {
    // Doubling what is needed keeps reallocations rare: the first 5 bytes reserve 10.
    text->room = (text->length + length) * 2;
    text->bytes = realloc(text->bytes, text->room);
  }
  memcpy(text->bytes + text->length, part, length);
  text->length += length;
}

struct part {
  const char *bytes;
  size_t length;
};

/// The parts stay where they are in the text.
static size_t split(const struct text *text, char separator, struct part **result) {
  size_t count = 0, room = 16;
  struct part *parts = malloc(room * sizeof *parts);
  const char *at = text->bytes, *end = at + text->length;
  while (1) {
    const char *next = memchr(at, separator, end - at);
    if (count == room) parts = realloc(parts, (room *= 2) * sizeof *parts);
    // Parts point into the text, so they become invalid when an append moves its bytes or when
    // they are freed.
    parts[count++] = (struct part){at, (next ? next : end) - at};
    if (!next) break;
    at = next + 1;
  }
  *result = parts;
  return count;
}

int main(void) {
  size_t total = 0;
  for (int round = 0; round < 60; round++) {
    struct text text = {0};
    for (int i = 0; i < 100000; i++) {
      char number[16];
      append(&text, "item ", 5);
      // The argument is computed before the call, so the digits are in place when append copies
      // them.
      append(&text, number, sprintf(number, "%d", i + round));
      append(&text, ",", 1);
    }
    struct part *parts;
    total += text.length + split(&text, ',', &parts);
    free(parts);
    free(text.bytes);
  }
  printf("%zu\n", total);
}
