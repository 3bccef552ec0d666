#pragma once

#include <cstdint>
#include <vector>

#include "ir/ir_program.h"
#include "model/compilation_context.h"

namespace rung {

/// What is done with values so that functions of their records run by themselves.
enum class RecordUse : uint8_t { End, Text, Equality, Order };

struct RecordFunctions {
  std::vector<Id<IrFunction>> functions{};
  bool isOpen =
      false;  // an interface is among the types, which records of other units may have, too
};

/// The functions that may run when this is done with a value.
struct UsedRecordFunctions {
  RecordFunctions own{};    // of the object that the value is
  RecordFunctions inner{};  // of what it holds
};

/// Those that detach the handlers of an ending object are not among them.
UsedRecordFunctions findRecordFunctions(CompilationContext& context, const IrProgram& program,
                                        Id<Type> type, RecordUse use);

}  // namespace rung
