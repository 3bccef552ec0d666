// Without headers, so that compilers for both kinds of Windows objects take it.
typedef unsigned long long size_t;
void *malloc(size_t);
size_t strlen(const char *);
void *memset(void *, int, size_t);
void *memcpy(void *, const void *, size_t);
void qsort(void *, size_t, size_t, int (*)(const void *, const void *));
__declspec(dllimport) unsigned long GetTickCount(void);

#ifdef THREAD_LOCAL
__thread int per_thread = 4;
// Each thread adds to its own copy: from 4, sum(3) gives 7, then 10.
int sum(int n) { return per_thread += n; }
#elif defined CONSTRUCTOR
static int value;
// Runs before main; without it value would still be 0.
__attribute__((constructor)) static void prepare(void) { value = 4; }
int sum(int n) { return value + n; }
#else
static int table[4] = {1, 2, 3, 4};
static struct { char bytes[64]; } __attribute__((aligned(64))) wide = {{5}};

static char page[64] __attribute__((aligned(8192)));
char shared[64] __attribute__((aligned(2048)));

int hook(int) __attribute__((weak));
int hook(int n) { return n + 1; }
int absent(void) __attribute__((weak));

// With the hook above, n = 2 gives 3 + 10 * 2 = 23.
int sum(int n) {
  int result = hook(n);
  for (int i = 0; i < 4; i++) result += table[i] * n;
  return result;
}
// A weak function left undefined has a null address, so it must be tested before the call.
int optional(void) { return absent ? absent() : 42; }
int aligned(void) {
  return ((size_t)&wide & 63) + ((size_t)page & 8191) + ((size_t)shared & 2047) == 0 &&
         wide.bytes[0] == 5;
}
#ifdef _MSC_VER
int _setjmp(void *);
#define SET_JUMP(place) _setjmp(place)
#else
int _setjmp(void *, void *) __attribute__((returns_twice));
#define SET_JUMP(place) _setjmp(place, __builtin_frame_address(0))
#endif
void longjmp(void *, int);
static char place[256] __attribute__((aligned(16)));

// Depth must be 0 to 99, as it indexes room.
__attribute__((noinline)) static void leave(int depth) {
  volatile char room[100];
  room[depth] = 1;
  if (depth == 0) longjmp(place, 7);
  leave(depth - 1);
  // Work after the call keeps it from being a tail call, so every level holds a frame for longjmp
  // to cross.
  room[0]++;
}
// SET_JUMP returns twice: first 0, which starts the descent, then the 7 from longjmp.
int jumps(int depth) {
  int result = SET_JUMP(place);
  if (result == 0) leave(depth);
  return result;
}
// The frame exceeds a 4096-byte page, so its stack must be probed on entry; n = 3 gives 6.
int large(int n) {
  volatile char room[20000];
  memset((char *)room, n, sizeof room);
  return room[n] + room[19999];
}
int ticks(void) { return GetTickCount() != 0; }
// The extra byte holds the terminating zero; the caller owns the result.
char *copy(const char *text) {
  size_t size = strlen(text) + 1;
  return memcpy(malloc(size), text, size);
}
static int compare(const void *a, const void *b) { return *(const int *)a - *(const int *)b; }
int smallest(int n) {
  int values[] = {5, n, 9};
  qsort(values, 3, sizeof(int), compare);
  return values[0];
}
#endif
