/*
 * Builds a sum of ten terms 200,000 times, evaluates it through virtual calls and adds up the
 * results.
 */
#include <cstdio>
#include <memory>
#include <vector>

struct Expression {
  // Must be virtual, because the terms are deleted through pointers to this base type.
  virtual ~Expression() = default;
  virtual long value(long x) const = 0;
};

struct Constant : Expression {
  long number;
  explicit Constant(long number) : number(number) {}
  long value(long) const override { return number; }
};

struct Variable : Expression {
  long factor = 1;
  long value(long x) const override { return x * factor; }
};

struct Sum : Expression {
  std::vector<std::unique_ptr<Expression>> terms;
  long value(long x) const override {
    long sum = 0;
    for (const std::unique_ptr<Expression>& term : terms) sum += term->value(x);
    return sum;
  }
};

int main() {
  long total = 0;
  for (long round = 0; round < 200000; round++) {
    Sum sum;
    for (long i = 0; i < 10; i++) {
      if (i % 2 == 0) {
        sum.terms.push_back(std::make_unique<Constant>(i));
      } else {
        sum.terms.push_back(std::make_unique<Variable>());
      }
    }
    // The constants give 0 + 2 + 4 + 6 + 8 and the variables five times round: round 3 adds 35.
    total += sum.value(round);
  }
  std::printf("%ld\n", total);
}
