/*
 * Fills a chained hash map with 200,000 text keys, looks them up, removes them in two halves and
 * adds up what it finds, ten times over. Setting, reading and removing go through find, which
 * returns the link to an entry rather than the entry. The caller can therefore read, hang in or
 * unhook an entry through the same pointer.
 */
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

struct entry {
  struct entry *next;
  uint64_t hash;
  long value;
  char *key;
};

struct map {
  struct entry **slots;
  size_t slotCount, count;
};

static uint64_t hashOf(const char *key) {
  uint64_t hash = 0xcbf29ce484222325;
  for (; *key; key++) hash = (hash ^ (uint8_t)*key) * 0x100000001b3;
  return hash;
}

/// Where the entry hangs, or where a new one would.
static struct entry **find(struct map *map, const char *key, uint64_t hash) {
  // The mask replaces a remainder and needs a power of two; the map starts with 16 slots and only
  // doubles.
  struct entry **at = &map->slots[hash & (map->slotCount - 1)];
  while (*at && ((*at)->hash != hash || strcmp((*at)->key, key))) at = &(*at)->next;
  return at;
}

static void grow(struct map *map) {
  struct map larger = {calloc(map->slotCount * 2, sizeof(struct entry *)), map->slotCount * 2, map->count};
  for (size_t i = 0; i < map->slotCount; i++) {
    for (struct entry *entry = map->slots[i], *next; entry; entry = next) {
      // Kept first, because hanging the entry into its new chain overwrites its link.
      next = entry->next;
      struct entry **slot = &larger.slots[entry->hash & (larger.slotCount - 1)];
      entry->next = *slot;
      *slot = entry;
    }
  }
  free(map->slots);
  *map = larger;
}

static void set(struct map *map, const char *key, long value) {
  uint64_t hash = hashOf(key);
  struct entry **at = find(map, key, hash);
  if (!*at) {
    // The 17th key in 16 slots makes the map grow to 32.
    if (++map->count > map->slotCount) {
      grow(map);
      // The link found before lies in the old slots, which grow has freed.
      at = find(map, key, hash);
    }
    *at = malloc(sizeof **at);
    **at = (struct entry){0, hash, 0, strdup(key)};
  }
  (*at)->value = value;
}

static void discard(struct map *map, const char *key) {
  struct entry **at = find(map, key, hashOf(key)), *entry = *at;
  if (!entry) return;
  *at = entry->next;
  free(entry->key);
  free(entry);
  map->count--;
}

int main(void) {
  enum { count = 200000 };
  static char *keys[count];
  for (long i = 0; i < count; i++) {
    char key[40];
    // 1000003 is prime and larger than count, so no two keys are equal.
    sprintf(key, "customer %ld", i * 7919 % 1000003);
    keys[i] = strdup(key);
  }
  long total = 0;
  for (int turn = 0; turn < 10; turn++) {
    struct map accounts = {calloc(16, sizeof(struct entry *)), 16, 0};
    for (int i = 0; i < count; i++) set(&accounts, keys[i], (long)strlen(keys[i]));
    for (int round = 0; round < 3; round++) {
      // Needs no null check, as every key was set just before.
      for (int i = 0; i < count; i++) (*find(&accounts, keys[i], hashOf(keys[i])))->value += round;
    }
    for (int i = 0; i < count; i += 2) discard(&accounts, keys[i]);
    for (int i = 0; i < count; i++) {
      struct entry *entry = *find(&accounts, keys[i], hashOf(keys[i]));
      total += entry ? entry->value : 1;
    }
    for (int i = 1; i < count; i += 2) discard(&accounts, keys[i]);
    free(accounts.slots);
  }
  printf("%ld\n", total);
}
