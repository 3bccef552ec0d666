// What the programs beside this file call. Every function mixes its arguments so that a misplaced
// one shows.
#include <errno.h>
#include <pthread.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

// Travels in floating-point registers: three on 64-bit ARM, but two on x86-64 Linux, where x and y
// share one.
typedef struct {
  float x, y, z;
} Vector;
typedef struct {
  double a, b;
} Range;
// On x86-64 Linux this takes one integer and one floating-point register, on 64-bit ARM two
// integer registers.
typedef struct {
  int64_t count;
  double ratio;
} Mixed;
// With 24 bytes this is too big for registers and is passed through memory.
typedef struct {
  int32_t id;
  float weight;
  int64_t size;
  double factor;
} Large;
typedef struct {
  int8_t a, b, c;
} Small;
typedef struct {
  const char* name;
  // On 64-bit systems four bytes of padding follow, so that note starts at offset 16.
  int32_t age;
  const char* note;
} Person;
typedef struct {
  int16_t cells[3];
  // Starts at offset 6 right behind the cells; one byte of padding makes the whole 10 bytes long.
  Small small;
} Nested;

int64_t many_integers(int64_t a, int32_t b, int16_t c, int8_t d, uint8_t e, uint16_t f, uint32_t g,
                      int64_t h, int32_t i) {
  // The cast keeps 7 * g from wrapping at 32 bits: a g of 1,000,000,000 must add 7,000,000,000.
  return a + 2 * b + 3 * c + 4 * d + 5 * e + 6 * f + 7 * (int64_t)g + 8 * h + 9 * i;
}
double many_floats(double a, float b, double c, float d, double e, float f, double g, float h,
                   double i, float j) {
  // Ten values exceed the eight floating-point argument registers of x86-64 Linux and 64-bit ARM,
  // so the last two go on the stack.
  return a + 2 * b + 3 * c + 4 * d + 5 * e + 6 * f + 7 * g + 8 * h + 9 * i + 10 * j;
}
double alternating(int32_t a, double b, int64_t c, float d, Mixed e, Vector f, uint8_t g, Large h,
                   double i) {
  return a + b * 2 + c * 3 + d * 4 + e.count * 5 + e.ratio * 6 + f.x * 7 + f.y * 8 + f.z * 9 +
         g * 10 + h.id * 11 + h.weight * 12 + h.size * 13 + h.factor * 14 + i * 15;
}
// The integer registers are used up in the middle of the structure.
int64_t split(int64_t a, int64_t b, int64_t c, int64_t d, int64_t e, Mixed f, int64_t g, Nested h) {
  return a + b + c + d + e + f.count * 10 + (int64_t)f.ratio + g * 100 + h.cells[2] * 1000 +
         h.small.b * 10000;
}

Vector scale(Vector v, float by) { return (Vector){v.x * by, v.y * by, v.z * by}; }
Range order(double a, double b) { return a < b ? (Range){a, b} : (Range){b, a}; }
Mixed mix(double ratio, int64_t count) { return (Mixed){count + 1, ratio * 2}; }
// Changes its own copy; the caller sees the new values only in the result.
Large grow(Large l, int64_t by) {
  l.id++;
  l.weight *= 2;
  l.size += by;
  l.factor /= 2;
  return l;
}
// Turns 1, 2, 3 into 3, 1, 2.
Small turn(Small s) { return (Small){s.c, s.a, s.b}; }
Nested nest(int16_t first) { return (Nested){{first, first + 1, first + 2}, {1, 2, 3}}; }

int32_t describe(const Person* person, char* unused) {
  // The name must not be null, but note and unused may be: age 30, name "Ada" and two nulls give
  // 30 + 3 + 1000 + 10000 = 11033.
  return person->age + (int32_t)strlen(person->name) + (person->note == NULL ? 1000 : 0) +
         (unused == NULL ? 10000 : 0);
}
int32_t age_of(Person person) { return person.age * (int32_t)strlen(person.name); }
// The result points into the argument.
const char* behind(const char* text, char mark) { return strchr(text, mark); }
void negate(int32_t* values, uint64_t count) {
  for (uint64_t i = 0; i < count; i++) values[i] = -values[i];
}

int64_t join_words(const intptr_t* list, const intptr_t* array) {
  return list[0] * 1000 + list[1] * 100 + array[0] * 10 + array[1];
}

// What C keeps in another way than the program, in all places where it may stand.
typedef struct {
  // After raise_sizes this points to a string constant, which must be neither freed nor written.
  const char* label;
  Range* range;
  // Both sizes and marks need at least as many elements as the count given to raise_sizes.
  int64_t* sizes;
  Small* marks;
  uintptr_t code;
  double weight;
} Parcel;
// Static because its address leaves through the parcel; all parcels that receive it share it.
static Range spare = {0.25, 0.5};
// Calls back in between, so that the program may add elements.
double raise_sizes(Parcel* parcel, int32_t count, void (*notify)(int32_t code)) {
  double sum = strlen(parcel->label) + parcel->code + parcel->weight;
  if (parcel->range != NULL) sum += parcel->range->b;
  for (int32_t i = 0; i < count; i++) {
    notify(i);
    // Both arrays are read through the parcel after each notify, so one that the callback replaced
    // is found at its new address.
    sum += parcel->sizes[i] + parcel->marks[i].c;
    parcel->sizes[i] += 10;
    parcel->marks[i].c++;
  }
  // Tests the code before it is raised below: 3 gives "odd" and leaves 4.
  parcel->label = parcel->code % 2 ? "odd" : "even";
  // Covers three cases: null becomes the spare range, a range with a below 1 becomes null, and any
  // other stays with a set to 0. A parcel that got spare thus has null again after the next call,
  // if nobody changes it.
  if (parcel->range == NULL) {
    parcel->range = &spare;
  } else if (parcel->range->a < 1) {
    parcel->range = NULL;
  } else {
    parcel->range->a = 0;
  }
  parcel->code++;
  parcel->weight *= 2;
  return sum;
}
// Turns 10, 20 into 20, 9.
void swap_words(uintptr_t* words) {
  uintptr_t first = words[0];
  words[0] = words[1];
  words[1] = first - 1;
}

// Rounds toward zero: -7 and 2 return -3 with rest -1 and exact -3.5. b must not be 0.
int32_t divide(int32_t a, int32_t b, int32_t* rest, double* exact) {
  *rest = a % b;
  *exact = (double)a / b;
  return a / b;
}
void advance(int64_t* counter, Mixed* mixed) {
  *counter += 5;
  mixed->count *= 3;
}
int32_t fill(int32_t start, int32_t* values, int64_t count) {
  for (int64_t i = 0; i < count; i++) values[i] = start + (int32_t)i;
  return (int32_t)count;
}

typedef double (*Fold)(double so_far, int32_t item, const char* text);
double fold(const int32_t* items, int64_t count, Fold step) {
  // Returned unchanged when there are no items.
  double result = 0.5;
  for (int64_t i = 0; i < count; i++) result = step(result, items[i], i % 2 ? "odd" : "even");
  return result;
}
typedef int8_t (*Sign)(int16_t value);
// The small result is widened with its sign, so -1 gives -1000.
int64_t apply(Sign sign, int16_t value) { return (int64_t)sign(value) * 1000; }
// Structures that go to callbacks and come back, whole in registers, in part or in memory.
typedef struct {
  int64_t a, b;
} Pair;
// A turn that works like scale returns 0.5, 1, 2, which gives 50 + 10 + 2 = 62.
double call_turn(Vector (*turn)(Vector vector, float by)) {
  Vector v = turn((Vector){1, 2, 4}, 0.5f);
  return v.x * 100 + v.y * 10 + v.z;
}
double call_widen(Large (*widen)(Large value, Pair pair)) {
  Large l = widen((Large){1, 1.5f, 100, 8}, (Pair){10, 2});
  return l.id * 1000 + l.weight * 100 + l.size + l.factor / 100;
}
// On x86-64 Linux five numbers leave one integer register, too few for the pair. It goes to the
// stack whole, and the 8 behind it still takes that register.
int64_t call_pick(Small (*pick)(int64_t, int64_t, int64_t, int64_t, int64_t, Pair, int64_t)) {
  Small s = pick(1, 2, 3, 4, 5, (Pair){6, 7}, 8);
  return s.a * 10000 + s.b * 100 + s.c;
}
// Four doubles fit in registers on 64-bit ARM, but go through memory on x86-64 Linux.
typedef struct {
  double x, y, width, height;
} Box;
double call_tip(Box (*tip)(Box box, double by)) {
  Box b = tip((Box){1, 2, 3, 4}, 0.5);
  return b.x * 1000 + b.y * 100 + b.width * 10 + b.height;
}
int32_t call_visit(int32_t (*visit)(const void* parent, int32_t id)) {
  // Only its address matters, as a parent that is not null.
  static char root;
  return visit(NULL, 1) * 10 + visit(&root, 2);
}
typedef struct {
  int64_t cells[80];
} Block;
// Reads the last 8 of 640 bytes, which are right only if the whole block was copied.
int64_t last(int32_t first, Block block) { return first + block.cells[79]; }
typedef struct {
  int64_t cells[9000];
} Sheet;
// The other 8,999 cells become zero; the caller provides the 72,000 bytes for the result.
Sheet new_sheet(int64_t first) { return (Sheet){{first}}; }
typedef void (*Notify)(int32_t code);
// Holds one callback, which must stay callable until another keep replaces it.
static Notify kept;
void keep(Notify notify) { kept = notify; }
void fire(int32_t code) {
  if (kept != NULL) kept(code);
}

typedef struct Counter Counter;
typedef struct {
  int64_t (*add)(Counter*, int64_t);
  void (*where)(Counter*, float, Vector*);
} Table;
// Functions are reached through the table, and each takes the counter itself as first argument.
struct Counter {
  const Table* table;
  int64_t total;
};
static int64_t add(Counter* c, int64_t by) { return c->total += by; }
static void where(Counter* c, float x, Vector* place) { *place = (Vector){x, (float)c->total, 1}; }
static const Table table = {add, where};
Counter* new_counter(int64_t start) {
  Counter* c = malloc(sizeof(Counter));
  *c = (Counter){&table, start};
  return c;
}
uint16_t first_unit(const uint16_t* text) { return text[0]; }

static int64_t twice(int64_t n) { return 2 * n; }
static int64_t thrice(int64_t n) { return 3 * n; }
// The caller must cast the result to a function from int64_t to int64_t; an unknown name gives
// null.
void* find(const char* name) {
  return strcmp(name, "twice") == 0    ? (void*)twice
         : strcmp(name, "thrice") == 0 ? (void*)thrice
                                       : NULL;
}
void* find_for(Counter* counter, const char* name) {
  return counter->total > 0 ? find(name) : NULL;
}

// Needs what the C library keeps for each thread.
int64_t count_up(int64_t n) {
  static _Thread_local int64_t own;
  own = 0;
  for (int i = 0; i < 500; i++) {
    // The cast comes before the remainder, so even a negative product gives a block of 16 to 3015
    // bytes.
    char* text = malloc(16 + (size_t)(i * n) % 3000);
    sprintf(text, "%d", i);
    own += strtol(text, NULL, 10);
    free(text);
  }
  // strtol sets errno on overflow but does not clear it on success, so an old value would mislead
  // the test.
  errno = 0;
  strtol("99999999999999999999", NULL, 10);
  return own + (errno == ERANGE ? n : 0);
}

// Calls back from threads of its own.

typedef int32_t (*Tick)(int32_t number, const char* text);

// Set before the threads start and shared by all four, so a second start has to wait for
// end_ticking.
static Tick tick;
static pthread_t tickers[4];

static void* run_ticker(void* first) {
  int64_t sum = 0;
  // The pointer carries a plain number: the third thread starts at 2000 and ticks up to 2499.
  for (int i = 0; i < 500; i++) sum += tick((int32_t)(intptr_t)first + i, "tick");
  return (void*)(intptr_t)sum;
}

void start_ticking(Tick function) {
  tick = function;
  for (int i = 0; i < 4; i++)
    pthread_create(&tickers[i], 0, run_ticker, (void*)(intptr_t)(i * 1000));
}

int64_t end_ticking(void);
// Waits for the threads that call back.
int64_t tick_at_once(Tick function) {
  start_ticking(function);
  return end_ticking();
}

// Call it once after each start_ticking, as a thread can be joined only once. If tick returns its
// number, the sum is 3,499,000.
int64_t end_ticking(void) {
  int64_t sum = 0;
  for (int i = 0; i < 4; i++) {
    void* result;
    pthread_join(tickers[i], &result);
    sum += (int64_t)(intptr_t)result;
  }
  return sum;
}

typedef int32_t (*Compare)(int32_t a, int32_t b);
void sort_numbers(int32_t* numbers, int64_t count, Compare compare) {
  for (int64_t i = 1; i < count; i++) {
    // Sinks each number until its left neighbour is not greater, so equal numbers keep their
    // order. Fewer than two numbers cause no call of compare.
    for (int64_t k = i; k > 0 && compare(numbers[k - 1], numbers[k]) > 0; k--) {
      int32_t number = numbers[k];
      numbers[k] = numbers[k - 1];
      numbers[k - 1] = number;
    }
  }
}

// One thread waits for the bell that another one rings, but not for ever.
static volatile int bell;
void ring(void) { bell = 1; }
int64_t listen_for_bell(void) {
  // Gives up after 10,000 sleeps of a millisecond, at least ten seconds in all.
  for (int i = 0; i < 10000 && !bell; i++) usleep(1000);
  // Reads and clears the bell in one step, so the next call waits for a new ring; 0 means none
  // came.
  return __atomic_exchange_n(&bell, 0, __ATOMIC_SEQ_CST);
}

void leave(int32_t code) { exit(code); }

// Leaves on a thread of its own, while the program goes on.
static void* leave_later(void* code) {
  usleep(50000);
  exit((int)(intptr_t)code);
}
void leave_beside(int32_t code, Tick unused) {
  pthread_t thread;
  // The code travels inside the pointer, since a local's address would be invalid once this
  // function returns.
  pthread_create(&thread, 0, leave_later, (void*)(intptr_t)code);
}
