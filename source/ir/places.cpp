/*
 * Describes where a value is stored and turns that description into an address. placeOf and its
 * variants walk an expression and add linked rows to `state.places`, evaluating references and
 * indexes on the way; placeAddress then follows the links and emits the address. References that
 * must outlive these steps are tracked as temporaries of the statement, so an address is good
 * until those are released. The same code gives variables their locals or boxes, replaces counted
 * values in a fixed order, and judges which expressions can be evaluated without effects.
 */
#include "ir/places.h"

#include <algorithm>

#include "ir/analysis_state.h"
#include "ir/calls.h"
#include "ir/emit.h"
#include "ir/expressions.h"
#include "model/builtins.h"
#include "model/type_queries.h"

namespace rung {

// The local is created at the first use and noted in `state.variables`. An empty `irLocal` thus
// means "not yet created", so whoever clears it must reckon with a new local at the next call.
Id<IrLocal> variableLocal(LoweringState& state, Id<Local> variable) {
  Local& row = state.context.locals[variable];
  if (!row.irLocal) {
    row.irLocal = newLocal(state, variableStorageType(state, variable), row.name);
    state.variables.push_back(variable);
  }
  return row.irLocal;
}

// A storage type of its own means that the variable's local holds a reference to an allocated box,
// and the value lies inside that box.
bool isBoxedVariable(const LoweringState& state, Id<Local> variable) {
  return bool(state.context.locals[variable].storageType);
}

Id<Type> variableStorageType(const LoweringState& state, Id<Local> variable) {
  const Local& row = state.context.locals[variable];
  return row.storageType ? row.storageType : row.type;
}

// -1 stands for the payload as a whole, as in payloadAddress. A box that is a value record
// reference is the value itself, while other boxes keep it in field 0.
int32_t boxFieldIndex(const LoweringState& state, Id<Type> boxType) {
  return isValueRecordReference(state.context, boxType) ? -1 : 0;
}

Id<IrLocal> emitBoxedVariableAddress(LoweringState& state, Id<Local> variable,
                                     SourceLocation location) {
  const Local& row = state.context.locals[variable];
  return emitFieldAddress(state, variableLocal(state, variable),
                          boxFieldIndex(state, row.storageType), row.type, location);
}

// Takes over the caller's reference: `value` is stored without a copy, so a counted value must
// arrive with a count for the variable. A declaration has no old value to release.
void assignVariable(LoweringState& state, Id<Local> variable, Id<IrLocal> value, bool isDeclaration,
                    SourceLocation location) {
  Id<Type> type = state.context.locals[variable].type;
  Id<IrLocal> local = variableLocal(state, variable);
  if (isBoxedVariable(state, variable)) {
    // An assignment writes into the existing box, so everything that refers to the box sees the
    // new value.
    if (!isDeclaration) {
      storeReleasingOld(state, emitBoxedVariableAddress(state, variable, location), value, type,
                        location);
      return;
    }
    // A declaration allocates a new box each time it runs. In a loop, something that kept the box
    // of an earlier pass is therefore not affected by the next one.
    Id<Type> boxType = state.context.locals[variable].storageType;
    Id<IrLocal> box = emitAllocate(state, boxType, {}, location);
    emitStore(state, emitFieldAddress(state, box, boxFieldIndex(state, boxType), type, location),
              value, location);
    emitAssign(state, local, box, location);
    return;
  }
  if (isDeclaration || !isRefCountedType(state.context, type)) {
    emitAssign(state, local, value, location);
    return;
  }
  // The old value is released last. Releasing it first could free an object that the variable
  // still refers to.
  Id<IrLocal> old = emitPlainCopy(state, local, location);
  emitAssign(state, local, value, location);
  emitReleaseIfRefCounted(state, old, location);
}

// Does for an address what assignVariable does for a local, and takes over `value` likewise.
// Storing an object over itself works if `value` brings its own count: 1 in the place and 1 in
// `value` make 2, and the release of the old reference leaves 1.
void storeReleasingOld(LoweringState& state, Id<IrLocal> address, Id<IrLocal> value, Id<Type> type,
                       SourceLocation location) {
  if (!isRefCountedType(state.context, type)) {
    emitStore(state, address, value, location);
    return;
  }
  Id<IrLocal> old = emitLoad(state, address, type, location);
  emitStore(state, address, value, location);
  emitReleaseIfRefCounted(state, old, location);
}

VariableBindings::~VariableBindings() {
  // Goes backwards so that a variable bound twice ends with its first value: bound from A to B and
  // then to C, the list holds A, B, and restoring B before A leaves A.
  for (size_t i = old_.size(); i-- > 0;) context_.locals[old_[i].first].irLocal = old_[i].second;
}

// `local` may be empty; variableLocal would then create a new one at the next use.
void VariableBindings::bind(Id<Local> variable, Id<IrLocal> local) {
  old_.push_back({variable, std::exchange(context_.locals[variable].irLocal, local)});
}

namespace {

// The fallback for expressions without storage of their own. The value is kept in a local until
// the end of the statement, so a change made through this place does not reach the expression it
// came from.
Id<IrPlace> valuePlace(LoweringState& state, Id<SyntaxNode> node) {
  Id<IrLocal> local =
      ownAndTrack(state, lowerExpressionValue(state, node), syntaxOf(state, node).location);
  return state.places.add({.local = local, .type = infoOf(state, node).type});
}

/// An object reference that nothing can release before the end of the statement: it is borrowed
/// from a variable that only this function's statements change, else it is counted.
Id<IrLocal> stableReference(LoweringState& state, Id<SyntaxNode> node) {
  const SyntaxNode& syntax = syntaxOf(state, node);
  // The receiver can be borrowed when the function holds it as a reference. If it came as an
  // address, it is treated like any other value.
  bool isStable = syntax.kind == NodeKind::SelfExpr && !state.receiverIsAddress;
  if (syntax.kind == NodeKind::NameExpr &&
      infoOf(state, node).resolution == NodeResolution::Local) {
    Id<Local> variable = infoOf(state, node).local;
    // A boxed variable can be changed through its box, and one with an entry in `addressOfLocal`
    // lies in storage outside this function's locals. Both may lose their object in mid-statement,
    // so their references are counted.
    isStable = !isBoxedVariable(state, variable) && !state.addressOfLocal.contains(variable);
  }
  IrValue value = lowerExpression(state, node, true);
  // Even a stable source can yield a temporary, which needs tracking to be released.
  if (isStable && !value.isTemporary) return value.local;
  return ownAndTrack(state, value, syntax.location);
}

Id<IrPlace> placeOfName(LoweringState& state, Id<SyntaxNode> node) {
  const NodeInfo& info = infoOf(state, node);
  if (info.resolution != NodeResolution::Local) return valuePlace(state, node);
  // This lookup comes before variableLocal. The element variable of a parallel loop has an address
  // but an empty `irLocal`, so variableLocal would create a local that has nothing to do with the
  // element.
  if (const Id<IrLocal>* address = state.addressOfLocal.find(info.local)) {
    return state.places.add({.kind = IrPlaceKind::AtAddress, .local = *address, .type = info.type});
  }
  Id<IrLocal> local = variableLocal(state, info.local);
  if (!isBoxedVariable(state, info.local))
    return state.places.add({.local = local, .type = info.type});
  return state.places.add({.kind = IrPlaceKind::InObject,
                           .local = local,
                           .field = boxFieldIndex(state, irLocalType(state, local)),
                           .type = info.type});
}

Id<IrPlace> placeOfMember(LoweringState& state, Id<SyntaxNode> node) {
  const NodeInfo& info = infoOf(state, node);
  if (info.resolution != NodeResolution::Field) return valuePlace(state, node);
  Id<SyntaxNode> object = syntaxOf(state, node).childA;
  int32_t field = state.context.members[info.member].position;
  // A struct that lies inside something else, or is known by its address, leads to InParent, and
  // the field is found from the parent's address. In `a.b.c` with `a` a reference and `b` a
  // struct, `c` is InParent of `b`, which is InObject of `a`; a write to `c` thus lands inside the
  // object.
  if (isInlineStructOperand(state, object) ||
      kindOf(state, infoOf(state, object).type) != TypeKind::Reference) {
    Id<IrPlace> parent =
        isInlineStructOperand(state, object) ? placeOfValue(state, object) : placeOf(state, object);
    return state.places.add(
        {.kind = IrPlaceKind::InParent, .field = field, .parent = parent, .type = info.type});
  }
  // Behind a reference the chain of places starts anew: the object reference is held steady and
  // the field is addressed from it.
  return state.places.add({.kind = IrPlaceKind::InObject,
                           .local = stableReference(state, object),
                           .field = field,
                           .type = info.type});
}

Id<IrPlace> placeOfElement(LoweringState& state, Id<SyntaxNode> node) {
  const NodeInfo& info = infoOf(state, node);
  SourceLocation location = syntaxOf(state, node).location;
  Id<SyntaxNode> container = syntaxOf(state, node).childA;
  Id<SyntaxNode> indexNode = syntaxOf(state, node).childB;
  Id<Type> containerType = infoOf(state, container).type;
  // The position in a tuple is known from the member, so the element is handled as a field and no
  // index is evaluated.
  if (isTupleType(state.context, containerType)) {
    Id<IrPlace> parent = placeOf(state, container);
    return state.places.add({.kind = IrPlaceKind::InParent,
                             .field = state.context.members[info.member].position,
                             .parent = parent,
                             .type = info.type});
  }
  TypeKind kind = kindOf(state, containerType);
  // A character of a string has no address to write to, so it is a value.
  if (kind == TypeKind::String) return valuePlace(state, node);
  // The container is described first, then the index is evaluated. A list or map is not loaded
  // until placeAddress, so if the index expression replaces the list, the new one is used.
  Id<IrPlace> parent = placeOf(state, container);
  IrValue index =
      kind == TypeKind::Map
          ? lowerExpressionAs(state, indexNode, state.context.types[containerType].first)
          : lowerExpressionValue(state, indexNode);
  // The place refers to the key after this function returns. A counted temporary is therefore
  // released with the statement and not here.
  if (index.isTemporary && isCounted(state, index.local)) {
    state.statementTemporaries.push_back(index.local);
  }
  Id<IrLocal> indexLocal =
      kind == TypeKind::Map ? index.local : emitIntConversion(state, index.local, location);
  return state.places.add({.kind = IrPlaceKind::Element,
                           .parent = parent,
                           .index = indexLocal,
                           .type = info.type,
                           .containerType = containerType});
}

/// `&Name(...)` of a value record that is only read: the value itself serves.
Id<IrPlace> placeOfConstruction(LoweringState& state, Id<SyntaxNode> call, Id<Type> structType) {
  SourceLocation location = syntaxOf(state, call).location;
  IrValue value = lowerValueConstruction(state, call);
  return state.places.add({.local = ownAndTrack(state, value, location), .type = structType});
}

}  // namespace

Id<IrPlace> placeOf(LoweringState& state, Id<SyntaxNode> node) {
  const SyntaxNode& syntax = syntaxOf(state, node);
  switch (syntax.kind) {
    case NodeKind::NameExpr: return placeOfName(state, node);
    // The receiver is already an address in some functions; then its place is that address, and
    // changes reach the caller's value. Otherwise it is an ordinary value.
    case NodeKind::SelfExpr:
      if (!state.receiverIsAddress) return valuePlace(state, node);
      return state.places.add({.kind = IrPlaceKind::AtAddress,
                               .local = state.receiver,
                               .type = infoOf(state, node).type});
    case NodeKind::UnaryExpr:
      // What comes out of a shared cell is a copy.
      if (syntax.operation != TokenKind::Star ||
          isSharedCellType(state.context, infoOf(state, syntax.childA).type)) {
        return valuePlace(state, node);
      }
      return placeOfValue(state, syntax.childA);
    case NodeKind::MemberExpr: return placeOfMember(state, node);
    case NodeKind::IndexExpr:
      // An index expression that resolved to a constant has no container to address and falls
      // through to the value.
      if (infoOf(state, node).resolution == NodeResolution::Constant) break;
      return placeOfElement(state, node);
    default: break;
  }
  return valuePlace(state, node);
}

// The place of the struct that a reference leads to, as for `*node`. The cases go from cheap to
// general, and the first ones avoid having an object at all.
Id<IrPlace> placeOfValue(LoweringState& state, Id<SyntaxNode> node) {
  const SyntaxNode& syntax = syntaxOf(state, node);
  const NodeInfo& info = infoOf(state, node);
  Id<Type> structType = structTypeOf(state.context, info.type);
  // The local of such a parameter holds the address of the struct and not a reference to an
  // object, so adding the payload offset would give a wrong address.
  if (syntax.kind == NodeKind::NameExpr && info.resolution == NodeResolution::Local &&
      state.context.locals[info.local].isReadOnlyParameter) {
    return state.places.add({.kind = IrPlaceKind::AtAddress,
                             .local = variableLocal(state, info.local),
                             .type = structType});
  }
  if (syntax.kind == NodeKind::UnaryExpr && syntax.operation == TokenKind::Ampersand) {
    Id<SyntaxNode> operand = syntax.childA;
    const NodeInfo& operandInfo = infoOf(state, operand);
    if (operandInfo.resolution == NodeResolution::ConstructorCall &&
        isValueRecordReference(state.context, operandInfo.type)) {
      return placeOfConstruction(state, operand, structType);
    }
    // Taking a reference and following it cancel out: for `&x` with a struct `x`, the place of `x`
    // serves directly and nothing is allocated.
    if (kindOf(state, operandInfo.type) != TypeKind::Reference) return placeOf(state, operand);
  }
  // In the general case the object is held for the statement, and the struct is its payload.
  Id<IrLocal> reference = stableReference(state, node);
  return state.places.add({.kind = IrPlaceKind::AtAddress,
                           .local = payloadAddress(state, reference, info.type, syntax.location),
                           .type = structType});
}

// A receiver may be written as a reference or as the value itself. Both lead to the place of the
// value, so the caller need not tell them apart.
Id<IrPlace> placeOfReceiver(LoweringState& state, Id<SyntaxNode> node) {
  if (kindOf(state, infoOf(state, node).type) == TypeKind::Reference) {
    return placeOfValue(state, node);
  }
  return placeOf(state, node);
}

// Gives a place that later changes to the original do not affect: the struct behind the reference
// is loaded whole and kept in a tracked local.
Id<IrPlace> placeOfCopy(LoweringState& state, Id<SyntaxNode> node) {
  if (kindOf(state, infoOf(state, node).type) != TypeKind::Reference) {
    return valuePlace(state, node);
  }
  SourceLocation location = syntaxOf(state, node).location;
  Id<Type> type = structTypeOf(state.context, infoOf(state, node).type);
  Id<IrLocal> value = emitLoad(state, addressOfValue(state, node), type, location);
  return state.places.add({.local = ownAndTrack(state, borrowed(value), location), .type = type});
}

// Emits code on each call, so a place used twice is computed twice unless the caller keeps the
// address. The recursion ends at a local, an address or an object.
Id<IrLocal> placeAddress(LoweringState& state, Id<IrPlace> id, SourceLocation location) {
  const IrPlace& place = state.places[id];
  switch (place.kind) {
    case IrPlaceKind::InLocal: return emitLocalAddress(state, place.local, location);
    case IrPlaceKind::AtAddress: return place.local;
    case IrPlaceKind::InObject:
      return emitFieldAddress(state, place.local, place.field, place.type, location);
    case IrPlaceKind::InParent:
      return emitFieldAddress(state, placeAddress(state, place.parent, location), place.field,
                              place.type, location);
    case IrPlaceKind::Element: {
      // An array lies within its parent, so its address is enough. Other containers are references
      // stored in the parent and must be loaded first.
      Id<IrLocal> container =
          kindOf(state, place.containerType) == TypeKind::Array
              ? placeAddress(state, place.parent, location)
              : loadContainer(state, place.parent, place.containerType, location);
      return emitElementAddress(state, container, place.index, place.containerType, place.type,
                                false, location);
    }
  }
  failCheck("unknown kind of place");
}

Id<IrLocal> loadContainer(LoweringState& state, Id<IrPlace> place, Id<Type> type,
                          SourceLocation location) {
  Id<IrLocal> container = emitLoad(state, placeAddress(state, place, location), type, location);
  // A container without its own key comparison is used as loaded, with no change to its count.
  // Otherwise a counted reference keeps it until the end of the statement.
  if (!hasOwnKeyComparison(state.context, type)) return container;
  return ownAndTrack(state, borrowed(container), location);
}

Id<IrLocal> addressOfValue(LoweringState& state, Id<SyntaxNode> node) {
  return placeAddress(state, placeOfValue(state, node), syntaxOf(state, node).location);
}

// Reads a value through its place. `mayBorrow` permits a counted result without a copy, in which
// case the caller must finish with it before the storage changes.
IrValue loadThroughPlace(LoweringState& state, Id<SyntaxNode> node, bool mayBorrow) {
  SourceLocation location = syntaxOf(state, node).location;
  int32_t mark = statementMark(state);
  Id<IrLocal> address = placeAddress(state, placeOf(state, node), location);
  IrValue value = borrowed(emitLoad(state, address, infoOf(state, node).type, location));
  // Borrowing also requires that computing the address added no temporaries. If it did, the value
  // may belong to one of them, and the release below could free it; so the copy is made before
  // that release.
  if (isCounted(state, value.local) && !(mayBorrow && statementMark(state) == mark)) {
    value = temporary(emitCopy(state, value.local, location));
  }
  releaseTemporariesTo(state, mark, location);
  return value;
}

Id<IrLocal> payloadAddress(LoweringState& state, Id<IrLocal> reference, Id<Type> type,
                           SourceLocation location) {
  return emitFieldAddress(state, reference, -1, structTypeOf(state.context, type), location);
}

// Puts a value into a new object and moves it there: no copy is made, so the caller must not
// release `value` afterwards.
Id<IrLocal> boxValue(LoweringState& state, Id<Type> referenceType, Id<IrLocal> value,
                     SourceLocation location) {
  Id<IrLocal> object = emitAllocate(state, referenceType, {}, location);
  emitStore(state, payloadAddress(state, object, referenceType, location), value, location);
  return object;
}

// Tells whether a reference to a value record can be used without an object behind it. It accepts
// read-only parameters and `&x` of a struct, the same cases that placeOfValue resolves without
// loading a reference.
bool isInlineStructOperand(const LoweringState& state, Id<SyntaxNode> node) {
  if (!node || !isValueRecordReference(state.context, infoOf(state, node).type)) return false;
  const SyntaxNode& syntax = syntaxOf(state, node);
  const NodeInfo& info = infoOf(state, node);
  if (syntax.kind == NodeKind::NameExpr) {
    return info.resolution == NodeResolution::Local &&
           state.context.locals[info.local].isReadOnlyParameter;
  }
  return syntax.kind == NodeKind::UnaryExpr && syntax.operation == TokenKind::Ampersand &&
         kindOf(state, infoOf(state, syntax.childA).type) != TypeKind::Reference;
}

namespace {

/// Computes with numbers and characters, or gives the length or the text of something.
bool isPlainCall(const LoweringState& state, Id<SyntaxNode> call) {
  const NodeInfo& info = infoOf(state, call);
  bool isLength = info.builtin == Builtin::Length;
  switch (info.resolution) {
    // A break leads to the check of the arguments below; the listed builtins qualify only if those
    // pass as well.
    case NodeResolution::Conversion: break;
    case NodeResolution::BuiltinFunction:
      if (isLength || info.builtin == Builtin::ToText || info.builtin == Builtin::Min ||
          info.builtin == Builtin::Max || info.builtin == Builtin::Abs) {
        break;
      }
      return false;
    default: return false;
  }
  // The arguments must be free of effects and also simple in type: scalars or strings. A list
  // passes for the length alone, so the length of a list is plain but the text of one is not.
  std::vector<Id<SyntaxNode>> arguments = argumentValueNodes(state, call);
  return allSideEffectFree(state, arguments) &&
         std::ranges::all_of(arguments, [&](Id<SyntaxNode> argument) {
           Id<Type> type = infoOf(state, argument).type;
           TypeKind kind = kindOf(state, type);
           return isScalarKind(state.context, type) || kind == TypeKind::String ||
                  (isLength && kind == TypeKind::List);
         });
}

}  // namespace

// Errs on the side of caution: a kind of node that is not listed counts as having effects, so a
// new kind is excluded until someone adds it here.
bool isSideEffectFree(const LoweringState& state, Id<SyntaxNode> node) {
  // Absent children count as free of effects, so the cases below can pass them on untested.
  if (!node) return true;
  const SyntaxNode& syntax = syntaxOf(state, node);
  NodeResolution resolution = infoOf(state, node).resolution;
  switch (syntax.kind) {
    case NodeKind::IntegerExpr:
    case NodeKind::FloatExpr:
    case NodeKind::StringExpr:
    case NodeKind::FormatTextExpr:
    case NodeKind::BoolExpr:
    case NodeKind::NullExpr:
    case NodeKind::NameExpr:
    case NodeKind::SelfExpr: return true;
    case NodeKind::MemberExpr:
      return resolution == NodeResolution::Constant || isSideEffectFree(state, syntax.childA);
    case NodeKind::IndexExpr:
      return isSideEffectFree(state, syntax.childA) && isSideEffectFree(state, syntax.childB);
    case NodeKind::UnaryExpr:
    case NodeKind::NotExpr:
      // An operator that resolved to a function call runs a function of the program, whose effects
      // are not examined here.
      return resolution != NodeResolution::FunctionCall && isSideEffectFree(state, syntax.childA);
    case NodeKind::BinaryExpr:
      // `as` is excluded whatever its operands are; the other operators depend on both sides.
      return resolution != NodeResolution::FunctionCall &&
             syntax.operation != TokenKind::AsKeyword && isSideEffectFree(state, syntax.childA) &&
             isSideEffectFree(state, syntax.childB);
    case NodeKind::AndExpr:
    case NodeKind::OrExpr:
      return isSideEffectFree(state, syntax.childA) && isSideEffectFree(state, syntax.childB);
    case NodeKind::ConditionalExpr:
      return isSideEffectFree(state, syntax.childA) && isSideEffectFree(state, syntax.childB) &&
             isSideEffectFree(state, syntax.childC);
    case NodeKind::CallExpr:
      return resolution == NodeResolution::Constant || isPlainCall(state, node);
    default: return false;
  }
}

// True for an empty list, so a call without arguments passes.
bool allSideEffectFree(const LoweringState& state, std::span<const Id<SyntaxNode>> nodes) {
  return std::all_of(nodes.begin(), nodes.end(),
                     [&](Id<SyntaxNode> node) { return isSideEffectFree(state, node); });
}

// Narrower than isSideEffectFree in that operators, members and calls are refused, but it admits
// new lists and maps. A local variable counts although its value can change, so the answer does
// not mean that the value is fixed.
bool isConstantLike(const LoweringState& state, Id<SyntaxNode> node) {
  NodeResolution resolution = infoOf(state, node).resolution;
  switch (syntaxOf(state, node).kind) {
    case NodeKind::IntegerExpr:
    case NodeKind::FloatExpr:
    case NodeKind::StringExpr:
    case NodeKind::BoolExpr:
    case NodeKind::NullExpr: return true;
    case NodeKind::NameExpr:
      return resolution == NodeResolution::Local || resolution == NodeResolution::Constant;
    case NodeKind::ListExpr:
    case NodeKind::MapExpr:
      return resolution == NodeResolution::NewList || resolution == NodeResolution::NewMap;
    default: return false;
  }
}

}  // namespace rung
