#pragma once

#include "ir/lowering_state.h"

namespace rung {

// Variables.

/// The IR local of a variable: its value, or its box when nested bodies share it. Made at first
/// use.
Id<IrLocal> variableLocal(LoweringState& state, Id<Local> variable);
bool isBoxedVariable(const LoweringState& state, Id<Local> variable);
/// The type of the variable's IR local.
Id<Type> variableStorageType(const LoweringState& state, Id<Local> variable);
/// The field of a box that holds the value: -1, the whole object, when the box is a record's own
/// reference type.
int32_t boxFieldIndex(const LoweringState& state, Id<Type> boxType);
Id<IrLocal> emitBoxedVariableAddress(LoweringState& state, Id<Local> variable,
                                     SourceLocation location);
/// Gives the variable an owned value. A declaration finds nothing to release.
void assignVariable(LoweringState& state, Id<Local> variable, Id<IrLocal> value, bool isDeclaration,
                    SourceLocation location);
/// Stores an owned value and releases what was there.
void storeReleasingOld(LoweringState& state, Id<IrLocal> address, Id<IrLocal> value, Id<Type> type,
                       SourceLocation location);

/// Gives variables other IR locals until the end of its scope: blocks that become functions of
/// their own, functions that are lowered twice.
class VariableBindings {
 public:
  explicit VariableBindings(CompilationContext& context) : context_(context) {}
  VariableBindings(const VariableBindings&) = delete;
  VariableBindings& operator=(const VariableBindings&) = delete;
  ~VariableBindings();
  void bind(Id<Local> variable, Id<IrLocal> local);

 private:
  CompilationContext& context_;
  std::vector<std::pair<Id<Local>, Id<IrLocal>>> old_;
};

// Places.

Id<IrPlace> placeOf(LoweringState& state, Id<SyntaxNode> node);
/// The record value that the expression denotes, looking through references.
Id<IrPlace> placeOfValue(LoweringState& state, Id<SyntaxNode> node);
/// The place of a value that a function of its record works on.
Id<IrPlace> placeOfReceiver(LoweringState& state, Id<SyntaxNode> node);
/// The same, of a copy that the end of the statement releases.
Id<IrPlace> placeOfCopy(LoweringState& state, Id<SyntaxNode> node);
Id<IrLocal> placeAddress(LoweringState& state, Id<IrPlace> place, SourceLocation location);
/// The list or map at a place. The functions that compare records as keys may call outside code,
/// and this may put another map there: then the end of the statement releases the old one.
Id<IrLocal> loadContainer(LoweringState& state, Id<IrPlace> place, Id<Type> type,
                          SourceLocation location);
Id<IrLocal> addressOfValue(LoweringState& state, Id<SyntaxNode> node);
/// Reads a variable, field or element. A counted value is a temporary unless `mayBorrow`.
IrValue loadThroughPlace(LoweringState& state, Id<SyntaxNode> node, bool mayBorrow);
/// The address of the record inside a counted object.
Id<IrLocal> payloadAddress(LoweringState& state, Id<IrLocal> reference, Id<Type> type,
                           SourceLocation location);
/// A new counted object that holds the owned value.
Id<IrLocal> boxValue(LoweringState& state, Id<Type> referenceType, Id<IrLocal> value,
                     SourceLocation location);

// Questions about expressions.

/// A reference to a value record whose address is at hand: a parameter passed by address, or
/// `&place`.
bool isInlineStructOperand(const LoweringState& state, Id<SyntaxNode> node);
/// Its evaluation cannot change a place that was read before it.
bool isSideEffectFree(const LoweringState& state, Id<SyntaxNode> node);
bool allSideEffectFree(const LoweringState& state, std::span<const Id<SyntaxNode>> nodes);
/// A literal, a name, or an empty list or map.
bool isConstantLike(const LoweringState& state, Id<SyntaxNode> node);

}  // namespace rung
