#pragma once

#include <cstdint>

#include "support/kind_table.h"
#include "support/map.h"
#include "support/table.h"

namespace rung {

struct Declaration;

/// What a type is, and what the other fields of its row hold. Fields that a kind does not name have
/// their default value.
///
/// The order counts from `Bool` to `Char`, where `model/type_queries.cpp` asks for ranges of
/// numbers, and up to `Address`: these kinds have a row of their own in each `TypeTable`.
///
/// The compiler and the first program name most of what a new kind needs. Nothing reminds of how
/// its values are compared, printed, copied for other threads and sent to them (`type_helpers.cpp`,
/// `value_copies.cpp` and `value_streams.cpp` in `lir/lower`), nor of `collectHeld` in
/// `check/member_types.cpp`, by which records may not hold themselves.
enum class TypeKind : uint8_t {
  Invalid,  // of whatever failed to check; nobody reports about it again
  Nothing,  // the result of functions without a result
  Bool,
  I8,
  I16,
  I32,
  I64,  // int
  U8,
  U16,
  U32,
  U64,
  Word,   // signed, as wide as a pointer
  UWord,  // unsigned, as wide as a pointer
  F32,
  F64,  // float
  Char,
  String,
  List,          // [T]. first: element
  Map,           // [K: V]. first: key; second: value
  Array,         // [T; n]. first: element; count: n
  Nullable,      // null(T). first: T
  Outcome,       // outcome(T). first: T, none for failure("...") alone
  Struct,        // value of a record, foreign struct, result record or tuple. declaration
  Reference,     // &Name, also boxes, parallel objects and shared cells. declaration
  Interface,     // value of an interface or callback type. declaration
  Handle,        // of a foreign block. declaration
  Registration,  // registration
  Null,          // the literal null
  Address,       // made by the lowering. first: the addressed type
  Channel,       // channel(T). first: T
  Weak,          // @Name. first: &Name
  Pool,          // pool(Name). first: &Name
  Last = Pool
};

/// What holds for all types of a kind.
struct TypeFacts {
  bool isObject = false;      // values are the address of a counted object
  bool isCounted = false;     // values hold a counted reference, whatever their parts are
  bool isNullAtZero = false;  // no value is zero, which then stands for null
  bool isShared = false;      // a copy of the value leads to the same data
  bool isCollection = false;
};

constexpr TypeFacts sharedObjectFacts{
    .isObject = true, .isCounted = true, .isNullAtZero = true, .isShared = true};
constexpr TypeFacts collectionFacts{.isObject = true,
                                    .isCounted = true,
                                    .isNullAtZero = true,
                                    .isShared = true,
                                    .isCollection = true};

constexpr KindTable<TypeKind, TypeFacts> typeFacts({
    {TypeKind::Invalid, {}},
    {TypeKind::Nothing, {}},
    {TypeKind::Bool, {}},
    {TypeKind::I8, {}},
    {TypeKind::I16, {}},
    {TypeKind::I32, {}},
    {TypeKind::I64, {}},
    {TypeKind::U8, {}},
    {TypeKind::U16, {}},
    {TypeKind::U32, {}},
    {TypeKind::U64, {}},
    {TypeKind::Word, {}},
    {TypeKind::UWord, {}},
    {TypeKind::F32, {}},
    {TypeKind::F64, {}},
    {TypeKind::Char, {}},
    {TypeKind::String, {.isObject = true, .isCounted = true, .isNullAtZero = true}},
    {TypeKind::List, collectionFacts},
    {TypeKind::Map, collectionFacts},
    {TypeKind::Array, {}},
    {TypeKind::Nullable, {}},
    {TypeKind::Outcome, {.isCounted = true}},
    {TypeKind::Struct, {}},
    {TypeKind::Reference, sharedObjectFacts},
    {TypeKind::Interface, {.isCounted = true, .isNullAtZero = true, .isShared = true}},
    {TypeKind::Handle, {.isNullAtZero = true}},
    {TypeKind::Registration, sharedObjectFacts},
    {TypeKind::Null, {}},
    {TypeKind::Address, {.isShared = true}},
    {TypeKind::Channel, collectionFacts},
    {TypeKind::Weak, {}},
    {TypeKind::Pool, collectionFacts},
});

struct Type {
  TypeKind kind = TypeKind::Invalid;
  Id<Type> first{};
  Id<Type> second{};
  Id<Declaration> declaration{};
  int64_t count = 0;

  friend bool operator==(const Type&, const Type&) = default;
};

inline uint64_t hashKey(const Type& type) {
  return hashKeys(type.kind, type.first, type.second, type.declaration, type.count);
}

/// Equal types have equal ids. The kinds up to `Address` have a row without arguments, whose index
/// is the kind.
struct TypeTable {
  TypeTable();

  Table<Type> rows;
  Map<Type, Id<Type>> ids;

  const Type& operator[](Id<Type> type) const { return rows[type]; }
  int32_t size() const { return rows.size(); }
};

/// For kinds up to `Address`.
constexpr Id<Type> builtinType(TypeKind kind) { return {int32_t(kind)}; }

constexpr Id<Type> invalidType = builtinType(TypeKind::Invalid);
constexpr Id<Type> nothingType = builtinType(TypeKind::Nothing);
constexpr Id<Type> boolType = builtinType(TypeKind::Bool);
constexpr Id<Type> i32Type = builtinType(TypeKind::I32);
constexpr Id<Type> intType = builtinType(TypeKind::I64);
constexpr Id<Type> floatType = builtinType(TypeKind::F64);
constexpr Id<Type> charType = builtinType(TypeKind::Char);
constexpr Id<Type> stringType = builtinType(TypeKind::String);
constexpr Id<Type> registrationType = builtinType(TypeKind::Registration);
constexpr Id<Type> nullType = builtinType(TypeKind::Null);

/// The id of the type, which is entered when it is new.
Id<Type> internType(TypeTable& types, const Type& type);

}  // namespace rung
