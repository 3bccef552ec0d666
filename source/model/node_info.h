#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "frontend/syntax_tree.h"
#include "support/map.h"
#include "support/run_pool.h"
#include "support/table.h"
#include "support/text.h"

namespace rung {

enum class Builtin : uint8_t;  // model/builtins.h
struct Declaration;
struct Function;
struct Local;
struct Member;
struct Type;

/// What a node denotes, and which facts are recorded with it. A fact in brackets is the node's
/// `type`, which every typed node has.
enum class NodeResolution : uint8_t {
  None,              // a plain computed value
  Local,             // local
  Receiver,          // self [value type of the record]
  Type,              // otherType: the denoted type
  Declaration,       // declaration
  Field,             // member. Also a tuple element with a constant index
  Constant,          // constant
  FunctionCall,      // function; declaration: its owner. Also operators that are functions
  InterfaceCall,     // function; declaration: its owner
  ConstructorCall,   // declaration, whose `init` runs
  StructValue,       // declaration without `init`
  Conversion,        // otherType: the target type
  BuiltinFunction,   // builtin
  BuiltinMethod,     // builtin
  ForeignCall,       // function; declaration: the foreign block
  NewList,           // [list type]
  NewMap,            // [map type]
  NewPool,           // [pool type]
  NewChannel,        // [channel type]. An argument is the capacity
  EmptyNullable,     // [nullable type]
  LibraryAvailable,  // C.available(). declaration: the foreign block
  Success,           // success(value) [outcome type]
  Failure,           // failure("text") [outcome type]
  LibraryResolve,    // C.resolve(). declaration: the foreign block
  NewSharedCell,     // shared(value) [type of the shared cell]
  Last = NewSharedCell
};

enum class ConstantTag : uint8_t { None, Integer, Float, String, Bool, Character };

/// A value that is known at compile time.
struct ConstantValue {
  ConstantTag tag = ConstantTag::None;
  /// An integer literal of 2^63 or more that is not (yet) known to be unsigned: only its negation
  /// may be a signed number.
  bool isOutOfRange = false;
  Text text{};
  Id<Type> type{};
  int64_t value = 0;  // Integer: 64 bits, read as `type` says; Bool: 0 or 1; Character: code point
  double floating = 0;

  explicit operator bool() const { return tag != ConstantTag::None; }
};

/// What the source of a "for" statement is; the names of the loop get these values.
enum class IterationKind : uint8_t {
  None,          // the source was wrong
  Range,         // range(...). otherType: the type of the numbers
  List,          // elements
  Array,         // elements
  String,        // characters
  Map,           // keys
  Enumeration,   // values. declaration
  IndexedList,   // list.indexed(): int, element
  IndexedArray,  // array.indexed(): int, element
  MapEntries,    // map.entries(): key, value
  Pool,          // objects
};

/// What the source of a parallel loop is.
enum class ParallelSource : uint8_t { None, Range, List, Array, Pool, Chunks, Groups };

enum class NodeFact : uint8_t {
  ReceiverIsPlace = 1,       // function call on a record that is a place, or was just made
  StaticCall = 2,            // call through a type name: Tools.square(3)
  WithoutValue = 4,          // p = Point, which declares a local without a value
  ReinterpretedLiteral = 8,  // i8(0xff): the literal's bits are read as a signed number
  DestructuresPairs = 16,    // "for a, b in list" whose elements are tuples of two
  ReadOnlyAddress = 32,      // &self.field, &list[0] where the reference is only read
  IndexedSource = 64,        // parallel loop over list.indexed()
};

/// What the checker knows about the syntax node of the same index.
struct NodeInfo {
  NodeResolution resolution = NodeResolution::None;
  uint8_t facts = 0;  // NodeFact bits, read with hasNodeFact
  Builtin builtin{};
  uint8_t iteration = 0;  // IterationKind of a "for", ParallelSource of a parallel loop
  Id<Type> type{};
  Id<Type> otherType{};  // see NodeResolution; element type of a "for", subject type of a "match"
  Id<Local> local{};     // also the name bound by "if" and "while", first variable of a "for"
  Id<Local> secondLocal{};  // second variable of a "for"
  Id<Declaration> declaration{};
  Id<Member> member{};
  Id<Function> function{};
  Id<ConstantValue> constant{};
  /// Calls: the value given for each parameter, none for the default or an output parameter. For
  /// foreign structs the value of each member.
  Run<Id<SyntaxNode>> arguments{};
};

struct NodeInfoTable {
  Column<SyntaxNode, NodeInfo> nodes;
  Table<ConstantValue> constants;  // of nodes and of members
  RunPool<Id<SyntaxNode>> arguments;
  Map<Id<SyntaxNode>, std::vector<Id<Local>>> blockLocals;  // the locals that a block declares

  NodeInfo& operator[](Id<SyntaxNode> node) { return nodes[node]; }
  const NodeInfo& operator[](Id<SyntaxNode> node) const { return nodes[node]; }
};

inline bool hasNodeFact(const NodeInfo& info, NodeFact fact) {
  return (info.facts & uint8_t(fact)) != 0;
}
inline void setNodeFact(NodeInfo& info, NodeFact fact) { info.facts |= uint8_t(fact); }

}  // namespace rung
