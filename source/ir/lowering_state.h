#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "ir/ir_program.h"
#include "model/compilation_context.h"

namespace rung {

/// Locals of this name have static storage, one place for each size. Only the receivers of calls
/// that never use them get it. No source text can spell it.
constexpr std::string_view scratchLocalName = "$scratch";
constexpr std::string_view receiverName = "self";

/// The value of an expression. A temporary holds a reference of its own: whoever takes the value
/// stores it, hands it on or releases it. Any other value belongs to a variable, an object or a
/// constant and is only read, until something else runs that could change its owner.
struct IrValue {
  Id<IrLocal> local{};  // none: no value
  bool isTemporary = false;

  explicit operator bool() const { return bool(local); }
};

constexpr IrValue borrowed(Id<IrLocal> local) { return {local, false}; }
constexpr IrValue temporary(Id<IrLocal> local) { return {local, true}; }

enum class IrFrameKind : uint8_t {
  Scope,      // a block with its variables
  HeldValue,  // what a loop or match works on
  Loop,
};

/// An open construct, and what leaving it early has to release.
struct IrFrame {
  IrFrameKind kind = IrFrameKind::Scope;
  Id<SyntaxNode> scope{};      // Scope
  Id<IrLocal> held{};          // HeldValue
  int32_t breakBlock = -1;     // Loop
  int32_t continueBlock = -1;  // Loop
};

enum class IrPlaceKind : uint8_t {
  InLocal,    // the value is in `local`
  AtAddress,  // `local` holds the address
  InObject,   // field `field` of the object in `local`
  InParent,   // field `field` of the record at `parent`
  Element,    // element `index` of the container at `parent`
};

/// Storage that is read or written: a variable, a field, an element, what a reference leads to.
/// Its address is made late, because what is evaluated in between may move it.
struct IrPlace {
  IrPlaceKind kind = IrPlaceKind::InLocal;
  Id<IrLocal> local{};
  int32_t field = -1;  // -1: the whole record in a counted object
  Id<IrPlace> parent{};
  Id<IrLocal> index{};
  Id<Type> type{};
  Id<Type> containerType{};
};

/// A nested body whose entry retains can go when it calls nothing that releases.
struct NestedBodyRetains {
  Id<IrFunction> function{};
  Set<Id<IrNode>> nodes;
  Set<Id<IrLocal>> locals;
};

/// A parallel loop whose worker has no body yet.
struct PendingWorker {
  Id<IrFunction> function{};
  Id<TaskLoop> loop{};
  Id<Declaration> declaration{};
  std::vector<Id<Local>> captured;  // behind the values that every loop of this source has
  int32_t receiverCapture = -1;
  bool receiverIsAddress = false;
};

struct LoweringState {
  CompilationContext& context;
  IrProgram& program;
  bool buildLibrary = false;
  /// Every handler of the program's own events is known, so calls of events that have none
  /// vanish and those that have one are direct.
  bool handlersAreKnown = false;
  std::string rootDirectory{};  // of files that foreign blocks name

  Map<Id<Declaration>, Id<IrFunction>> valueConstructors{};
  Map<Id<Declaration>, Id<IrFunction>> allocatingConstructors{};
  Map<Id<Declaration>, Id<IrFunction>> poolConstructors{};
  // Records whose constructors still need their bodies, in the order of the first use.
  std::vector<Id<Declaration>> pendingAllocatingConstructors{};
  std::vector<Id<Declaration>> pendingPoolConstructors{};
  Map<Id<Declaration>, Id<ForeignLibrary>> libraries{};
  Map<Id<Function>, Id<DeclaredFunction>> declaredFunctions{};
  Map<Id<Function>, Id<IrFunction>> taskFunctions{};
  Map<Id<NestedBody>, Id<IrFunction>> nestedBodies{};
  Map<Id<Declaration>, std::vector<Id<NestedBody>>> bodiesOfRecord{};
  std::vector<NestedBodyRetains> nestedBodyRetains{};
  std::vector<PendingWorker> pendingWorkers{};

  // The function that is being lowered.
  Id<IrFunction> function{};
  int32_t block = 0;
  Id<Function> sourceFunction{};  // gives the result type of return statements
  Id<Declaration> declaration{};
  Id<IrLocal> receiver{};
  bool receiverIsAddress = false;
  std::vector<IrFrame> frames{};
  std::vector<Id<Local>> variables{};      // that have got their IR locals here
  std::vector<Id<IrLocal>> ownedLocals{};  // released at every return
  /// Released at the end of the statement, or down to a mark.
  std::vector<Id<IrLocal>> statementTemporaries{};
  /// Temporaries that wait while more of their expression is evaluated; only a task that ends in
  /// between releases them from here.
  std::vector<Id<IrLocal>> pinned{};
  /// In a task that belongs to an object: the object. The task holds it except while it waits.
  Id<IrLocal> taskObject{};
  /// The object that the function makes. When the task ends before it is made, its `destroy` must
  /// not run. None for objects that are made without a wait or have no `destroy`.
  Id<IrLocal> unfinishedObject{};
  Map<Id<SyntaxNode>, IrValue> replacedValues{};  // nodes whose value is known already
  Map<Id<Local>, Id<IrLocal>> addressOfLocal{};   // variables that live behind an address
  Id<TaskLoop> taskLoop{};
  Table<IrPlace> places{};
};

inline const SyntaxNode& syntaxOf(const LoweringState& state, Id<SyntaxNode> node) {
  return state.context.tree.nodes[node];
}
inline const NodeInfo& infoOf(const LoweringState& state, Id<SyntaxNode> node) {
  return state.context.nodeInfo[node];
}

}  // namespace rung
