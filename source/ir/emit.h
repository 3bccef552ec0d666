#pragma once

#include <initializer_list>
#include <span>
#include <vector>

#include "ir/lowering_state.h"

namespace rung {

/// Operands written in braces or kept in a vector.
struct OperandList : std::span<const Id<IrLocal>> {
  OperandList(std::initializer_list<Id<IrLocal>> list) : span(list.begin(), list.size()) {}
  OperandList(const std::vector<Id<IrLocal>>& list) : span(list) {}
};

// Types of values.

inline TypeKind kindOf(const LoweringState& state, Id<Type> type) {
  return type ? state.context.types[type].kind : TypeKind::Invalid;
}
/// No type, or the type of functions without a result.
inline bool hasNoValue(Id<Type> type) { return !type || type == nothingType; }
Id<Type> pointerTypeOf(LoweringState& state, Id<Type> type);
Id<Type> nullableType(LoweringState& state, Id<Type> type);
Id<Type> irLocalType(const LoweringState& state, Id<IrLocal> local);
bool isCounted(const LoweringState& state, Id<IrLocal> local);

// Locals, blocks and nodes. Code behind a jump, return or failure gets a block of its own, which
// nothing reaches.

Id<IrLocal> newLocal(LoweringState& state, Id<Type> type, Text name = {});
/// None when the type has no value.
Id<IrLocal> newResultLocal(LoweringState& state, Id<Type> type);
int32_t newBlock(LoweringState& state);
bool isBlockTerminated(const LoweringState& state);
Id<IrNode> emitNode(LoweringState& state, IrNodeKind kind, Id<IrLocal> destination,
                    const OperandList& operands, SourceLocation location);
Id<IrNode> lastNodeOfCurrentBlock(const LoweringState& state);
/// Whether the last nodes of the current block show that all bits of the value are 0.
bool isNewZero(const LoweringState& state, Id<IrLocal> value);
/// Nothing when the block has ended already; the same for branches.
void emitJump(LoweringState& state, int32_t block, SourceLocation location);
void emitBranch(LoweringState& state, Id<IrLocal> condition, int32_t thenBlock, int32_t elseBlock,
                SourceLocation location);

// Each makes a new local for its result.

Id<IrLocal> emitIntConstant(LoweringState& state, Id<Type> type, int64_t value,
                            SourceLocation location);
Id<IrLocal> emitFloatConstant(LoweringState& state, Id<Type> type, double value,
                              SourceLocation location);
Id<IrLocal> emitZeroConstant(LoweringState& state, Id<Type> type, SourceLocation location);
Id<IrLocal> emitStringConstant(LoweringState& state, Text text, SourceLocation location);
Id<IrLocal> emitDefault(LoweringState& state, Id<Type> type, Text name, SourceLocation location);
/// Counted again when the type is reference counted.
Id<IrLocal> emitCopy(LoweringState& state, Id<IrLocal> value, SourceLocation location);
Id<IrLocal> emitPlainCopy(LoweringState& state, Id<IrLocal> value, SourceLocation location);
/// A plain copy as another type of the same form.
Id<IrLocal> emitCopyTo(LoweringState& state, Id<IrLocal> value, Id<Type> type,
                       SourceLocation location);
Id<IrLocal> emitLocalAddress(LoweringState& state, Id<IrLocal> local, SourceLocation location);
/// `field` -1: the whole record in a counted object.
Id<IrLocal> emitFieldAddress(LoweringState& state, Id<IrLocal> object, int32_t field,
                             Id<Type> fieldType, SourceLocation location);
/// Bounds are tested unless `unchecked`.
Id<IrLocal> emitElementAddress(LoweringState& state, Id<IrLocal> container, Id<IrLocal> index,
                               Id<Type> containerType, Id<Type> elementType, bool unchecked,
                               SourceLocation location);
Id<IrLocal> emitLoad(LoweringState& state, Id<IrLocal> address, Id<Type> type,
                     SourceLocation location);
Id<IrLocal> emitField(LoweringState& state, Id<IrLocal> object, int32_t field, Id<Type> type,
                      SourceLocation location);
Id<IrLocal> emitBinary(LoweringState& state, IrOperator operation, Id<Type> type, Id<IrLocal> left,
                       Id<IrLocal> right, SourceLocation location);
Id<IrLocal> emitCompare(LoweringState& state, IrOperator operation, Id<IrLocal> left,
                        Id<IrLocal> right, SourceLocation location);
Id<IrLocal> emitLogicalNot(LoweringState& state, Id<IrLocal> condition, SourceLocation location);
Id<IrLocal> emitHasValue(LoweringState& state, Id<IrLocal> nullable, SourceLocation location);
Id<IrLocal> emitPayload(LoweringState& state, Id<IrLocal> nullable, Id<Type> type,
                        SourceLocation location);
Id<IrLocal> emitConvert(LoweringState& state, Id<IrLocal> value, Id<Type> type,
                        SourceLocation location);
/// The value itself when it is an int already.
Id<IrLocal> emitIntConversion(LoweringState& state, Id<IrLocal> value, SourceLocation location);
Id<IrLocal> emitAllocate(LoweringState& state, Id<Type> type, const OperandList& pool,
                         SourceLocation location);
Id<IrLocal> emitFunctionReference(LoweringState& state, Id<IrFunction> function,
                                  SourceLocation location);
/// None when the type has no value.
Id<IrLocal> emitOperation(LoweringState& state, BuiltinOperation operation, Id<Type> type,
                          const OperandList& operands, SourceLocation location);
Id<IrLocal> emitDirectCall(LoweringState& state, Id<IrFunction> function, Id<Type> resultType,
                           const OperandList& operands, SourceLocation location);

// Without a result.

void emitAssign(LoweringState& state, Id<IrLocal> target, Id<IrLocal> value,
                SourceLocation location);
void emitStore(LoweringState& state, Id<IrLocal> address, Id<IrLocal> value,
               SourceLocation location);
/// Nothing for types that are not reference counted.
void emitRetainIfRefCounted(LoweringState& state, Id<IrLocal> value, SourceLocation location);
void emitReleaseIfRefCounted(LoweringState& state, Id<IrLocal> value, SourceLocation location);
void emitReturn(LoweringState& state, const OperandList& value, SourceLocation location);

// Members of records.

Id<IrLocal> loadMember(LoweringState& state, Id<IrLocal> object, Id<Member> member,
                       SourceLocation location);
/// Writes over what the member holds.
void storeMember(LoweringState& state, Id<IrLocal> object, Id<Member> member, Id<IrLocal> value,
                 SourceLocation location);
/// The procedure value or object in a hidden member is not the empty one.
Id<IrLocal> emitIsSet(LoweringState& state, Id<IrLocal> value, SourceLocation location);

// Temporaries.

/// The value with a reference of its own.
Id<IrLocal> ownValue(LoweringState& state, IrValue value, SourceLocation location);
/// The same; the end of the statement, or a mark, releases it.
Id<IrLocal> ownAndTrack(LoweringState& state, IrValue value, SourceLocation location);
void releaseIfTemporary(LoweringState& state, IrValue value, SourceLocation location);
void releaseTemporaries(LoweringState& state, std::span<const IrValue> values,
                        SourceLocation location);
int32_t statementMark(const LoweringState& state);
void releaseTemporariesTo(LoweringState& state, int32_t mark, SourceLocation location);
int32_t pinMark(const LoweringState& state);
void pinTemporary(LoweringState& state, IrValue value);
void unpinTemporariesTo(LoweringState& state, int32_t mark);
std::vector<Id<IrLocal>> localsOf(std::span<const IrValue> values);
std::vector<Id<IrLocal>> localsOf(Id<IrLocal> first, std::span<const IrValue> rest);

}  // namespace rung
