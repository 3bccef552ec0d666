#pragma once

#include <cstdint>
#include <vector>

#include "frontend/source_files.h"
#include "support/map.h"
#include "support/table.h"
#include "support/text.h"

namespace rung {

struct ConstantValue;
struct Function;
struct Member;
struct Module;
struct SyntaxNode;
struct Type;

enum class DeclarationKind : uint8_t {
  Enumeration,      // enum. As a type its name means i32
  Record,           // Name:, copied by assignment. Type: Struct, and Reference for &Name
  ReferenceRecord,  // a record that is only used through references; also boxes, parallel objects
                    // and shared cells, which have no node. Type: Reference
  Interface,        // interface. Type: Interface
  ForeignBlock,     // foreign, with functions and nested declarations. Has no type
  PublicBlock,      // public, the functions that a library build exports. Has no type
  Handle,           // handle, in a foreign block. Type: Handle
  Callback,         // callback, in a foreign block. Type: Interface
  ForeignStruct,    // Name: in a foreign block. Type: Struct
  ResultRecord,     // the several results of a foreign function. Type: Struct
  Tuple,            // made for each list of element types. Type: Struct
  Last = Tuple
};

/// A record of either form.
constexpr bool isRecordKind(DeclarationKind kind) {
  return kind == DeclarationKind::Record || kind == DeclarationKind::ReferenceRecord;
}

/// Declarations and function bodies are checked once, at their first use. A check that meets itself
/// finds `Running` and goes on with what is known so far.
enum class CheckState : uint8_t { Unchecked, Running, Checked };

/// How external names are made from the names of functions: get_size, getSize, GetSize.
enum class NamingStyle : uint8_t { Keep, Camel, Pascal };

struct EnumerationMember {
  Text name{};
  SourceLocation location{};
  Id<SyntaxNode> valueNode{};  // none when no value is written
  int64_t value = 0;           // written by the declaration check, as is the next one
  bool isValueKnown = false;
};

/// Finds the first entry of a name in a list that only grows; brought up to date by the lookups.
struct NameIndex {
  Map<Text, int32_t> positions;
  int32_t size = 0;
};

/// The options of a foreign or public block.
struct BlockOptions {
  Text tag{};     // first text in the parentheses: a library, or one of `builtin_names.h`
  Text prefix{};  // of external names
  NamingStyle naming = NamingStyle::Keep;
  bool utf16 = false;             // strings are passed as 16-bit characters
  bool systemConvention = false;  // convention = "system"
  bool optional = false;          // the program runs without the library
  bool threadSafe = false;
  Text resolver{};
  Text object{};
  Text module{};
  SourceLocation tagLocation{};
};

struct Declaration {
  DeclarationKind kind = DeclarationKind::Record;
  Text name{};
  SourceLocation location{};
  Id<SyntaxNode> node{};  // none for declarations that the compiler makes
  Id<Module> module{0};
  int32_t orderPosition = 0;  // index among the module's items; nested ones have their parent's
  Id<Declaration> parent{};
  int32_t memberPosition = 0;  // 1, 2, ... for nested declarations, 0 at top level

  std::vector<Id<Member>> members;
  std::vector<Id<Function>> functions;
  std::vector<Id<Function>> events;
  std::vector<Id<Declaration>> nested;
  std::vector<EnumerationMember> enumerationMembers;
  std::vector<Id<SyntaxNode>> interfaceNodes;  // written in parentheses after the name
  std::vector<Id<Module>> extensionModules;    // listed after "in"
  BlockOptions options;                        // foreign and public blocks
  bool isNumberHandle = false;                 // handle Name(number)

  // Written by the checker.
  CheckState checkState = CheckState::Unchecked;
  Id<Type> valueType{};
  std::vector<Id<Declaration>> interfaces;  // named in parentheses, or built on
  Id<Function> constructor{};               // init
  Id<Function> destructor{};                // destroy
  bool isBoxedForInterface = false;         // values of this record become interface values
  Id<Declaration> callbackInterface{};      // callback Name = Interface.function
  Id<Function> callbackFunction{};

  // Written by the analyses.
  bool maySuspendWhenMade = false;  // the defaults of its fields or its `init` may wait

  // Read by `findMemberByName` and `findMethodByName` only.
  mutable NameIndex memberNames;
  mutable NameIndex functionNames;
};

/// A field of a record or struct, an element of a tuple.
struct Member {
  Id<Declaration> owner{};
  Text name{};
  SourceLocation location{};
  Id<SyntaxNode> node{};  // the type or default value behind "="; none when the compiler made it
  int32_t position = 0;   // index among the owner's members
  bool isPublic = false;  // may be written from outside
  Id<Module> addedByModule{};  // the module whose extension block holds it; none for the owner's
  int32_t extensionPosition = -1;  // that block's index among its module's items

  // Written by the checker.
  bool isRequired = false;  // declared by a type alone: `init` must set it
  Id<Type> type{};
  Id<ConstantValue> constant{};  // the default when it is known at compile time
};

}  // namespace rung
