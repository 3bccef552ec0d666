#pragma once

#include <cstdint>
#include <vector>

#include "frontend/source_files.h"
#include "model/declarations.h"
#include "support/table.h"
#include "support/text.h"

namespace rung {

struct Declaration;
struct IrLocal;
struct Local;
struct Member;
struct Module;
struct NestedBody;
struct Parameter;
struct SyntaxNode;
struct Type;

/// A function or event of a declaration.
struct Function {
  Id<Declaration> owner{};
  Text name{};
  SourceLocation location{};
  Id<SyntaxNode> node{};
  std::vector<Id<Parameter>> parameters;
  Id<SyntaxNode> resultNode{};  // the written result type
  Id<SyntaxNode> bodyNode{};
  Text externalName{};     // foreign functions; derived from the name when none is written
  int32_t slotIndex = -1;  // "slot(index)" of foreign functions
  bool hasBody = false;
  bool isEvent = false;
  bool isAddedByExtension = false;  // written in an extension block of `module`
  bool mayLackBody = false;         // its body is in a cached unit
  // What the body holds, also when a cached unit has the code:
  bool usesNoReceiver = false;     // the body does without "self"
  bool hasNestedBody = false;      // a "start:" or "on" block, or "&self"
  bool startsTasks = false;        // a "start"
  Id<Module> module{};             // the module of the extension that wrote or completed it
  int32_t extensionPosition = -1;  // that block's index among its module's items

  // Written by the checker.
  Id<Type> resultType{};
  Id<Type> declaredResultType{};  // foreign functions: without registration and output parameters
  bool isResultKnown = false;   // final: returned values are checked against it. Set by the loader
                                // when a result is written
  bool keepsCallbacks = false;  // foreign functions: the result is a registration
  CheckState bodyState{};
  std::vector<Id<SyntaxNode>> returnValues;  // none for a bare return
  Id<Member> firstEventMember{};             // events: the first of their four hidden members
  std::vector<Id<NestedBody>> handlers;      // events: the "on" blocks attached to it
  bool isStartedAsTask = false;              // called by a "start" statement on the receiver
  Id<Declaration> resultRecord{};            // foreign functions with several results

  // Written by the analyses.
  bool writesReceiver = false;  // directly or through calls
  bool writesReceiverDirectly = false;
  bool lendsReceiver = false;  // to C, which may write there; directly or through calls
  bool mayChangeReceiver() const { return writesReceiver || lendsReceiver; }
  std::vector<Id<Function>> receiverCalls;  // what it calls on its receiver
  bool leaksReceiver = false;               // directly or through calls
  bool leaksReceiverDirectly = false;
  bool maySuspend = false;  // reaches a construct that lets other tasks run
  bool runsTasks = false;   // the same as `checkIr` sees it; only for units that are kept
};

struct Parameter {
  Id<Function> function{};
  Text name{};
  SourceLocation location{};
  Id<SyntaxNode> typeNode{};  // the type or default value behind "="

  // Written by the checker.
  Id<Type> type{};
  bool isRequired = false;      // declared by a type alone; always set in foreign blocks
  bool isOutput = false;        // out(T), inout(T)
  bool isPointer = false;       // pointer(T)
  bool takesArgument = false;   // inout(T), and out([T]), whose argument is the element count
  bool isElementCount = false;  // out([T])
  Id<Local> local{};

  bool isReadOnly = false;  // written by the analyses: no code of the function changes it
};

/// A local variable, parameter or temporary of a function.
struct Local {
  Text name{};
  SourceLocation location{};
  Id<Type> type{};
  bool isParameter = false;
  int32_t parameterPosition = -1;    // -2 for the parameters of an "on" block
  bool isWritten = false;            // a parameter that is changed through a place
  bool needsInitialisation = false;  // declared without a value
  bool isUsed = false;
  bool isReassigned = false;         // captured by value only when this is clear
  Id<Type> storageType{};            // of the shared storage of a captured local, else none
  bool isReadOnlyParameter = false;  // written by the analyses
  Id<IrLocal> irLocal{};             // written and read by the lowering
};

/// The block of a "start:" or "on" statement, which runs apart from the function that holds it.
struct NestedBody {
  Id<SyntaxNode> node{};
  Id<Declaration> declaration{};  // the record whose function holds the block
  Id<Function> function{};
  Id<Function> event{};                      // "on object.event"; none for "start:"
  std::vector<Id<Local>> captured;           // in the order of first use
  std::vector<Id<SyntaxNode>> captureNodes;  // the node of each first use
  Id<Local> ownLocal{};                      // "on object.event" with a local as object: that local
  std::vector<Id<Local>> parameterLocals;    // for each parameter of the event; none when left out
  Id<Member> hiddenMember{};                 // holds the handler of an "on" block
  Id<Type> environmentType{};                // the tuple of the captured values
  bool maySuspend = false;                   // written by the analyses

  bool isHandler() const { return bool(event); }
};

}  // namespace rung
