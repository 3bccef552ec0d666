// Exceptions on their way through several functions and objects.
struct Problem {
  int code;
  virtual int number() const { return code; }
};

struct Worse : Problem {
  int number() const override { return code * 2; }
};

struct Guard {
  int *count;
  ~Guard() { ++*count; }
};

static int ends;

template <typename Number>
Number descend(Number depth) {
  Guard guard{&ends};
  if (depth == 0) {
    Worse worse;
    worse.code = 21;
    throw worse;
  }
  return descend(depth - 1) + 1;
}

#ifdef FIRST
extern "C" int attempt(int depth);

extern "C" int part(int number) {
  try {
    if (number > 5) throw 'c';
    // With a fresh counter `attempt(5)` gives 4206. `part(6)` catches its own letter and adds 99.
    return attempt(number) + part(6);
  } catch (char letter) {
    return letter;
  }
}
#else
extern "C" int attempt(int depth) {
  try {
    return descend(depth);
  } catch (const Problem &problem) {
    // Worse doubles 21 to 42, and the depth + 1 guards have ended before this runs: a first call
    // with depth 5 gives 4200 + 6.
    return problem.number() * 100 + ends;
  }
}
#endif
