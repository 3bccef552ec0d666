#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "model/compilation_context.h"
#include "model/declaration_queries.h"

// Questions about types, and the types that the compiler makes. They report nothing.
namespace rung {

// --- Kinds ---

/// Also true for no type.
bool isInvalidType(const CompilationContext& context, Id<Type> type);
bool isIntegerType(const CompilationContext& context, Id<Type> type);
bool isSignedIntegerType(const CompilationContext& context, Id<Type> type);
bool isUnsignedIntegerType(const CompilationContext& context, Id<Type> type);
bool isPointerSizedType(const CompilationContext& context, Id<Type> type);
bool isFloatType(const CompilationContext& context, Id<Type> type);
bool isNumericType(const CompilationContext& context, Id<Type> type);
/// bool, numbers and char.
bool isScalarKind(const CompilationContext& context, Id<Type> type);
/// Lists, maps, channels and pools, which are shared.
bool isCollectionType(const CompilationContext& context, Id<Type> type);
/// Whether values hold a counted reference anywhere.
bool isRefCountedType(const CompilationContext& context, Id<Type> type);
bool isTupleType(const CompilationContext& context, Id<Type> type);
/// &Any.
bool isAnyReferenceType(const CompilationContext& context, Id<Type> type);
/// parallel Name.
bool isParallelObjectType(const CompilationContext& context, Id<Type> type);
/// shared(T).
bool isSharedCellType(const CompilationContext& context, Id<Type> type);
/// &Name of a value record.
bool isValueRecordReference(const CompilationContext& context, Id<Type> type);
/// A value record.
bool isValueRecordType(const CompilationContext& context, Id<Type> type);
/// A struct of a foreign block.
bool isForeignStructType(const CompilationContext& context, Id<Type> type);
bool isCallbackType(const CompilationContext& context, Id<Type> type);

/// 0 for types that are no numbers. Pointer-sized integers have 64 bits here.
int integerBitWidth(const CompilationContext& context, Id<Type> type);
Id<Type> firstMemberType(const CompilationContext& context, Id<Type> type);
std::vector<Id<Type>> memberTypesOf(const CompilationContext& context, Id<Type> type);

// --- Where a value of one type may stand for another ---

/// Whether a value may be used where the expected type is asked for. True for invalid types.
bool isAssignable(CompilationContext& context, Id<Type> value, Id<Type> expected);
bool isInterfaceAssignable(const CompilationContext& context, Id<Type> value, Id<Type> target);
/// Whether `weak` is @Name over the reference type.
bool isWeakReferenceTo(const CompilationContext& context, Id<Type> reference, Id<Type> weak);
/// a is b or names it among its interfaces, directly or through them.
bool declarationInherits(const CompilationContext& context, Id<Declaration> a, Id<Declaration> b);
bool anyParentInherits(const CompilationContext& context, Id<Declaration> a, Id<Declaration> b);
/// The declaration and all interfaces that it builds on, each once.
std::vector<Id<Declaration>> withInterfaces(const CompilationContext& context, Id<Declaration> id);
/// Remembers that values of a record become interface values.
void markInterfaceBoxing(CompilationContext& context, Id<Type> value, Id<Type> target);
/// The common type of two branches or returned values, none when they have none.
Id<Type> unifyBranchTypes(CompilationContext& context, Id<Type> x, Id<Type> y);
/// What a list, an array, a channel, a pool, a weak reference or a value that may be missing holds;
/// none for all other types.
Id<Type> wrappedType(const CompilationContext& context, Id<Type> type);
/// What a value of the type is when it is not null.
Id<Type> withoutNull(const CompilationContext& context, Id<Type> type);

// --- What can be done with values. Invalid types can do everything that others can ---

/// May cross to another thread. `allowReferences`: parallel objects, shared cells and channels may
/// cross too.
bool isTransferableType(const CompilationContext& context, Id<Type> type, bool allowReferences,
                        bool noContainers);
/// The part of a type that cannot cross to another thread; empty when all of it can.
std::string untransferablePart(const CompilationContext& context, Id<Type> type);
bool isEqualityComparableType(const CompilationContext& context, Id<Type> type);
bool isHashableType(const CompilationContext& context, Id<Type> type);
bool isOrderedType(const CompilationContext& context, Id<Type> type);
bool isDisplayableType(const CompilationContext& context, Id<Type> type);
/// Holds a handle, a registration, a callback or a foreign struct.
bool holdsForeignValue(const CompilationContext& context, Id<Type> type);
/// Whether a foreign struct holds a callback or, unless `callbacksOnly`, a text or a list.
bool structHoldsCallback(const CompilationContext& context, Id<Declaration> declaration,
                         bool callbacksOnly);
/// The first declaration in a type that only the package of the module may see, or none.
Id<Declaration> findTypeDependency(const CompilationContext& context, Id<Type> type,
                                   Id<Module> module);

// --- Types of declarations, and types that the compiler makes ---

/// The type that the name of a declaration stands for; none for enumerations and blocks.
Id<Type> declarationValueType(CompilationContext& context, Id<Declaration> declaration);
/// &Name for the declaration behind any declared type.
Id<Type> referenceTypeOf(CompilationContext& context, Id<Type> type);
/// The struct type for the declaration behind any declared type.
Id<Type> structTypeOf(CompilationContext& context, Id<Type> type);
/// A record that copies itself to other threads: it names the interface `Portable`.
bool isPortableRecord(const CompilationContext& context, Id<Type> type);
/// int for pointer-sized integers, also as elements of lists and arrays.
Id<Type> widenPointerSizedType(CompilationContext& context, Id<Type> type);

/// A record with one value of the type, which several owners can share.
Id<Type> internBoxType(CompilationContext& context, Id<Type> type);
/// parallel Name for &Name.
Id<Type> internParallelObjectType(CompilationContext& context, Id<Type> type);
/// shared(T).
Id<Type> internSharedCellType(CompilationContext& context, Id<Type> type);
/// The type of the hidden members of events: the address of code or of an object.
Id<Type> eventMemberType(CompilationContext& context);
Id<Type> internTupleType(CompilationContext& context, std::span<const Id<Type>> elements);

// --- Texts ---

/// The type as a program writes it, for messages.
std::string typeName(const CompilationContext& context, Id<Type> type);
/// The type in generated names. Different types have different texts.
std::string typeSymbolText(const CompilationContext& context, Id<Type> type);
std::string describeDeclaration(const CompilationContext& context, Id<Declaration> declaration);

}  // namespace rung
