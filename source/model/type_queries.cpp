/*
 * Answers questions about types and makes the types that the compiler derives from others. A type
 * is an id of a row in `context.types`; a question looks at the kind of the row and goes on into
 * its element types or the members of its declaration. Records can reach themselves, so such walks
 * carry a set of visited declarations or a depth limit, which the public functions start afresh
 * for a call. The functions that make types intern their rows and keep memos in the context, so
 * that asking again gives the same id.
 */
#include "model/type_queries.h"

#include <algorithm>
#include <array>

#include "model/language_words.h"
#include "model/type_parts.h"

namespace rung {
namespace {

/// Ends a walk over types that reach themselves, or that hold one part many times over: a
/// declaration that was met before needs no second look.
class VisitedDeclarations {
 public:
  /// False when the declaration was added before.
  bool add(Id<Declaration> declaration) {
    // The first 12 declarations are searched one by one in the array. From the 13th on `count_`
    // stays at 12 and the set decides, so a declaration lives in one of the two places and the
    // array must be searched first.
    for (int i = 0; i < count_; i++) {
      if (first_[size_t(i)] == declaration) return false;
    }
    if (count_ < int(first_.size())) {
      first_[size_t(count_++)] = declaration;
      return true;
    }
    return rest_.add(declaration);
  }

 private:
  std::array<Id<Declaration>, 12> first_;
  int count_ = 0;
  Set<Id<Declaration>> rest_;
};

// Relies on the order of `TypeKind`: both ends belong to the range. A kind that is inserted
// between two others joins the ranges that span that place, and with them the answers of the
// questions built on this one.
bool isBetween(const CompilationContext& context, Id<Type> type, TypeKind first, TypeKind last) {
  TypeKind kind = typeKindOf(context, type);
  return kind >= first && kind <= last;
}

// Stops at the first member that fails. A declaration without members passes.
template <typename Holds>
bool allMembers(const CompilationContext& context, Id<Declaration> declaration, Holds holds) {
  return std::ranges::all_of(context.declarations[declaration].members,
                             [&](Id<Member> member) { return holds(context.members[member]); });
}

// Stops at the first member that passes. A declaration without members fails.
template <typename Holds>
bool anyMember(const CompilationContext& context, Id<Declaration> declaration, Holds holds) {
  return std::ranges::any_of(context.declarations[declaration].members,
                             [&](Id<Member> member) { return holds(context.members[member]); });
}

bool hasMethod(const CompilationContext& context, Id<Declaration> declaration,
               std::string_view name) {
  return bool(findMethodByName(context, declaration, name));
}

/// `isFinal` is cleared when the type of a member is not known yet.
bool isRefCounted(const CompilationContext& context, Id<Type> type, VisitedDeclarations& visited,
                  bool& isFinal) {
  const Type& row = context.types[type];
  switch (row.kind) {
    case TypeKind::Array:
    case TypeKind::Nullable: return isRefCounted(context, row.first, visited, isFinal);
    case TypeKind::Struct:
      // The stored answers are 0 for not known, 1 for no and 2 for yes. Types that were interned
      // after the table last grew lie behind its end, hence the test of the index.
      if (type.index < context.refCountedAnswers.size() && context.refCountedAnswers[type] != 0) {
        return context.refCountedAnswers[type] == 2;
      }
      // A record that was met before adds nothing: a counted member in it would have ended the
      // whole walk with true already. This also ends the walk through records that hold
      // themselves.
      return visited.add(row.declaration) &&
             anyMember(context, row.declaration, [&](const Member& member) {
               isFinal &= bool(member.type);
               return member.type && isRefCounted(context, member.type, visited, isFinal);
             });
    default: return typeFacts[row.kind].isCounted;
  }
}

// A declaration inherits from itself. A declaration met before answers false, because a search
// through it that had found `b` would have ended the walk; two interfaces with a common base
// therefore search that base once.
bool inherits(const CompilationContext& context, Id<Declaration> a, Id<Declaration> b,
              VisitedDeclarations& visited) {
  if (a == b) return true;
  if (!visited.add(a)) return false;
  return std::ranges::any_of(context.declarations[a].interfaces, [&](Id<Declaration> parent) {
    return inherits(context, parent, b, visited);
  });
}

/// Whether all members of a record have a property of types.
template <typename Decide>
bool membersHold(const CompilationContext& context, Id<Declaration> declaration,
                 VisitedDeclarations& visited, Decide decide) {
  // A record that was met before counts as passing. Its first visit decides: one failing member
  // there makes the whole question fail, so nothing is lost. A record with a list of itself ends
  // here on its second visit.
  if (!visited.add(declaration)) return true;
  return allMembers(context, declaration, [&](const Member& member) {
    // A member whose type is not known makes the record fail.
    return member.type && decide(context, member.type, visited);
  });
}

// Containers compare by what they hold, references and handles without a look at what they refer
// to. An invalid type passes here and in the next three questions, so it does not make the record
// around it fail.
bool isComparable(const CompilationContext& context, Id<Type> type, VisitedDeclarations& visited) {
  const Type& row = context.types[type];
  switch (row.kind) {
    case TypeKind::Invalid:
    case TypeKind::Bool:
    case TypeKind::Char:
    case TypeKind::String:
    case TypeKind::Reference:
    case TypeKind::Handle:
    case TypeKind::Weak: return true;
    case TypeKind::List:
    case TypeKind::Array:
    case TypeKind::Nullable: return isComparable(context, row.first, visited);
    case TypeKind::Map:
      return isComparable(context, row.first, visited) &&
             isComparable(context, row.second, visited);
    case TypeKind::Struct:
      // A record's own method for equality settles the question without a look at its members, so
      // it may hold members that could not be compared.
      return hasMethod(context, row.declaration, equalsName) ||
             membersHold(context, row.declaration, visited, isComparable);
    default: return isNumericType(context, type);
  }
}

// Stricter than `isComparable`: floats, lists, maps and references fail, and a record's own method
// for equality does not help. `Bool` and `Char` are named because the default takes integers
// alone.
bool isHashable(const CompilationContext& context, Id<Type> type, VisitedDeclarations& visited) {
  const Type& row = context.types[type];
  switch (row.kind) {
    case TypeKind::Invalid:
    case TypeKind::Bool:
    case TypeKind::Char:
    case TypeKind::String: return true;
    case TypeKind::Struct:
      return declarationKindOf(context, row.declaration) != DeclarationKind::ResultRecord &&
             membersHold(context, row.declaration, visited, isHashable);
    default: return isIntegerType(context, type);
  }
}

// Members order a tuple, but a record needs its own method, whatever its members are. A tuple of
// `I32` and `String` passes; one of `I32` and `Bool` fails, since `Bool` is no numeric type.
bool isOrdered(const CompilationContext& context, Id<Type> type, VisitedDeclarations& visited) {
  const Type& row = context.types[type];
  switch (row.kind) {
    case TypeKind::Invalid:
    case TypeKind::Char:
    case TypeKind::String: return true;
    case TypeKind::Struct:
      if (isTupleType(context, type)) {
        return membersHold(context, row.declaration, visited, isOrdered);
      }
      return hasMethod(context, row.declaration, lessThanName);
    default: return isNumericType(context, type);
  }
}

// Containers and tuples need parts that can be shown, while a record needs its own method for the
// text. Its members are not asked in its place.
bool isDisplayable(const CompilationContext& context, Id<Type> type, VisitedDeclarations& visited) {
  const Type& row = context.types[type];
  switch (row.kind) {
    case TypeKind::Invalid:
    case TypeKind::String: return true;
    case TypeKind::List:
    case TypeKind::Array:
    case TypeKind::Nullable: return isDisplayable(context, row.first, visited);
    case TypeKind::Map:
      return isDisplayable(context, row.first, visited) &&
             isDisplayable(context, row.second, visited);
    case TypeKind::Struct:
      if (isTupleType(context, type)) {
        return membersHold(context, row.declaration, visited, isDisplayable);
      }
      return hasMethod(context, row.declaration, toTextName);
    // The reference to a value record has the same declaration as the record, so the same method
    // serves both. Other references fail even when they have such a method.
    case TypeKind::Reference:
      return isValueRecordReference(context, type) &&
             hasMethod(context, row.declaration, toTextName);
    default: return isScalarKind(context, type);
  }
}

// Looks for handles, registrations, callbacks and structs that are neither records nor tuples, in
// the type itself or in its parts. A record answers false at once and is not opened, so a handle
// in one of its members is not found this way.
bool isObjectLike(const CompilationContext& context, Id<Type> type, VisitedDeclarations& visited) {
  if (!type) return false;
  const Type& row = context.types[type];
  switch (row.kind) {
    case TypeKind::Handle:
    case TypeKind::Registration: return true;
    case TypeKind::Interface: return isCallbackType(context, type);
    case TypeKind::Struct:
      if (!isTupleType(context, type)) {
        return declarationKindOf(context, row.declaration) != DeclarationKind::Record;
      }
      // A tuple goes on to the default, where its members are the parts. Met a second time it adds
      // nothing, since a find in it would have ended the walk.
      if (!visited.add(row.declaration)) return false;
      [[fallthrough]];
    default:
      return anyPart(context, type,
                     [&](Id<Type> part) { return isObjectLike(context, part, visited); });
  }
}

// Depths 0 to 32 are looked at and 33 fails. A record that holds a list of itself is entered in
// `passed` after its members, so it goes down to this limit and is refused.
constexpr int transferDepthLimit = 33;

struct TransferQuestion {
  bool allowReferences = false;
  /// Records and tuples that passed, with the greatest depth at which they did.
  Map<Id<Declaration>, int> passed;
};

// A failure at any place fails the whole question, so `TransferQuestion` needs to remember
// successes alone. `noContainers` refuses lists and maps; the kinds that go through
// `elementPasses` hand it on unchanged.
bool isTransferable(const CompilationContext& context, Id<Type> type, TransferQuestion& question,
                    bool noContainers, int depth) {
  if (!type || depth >= transferDepthLimit) return false;
  const Type& row = context.types[type];
  auto elementPasses = [&](Id<Type> element) {
    return isTransferable(context, element, question, noContainers, depth + 1);
  };
  switch (row.kind) {
    case TypeKind::Invalid:
    case TypeKind::Nothing:
    case TypeKind::String: return true;
    case TypeKind::Array:
    case TypeKind::Nullable: return elementPasses(row.first);
    // An outcome without a payload has nothing to carry and passes, although an empty type fails
    // at the top.
    case TypeKind::Outcome: return !row.first || elementPasses(row.first);
    case TypeKind::List: return !noContainers && elementPasses(row.first);
    case TypeKind::Map:
      return !noContainers && elementPasses(row.first) && elementPasses(row.second);
    // What a channel carries may contain lists and maps even where `noContainers` refuses them
    // outside.
    case TypeKind::Channel:
      return question.allowReferences &&
             isTransferable(context, row.first, question, false, depth + 1);
    // Parallel objects and shared cells pass without a look at the value inside them. Other
    // references fail with or without `allowReferences`.
    case TypeKind::Reference:
      return question.allowReferences &&
             (isParallelObjectType(context, type) || isSharedCellType(context, type));
    case TypeKind::Struct: {
      DeclarationKind kind = declarationKindOf(context, row.declaration);
      if (kind != DeclarationKind::Record && kind != DeclarationKind::Tuple) return false;
      // A pass at depth 5 is good for depth 3, where more room is left below the limit, but not
      // for depth 7, where the parts could go beyond it. The -1 stands for no pass and is below
      // each depth. Without the memo, records that hold the next one twice would double the work
      // at each level.
      if (question.passed.valueOr(row.declaration, -1) >= depth) return true;
      bool passes = allMembers(context, row.declaration, [&](const Member& member) {
        // The type of a constant member does not matter.
        return member.constant || elementPasses(member.type);
      });
      if (passes) question.passed[row.declaration] = depth;
      return passes;
    }
    default: return isScalarKind(context, type);
  }
}

// Names the innermost part that keeps a type from being transferred; empty when the type passes.
// It follows a failing part at each step. If record `B` has a member `y` of record `A`, and `A` a
// member `x` of a refused type `T`, the text starts with `T`, then names `A` with `x`, then `B`
// with `y`, joined by " in ".
std::string describeUntransferable(const CompilationContext& context, Id<Type> type, int depth) {
  // Each step asks with references allowed and containers allowed, so the text explains that form
  // of the question and not a stricter one.
  if (!type || depth >= transferDepthLimit || isTransferableType(context, type, true, false)) {
    return {};
  }
  const Type& row = context.types[type];
  switch (row.kind) {
    case TypeKind::List:
    case TypeKind::Array:
    case TypeKind::Nullable:
    case TypeKind::Outcome:
    case TypeKind::Channel: return describeUntransferable(context, row.first, depth + 1);
    case TypeKind::Map: {
      // The key goes first; the value is described when nothing is wrong with the key.
      std::string key = describeUntransferable(context, row.first, depth + 1);
      return key.empty() ? describeUntransferable(context, row.second, depth + 1) : key;
    }
    case TypeKind::Struct: {
      const Declaration& declaration = context.declarations[row.declaration];
      // Other structs are refused as a whole, so the type itself is named and not one of its
      // members.
      if (declaration.kind != DeclarationKind::Record && declaration.kind != DeclarationKind::Tuple)
        break;
      for (Id<Member> id : declaration.members) {
        const Member& member = context.members[id];
        // Skips what cannot be described. If no member is left, as when the only fault is a member
        // without a type, the record itself is named below.
        if (member.constant || !member.type ||
            isTransferableType(context, member.type, true, false)) {
          continue;
        }
        std::string part = describeUntransferable(context, member.type, depth + 1);
        // The member names of a tuple are mere numbers, so its failing part stands alone in the
        // text.
        if (declaration.kind == DeclarationKind::Tuple) return part;
        return joinTexts(part, " in ", qualifiedName(context, row.declaration), memberSeparator,
                         member.name);
      }
      break;
    }
    default: break;
  }
  return typeName(context, type);
}

// Opens foreign structs alone; another declaration answers false. With `callbacksOnly` it looks
// for callbacks. Without it strings, lists and nullable strings or structs count too.
bool holdsCallback(const CompilationContext& context, Id<Declaration> declaration,
                   bool callbacksOnly, VisitedDeclarations& visited) {
  if (declarationKindOf(context, declaration) != DeclarationKind::ForeignStruct) return false;
  if (!visited.add(declaration)) return false;
  return anyMember(context, declaration, [&](const Member& member) {
    if (!member.type) return false;
    const Type& type = context.types[member.type];
    switch (type.kind) {
      case TypeKind::Interface: return isCallbackType(context, member.type);
      case TypeKind::String: return !callbacksOnly;
      case TypeKind::Struct:
        return holdsCallback(context, type.declaration, callbacksOnly, visited);
      case TypeKind::List:
      case TypeKind::Nullable: {
        // A list counts whatever its elements are. Behind this line the element decides, for lists
        // and nullables alike.
        if (!callbacksOnly && type.kind == TypeKind::List) return true;
        const Type& element = context.types[type.first];
        if (element.kind == TypeKind::String) return !callbacksOnly;
        if (element.kind != TypeKind::Struct) return false;
        // Without `callbacksOnly` a nullable struct counts unopened; with it the struct is
        // searched like a direct member.
        return !callbacksOnly ||
               holdsCallback(context, element.declaration, callbacksOnly, visited);
      }
      default: return false;
    }
  });
}

// Finds the first declaration in the type that belongs to the package of `module` and is in
// package scope; empty when there is none.
Id<Declaration> findDependency(const CompilationContext& context, Id<Type> type, Id<Module> module,
                               VisitedDeclarations& visited) {
  if (!type) return {};
  const Type& row = context.types[type];
  // `anyPart` does not enter weak references, so their target is followed here.
  if (row.kind == TypeKind::Weak) return findDependency(context, row.first, module, visited);
  // Lists and other kinds without a declaration are not entered in the set: their parts must be
  // walked each time.
  if (row.declaration && !visited.add(row.declaration)) return {};
  // A type with a declaration of its own answers for itself, and its members are not searched. A
  // tuple has no such standing, so its members are walked below.
  if (row.declaration && !isTupleType(context, type)) {
    bool hidden = isSamePackage(context, module, context.declarations[row.declaration].module) &&
                  isInPackageScope(context, row.declaration);
    return hidden ? row.declaration : Id<Declaration>();
  }
  Id<Declaration> found;
  // The test stores what it finds and returns whether that is an id, so the walk stops at the
  // first find and `found` keeps it.
  anyPart(context, type, [&](Id<Type> part) {
    found = findDependency(context, part, module, visited);
    return bool(found);
  });
  return found;
}

Id<Type> nullableOf(CompilationContext& context, Id<Type> type) {
  return internType(context.types, {.kind = TypeKind::Nullable, .first = type});
}

/// A record without a node that has one member of the type, entered in the memo.
Id<Type> internValueRecord(CompilationContext& context, Id<Type> type,
                           Map<Id<Type>, Id<Type>>& memo,
                           std::initializer_list<std::string_view> extraMembers) {
  // Callers look into the memo first and come here on a miss; a second call for the same type
  // would make a second record. The value member is added before the extra ones, so
  // `firstMemberType` gives back the type that was wrapped.
  Id<Declaration> record =
      addDeclaration(context, DeclarationKind::ReferenceRecord, {}, {}, {}, {0});
  context.members[addMember(context, record, Text(valueMemberName), {}, {})].type = type;
  for (std::string_view name : extraMembers) {
    context.members[addMember(context, record, Text(name), {}, {})].type = intType;
  }
  Id<Type> result = internType(context.types, {.kind = TypeKind::Reference, .declaration = record});
  // There is no source to check, so the record is marked as checked at once.
  context.declarations[record].checkState = CheckState::Checked;
  context.declarations[record].valueType = result;
  context.syntheticRecords.add(record);
  memo.add(type, result);
  return result;
}

}  // namespace

// The empty id is tested first and counts as invalid, so callers need no test of their own.
bool isInvalidType(const CompilationContext& context, Id<Type> type) {
  return !type || typeKindOf(context, type) == TypeKind::Invalid;
}
bool isIntegerType(const CompilationContext& context, Id<Type> type) {
  return isBetween(context, type, TypeKind::I8, TypeKind::UWord);
}
// The range ends at `I64`; `Word` is asked for separately because it stands behind the unsigned
// kinds.
bool isSignedIntegerType(const CompilationContext& context, Id<Type> type) {
  return isBetween(context, type, TypeKind::I8, TypeKind::I64) ||
         typeKindOf(context, type) == TypeKind::Word;
}
bool isUnsignedIntegerType(const CompilationContext& context, Id<Type> type) {
  return isIntegerType(context, type) && !isSignedIntegerType(context, type);
}
bool isPointerSizedType(const CompilationContext& context, Id<Type> type) {
  return isBetween(context, type, TypeKind::Word, TypeKind::UWord);
}
bool isFloatType(const CompilationContext& context, Id<Type> type) {
  return isBetween(context, type, TypeKind::F32, TypeKind::F64);
}
// One range covers integers and floats, which holds as long as nothing else stands between them in
// `TypeKind`.
bool isNumericType(const CompilationContext& context, Id<Type> type) {
  return isBetween(context, type, TypeKind::I8, TypeKind::F64);
}
bool isScalarKind(const CompilationContext& context, Id<Type> type) {
  return isBetween(context, type, TypeKind::Bool, TypeKind::Char);
}

bool isCollectionType(const CompilationContext& context, Id<Type> type) {
  return typeFacts[typeKindOf(context, type)].isCollection;
}

// Writes its answer into the context although the context is const here. Structs alone are stored;
// for the other kinds the answer follows from the row or from an element.
bool isRefCountedType(const CompilationContext& context, Id<Type> type) {
  VisitedDeclarations visited;
  bool isFinal = true;
  bool result = isRefCounted(context, type, visited, isFinal);
  // A yes stands whatever the other members turn out to be. A no is kept only if the types of all
  // members were known, since a member that gets its type later could be counted.
  if (typeKindOf(context, type) == TypeKind::Struct && (result || isFinal)) {
    context.refCountedAnswers.growTo(context.types.size(), 0);
    context.refCountedAnswers[type] = result ? 2 : 1;
  }
  return result;
}

bool isTupleType(const CompilationContext& context, Id<Type> type) {
  return type && typeKindOf(context, type) == TypeKind::Struct &&
         declarationKindOf(context, context.types[type].declaration) == DeclarationKind::Tuple;
}

// The name alone is not enough: an interface of the same name outside of the core module is an
// ordinary interface.
bool isAnyReferenceType(const CompilationContext& context, Id<Type> type) {
  if (!type || typeKindOf(context, type) != TypeKind::Interface) return false;
  const Declaration& declaration = context.declarations[context.types[type].declaration];
  return declaration.name == anyReferenceName && isCoreModule(context, declaration.module);
}

// Nothing in the row tells such an object from another reference. The set that
// `internParallelObjectType` fills does, as the one of `internSharedCellType` does for cells.
bool isParallelObjectType(const CompilationContext& context, Id<Type> type) {
  return type && typeKindOf(context, type) == TypeKind::Reference &&
         context.parallelObjectRecords.contains(context.types[type].declaration);
}
bool isSharedCellType(const CompilationContext& context, Id<Type> type) {
  return type && typeKindOf(context, type) == TypeKind::Reference &&
         context.sharedCellRecords.contains(context.types[type].declaration);
}

// A value record can appear in two rows with one declaration: as a struct, and as a reference to
// it. This one asks for the reference, the next one for the struct.
bool isValueRecordReference(const CompilationContext& context, Id<Type> type) {
  return type && typeKindOf(context, type) == TypeKind::Reference &&
         declarationKindOf(context, context.types[type].declaration) == DeclarationKind::Record;
}
bool isValueRecordType(const CompilationContext& context, Id<Type> type) {
  return type && typeKindOf(context, type) == TypeKind::Struct &&
         declarationKindOf(context, context.types[type].declaration) == DeclarationKind::Record;
}

bool isForeignStructType(const CompilationContext& context, Id<Type> type) {
  const Type& row = context.types[type];
  return row.kind == TypeKind::Struct &&
         declarationKindOf(context, row.declaration) == DeclarationKind::ForeignStruct;
}
bool isCallbackType(const CompilationContext& context, Id<Type> type) {
  const Type& row = context.types[type];
  return row.kind == TypeKind::Interface &&
         declarationKindOf(context, row.declaration) == DeclarationKind::Callback;
}

// Floats, `Bool` and `Char` have a width here too. `Word` and `UWord` give 64 without a look at
// the target, and kinds without a width give 0.
int integerBitWidth(const CompilationContext& context, Id<Type> type) {
  switch (typeKindOf(context, type)) {
    case TypeKind::Bool:
    case TypeKind::I8:
    case TypeKind::U8: return 8;
    case TypeKind::I16:
    case TypeKind::U16: return 16;
    case TypeKind::I32:
    case TypeKind::U32:
    case TypeKind::F32:
    case TypeKind::Char: return 32;
    case TypeKind::I64:
    case TypeKind::U64:
    case TypeKind::Word:
    case TypeKind::UWord:
    case TypeKind::F64: return 64;
    default: return 0;
  }
}

// The type must have a declaration with at least one member.
Id<Type> firstMemberType(const CompilationContext& context, Id<Type> type) {
  return context.members[context.declarations[context.types[type].declaration].members.at(0)].type;
}

std::vector<Id<Type>> memberTypesOf(const CompilationContext& context, Id<Type> type) {
  std::vector<Id<Type>> result;
  for (Id<Member> member : context.declarations[context.types[type].declaration].members) {
    result.push_back(context.members[member].type);
  }
  return result;
}

// The order matters: equal and invalid types are let through first, so the tests below compare two
// valid, different types. Assigning is not symmetric: a type goes into its nullable, but the
// nullable does not go into the type.
bool isAssignable(CompilationContext& context, Id<Type> value, Id<Type> expected) {
  if (value == expected || isInvalidType(context, value) || isInvalidType(context, expected)) {
    return true;
  }
  // Both pointer-sized kinds widen to `intType`, so they can be assigned to each other and to it
  // in both directions. The same holds for a list of them.
  if (widenPointerSizedType(context, value) == widenPointerSizedType(context, expected))
    return true;
  const Type& from = context.types[value];
  const Type& to = context.types[expected];
  // Takes null, the payload itself, an object for an interface payload and a reference for a weak
  // payload.
  if (to.kind == TypeKind::Nullable) {
    return from.kind == TypeKind::Null || value == to.first ||
           isInterfaceAssignable(context, value, to.first) ||
           isWeakReferenceTo(context, value, to.first);
  }
  if (isWeakReferenceTo(context, value, expected)) return true;
  // An outcome without a payload fits each other outcome. Two different payloads do not fit, even
  // if one could be assigned to the other.
  if (to.kind == TypeKind::Outcome && from.kind == TypeKind::Outcome) return !from.first;
  return isInterfaceAssignable(context, value, expected);
}

bool isInterfaceAssignable(const CompilationContext& context, Id<Type> value, Id<Type> target) {
  const Type& to = context.types[target];
  if (to.kind != TypeKind::Interface) return false;
  const Type& from = context.types[value];
  // This interface takes references and itself. Other interfaces and value records are refused.
  if (isAnyReferenceType(context, target)) {
    return from.kind == TypeKind::Reference || isAnyReferenceType(context, value);
  }
  // A callback type that stands for a function of an interface takes every object of it.
  Id<Declaration> bound = context.declarations[to.declaration].callbackInterface;
  if (bound) return isInterfaceAssignable(context, value, context.declarations[bound].valueType);
  switch (from.kind) {
    // An interface may be the target itself or inherit from it. A record is no interface, so for
    // the next two kinds the search starts at the interfaces it names. Tuples and foreign structs
    // are refused.
    case TypeKind::Interface: return declarationInherits(context, from.declaration, to.declaration);
    case TypeKind::Reference: return anyParentInherits(context, from.declaration, to.declaration);
    case TypeKind::Struct:
      return isValueRecordType(context, value) &&
             anyParentInherits(context, from.declaration, to.declaration);
    default: return false;
  }
}

bool isWeakReferenceTo(const CompilationContext& context, Id<Type> reference, Id<Type> weak) {
  const Type& row = context.types[weak];
  return row.kind == TypeKind::Weak && row.first == reference;
}

bool declarationInherits(const CompilationContext& context, Id<Declaration> a, Id<Declaration> b) {
  VisitedDeclarations visited;
  return inherits(context, a, b, visited);
}

// Starts at the interfaces of `a`, so `a` does not match itself as it does in
// `declarationInherits`. The parents share one set: what was searched in vain for one is not
// searched again for the next.
bool anyParentInherits(const CompilationContext& context, Id<Declaration> a, Id<Declaration> b) {
  VisitedDeclarations visited;
  return std::ranges::any_of(context.declarations[a].interfaces, [&](Id<Declaration> parent) {
    return inherits(context, parent, b, visited);
  });
}

// The declaration comes first, then its interfaces, depth first and each once. If A names B and C,
// and both name D, the result is A, B, D, C.
std::vector<Id<Declaration>> withInterfaces(const CompilationContext& context, Id<Declaration> id) {
  std::vector<Id<Declaration>> found;
  VisitedDeclarations visited;
  // A lambda cannot name itself, so it gets itself as its first argument.
  auto collect = [&](const auto& self, Id<Declaration> declaration) {
    if (!visited.add(declaration)) return;
    found.push_back(declaration);
    for (Id<Declaration> base : context.declarations[declaration].interfaces) self(self, base);
  };
  collect(collect, id);
  return found;
}

// Marks the declaration of a struct that goes into an interface, directly or through a nullable.
// It does not ask whether the value fits, which is the matter of `isAssignable`, and it does not
// clear the mark.
void markInterfaceBoxing(CompilationContext& context, Id<Type> value, Id<Type> target) {
  if (typeKindOf(context, target) == TypeKind::Nullable) target = typeElementOf(context, target);
  if (typeKindOf(context, target) != TypeKind::Interface) return;
  const Type& from = context.types[value];
  if (from.kind == TypeKind::Struct)
    context.declarations[from.declaration].isBoxedForInterface = true;
}

// Gives the type that holds the values of both branches; an empty id when there is none. An
// invalid branch gives way to the other one.
Id<Type> unifyBranchTypes(CompilationContext& context, Id<Type> x, Id<Type> y) {
  if (isInvalidType(context, x)) return y;
  if (isInvalidType(context, y) || x == y) return x;
  const Type& a = context.types[x];
  const Type& b = context.types[y];
  // These two lines must come before the next two, which would wrap a nullable once more. `I32`
  // and null give the nullable of `I32`, and that type with null stays as it is.
  if (a.kind == TypeKind::Null && b.kind == TypeKind::Nullable) return y;
  if (b.kind == TypeKind::Null && a.kind == TypeKind::Nullable) return x;
  if (a.kind == TypeKind::Null && b.kind != TypeKind::Nothing) return nullableOf(context, y);
  if (b.kind == TypeKind::Null && a.kind != TypeKind::Nothing) return nullableOf(context, x);
  if (a.kind == TypeKind::Nullable && a.first == y) return x;
  if (b.kind == TypeKind::Nullable && b.first == x) return y;
  // The outcome without a payload gives way. Two outcomes with different payloads fall through to
  // the empty id.
  if (a.kind == TypeKind::Outcome && b.kind == TypeKind::Outcome) {
    if (!a.first) return y;
    if (!b.first) return x;
  }
  return {};
}

// Takes off one layer; a type that is not nullable comes back unchanged.
Id<Type> withoutNull(const CompilationContext& context, Id<Type> type) {
  const Type& row = context.types[type];
  return row.kind == TypeKind::Nullable ? row.first : type;
}

// A map has two inner types and gives an empty id. So does an outcome without a payload, which
// means that an empty answer does not rule out a wrapper.
Id<Type> wrappedType(const CompilationContext& context, Id<Type> type) {
  const Type& row = context.types[type];
  switch (row.kind) {
    case TypeKind::List:
    case TypeKind::Array:
    case TypeKind::Nullable:
    case TypeKind::Outcome:
    case TypeKind::Channel:
    case TypeKind::Weak:
    case TypeKind::Pool: return row.first;
    default: return {};
  }
}

bool isTransferableType(const CompilationContext& context, Id<Type> type, bool allowReferences,
                        bool noContainers) {
  // The memo lives for this call alone, since its entries depend on the flags of the question.
  TransferQuestion question{.allowReferences = allowReferences};
  return isTransferable(context, type, question, noContainers, 0);
}

std::string untransferablePart(const CompilationContext& context, Id<Type> type) {
  return describeUntransferable(context, type, 0);
}

namespace {

/// Asks a question that goes through the members of records, each record once.
template <typename Query, typename... Arguments>
auto askOnce(Query query, const CompilationContext& context, Arguments... arguments) {
  // The set must be new for each question: an entry left by another one would count as a record
  // that was already looked at. The queries take it as their last parameter.
  VisitedDeclarations visited;
  return query(context, arguments..., visited);
}

}  // namespace

bool isEqualityComparableType(const CompilationContext& context, Id<Type> type) {
  return askOnce(isComparable, context, type);
}
bool isHashableType(const CompilationContext& context, Id<Type> type) {
  return askOnce(isHashable, context, type);
}
bool isOrderedType(const CompilationContext& context, Id<Type> type) {
  return askOnce(isOrdered, context, type);
}
bool isDisplayableType(const CompilationContext& context, Id<Type> type) {
  return askOnce(isDisplayable, context, type);
}
bool holdsForeignValue(const CompilationContext& context, Id<Type> type) {
  return askOnce(isObjectLike, context, type);
}
bool structHoldsCallback(const CompilationContext& context, Id<Declaration> declaration,
                         bool callbacksOnly) {
  return askOnce(holdsCallback, context, declaration, callbacksOnly);
}
Id<Declaration> findTypeDependency(const CompilationContext& context, Id<Type> type,
                                   Id<Module> module) {
  return askOnce(findDependency, context, type, module);
}

// Finds the row that stands for values of the declaration, without storing it in `valueType`.
// Enumerations and blocks have no such type and give an empty id.
Id<Type> declarationValueType(CompilationContext& context, Id<Declaration> declaration) {
  Type type{.declaration = declaration};
  switch (declarationKindOf(context, declaration)) {
    case DeclarationKind::Record:
    case DeclarationKind::ForeignStruct:
    case DeclarationKind::ResultRecord:
    case DeclarationKind::Tuple: type.kind = TypeKind::Struct; break;
    case DeclarationKind::ReferenceRecord: type.kind = TypeKind::Reference; break;
    case DeclarationKind::Interface:
    case DeclarationKind::Callback: type.kind = TypeKind::Interface; break;
    case DeclarationKind::Handle: type.kind = TypeKind::Handle; break;
    case DeclarationKind::Enumeration:
    case DeclarationKind::ForeignBlock:
    case DeclarationKind::PublicBlock: return {};
  }
  return internType(context.types, type);
}

// Keeps the declaration and changes the kind, as `structTypeOf` does the other way. The type must
// have a declaration.
Id<Type> referenceTypeOf(CompilationContext& context, Id<Type> type) {
  Id<Declaration> declaration = context.types[type].declaration;
  return internType(context.types, {.kind = TypeKind::Reference, .declaration = declaration});
}

Id<Type> structTypeOf(CompilationContext& context, Id<Type> type) {
  Id<Declaration> declaration = context.types[type].declaration;
  return internType(context.types, {.kind = TypeKind::Struct, .declaration = declaration});
}

// Looks at the interfaces that the record names itself. One that is reached through another
// interface does not count.
bool isPortableRecord(const CompilationContext& context, Id<Type> type) {
  if (!type || typeKindOf(context, type) != TypeKind::Reference) return false;
  return std::ranges::any_of(
      context.declarations[context.types[type].declaration].interfaces, [&](Id<Declaration> id) {
        const Declaration& interface = context.declarations[id];
        return interface.name == portableName && isCoreModule(context, interface.module);
      });
}

// Goes one level deep: a list of `Word` becomes a list of `intType`, a list of such lists stays as
// it is. An array keeps its count, since a different count is a different type.
Id<Type> widenPointerSizedType(CompilationContext& context, Id<Type> type) {
  if (!type) return type;
  const Type& row = context.types[type];
  if (isPointerSizedType(context, type)) return intType;
  if ((row.kind == TypeKind::List || row.kind == TypeKind::Array) &&
      isPointerSizedType(context, row.first)) {
    return internType(context.types, {.kind = row.kind, .first = intType, .count = row.count});
  }
  return type;
}

Id<Type> internBoxType(CompilationContext& context, Id<Type> type) {
  if (const Id<Type>* known = context.boxTypeByType.find(type)) return *known;
  return internValueRecord(context, type, context.boxTypeByType, {});
}

Id<Type> internParallelObjectType(CompilationContext& context, Id<Type> type) {
  if (const Id<Type>* known = context.parallelObjectTypeByType.find(type)) return *known;
  Id<Type> result =
      internValueRecord(context, type, context.parallelObjectTypeByType, {homeMemberName});
  // Without this entry `isParallelObjectType` would take the new type for an ordinary reference,
  // and it could not be transferred.
  context.parallelObjectRecords.add(context.types[result].declaration);
  return result;
}

Id<Type> internSharedCellType(CompilationContext& context, Id<Type> type) {
  if (const Id<Type>* known = context.sharedCellTypeByType.find(type)) return *known;
  // On the web a cell has three more integer members behind its value; elsewhere the value is all
  // it has.
  Id<Type> result = context.target.platform == Platform::Web
                        ? internValueRecord(context, type, context.sharedCellTypeByType,
                                            {originMemberName, numberMemberName, stampMemberName})
                        : internValueRecord(context, type, context.sharedCellTypeByType, {});
  context.sharedCellRecords.add(context.types[result].declaration);
  return result;
}

// Makes one nameless handle per context at the first call. Later calls return the stored id.
Id<Type> eventMemberType(CompilationContext& context) {
  if (!context.eventMemberTypeId) {
    Id<Declaration> declaration = addDeclaration(context, DeclarationKind::Handle, {}, {}, {}, {0});
    context.eventMemberTypeId =
        internType(context.types, {.kind = TypeKind::Handle, .declaration = declaration});
    context.declarations[declaration].checkState = CheckState::Checked;
    context.declarations[declaration].valueType = context.eventMemberTypeId;
  }
  return context.eventMemberTypeId;
}

Id<Type> internTupleType(CompilationContext& context, std::span<const Id<Type>> elements) {
  // The key lists the indexes of the element types in order, each with a separator behind it.
  // Without the separator the indexes 1 and 23 would read like 12 and 3, and two different tuples
  // would share one type.
  std::string key = "(";
  for (Id<Type> element : elements) key += joinTexts(element.index, ',');
  if (const Id<Type>* known = context.tupleTypeByKey.find(key)) return *known;
  Id<Declaration> tuple =
      addDeclaration(context, DeclarationKind::Tuple,
                     Text(joinTexts(tuplePrefix, context.tupleRecords.size())), {}, {}, {0});
  for (size_t i = 0; i < elements.size(); i++) {
    Id<Member> member = addMember(context, tuple, Text(joinTexts(i)), {}, {});
    context.members[member].type = elements[i];
  }
  Id<Type> result = internType(context.types, {.kind = TypeKind::Struct, .declaration = tuple});
  context.declarations[tuple].checkState = CheckState::Checked;
  context.declarations[tuple].valueType = result;
  context.tupleRecords.push_back(tuple);
  context.tupleTypeByKey.add(std::move(key), result);
  return result;
}

}  // namespace rung
