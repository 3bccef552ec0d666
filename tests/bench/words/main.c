/*
 * Generates a text of 400,000 words and counts its words ten times in a hash table that the
 * functions share through slots, slotCount and entryCount. The table must be allocated before the
 * first call of count, which grows it when needed. At the end main walks the chains for the
 * highest count and the total number of letters.
 */
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

struct entry {
  struct entry *next;
  uint64_t hash;
  long count;
  size_t length;
  /* Has no ending zero; length tells where the word stops. */
  char word[];
};

static struct entry **slots;
static size_t slotCount = 16, entryCount;

static void grow(void) {
  struct entry **old = slots;
  size_t oldCount = slotCount;
  slotCount *= 2;
  slots = calloc(slotCount, sizeof *slots);
  for (size_t i = 0; i < oldCount; i++) {
    for (struct entry *entry = old[i], *next; entry; entry = next) {
      next = entry->next;
      struct entry **slot = &slots[entry->hash & (slotCount - 1)];
      entry->next = *slot;
      *slot = entry;
    }
  }
  free(old);
}

static void count(const char *word, size_t length) {
  uint64_t hash = 0xcbf29ce484222325;
  for (size_t i = 0; i < length; i++) hash = (hash ^ (uint8_t)word[i]) * 0x100000001b3;
  struct entry *entry = slots[hash & (slotCount - 1)];
  while (entry && (entry->hash != hash || entry->length != length || memcmp(entry->word, word, length))) {
    entry = entry->next;
  }
  if (!entry) {
    if (++entryCount > slotCount) grow();
    entry = malloc(sizeof *entry + length);
    *entry = (struct entry){slots[hash & (slotCount - 1)], hash, 0, length};
    memcpy(entry->word, word, length);
    slots[hash & (slotCount - 1)] = entry;
  }
  entry->count++;
}

static char *makeText(int words) {
  size_t length = 0, room = 16;
  char *text = malloc(room);
  long seed = 1;
  for (int i = 0; i < words; i++) {
    seed = (seed * 1103515245 + 12345) % 2147483648;
    long number = seed / 65536 % 5000;
    /* Squaring favours small numbers: 100 becomes 2 and 4999 becomes 4998. Numbers up to 70 become
       0 and give an empty word. */
    number = number * number / 5000;
    /* At most four letters, a separator and the final zero are needed, so 16 bytes suffice. */
    if (length + 16 > room) text = realloc(text, room *= 2);
    /* Writes digits in base 12, lowest first: 25 becomes "ta". */
    for (; number > 0; number /= 12) text[length++] = "etaoinshrdlu"[number % 12];
    text[length++] = i % 10 == 9 ? '\n' : ' ';
  }
  text[length] = 0;
  return text;
}

int main(void) {
  char *text = makeText(400000);
  slots = calloc(slotCount, sizeof *slots);
  for (int round = 0; round < 10; round++) {
    for (const char *word = text;; word++) {
      size_t length = strcspn(word, " \n");
      count(word, length);
      word += length;
      /* Tested before the loop steps over the separator, so word never passes the final zero. */
      if (!*word) break;
    }
  }
  long most = 0, total = 0;
  for (size_t i = 0; i < slotCount; i++) {
    for (struct entry *entry = slots[i]; entry; entry = entry->next) {
      total += entry->count * (long)entry->length;
      if (entry->count > most) most = entry->count;
    }
  }
  printf("%zu %ld %ld\n", entryCount, most, total);
}
