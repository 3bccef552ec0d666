/*
 * Checks a lowered program node by node and returns a message about the first fault, or an empty
 * text. Within a function, the nodes of each block come first: their shape, locals and jump
 * targets are tested before their types, because the type checks read operands without testing
 * that they are there. Only a function whose nodes have passed goes on to the ownership check.
 * Faults travel up as short text views, where empty means no fault, and become a full message with
 * the function name and the printed node at the end.
 */
#include "ir/ir_verifier.h"

#include <algorithm>

#include "ir/ir_listing.h"
#include "ir/ownership_verifier.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// hasResult means that a result is required, not merely allowed; kinds that can go either way
// leave it false and are settled by mayHaveResult.
struct Shape {
  bool hasResult = false;
  int operands = 0;  // -1: any number
};

/// What a node of each kind has. Calls and operations may have a result or not.
Shape shapeOf(IrNodeKind kind) {
  switch (kind) {
    case IrNodeKind::Constant:
    case IrNodeKind::Default:
    case IrNodeKind::FunctionReference: return {true, 0};
    case IrNodeKind::Copy:
    case IrNodeKind::CopyRetain:
    case IrNodeKind::Unary:
    case IrNodeKind::Convert:
    case IrNodeKind::LocalAddress:
    case IrNodeKind::FieldAddress:
    case IrNodeKind::Load:
    case IrNodeKind::Field:
    case IrNodeKind::ToInterface:
    case IrNodeKind::Cast:
    case IrNodeKind::Wrap:
    case IrNodeKind::HasValue:
    case IrNodeKind::Payload: return {true, 1};
    case IrNodeKind::Binary:
    case IrNodeKind::Compare:
    case IrNodeKind::ElementAddress:
    case IrNodeKind::Same: return {true, 2};
    case IrNodeKind::Retain:
    case IrNodeKind::Release:
    case IrNodeKind::Free:
    case IrNodeKind::Fail:
    case IrNodeKind::Branch: return {false, 1};
    case IrNodeKind::Store: return {false, 2};
    case IrNodeKind::Jump:
    case IrNodeKind::Unreachable: return {false, 0};
    case IrNodeKind::Allocate: return {true, -1};
    // Calls and Return, among others, end up here: their operand count depends on the function
    // concerned, so it cannot be fixed by kind.
    default: return {false, -1};
  }
}

// For the kinds listed here a result is optional. For the rest, allowed and required are the same
// question, so the answer comes from shapeOf.
bool mayHaveResult(IrNodeKind kind) {
  switch (kind) {
    case IrNodeKind::Call:
    case IrNodeKind::CallSlot:
    case IrNodeKind::CallForeign:
    case IrNodeKind::CallValue:
    case IrNodeKind::Builtin: return true;
    default: return shapeOf(kind).hasResult;
  }
}

/// Types that are one word, which the lowering copies into each other.
bool isWord(TypeKind kind) {
  switch (kind) {
    case TypeKind::Reference:
    case TypeKind::Handle:
    case TypeKind::Pool: return true;
    default: return false;
  }
}

// One node with what is needed to look up its operands and their types. It holds references, so
// context and program must outlive it. typeOf and operand index without a test of their own; use
// them only once checkNode has found that the operands and their locals exist.
struct NodeCheck {
  const CompilationContext& context;
  const IrProgram& program;
  Id<IrFunction> function;
  Id<IrNode> id;

  const IrNode& node() const { return program.nodes[id]; }
  Id<Type> typeOf(Id<IrLocal> local) const {
    return program.functions[function].locals[size_t(local.index)].type;
  }
  TypeKind kindOf(Id<IrLocal> local) const { return typeKindOf(context, typeOf(local)); }
  Id<IrLocal> operand(size_t i) const { return irOperands(program, id)[i]; }
};

// The parameters of a function are the first parameterCount entries of its locals, so argument i
// is compared with local i of the callee. The callee may stand later in the program and not have
// been checked yet.
std::string_view checkCallOperands(const NodeCheck& at) {
  const IrNode& node = at.node();
  // As unsigned, a target of -1 becomes 4294967295, so one comparison rejects both negative and
  // too large targets.
  if (uint32_t(node.target) >= uint32_t(at.program.functions.size())) {
    return "calls no function";
  }
  const IrFunction& callee = at.program.functions[{node.target}];
  if (int32_t(irOperands(at.program, at.id).size()) != callee.parameterCount) {
    return "passes another number of arguments than the function takes";
  }
  for (int32_t i = 0; i < callee.parameterCount; i++) {
    Id<Type> expected = callee.locals[size_t(i)].type;
    Id<Type> given = at.typeOf(at.operand(size_t(i)));
    if (expected == given) continue;
    TypeKind expectedKind = typeKindOf(at.context, expected);
    TypeKind givenKind = typeKindOf(at.context, given);
    // Different types pass when they have the same kind, when both are one word, or when both are
    // numeric. A Handle may thus go to a Reference parameter and one numeric type to another, but
    // a Bool does not fit a Reference.
    if (expectedKind != givenKind && !(isWord(expectedKind) && isWord(givenKind)) &&
        !(isNumericType(at.context, expected) && isNumericType(at.context, given))) {
      return "passes an argument of another type than the function takes";
    }
  }
  return {};
}

// Expects a node that has passed the earlier tests of checkNode: a Load is known to have its one
// operand here, and a Compare its destination. Kinds without a case have no type rule of their
// own.
std::string_view checkTypes(const NodeCheck& at) {
  const IrNode& node = at.node();
  auto isAddress = [&](Id<IrLocal> local) { return at.kindOf(local) == TypeKind::Address; };
  switch (node.kind) {
    case IrNodeKind::Constant:
      return node.type ? std::string_view{} : "is a constant without a type";
    case IrNodeKind::LocalAddress:
    case IrNodeKind::FieldAddress:
    case IrNodeKind::ElementAddress:
      if (!isAddress(node.destination)) return "makes an address that has another type";
      return {};
    case IrNodeKind::Load:
    case IrNodeKind::Store:
      return isAddress(at.operand(0)) ? std::string_view{}
                                      : "goes through something else than an address";
    case IrNodeKind::Compare:
    case IrNodeKind::HasValue:
    case IrNodeKind::Same:
      return at.kindOf(node.destination) == TypeKind::Bool ? std::string_view{}
                                                           : "gives something else than a bool";
    case IrNodeKind::Branch:
      return at.kindOf(at.operand(0)) == TypeKind::Bool ? std::string_view{}
                                                        : "tests something else than a bool";
    case IrNodeKind::Call: return checkCallOperands(at);
    case IrNodeKind::Wrap:
      return at.kindOf(node.destination) == TypeKind::Nullable ? std::string_view{}
                                                               : "wraps into another type";
    case IrNodeKind::CallForeign:
      return uint32_t(node.target) < uint32_t(at.program.declaredFunctions.size())
                 ? std::string_view{}
                 : "calls no foreign function";
    case IrNodeKind::Return: {
      const IrFunction& function = at.program.functions[at.function];
      bool hasValue = function.resultType && function.resultType != nothingType;
      // As a number the condition is 0 or 1, which is exactly the count of operands that a return
      // must have.
      return irOperands(at.program, at.id).size() == size_t(hasValue)
                 ? std::string_view{}
                 : "returns a value where there is none, or none where there is one";
    }
    default: return {};
  }
}

// The order of the tests matters. Operand count and result come first, then the existence of the
// locals, then the block targets, and checkTypes last, since it relies on the earlier ones.
std::string_view checkNode(const NodeCheck& at) {
  const IrNode& node = at.node();
  const IrFunction& function = at.program.functions[at.function];
  Shape shape = shapeOf(node.kind);
  std::span<const Id<IrLocal>> operands = irOperands(at.program, at.id);
  // Must be tested by itself: shapeOf gives this kind any number of operands, so the count below
  // would let it pass.
  if (node.kind == IrNodeKind::Unused) return "has no meaning";
  // The place where a map probably has the key stands behind the key.
  if (node.kind == IrNodeKind::ElementAddress && node.integer == 3) shape.operands++;
  if (shape.operands >= 0 && operands.size() != size_t(shape.operands)) {
    return "has another number of operands";
  }
  if (shape.hasResult && !node.destination) return "has no result";
  if (node.destination && !mayHaveResult(node.kind)) return "has a result";
  // A local without a type counts as missing too, so the type checks always find a type to look
  // at. The unsigned comparison also rejects negative indexes.
  auto exists = [&](Id<IrLocal> local) {
    return uint32_t(local.index) < uint32_t(function.locals.size()) &&
           function.locals[size_t(local.index)].type;
  };
  if (node.destination && !exists(node.destination)) return "writes a local that does not exist";
  if (!std::all_of(operands.begin(), operands.end(), exists)) {
    return "reads a local that does not exist";
  }
  auto isBlock = [&](int32_t block) { return uint32_t(block) < uint32_t(function.blocks.size()); };
  // A Jump uses only thenBlock; elseBlock is looked at for a Branch alone.
  if ((node.kind == IrNodeKind::Jump || node.kind == IrNodeKind::Branch) &&
      (!isBlock(node.thenBlock) || (node.kind == IrNodeKind::Branch && !isBlock(node.elseBlock)))) {
    return "jumps to a block that does not exist";
  }
  return checkTypes(at);
}

// The fault must be a phrase that continues "this node", such as "has no result", because it is
// put into the middle of the sentence.
std::string describeFault(const CompilationContext& context, const IrProgram& program,
                          Id<IrFunction> function, Id<IrNode> node, std::string_view fault) {
  return joinTexts(program.functions[function].name, ": this node ", fault, ":\n",
                   printIrNode(context, program, function, node));
}

}  // namespace

std::string verifyIr(const CompilationContext& context, const IrProgram& program) {
  for (Id<IrFunction> id : program.functions.ids()) {
    for (Id<IrBlock> block : program.functions[id].blocks) {
      const std::vector<Id<IrNode>>& nodes = program.blocks[block].nodes;
      for (Id<IrNode> node : nodes) {
        std::string_view fault = checkNode({context, program, id, node});
        // A terminator is accepted only as the last node of its block. An empty block never gets
        // here, so back() has a node to return.
        if (fault.empty() && isIrTerminator(program.nodes[node].kind) && node != nodes.back()) {
          fault = "ends its block too early";
        }
        if (!fault.empty()) return describeFault(context, program, id, node, fault);
      }
    }
    // Runs after the loop over the blocks, so the nodes of this function are known to be
    // well-shaped by then.
    if (std::optional<OwnershipFault> fault = findOwnershipFault(context, program, id)) {
      return describeFault(context, program, id, fault->node, fault->text);
    }
  }
  return {};
}

}  // namespace rung
