/*
 * Checks loops of the form "parallel [value.function(...) for name in source]" and gives the type
 * of their result. The source is classified first, outside the scope of the loop, so it cannot see
 * the names that the loop declares. Then the names are declared and the call is checked, whose
 * receiver and arguments must be a whole element or something that can be worked out once. The
 * facts of the loop's node carry the kind of source and the locals. A loop with a usable source
 * and a valid call is entered into parallelLoops.
 */
#include "check/parallel_loops.h"

#include "check/arguments.h"
#include "check/call_expressions.h"
#include "check/checker_services.h"
#include "check/expressions.h"
#include "check/for_statements.h"
#include "check/names.h"
#include "check/node_access.h"
#include "check/scopes.h"
#include "model/language_words.h"

namespace rung {
namespace {

// What the source yields for one element: first is the type for the first name, second is set only
// under "indexed()". The kind None means that the source cannot be used and that nothing more need
// be reported about it.
struct ElementSource {
  ParallelSource kind = ParallelSource::None;
  Id<Type> first{};
  Id<Type> second{};
};

/// "list.chunks(n)" and "list.groups(indexes)": the elements are lists like the whole.
ElementSource checkSubLists(CheckerState& state, Id<SyntaxNode> call) {
  CompilationContext& context = state.context;
  Id<SyntaxNode> callee = nodeOf(state, call).childA;
  Text name = nodeOf(state, callee).text;
  bool isChunks = name == chunksName;
  Id<Type> list = checkValue(state, nodeOf(state, callee).childA);
  std::span<const Id<SyntaxNode>> arguments = callArguments(state, call);
  SourceLocation location = nodeOf(state, call).location;
  if (hasKind(state, list, TypeKind::List)) {
    if (arguments.size() == 1 && nodeOf(state, arguments[0]).text.empty()) {
      // The groups are a list of lists of int, such as [[0, 2], [1, 3]].
      Id<Type> groups = typeOver(state, TypeKind::List, typeOver(state, TypeKind::List, intType));
      checkExpressionAs(state, nodeOf(state, arguments[0]).childA, isChunks ? intType : groups,
                        isChunks ? "the size of the chunks" : "the groups");
      // The call and its callee do not go through checkExpression, so their types are set by hand.
      setNodeType(state, call, list);
      setNodeType(state, callee, list);
      // The element type is the list type itself: chunks of a list of int are again lists of int.
      return {isChunks ? ParallelSource::Chunks : ParallelSource::Groups, list, {}};
    }
    Id<Diagnostic> error =
        reportCheckError(state, location,
                         isChunks ? "chunks(...) takes the number of elements in a chunk"
                                  : "groups(...) takes a list of lists of positions");
    addCheckNote(state, error, isChunks ? "list.chunks(100)" : "list.groups([[0, 2], [1, 3]])");
  } else if (!isInvalid(state, list)) {
    reportCheckError(
        state, location,
        joinTexts("'", name, "' is a function of lists, not of ", typeName(context, list)));
  }
  // Reached after a failure only. The arguments have not been checked yet on these paths and may
  // hold errors of their own.
  checkArgumentValues(state, call);
  return {};
}

/// The source without "indexed()" around it. `holder` is the node whose first child it is.
ElementSource classifyBareSource(CheckerState& state, Id<SyntaxNode> node, Id<SyntaxNode> holder,
                                 bool isIndexed) {
  CompilationContext& context = state.context;
  Id<SyntaxNode> source = nodeOf(state, holder).childA;
  // A range is looked for only in a bare source. Under "indexed()" the same call is checked like
  // any other value.
  if (!isIndexed && isRangeCall(state, source)) {
    Iteration range = checkRangeIteration(state, node, source);
    return range ? ElementSource{ParallelSource::Range, range.first, {}} : ElementSource{};
  }
  if (isKind(state, source, NodeKind::CallExpr)) {
    Id<SyntaxNode> callee = nodeOf(state, source).childA;
    // The names are compared before the type of the object is known, so chunks on something that
    // is no list gets the message of checkSubLists.
    if (isKind(state, callee, NodeKind::MemberExpr) &&
        (nodeOf(state, callee).text == chunksName || nodeOf(state, callee).text == groupsName))
      return checkSubLists(state, source);
  }
  Id<Type> type = checkValue(state, source);
  if (isInvalid(state, type)) return {};
  if (isSharedCellType(context, type)) {
    // The loop goes over the value in the cell, so a node that reads it takes the place of the
    // source in the tree. This is why the function is given the holder and not just the source.
    source = valueOfSharedCell(state, source);
    nodeOf(state, holder).childA = source;
    type = typeOf(state, source);
  }
  const Type& row = rowOf(state, type);
  if (row.kind == TypeKind::List) return {ParallelSource::List, row.first, {}};
  if (row.kind == TypeKind::Array) return {ParallelSource::Array, row.first, {}};
  if (row.kind == TypeKind::Pool && !isIndexed) return {ParallelSource::Pool, row.first, {}};
  Id<Diagnostic> error =
      reportCheckError(state, nodeOf(state, source).location,
                       joinTexts("a parallel loop cannot go over ", typeName(context, type)));
  addCheckNote(state, error, "it goes over a range, a list, an array, a pool, chunks or groups");
  return {};
}

ElementSource classifyPerElementSource(CheckerState& state, Id<SyntaxNode> node) {
  Id<SyntaxNode> source = nodeOf(state, node).childA;
  if (!isNoArgMethodCall(state, source, indexedName))
    return classifyBareSource(state, node, node, false);
  // In "list.indexed()" the list is the first child of the callee, which makes the callee the
  // holder.
  Id<SyntaxNode> callee = nodeOf(state, source).childA;
  ElementSource bare = classifyBareSource(state, node, callee, true);
  if (bare.kind == ParallelSource::None) return bare;
  // The child is read afresh, because classifyBareSource may have put another node there.
  Id<Type> type = typeOf(state, nodeOf(state, callee).childA);
  setNodeType(state, source, type);
  setNodeType(state, callee, type);
  setNodeFact(factsOf(state, node), NodeFact::IndexedSource);
  // The position comes first and the element second: an indexed list of float gives int and float.
  return {bare.kind, intType, bare.first};
}

bool isBoundElementName(const CheckerState& state, Id<SyntaxNode> node, const NodeInfo& loop) {
  if (!isKind(state, node, NodeKind::NameExpr)) return false;
  const NodeInfo& facts = factsOf(state, node);
  // The locals are compared and not the spelling, so another local with the same name is not taken
  // for the element.
  return facts.resolution == NodeResolution::Local &&
         (facts.local == loop.local || facts.local == loop.secondLocal);
}

/// Whether an argument can be worked out once for all elements: simple, and without their names.
bool checkPerElementArgument(CheckerState& state, Id<SyntaxNode> node, const NodeInfo& loop) {
  const SyntaxNode& row = nodeOf(state, node);
  const auto accepts = [&](Id<SyntaxNode> part) {
    return checkPerElementArgument(state, part, loop);
  };
  switch (row.kind) {
    case NodeKind::NameExpr: {
      // A bare element name is let through by checkCallParts, so one that arrives here is part of
      // something larger: "x" is fine, "x + 1" is not.
      if (!isBoundElementName(state, node, loop)) return true;
      Id<Diagnostic> error = reportCheckError(
          state, row.location,
          joinTexts("'", row.text, "' stands for an element and must be a whole argument: ",
                    row.text, " or &", row.text));
      addCheckNote(state, error, "the called function can work out the rest");
      return false;
    }
    case NodeKind::IntegerExpr:
    case NodeKind::FloatExpr:
    case NodeKind::StringExpr:
    case NodeKind::BoolExpr:
    case NodeKind::NullExpr:
    case NodeKind::SelfExpr: return true;
    case NodeKind::MemberExpr: {
      // Types, declarations and constants do not depend on an object. For any other member the
      // object in front decides, so "self.size" is accepted by way of self.
      NodeResolution resolution = factsOf(state, node).resolution;
      return resolution == NodeResolution::Type || resolution == NodeResolution::Declaration ||
             resolution == NodeResolution::Constant || accepts(row.childA);
    }
    case NodeKind::UnaryExpr:
    case NodeKind::BinaryExpr:
      // An operator that stands for a function is a call like any other and gets the error below.
      if (factsOf(state, node).resolution == NodeResolution::FunctionCall) break;
      // A unary expression has no second child. The check stops at the first part that fails, so
      // one argument brings one error.
      return accepts(row.childA) && (!row.childB || accepts(row.childB));
    case NodeKind::IndexExpr: return accepts(row.childA) && accepts(row.childB);
    case NodeKind::TupleExpr:
      for (Id<SyntaxNode> element : childList(state.context.tree, node))
        if (!accepts(element)) return false;
      return true;
    default: break;
  }
  Id<Diagnostic> error = reportCheckError(
      state, row.location, "an argument of a parallel loop must be simple, without a call");
  // Chooses the advice. anyNode hands over rows without their ids, so the names are compared as
  // text. With the loop name x, "g(x)" has to move into the called function, while "g(y)" can be
  // worked out before the loop.
  bool dependsOnElement = anyNode(state.context, node, [&](const SyntaxNode& part) {
    return part.kind == NodeKind::NameExpr && loop.local &&
           (part.text == state.context.locals[loop.local].name ||
            (loop.secondLocal && part.text == state.context.locals[loop.secondLocal].name));
  });
  addCheckNote(state, error,
               dependsOnElement ? "the called function can work it out"
                                : "give the value to a variable before the loop");
  return false;
}

void checkCallParts(CheckerState& state, Id<SyntaxNode> call, const NodeInfo& loop) {
  std::vector<Id<SyntaxNode>> parts;
  const NodeInfo& facts = factsOf(state, call);
  Id<SyntaxNode> receiver = nodeOf(state, nodeOf(state, call).childA).childA;
  // A receiver made on the spot without arguments, as in "Worker().run(x)", is let through. With
  // arguments, as in "Worker(3).run(x)", it joins the parts and is turned down as a call.
  bool isFreshReceiver = factsOf(state, receiver).resolution == NodeResolution::ConstructorCall &&
                         callArguments(state, receiver).empty();
  if (!hasNodeFact(facts, NodeFact::StaticCall) && !isFreshReceiver) parts.push_back(receiver);
  // These are the arguments as matched to the parameters. A place without a node has nothing to
  // check.
  for (Id<SyntaxNode> argument : state.context.nodeInfo.arguments[facts.arguments])
    if (argument) parts.push_back(argument);
  for (Id<SyntaxNode> part : parts) {
    const SyntaxNode& row = nodeOf(state, part);
    // "x" and "&x" both count as the whole element, so the name is looked for under the ampersand.
    bool isReference = row.kind == NodeKind::UnaryExpr && row.operation == TokenKind::Ampersand;
    if (!isBoundElementName(state, isReference ? row.childA : part, loop))
      checkPerElementArgument(state, part, loop);
  }
}

/// The result of the call for one element; invalid after an error.
Id<Type> checkElementCall(CheckerState& state, Id<SyntaxNode> call, const NodeInfo& loop) {
  constexpr std::string_view callNote = "write parallel [value.function(...) for name in source]";
  // The call has to be checked first, because the resolution and the matched arguments are read
  // from its facts.
  Id<Type> result = checkExpression(state, call);
  bool isMethodCall = isKind(state, call, NodeKind::CallExpr) &&
                      isKind(state, nodeOf(state, call).childA, NodeKind::MemberExpr);
  if (isInvalid(state, result)) return invalidType;
  SourceLocation location = nodeOf(state, call).location;
  const NodeInfo& facts = factsOf(state, call);
  if (state.context.parallelObjectCalls.contains(call)) {
    reportCheckError(state, location, "a parallel loop cannot call a parallel object");
    return invalidType;
  }
  if (!isMethodCall || facts.resolution != NodeResolution::FunctionCall) {
    Id<Diagnostic> error =
        reportCheckError(state, location, "a parallel loop needs a call of a record's function");
    addCheckNote(state, error,
                 facts.resolution == NodeResolution::InterfaceCall
                     ? "a function that is called through an interface is not known in advance"
                     : callNote);
    return invalidType;
  }
  // An error in a part leaves the type of the result as it is, so the code around the loop is
  // checked against the real type.
  checkCallParts(state, call, loop);
  return result;
}

}  // namespace

Id<Type> checkParallelLoop(CheckerState& state, Id<SyntaxNode> node) {
  const SyntaxNode& row = nodeOf(state, node);
  if (!state.position.function) {
    reportCheckError(state, row.location, "a parallel loop is allowed only inside functions");
    return invalidType;
  }
  ElementSource source = classifyPerElementSource(state, node);
  bool hasSecondName = !row.secondText.empty();
  if (source.kind != ParallelSource::None) {
    factsOf(state, node).iteration = uint8_t(source.kind);
    // Two names are needed exactly when there is a second type. "for i, x in list" fails, as a
    // plain list gives one value, and "for i, x in list.indexed()" fits.
    if (hasSecondName != bool(source.second)) {
      reportCheckError(state, row.location,
                       source.second ? "each element gives 2 values, for which there is 1 name"
                                     : "each element gives 1 value, for which there are 2 names");
      source = {};  // nobody knows which name was meant for what
    }
  }
  const auto declare = [&](Text name, SourceLocation location, Id<Type> type) {
    // A name without a known type is declared as invalid, so its uses are not reported as
    // undeclared.
    return declareLocal(state, name, location, type ? type : invalidType);
  };
  pushScope(state, node);
  NodeInfo& facts = factsOf(state, node);
  facts.local = declare(row.text, row.secondLocation, source.first);
  if (hasSecondName)
    facts.secondLocal = declare(row.secondText, row.secondNameLocation(), source.second);
  Id<Type> result = checkElementCall(state, row.childB, facts);
  popScope(state);

  if (isInvalid(state, result) || source.kind == ParallelSource::None) return invalidType;
  // Entered before the test for nothing, so that loops run for their effect alone are listed too.
  state.context.parallelLoops.push_back(node);
  if (result == nothingType) return result;
  if (!checkParallelResult(state, result, nodeOf(state, row.childB).location, "a parallel loop"))
    return invalidType;
  // One result for each element: a call that returns float makes a list of float.
  return typeOver(state, TypeKind::List, result);
}

}  // namespace rung
