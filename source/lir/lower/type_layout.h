#pragma once

#include <cstdint>
#include <span>

#include "lir/lower/codegen_state.h"

// How values and objects lie in memory. `Id<Type>{}` has size 0.
namespace rung {

/// Sizes end here: no value is larger.
constexpr int64_t largestSize = int64_t(1) << 40;
int64_t typeSizeOf(CodegenState& state, Id<Type> type);
int64_t typeAlignmentOf(CodegenState& state, Id<Type> type);
/// `None` for aggregates and for types without a value.
LirValueType lirTypeOf(const CodegenState& state, Id<Type> type);

/// A bit for each `LirValueType` that a value of the type consists of; 0 when its memory may hold
/// one or the other.
uint8_t valueTypesOf(CodegenState& state, Id<Type> type);

// Fields of a struct, from its start, and of an object, from its header

std::span<const int64_t> fieldOffsets(CodegenState& state, Id<Type> type);
int64_t fieldOffset(CodegenState& state, Id<Type> type, int64_t i);
/// For -1, which stands for the whole record, the size of the object's header; 0 for a struct.
int64_t fieldOffsetOrHeader(CodegenState& state, Id<Type> type, int64_t i);
/// The object that holds a struct outside of a variable: its header of 16 bytes and the value.
int64_t boxedStructSize(CodegenState& state, Id<Type> type);

/// Where the inline lists of an object begin, for each field, from 16 bytes behind its start; -1
/// for fields without one. One more entry at the end: the size of all, or -1.
std::span<const int64_t> extendedFieldLayout(CodegenState& state, Id<Type> type);
/// The size to allocate for an object of the type.
int64_t extendedObjectSize(CodegenState& state, Id<Type> type);
int64_t inlineSlotCapacity(CodegenState& state, Id<Type> type);

/// A reference to a record that is a value otherwise.
bool isBoxedRecordType(const CodegenState& state, Id<Type> type);
/// A nullable that is its value, with null for none. Others have a byte before the value.
bool isNullAtZero(const CodegenState& state, Id<Type> type);
int64_t nullableElementAlignment(CodegenState& state, Id<Type> type);

// An outcome: a byte that is 1 for a success, the value at its alignment, the text of the failure

Id<Type> resultValueType(const CodegenState& state, Id<Type> type);
int64_t resultValueAlignment(CodegenState& state, Id<Type> type);
int64_t resultErrorOffset(CodegenState& state, Id<Type> type);

}  // namespace rung
