/*
 * Checks a 'for' statement: it finds out what the source yields in each pass, declares the loop
 * names with those types and then checks the body. The source is tried as a range call, then as
 * the name of an enumeration, and last as a collection value. The answer travels as an Iteration,
 * and an empty one means that an error has been reported; the body is checked even then. Facts are
 * written on the loop and source nodes along the way, because parts of the source do not pass
 * through the general expression check.
 */
#include "check/for_statements.h"

#include "check/arguments.h"
#include "check/assignability.h"
#include "check/checker_services.h"
#include "check/constant_folding.h"
#include "check/expressions.h"
#include "check/names.h"
#include "check/node_access.h"
#include "check/scopes.h"
#include "check/statements.h"
#include "model/builtins.h"
#include "model/language_words.h"

namespace rung {
namespace {

/// "list.indexed()" and "map.entries()": the call itself is no function call.
Iteration classifyCollection(CheckerState& state, Id<SyntaxNode> loop, Id<SyntaxNode> source) {
  CompilationContext& context = state.context;
  bool indexed = isNoArgMethodCall(state, source, indexedName);
  bool entries = isNoArgMethodCall(state, source, entriesName);
  bool plain = !indexed && !entries;
  // The holder is the node whose childA is the collection: the loop itself for "list", the member
  // expression for "list.indexed()". Keeping the parent lets the next step replace the child in
  // the tree.
  SyntaxNode& holder = nodeOf(state, plain ? loop : nodeOf(state, source).childA);
  Id<Type> type = checkValue(state, holder.childA);
  if (!isInvalid(state, type) && isSharedCellType(context, type)) {
    // The cell's node is replaced in the tree and the type is read again, so that the switch below
    // sees the collection instead of the cell.
    holder.childA = valueOfSharedCell(state, holder.childA);
    type = typeOf(state, holder.childA);
  }
  if (!plain) {
    // For "list.indexed()" only "list" went through checkValue, so the call and its member
    // expression get their type here.
    setNodeType(state, source, type);
    setNodeType(state, nodeOf(state, source).childA, type);
  }
  if (isInvalid(state, type)) return {};

  const Type& row = rowOf(state, type);
  // A kind that lacks the requested form leaves the switch and reaches the error: a map with
  // indexed() ends there just as an int does.
  switch (row.kind) {
    case TypeKind::String:
      if (plain) return {IterationKind::String, charType, {}};
      break;
    case TypeKind::List:
      if (plain) return {IterationKind::List, row.first, {}};
      if (indexed) return {IterationKind::IndexedList, intType, row.first};
      break;
    case TypeKind::Array:
      if (plain) return {IterationKind::Array, row.first, {}};
      if (indexed) return {IterationKind::IndexedArray, intType, row.first};
      break;
    case TypeKind::Map:
      if (plain) return {IterationKind::Map, row.first, {}};
      if (entries) return {IterationKind::MapEntries, row.first, row.second};
      break;
    case TypeKind::Pool:
      if (plain) return {IterationKind::Pool, row.first, {}};
      break;
    default: break;
  }
  std::string_view suffix = indexed ? " with indexed()" : entries ? " with entries()" : "";
  Id<Diagnostic> error =
      reportCheckError(state, nodeOf(state, nodeOf(state, loop).childA).location,
                       joinTexts("'for' cannot go over ", typeName(context, type), suffix));
  if (isIntegerType(context, type)) {
    addCheckNote(state, error, "range(count) gives the numbers from 0 to count - 1");
  }
  if (isTupleType(context, type)) {
    addCheckNote(state, error, "a list is written in brackets: [1, 2, 3]");
  }
  if (row.kind == TypeKind::Nullable) addCheckNote(state, error, nullableNote);
  if (row.kind == TypeKind::Outcome) addCheckNote(state, error, outcomeNote);
  if (row.kind == TypeKind::Channel) {
    addCheckNote(state, error, "receive() takes one value after the other, in a 'while'");
  }
  return {};
}

Iteration classifyForIterable(CheckerState& state, Id<SyntaxNode> loop) {
  Id<SyntaxNode> source = nodeOf(state, loop).childA;
  if (isRangeCall(state, source)) return checkRangeIteration(state, loop, source);
  // The name of an enumeration is no value, so it must be recognised before classifyCollection
  // hands the source to checkValue. A simple name is tried first, then a qualified one.
  Id<Declaration> declaration = declarationOfNameNode(state, source);
  if (!declaration) {
    QualifiedName named = resolveQualifiedName(state, source);  // colors.Color
    if (named.reported) return {};
    declaration = named.declaration;
  }
  if (declaration && state.context.declarations[declaration].kind == DeclarationKind::Enumeration) {
    factsOf(state, loop).declaration = declaration;
    factsOf(state, source).declaration = declaration;
    setNodeResolution(state, source, NodeResolution::Declaration);
    return {IterationKind::Enumeration, i32Type, {}};
  }
  return classifyCollection(state, loop, source);
}

/// "for name, score in scores" takes the pairs of a list apart.
bool takesPairsApart(CheckerState& state, Iteration& iteration) {
  // Only tuples of exactly two members are split: for a list of (string, int), first becomes
  // string and second becomes int. In the other cases the iteration stays untouched, and the
  // caller then reports the wrong number of names.
  if (iteration.kind != IterationKind::List && iteration.kind != IterationKind::Array) return false;
  if (!isTupleType(state.context, iteration.first)) return false;
  std::vector<Id<Type>> elements = memberTypesOf(state.context, iteration.first);
  if (elements.size() != 2) return false;
  iteration.first = elements[0];
  iteration.second = elements[1];
  return true;
}

/// Which source gives the other number of values.
std::string adviceForNames(const CheckerState& state, const Iteration& iteration) {
  switch (iteration.kind) {
    case IterationKind::List:
    case IterationKind::Array:
      if (isTupleType(state.context, iteration.first)) {
        // Pairs were split before, so the tuple here has another size. With three members the loop
        // appends b and c, giving "a, b, c"; from i = 26 the letters start again at a.
        std::string names = "a";
        for (size_t i = 1; i < memberTypesOf(state.context, iteration.first).size(); i++) {
          names += joinTexts(", ", char('a' + i % 26));
        }
        return joinTexts("'for row in rows:' takes each tuple, and below it '", names,
                         " = row' takes it apart");
      }
      return "list.indexed() gives the position and the element";
    case IterationKind::String: return "text.characters().indexed() gives the position, too";
    case IterationKind::Map: return "map.entries() gives the key and the value";
    case IterationKind::IndexedList:
    case IterationKind::IndexedArray:
      return "'for i, row in list.indexed():' takes both; without indexed() each pass gives the "
             "element";
    case IterationKind::MapEntries:
      return "'for key, row in map.entries():' takes both; without entries() each pass gives the "
             "key";
    default: return {};
  }
}

}  // namespace

void checkForStatement(CheckerState& state, Id<SyntaxNode> statement) {
  const SyntaxNode& row = nodeOf(state, statement);
  // The source is classified before the scope of the body opens, so the loop names are not yet
  // declared while it is checked.
  Iteration iteration = classifyForIterable(state, statement);
  bool hasSecondName = !row.secondText.empty();
  if (iteration) {
    // This fact is stored before the names are counted, so it remains on the statement even if the
    // iteration is emptied below.
    factsOf(state, statement).iteration = uint8_t(iteration.kind);
    if (hasSecondName && takesPairsApart(state, iteration))
      setNodeFact(factsOf(state, statement), NodeFact::DestructuresPairs);
    // The second type is set exactly when a pass gives two values. "for i in list.indexed()" has
    // the type but no second name, "for a, b in text" the name but no second type.
    if (hasSecondName != bool(iteration.second)) {
      Id<Diagnostic> error = reportCheckError(
          state, row.location,
          iteration.second ? "each pass gives 2 values, for which there is 1 name"
                           : "each pass gives 1 value, for which there are 2 names");
      std::string advice = adviceForNames(state, iteration);
      if (!advice.empty()) addCheckNote(state, error, advice);
      iteration = {};  // nobody knows which name was meant for what
    }
  }
  // After an error the types are empty and the names are declared with the invalid type, so the
  // body still finds them.
  const auto declare = [&](Text name, SourceLocation location, Id<Type> type) {
    return declareLocal(state, name, location, type ? type : invalidType);
  };
  // The depth and the scope are restored after the body, so an early return must not be added in
  // between. The body's statements are checked directly in the scope that holds the loop names.
  state.position.loopDepth++;
  pushScope(state, row.childB);
  factsOf(state, statement).local = declare(row.text, row.secondLocation, iteration.first);
  if (hasSecondName)
    factsOf(state, statement).secondLocal =
        declare(row.secondText, row.secondNameLocation(), iteration.second);
  for (Id<SyntaxNode> child : childList(state.context.tree, row.childB))
    checkStatement(state, child);
  popScope(state);
  state.position.loopDepth--;
}

bool isRangeCall(const CheckerState& state, Id<SyntaxNode> node) {
  if (!isKind(state, node, NodeKind::CallExpr)) return false;
  Id<SyntaxNode> callee = nodeOf(state, node).childA;
  return isNonLocalName(state, callee) && nodeOf(state, callee).text == rangeName;
}

Iteration checkRangeIteration(CheckerState& state, Id<SyntaxNode> loop, Id<SyntaxNode> call) {
  CompilationContext& context = state.context;
  std::span<const Id<SyntaxNode>> arguments = callArguments(state, call);
  if (!checkArgumentCount(state, call, 1, 3, rangeName)) return {};
  Id<Type> type = intType;
  // Two passes settle the common type. This one checks the arguments that bring their own type,
  // and the last of them decides; the next one checks the adaptable ones against it. In range(0,
  // n) with n of type i64, 0 is skipped here and becomes i64 later. In range(10) nothing decides,
  // and int stays.
  for (Id<SyntaxNode> argument : arguments) {
    Id<SyntaxNode> value = nodeOf(state, argument).childA;
    if (!adaptsToNumericType(context, value)) type = checkExpression(state, value);
  }
  if (!isInvalid(state, type) && !isIntegerType(context, type)) {
    reportCheckError(state, nodeOf(state, call).location,
                     joinTexts("range(...) takes whole numbers, not ", typeName(context, type)));
    type = invalidType;
  }
  for (Id<SyntaxNode> argument : arguments) {
    const SyntaxNode& row = nodeOf(state, argument);
    if (!row.text.empty())
      reportCheckError(state, row.secondLocation, "the arguments of range have no names");
    if (adaptsToNumericType(context, row.childA)) checkExpression(state, row.childA, type);
    // After one misfit the type is invalid for the remaining arguments and for the result. The
    // iteration still counts as a range, so the loop name is declared with the invalid type.
    if (!requireAssignable(state, row.childA, type, "an argument of range")) type = invalidType;
  }
  // The call node itself is not given to checkExpression, so its resolution, builtin and type are
  // set here.
  setNodeResolution(state, call, NodeResolution::BuiltinFunction);
  factsOf(state, call).builtin = Builtin::Range;
  setNodeType(state, call, type);
  factsOf(state, loop).otherType = type;
  return {IterationKind::Range, type, {}};
}

bool isNoArgMethodCall(const CheckerState& state, Id<SyntaxNode> node, std::string_view name) {
  // Only the form and the name are compared, not the type of the receiver. A call with arguments
  // does not match, and classifyCollection then treats it as a plain source.
  if (!isKind(state, node, NodeKind::CallExpr) || !nodeOf(state, node).list.empty()) return false;
  Id<SyntaxNode> callee = nodeOf(state, node).childA;
  return isKind(state, callee, NodeKind::MemberExpr) && nodeOf(state, callee).text == name;
}

}  // namespace rung
