/*
 * Builds the IR of the function being lowered, one node at a time. The emit functions mostly make
 * a local for the result, append a node through emitNode to the block that state.block selects,
 * and fill in the fields which that kind of node needs. emitNode opens a new block when the
 * current one has ended, so the current block can change with each emission. The last part keeps
 * two lists in the state: statementTemporaries, whose entries are released back to a mark, and
 * pinned, which is only cut back. Retains and releases are emitted only for locals whose type is
 * reference counted.
 */
#include "ir/emit.h"

#include <algorithm>
#include <bit>

#include "model/type_queries.h"

namespace rung {

Id<Type> pointerTypeOf(LoweringState& state, Id<Type> type) {
  return internType(state.context.types, {.kind = TypeKind::Address, .first = type});
}

Id<Type> nullableType(LoweringState& state, Id<Type> type) {
  return internType(state.context.types, {.kind = TypeKind::Nullable, .first = type});
}

Id<Type> irLocalType(const LoweringState& state, Id<IrLocal> local) {
  return irLocalType(state.program, state.function, local);
}

// A local without a type counts as not reference counted, which spares callers a test before a
// release.
bool isCounted(const LoweringState& state, Id<IrLocal> local) {
  Id<Type> type = irLocalType(state, local);
  return type && isRefCountedType(state.context, type);
}

Id<IrLocal> newLocal(LoweringState& state, Id<Type> type, Text name) {
  return addIrLocal(state.program, state.function, type, name);
}

Id<IrLocal> newResultLocal(LoweringState& state, Id<Type> type) {
  return hasNoValue(type) ? Id<IrLocal>{} : newLocal(state, type);
}

int32_t newBlock(LoweringState& state) { return newIrBlock(state.program, state.function); }

namespace {

// state.block is an index into the block list of the function, not an id; the list translates it
// into the id of the block in the program.
const std::vector<Id<IrNode>>& currentNodes(const LoweringState& state) {
  const IrFunction& function = state.program.functions[state.function];
  return state.program.blocks[function.blocks[size_t(state.block)]].nodes;
}

// Gives access to the node after it was appended, so that callers can set the fields that emitNode
// does not know, such as target, type or operation.
IrNode& addNode(LoweringState& state, IrNodeKind kind, Id<IrLocal> destination,
                const OperandList& operands, SourceLocation location) {
  return state.program.nodes[emitNode(state, kind, destination, operands, location)];
}

}  // namespace

// Only the last node matters, and an empty block is still open.
bool isBlockTerminated(const LoweringState& state) {
  const std::vector<Id<IrNode>>& nodes = currentNodes(state);
  return !nodes.empty() && isIrTerminator(state.program.nodes[nodes.back()].kind);
}

Id<IrNode> emitNode(LoweringState& state, IrNodeKind kind, Id<IrLocal> destination,
                    const OperandList& operands, SourceLocation location) {
  // Nodes never follow a terminator in the same block. If block 2 ends in a return and newBlock
  // gives 5, this node and the following ones go to block 5. Callers that need the old index must
  // keep it before they emit.
  if (isBlockTerminated(state)) state.block = newBlock(state);
  Id<IrNode> node = newIrNode(state.program, kind, destination, location);
  setIrOperands(state.program, node, operands);
  irBlockNodes(state.program, state.function, state.block).push_back(node);
  return node;
}

// The block must hold at least one node, because back() of an empty vector is undefined. It is
// meant to be called directly after an emission.
Id<IrNode> lastNodeOfCurrentBlock(const LoweringState& state) { return currentNodes(state).back(); }

// Walks backwards from the end of the block to the latest node that wrote the value. With "a =
// Default, b = Copy a", a question about b first switches to a and then finds the Default, which
// gives true.
bool isNewZero(const LoweringState& state, Id<IrLocal> value) {
  const std::vector<Id<IrNode>>& nodes = currentNodes(state);
  for (size_t i = nodes.size(); i > 0; i--) {
    Id<IrNode> id = nodes[i - 1];
    const IrNode& node = state.program.nodes[id];
    bool isMade = node.destination == value;
    switch (node.kind) {
      case IrNodeKind::Default:
        if (isMade) return true;
        break;
      case IrNodeKind::Constant:
        if (isMade) {
          // The bits of the real are compared because -0.0 == 0.0 holds although the sign bit of
          // -0.0 is set. A string constant is not zero even when both numbers are.
          return !node.string && node.integer == 0 && std::bit_cast<uint64_t>(node.real) == 0;
        }
        break;
      case IrNodeKind::Copy:
        // From here on the source is searched for. Only nodes before the copy are still to come,
        // so a later assignment to the source does not disturb the answer.
        if (isMade) value = irOperands(state.program, id)[0];
        break;
      // Any other kind of node ends the search, whether or not it concerns the value. The answer
      // false therefore means "not shown", not "not zero".
      default: return false;
    }
  }
  // The start of the block was reached without finding the origin; earlier blocks are not
  // searched.
  return false;
}

void emitJump(LoweringState& state, int32_t block, SourceLocation location) {
  // Without this test emitNode would open a new block just to hold the jump. A branch of an if
  // that ends in a return can thus ask for the jump to the common end without harm.
  if (isBlockTerminated(state)) return;
  addNode(state, IrNodeKind::Jump, {}, {}, location).thenBlock = block;
}

void emitBranch(LoweringState& state, Id<IrLocal> condition, int32_t thenBlock, int32_t elseBlock,
                SourceLocation location) {
  if (isBlockTerminated(state)) return;
  IrNode& node = addNode(state, IrNodeKind::Branch, {}, {condition}, location);
  node.thenBlock = thenBlock;
  node.elseBlock = elseBlock;
}

// Fills both number fields, so the constant can be read as either. 3 is stored as 3 and 3.0;
// beyond 2^53 the real may be rounded, while the integer stays exact.
Id<IrLocal> emitIntConstant(LoweringState& state, Id<Type> type, int64_t value,
                            SourceLocation location) {
  Id<IrLocal> result = newLocal(state, type);
  IrNode& node = addNode(state, IrNodeKind::Constant, result, {}, location);
  node.type = type;
  node.integer = value;
  node.real = double(value);
  return result;
}

// Sets only the real; the integer field is left as the new node has it, so the type has to tell
// which one counts.
Id<IrLocal> emitFloatConstant(LoweringState& state, Id<Type> type, double value,
                              SourceLocation location) {
  Id<IrLocal> result = newLocal(state, type);
  IrNode& node = addNode(state, IrNodeKind::Constant, result, {}, location);
  node.type = type;
  node.real = value;
  return result;
}

// Works for types that have no number form, such as nullable ones: the isZero flag stands for the
// whole value, and the number fields are not set.
Id<IrLocal> emitZeroConstant(LoweringState& state, Id<Type> type, SourceLocation location) {
  Id<IrLocal> result = newLocal(state, type);
  IrNode& node = addNode(state, IrNodeKind::Constant, result, {}, location);
  node.type = type;
  node.isZero = true;
  return result;
}

Id<IrLocal> emitStringConstant(LoweringState& state, Text text, SourceLocation location) {
  Id<IrLocal> result = newLocal(state, stringType);
  IrNode& node = addNode(state, IrNodeKind::Constant, result, {}, location);
  node.type = stringType;
  node.string = internIrString(state.program, text);
  return result;
}

Id<IrLocal> emitDefault(LoweringState& state, Id<Type> type, Text name, SourceLocation location) {
  Id<IrLocal> result = newLocal(state, type, name);
  emitNode(state, IrNodeKind::Default, result, {}, location);
  return result;
}

// CopyRetain gives the new local a reference of its own, which has to be released separately from
// that of the source.
Id<IrLocal> emitCopy(LoweringState& state, Id<IrLocal> value, SourceLocation location) {
  Id<IrLocal> result = newLocal(state, irLocalType(state, value));
  IrNodeKind kind = isCounted(state, value) ? IrNodeKind::CopyRetain : IrNodeKind::Copy;
  emitNode(state, kind, result, {value}, location);
  return result;
}

// Adds no reference even for a counted type. The copy then relies on the reference of the source,
// and releasing both would release one reference twice.
Id<IrLocal> emitPlainCopy(LoweringState& state, Id<IrLocal> value, SourceLocation location) {
  return emitCopyTo(state, value, irLocalType(state, value), location);
}

Id<IrLocal> emitCopyTo(LoweringState& state, Id<IrLocal> value, Id<Type> type,
                       SourceLocation location) {
  Id<IrLocal> result = newLocal(state, type);
  emitNode(state, IrNodeKind::Copy, result, {value}, location);
  return result;
}

Id<IrLocal> emitLocalAddress(LoweringState& state, Id<IrLocal> local, SourceLocation location) {
  Id<IrLocal> result = newLocal(state, pointerTypeOf(state, irLocalType(state, local)));
  emitNode(state, IrNodeKind::LocalAddress, result, {local}, location);
  return result;
}

Id<IrLocal> emitFieldAddress(LoweringState& state, Id<IrLocal> object, int32_t field,
                             Id<Type> fieldType, SourceLocation location) {
  Id<IrLocal> result = newLocal(state, pointerTypeOf(state, fieldType));
  // The field number travels in target, which calls and function references use for the index of a
  // function. The node kind decides how it is read.
  addNode(state, IrNodeKind::FieldAddress, result, {object}, location).target = field;
  return result;
}

Id<IrLocal> emitElementAddress(LoweringState& state, Id<IrLocal> container, Id<IrLocal> index,
                               Id<Type> containerType, Id<Type> elementType, bool unchecked,
                               SourceLocation location) {
  Id<IrLocal> result = newLocal(state, pointerTypeOf(state, elementType));
  IrNode& node = addNode(state, IrNodeKind::ElementAddress, result, {container, index}, location);
  // The type of the node is that of the container; the element type appears only in the pointer
  // type of the result. The integer field holds 1 when the bounds test is to be left out and 0
  // otherwise.
  node.type = containerType;
  node.integer = unchecked;
  return result;
}

Id<IrLocal> emitLoad(LoweringState& state, Id<IrLocal> address, Id<Type> type,
                     SourceLocation location) {
  Id<IrLocal> result = newLocal(state, type);
  emitNode(state, IrNodeKind::Load, result, {address}, location);
  return result;
}

Id<IrLocal> emitField(LoweringState& state, Id<IrLocal> object, int32_t field, Id<Type> type,
                      SourceLocation location) {
  Id<IrLocal> result = newLocal(state, type);
  addNode(state, IrNodeKind::Field, result, {object}, location).target = field;
  return result;
}

Id<IrLocal> emitBinary(LoweringState& state, IrOperator operation, Id<Type> type, Id<IrLocal> left,
                       Id<IrLocal> right, SourceLocation location) {
  Id<IrLocal> result = newLocal(state, type);
  addNode(state, IrNodeKind::Binary, result, {left, right}, location).operation = operation;
  return result;
}

Id<IrLocal> emitCompare(LoweringState& state, IrOperator operation, Id<IrLocal> left,
                        Id<IrLocal> right, SourceLocation location) {
  Id<IrLocal> result = newLocal(state, boolType);
  addNode(state, IrNodeKind::Compare, result, {left, right}, location).operation = operation;
  return result;
}

Id<IrLocal> emitLogicalNot(LoweringState& state, Id<IrLocal> condition, SourceLocation location) {
  Id<IrLocal> result = newLocal(state, boolType);
  // The operator goes into the same field that Binary and Compare use.
  addNode(state, IrNodeKind::Unary, result, {condition}, location).operation = IrOperator::Not;
  return result;
}

Id<IrLocal> emitHasValue(LoweringState& state, Id<IrLocal> nullable, SourceLocation location) {
  Id<IrLocal> result = newLocal(state, boolType);
  emitNode(state, IrNodeKind::HasValue, result, {nullable}, location);
  return result;
}

Id<IrLocal> emitPayload(LoweringState& state, Id<IrLocal> nullable, Id<Type> type,
                        SourceLocation location) {
  Id<IrLocal> result = newLocal(state, type);
  emitNode(state, IrNodeKind::Payload, result, {nullable}, location);
  return result;
}

Id<IrLocal> emitConvert(LoweringState& state, Id<IrLocal> value, Id<Type> type,
                        SourceLocation location) {
  Id<IrLocal> result = newLocal(state, type);
  addNode(state, IrNodeKind::Convert, result, {value}, location).type = type;
  return result;
}

Id<IrLocal> emitIntConversion(LoweringState& state, Id<IrLocal> value, SourceLocation location) {
  // No node is emitted in this case and the same local comes back, so the result is not always a
  // new local to write to.
  if (irLocalType(state, value) == intType) return value;
  return emitConvert(state, value, intType, location);
}

Id<IrLocal> emitAllocate(LoweringState& state, Id<Type> type, const OperandList& pool,
                         SourceLocation location) {
  Id<IrLocal> result = newLocal(state, type);
  addNode(state, IrNodeKind::Allocate, result, pool, location).type = type;
  return result;
}

Id<IrLocal> emitFunctionReference(LoweringState& state, Id<IrFunction> function,
                                  SourceLocation location) {
  // The local gets the type of event members, the same type that emitIsSet compares in.
  Id<IrLocal> result = newLocal(state, eventMemberType(state.context));
  addNode(state, IrNodeKind::FunctionReference, result, {}, location).target = function.index;
  return result;
}

Id<IrLocal> emitOperation(LoweringState& state, BuiltinOperation operation, Id<Type> type,
                          const OperandList& operands, SourceLocation location) {
  // For an operation without a value the destination stays empty, but the node is emitted all the
  // same and still records the type.
  Id<IrLocal> result = newResultLocal(state, type);
  IrNode& node = addNode(state, IrNodeKind::Builtin, result, operands, location);
  node.builtin = operation;
  node.type = type;
  return result;
}

// Emits the call alone: it neither retains the operands nor releases them afterwards. Callers such
// as copyPortable release their temporaries themselves.
Id<IrLocal> emitDirectCall(LoweringState& state, Id<IrFunction> function, Id<Type> resultType,
                           const OperandList& operands, SourceLocation location) {
  Id<IrLocal> result = newResultLocal(state, resultType);
  IrNode& node = addNode(state, IrNodeKind::Call, result, operands, location);
  node.target = function.index;
  node.type = resultType;
  return result;
}

// Writes to an existing local instead of a new one, so a local can have several writers. The old
// value is not released and the new one not retained; the caller has to see to both.
void emitAssign(LoweringState& state, Id<IrLocal> target, Id<IrLocal> value,
                SourceLocation location) {
  emitNode(state, IrNodeKind::Copy, target, {value}, location);
}

// Stores the value as it is, without a retain or a release of what the address held before.
void emitStore(LoweringState& state, Id<IrLocal> address, Id<IrLocal> value,
               SourceLocation location) {
  emitNode(state, IrNodeKind::Store, {}, {address, value}, location);
}

void emitRetainIfRefCounted(LoweringState& state, Id<IrLocal> value, SourceLocation location) {
  if (isCounted(state, value)) emitNode(state, IrNodeKind::Retain, {}, {value}, location);
}

void emitReleaseIfRefCounted(LoweringState& state, Id<IrLocal> value, SourceLocation location) {
  if (isCounted(state, value)) emitNode(state, IrNodeKind::Release, {}, {value}, location);
}

void emitReturn(LoweringState& state, const OperandList& value, SourceLocation location) {
  emitNode(state, IrNodeKind::Return, {}, value, location);
}

// The member is read without a retain, so the result is borrowed from the object. Use emitCopy or
// ownValue on it if it has to outlive the object.
Id<IrLocal> loadMember(LoweringState& state, Id<IrLocal> object, Id<Member> member,
                       SourceLocation location) {
  const Member& row = state.context.members[member];
  return emitField(state, object, row.position, row.type, location);
}

void storeMember(LoweringState& state, Id<IrLocal> object, Id<Member> member, Id<IrLocal> value,
                 SourceLocation location) {
  const Member& row = state.context.members[member];
  // What the member held is not released here. When it may hold a counted value, the caller has to
  // load and release that first.
  emitStore(state, emitFieldAddress(state, object, row.position, row.type, location), value,
            location);
}

Id<IrLocal> emitIsSet(LoweringState& state, Id<IrLocal> value, SourceLocation location) {
  Id<Type> type = eventMemberType(state.context);
  // Brings the value to the type of the zero constant, so that both sides of the comparison have
  // one type. It is a plain copy and needs no release.
  if (irLocalType(state, value) != type) value = emitCopyTo(state, value, type, location);
  Id<IrLocal> zero = emitZeroConstant(state, type, location);
  return emitCompare(state, IrOperator::NotEqual, value, zero, location);
}

// A temporary already has a reference that its user may take, so it passes through unchanged.
// Anything else is copied with a retain where the type is counted.
Id<IrLocal> ownValue(LoweringState& state, IrValue value, SourceLocation location) {
  return value.isTemporary ? value.local : emitCopy(state, value.local, location);
}

Id<IrLocal> ownAndTrack(LoweringState& state, IrValue value, SourceLocation location) {
  Id<IrLocal> local = ownValue(state, value, location);
  // Locals of types that are not counted are tracked as well; releaseTemporariesTo drops them from
  // the list without emitting a node.
  state.statementTemporaries.push_back(local);
  return local;
}

void releaseIfTemporary(LoweringState& state, IrValue value, SourceLocation location) {
  // An empty value is accepted and ignored, so results of calls without a value can be passed on
  // unchecked.
  if (value && value.isTemporary) emitReleaseIfRefCounted(state, value.local, location);
}

void releaseTemporaries(LoweringState& state, std::span<const IrValue> values,
                        SourceLocation location) {
  for (IrValue value : values) releaseIfTemporary(state, value, location);
}

// The mark is the present length of the list. Take it before lowering a part and pass it to
// releaseTemporariesTo to release just what that part added.
int32_t statementMark(const LoweringState& state) {
  return int32_t(state.statementTemporaries.size());
}

void releaseTemporariesTo(LoweringState& state, int32_t mark, SourceLocation location) {
  // Releases the newest first. With a mark of 2 and five entries, entries 4, 3 and 2 are released
  // and 0 and 1 stay. A mark equal to the length does nothing.
  while (statementMark(state) > mark) {
    Id<IrLocal> local = state.statementTemporaries.back();
    state.statementTemporaries.pop_back();
    emitReleaseIfRefCounted(state, local, location);
  }
}

int32_t pinMark(const LoweringState& state) { return int32_t(state.pinned.size()); }

// Each local is listed once at most: one that is already tracked for the statement or already
// pinned is not added. The pinned list may therefore not grow, so go back by a mark and not by a
// count of calls.
void pinTemporary(LoweringState& state, IrValue value) {
  if (!value || !value.isTemporary) return;
  for (const std::vector<Id<IrLocal>>* list : {&state.statementTemporaries, &state.pinned}) {
    if (std::find(list->begin(), list->end(), value.local) != list->end()) return;
  }
  state.pinned.push_back(value.local);
}

// Only forgets the pins and emits no release, which remains with the caller. The mark must come
// from an earlier pinMark; one above the present length would add empty entries.
void unpinTemporariesTo(LoweringState& state, int32_t mark) { state.pinned.resize(size_t(mark)); }

// Drops the information about which values are temporaries, so keep the values themselves if
// releaseTemporaries is to follow the call.
std::vector<Id<IrLocal>> localsOf(std::span<const IrValue> values) {
  std::vector<Id<IrLocal>> locals;
  locals.reserve(values.size());
  for (IrValue value : values) locals.push_back(value.local);
  return locals;
}

// Puts one local in front of the others in their order, as for a receiver before its arguments.
std::vector<Id<IrLocal>> localsOf(Id<IrLocal> first, std::span<const IrValue> rest) {
  std::vector<Id<IrLocal>> locals{first};
  for (IrValue value : rest) locals.push_back(value.local);
  return locals;
}

}  // namespace rung
