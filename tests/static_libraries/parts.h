// What the two halves of the library share.
#include <stdio.h>

extern int limit;           // common here, 5 there
extern char room[];         // common: 16 bytes here, 4096 there
extern int hook(void);      // weak in both halves but for the strong one of the second
extern int counted;
int other_half(void);
void fill_room(void);
int is_release(void (*function)(void *));
FILE *error_stream(void);
