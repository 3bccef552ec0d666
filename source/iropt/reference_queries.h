#pragma once

#include "iropt/reference_state.h"

// Questions of the passes over reference counts. Those about locals concern the current function.
namespace rung {

/// Counted values that are one reference, and records by value that hold some of them.
bool isReferenceOrRecordType(const CompilationContext& context, Id<Type> type);
/// When the last reference of the type goes, nobody can tell: no function of the program runs, and
/// no weak reference finds out.
bool hasPlainRelease(ReferenceState& state, Id<Type> type);
/// The places inside a record value that hold references.
std::vector<AbstractLocation> structFieldLocations(const AnalysisState& state, Id<Type> type);

/// The result of the node is a reference that its function has to release or hand on.
bool makesReference(const IrProgram& program, Id<IrNode> node);
/// Makes a node that stands in no block yet.
Id<IrNode> newReferenceNode(ReferenceState& state, IrNodeKind kind, Id<IrLocal> destination,
                            std::initializer_list<Id<IrLocal>> operands, SourceLocation location);
/// Puts a node into a block and numbers the block anew.
void insertNodeInBlock(ReferenceState& state, int32_t block, int32_t index, Id<IrNode> node);

/// Up to a hundred uses of the local that follow the node in its block, in the order in which they
/// run. Only while nothing has been put into the function.
std::span<const Id<IrNode>> laterUsesInBlock(const AnalysisState& state, Id<IrLocal> local,
                                             Id<IrNode> node);
/// Every value that the local gets is a reference that the function owns.
bool isFreshReferenceLocal(const ReferenceState& state, Id<IrLocal> local);
/// The local is only read, or called on by functions that leave their receiver as it is.
bool isReadOnlyUseLocal(const AnalysisState& state, Id<IrLocal> local);

/// The key that a map takes over, unless it is lent.
bool takesKey(const ReferenceState& state, Id<IrNode> id, Id<IrLocal> local);
/// The node only looks at the value in the local, or copies it with a reference of its own.
bool isBorrowingUse(const ReferenceState& state, Id<IrNode> id, Id<IrLocal> local);
/// The local that a test at the end of `from` has found to be null when control comes to `to`.
Id<IrLocal> nullOnEdge(const ReferenceState& state, int32_t from, int32_t to);
/// The value comes out of what stands in the node's first operand.
bool passesValueOn(const AnalysisState& state, const IrNode& node);

}  // namespace rung
