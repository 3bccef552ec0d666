#pragma once

#include <cstdint>
#include <vector>

#include "model/compilation_context.h"

namespace rung {

/// A local that the code being checked can name.
struct VisibleLocal {
  Id<Local> local{};
  int32_t scopeDepth = 0;  // index of its scope in `CheckerPosition::scopes`
};

struct Scope {
  Id<SyntaxNode> marker{};  // the node whose locals these are, for `localsOfBlock`; or none
  std::vector<Id<Local>> locals;
  std::vector<std::pair<Text, VisibleLocal>> hidden;  // what names of this scope meant before
};

/// A "start:" or "on" block that is being checked.
struct OpenNestedBody {
  Id<NestedBody> body{};
  int32_t scopeDepth = 0;  // number of open scopes when it began
};

/// Where the checker is, and what it knows of the function there. A declaration or body that is
/// checked on demand gets a position of its own.
struct CheckerPosition {
  Id<Module> module{};
  Id<Declaration> lookupDeclaration{};  // names are looked up from here
  /// In a member that an extension block adds: the block's index among its module's items. -1
  /// elsewhere.
  int32_t extensionPosition = -1;
  Id<SourceFile> file{};  // its imports are visible

  Id<Function> function{};  // none outside bodies, where no local exists
  Id<Declaration> owner{};  // of the function
  bool isMethod = false;    // "self" may be used: not in public blocks
  bool isConstructor = false;
  bool isDestructor = false;
  int32_t loopDepth = 0;  // in the innermost nested body
  std::vector<Scope> scopes;
  Map<Text, VisibleLocal> visibleLocals;
  std::vector<Id<Local>> functionLocals;  // all that the function declared so far, no parameters
  std::vector<OpenNestedBody> nestedBodies;
};

/// A function call on a record value, for the check that functions which change their record are
/// only called on places.
struct ValueReceiverCall {
  Id<SyntaxNode> call{};
  Id<Function> function{};
  Id<Function> enclosingFunction{};
  bool isPlace = false;
  bool isPlainReceiver = false;          // the place is in "self" of a value record
  Id<Local> rootLocal{};                 // of the place
  Id<SyntaxNode> rejectedFieldAccess{};  // why it is no place
};

struct CheckerState {
  explicit CheckerState(CompilationContext& program) : context(program) {}

  CompilationContext& context;
  bool isLibraryBuild = false;
  CheckerPosition position;

  std::vector<ValueReceiverCall> valueReceiverCalls;
  std::vector<Id<Function>> checkedFunctions;  // in the order in which their checks ended
  Id<SyntaxNode> lastRejectedFieldAccess{};    // written by `analyzePlace`
  Set<Id<Function>> faultyOperators;           // reported already; each use would report again
  Set<Id<Declaration>> withoutConstructor;     // reported already, too
  Set<Id<SyntaxNode>> parallelOperands;        // being checked as the operand of "parallel"
  Set<Id<SyntaxNode>> receiverCalls;           // being checked as the receiver of a method call
};

/// Checks the whole program: every declaration, every function body, imports, the entry and the
/// spelling of names. Gives every node the facts that later phases read, and reports every mistake.
void checkProgram(CheckerState& state);

inline void setNodeType(CheckerState& state, Id<SyntaxNode> node, Id<Type> type) {
  state.context.nodeInfo[node].type = type;
}
inline void setNodeResolution(CheckerState& state, Id<SyntaxNode> node, NodeResolution resolution) {
  state.context.nodeInfo[node].resolution = resolution;
}
/// The node stands for a type.
void recordDenotedType(CheckerState& state, Id<SyntaxNode> node, Id<Type> type);
/// The node stands for a value that is known at compile time. Returns the type.
Id<Type> recordConstantValue(CheckerState& state, const ConstantValue& constant,
                             Id<SyntaxNode> node, Id<Type> type);

/// Moves the checker to a declaration, outside of any function, and returns where it was.
CheckerPosition enterCheckerPosition(CheckerState& state, Id<Declaration> declaration);
void restoreCheckerPosition(CheckerState& state, CheckerPosition saved);

}  // namespace rung
