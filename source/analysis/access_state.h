#pragma once

#include <string>
#include <vector>

#include "check/checker_state.h"

namespace rung {

/// What a value may hold. The lists are sorted.
struct AccessSummary {
  std::vector<Id<Declaration>> held;          // records whose objects the value may be or contain
  std::vector<Id<Declaration>> fieldSources;  // records from whose fields it was read
  uint64_t parameters = 0;                    // parameters of the function that it may come from
  bool isOpaque = false;                      // nothing is known
};

inline constexpr size_t countedParameters = 64;  // further ones are opaque

/// Where a value is stored: in a field of a record, or where any record whose fields can hold the
/// interface type may get it from.
struct StoreTarget {
  Id<Declaration> record{};
  Id<Type> heldType{};

  friend bool operator==(const StoreTarget&, const StoreTarget&) = default;
};

inline uint64_t hashKey(const StoreTarget& target) {
  return hashKeys(target.record, target.heldType);
}

/// A value that goes to a target, or as an argument to all that the parameter goes to.
struct StoreCheck {
  Id<Function> function{};
  Id<SyntaxNode> value{};
  AccessSummary summary;
  StoreTarget target{};
  Id<Parameter> parameter{};
  Id<Declaration> writtenRecord{};  // the one whose collection stands in the text
};

struct AccessState {
  explicit AccessState(CheckerState& checked) : checker(checked), context(checked.context) {}

  CheckerState& checker;
  CompilationContext& context;
  std::vector<Id<Declaration>> trackedRecords{};          // those of the program text
  Map<Id<Type>, std::vector<Id<Declaration>>> holders{};  // by interface type
  Map<Id<Declaration>, bool> holdsInterface{};            // tuples and foreign structs
  Map<Id<Function>, AccessSummary> results{};
  std::vector<StoreCheck> checks{};
  Map<std::string, Id<Declaration>> recordsByDescription{};  // when there are texts to read

  // The function that is being walked, or whose result is being found.
  Id<Function> function{};
  Map<Id<Local>, AccessSummary> locals{};
  bool hasLocalGrown = false;
};

/// Whether anything is new in the target.
bool mergeAccessSummary(AccessSummary& target, const AccessSummary& source);

/// Records of the program, whose objects are counted; not those that the compiler makes.
bool isTrackedRecord(const CompilationContext& context, Id<Declaration> declaration);

// Which values can hold an interface value.

bool mayHoldInterface(AccessState& state, Id<Type> type);
/// The same, when what stands in collections does not count: it was checked on its way in.
bool mayHoldInterfaceElement(AccessState& state, Id<Type> type);

/// What an expression may hold.
AccessSummary summarizeValue(AccessState& state, Id<SyntaxNode> node);
/// What the result of a function may hold; its parameters are those of the function itself.
AccessSummary getFunctionAccessSummary(AccessState& state, Id<Function> function);

/// The object of a call object.name(...), or none.
Id<SyntaxNode> methodCallReceiver(const CompilationContext& context, Id<SyntaxNode> call);
Id<SyntaxNode> firstArgumentValue(const CompilationContext& context, Id<SyntaxNode> call);

/// Collects the checks of a function body.
void walkFunctionBody(AccessState& state, Id<Function> function);
/// Only finds what the locals of the current function may hold.
void summarizeLocals(AccessState& state);

/// The summary in the text that an earlier build left; opaque when there is none.
AccessSummary parseAccessSummary(const AccessState& state, Id<Function> function);

}  // namespace rung
