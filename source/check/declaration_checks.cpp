/*
 * Checks declarations on demand: resolves the types of fields, parameters and results, gives
 * enumeration members their values and ties callbacks to interface functions. checkDeclaration is
 * the entry; its checkState lets the work for a declaration run once, and it sets the value type
 * first, so that declarations that refer to each other find it. The function for the kind then
 * runs with state.position moved to the declaration. Records, public blocks and callbacks share
 * checkFunctionSignature, which fills the function and parameter rows in the context. Bodies of
 * functions are not checked here.
 */
#include "check/declaration_checks.h"

#include <limits>

#include "check/checker_services.h"
#include "check/checker_state.h"
#include "check/constant_folding.h"
#include "check/expressions.h"
#include "check/foreign_blocks.h"
#include "check/function_records.h"
#include "check/interface_checks.h"
#include "check/member_types.h"
#include "check/method_calls.h"
#include "check/type_expressions.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// A member takes its written value, or one more than the member before it: for A, B = 5, C the
// values are 0, 5 and 6. A refused value is stored too, and counting goes on from it without
// further reports.
void checkEnumerationDeclaration(CheckerState& state, Id<Declaration> id) {
  CompilationContext& context = state.context;
  Declaration& declaration = context.declarations[id];
  int64_t value = 0;
  bool isValid = true;  // false from a value that was refused to the next one that is written
  // Both maps lead to the index of the first member with that name or value, so that a report can
  // refer to it.
  Map<Text, size_t> names;
  Map<int64_t, size_t> values;
  for (size_t i = 0; i < declaration.enumerationMembers.size(); i++) {
    EnumerationMember& member = declaration.enumerationMembers[i];
    if (member.valueNode) {
      // Comparing the error count shows whether checkExpression reported something. If so, the
      // message about a constant whole number is left out.
      int64_t errors = context.diagnostics.errorCount;
      checkExpression(state, member.valueNode, i32Type);
      // Folding reads the types that checkExpression has just stored, so it cannot come earlier.
      ConstantValue constant = foldConstant(context, member.valueNode);
      SourceLocation location = nodeLocation(context, member.valueNode);
      isValid = context.diagnostics.errorCount == errors;
      if (constant.tag == ConstantTag::Integer) {
        value = constant.value;
      } else if (isValid) {
        Id<Diagnostic> error = reportCheckError(
            state, location,
            joinTexts("the value of '", member.name, "' must be a constant whole number"));
        addConstantNote(state, error, member.valueNode, i32Type);
        isValid = false;
      }
    }
    // The value has to survive the cast: 2147483648 does not. With A = 2147483647, B, C the error
    // is given for B; isValid then stays false, so C, which merely counts on, is not reported as
    // well.
    if (isValid && int32_t(value) != value) {
      reportCheckError(
          state, member.valueNode ? nodeLocation(context, member.valueNode) : member.location,
          joinTexts("the value ", value, " of '", member.name, "' does not fit into i32"));
      isValid = false;
    }
    member.value = value;
    member.isValueKnown = true;
    // A member with a taken name is reported for its name alone. Its value is not entered in the
    // map, so it cannot clash with later members.
    if (!names.add(member.name, i)) {
      reportTakenName(state, member.location, member.name,
                      declaration.enumerationMembers[*names.find(member.name)].location);
    } else if (isValid && !values.add(value, i)) {
      const EnumerationMember& earlier = declaration.enumerationMembers[*values.find(value)];
      reportCheckError(state, member.location,
                       joinTexts("the value ", value, " belongs to '", earlier.name, "' already"));
    }
    // A written value can be the largest int64_t. It was refused above, but adding one would still
    // be a signed overflow, which C++ leaves undefined.
    if (value != std::numeric_limits<int64_t>::max()) value++;
  }
}

/// The types that a field of a foreign struct may have.
bool isForeignMemberType(const CompilationContext& context, Id<Type> type) {
  const Type& row = context.types[type];
  switch (row.kind) {
    case TypeKind::String:
    case TypeKind::Handle: return true;
    // Of the interface types, those of callbacks are allowed.
    case TypeKind::Interface: return isCallbackType(context, type);
    case TypeKind::Struct: return isForeignStructType(context, type);
    case TypeKind::Nullable:
    case TypeKind::Array:
    case TypeKind::List: {
      // A handle may stand inside all three. Scalars may be the elements of arrays and lists but
      // cannot be nullable. Texts and foreign structs may be nullable or stand in a list, but not
      // in an array.
      if (typeKindOf(context, row.first) == TypeKind::Handle) return true;
      if (row.kind != TypeKind::Nullable && isScalarKind(context, row.first)) return true;
      return row.kind != TypeKind::Array &&
             (row.first == stringType || isForeignStructType(context, row.first));
    }
    default: return isScalarKind(context, type);
  }
}

// The field's node holds a type or a default value, and resolveTypeExpr tells which. A field for
// which denotesType is true must be given a value when the record is made.
void checkMemberField(CheckerState& state, Id<Declaration> owner, Id<Member> id) {
  CompilationContext& context = state.context;
  Member& member = context.members[id];
  TypeExprResult result = resolveTypeExpr(state, member.node, TypeMode::Member);
  member.type = result.type;
  member.isRequired = result.denotesType;
  DeclarationKind kind = declarationKindOf(context, owner);
  // Looks at how the call was resolved, so it has to follow resolveTypeExpr above.
  bool isLiteral = isFoldableNumericShape(context, member.node) ||
                   (nodeKind(context, member.node) == NodeKind::CallExpr &&
                    nodeResolution(context, member.node) == NodeResolution::Constant);
  // The constant is kept for private fields of plain records. Public fields, reference records and
  // foreign structs get none, and neither does a default that cannot be folded, such as a division
  // by zero; readers must expect an empty id.
  if (kind == DeclarationKind::Record && !member.isRequired && !member.isPublic && isLiteral) {
    if (ConstantValue value = foldConstant(context, member.node)) {
      member.constant = context.nodeInfo.constants.add(value);
    }
  }
  if (kind != DeclarationKind::ForeignStruct) {
    // Foreign structs go by the list in isForeignMemberType instead. A type that is already
    // invalid is not reported a second time.
    checkMemberTypeRules(state, id, owner);
  } else if (!isInvalidType(context, member.type) && !isForeignMemberType(context, member.type)) {
    reportCheckError(state, member.location,
                     joinTexts("a foreign struct cannot hold ", typeName(context, member.type)));
  }
}

/// An event of a record; it brings four hidden members that hold its handler.
void checkFunctionMember(CheckerState& state, Id<Declaration> owner, Id<Function> id) {
  CompilationContext& context = state.context;
  checkFunctionSignature(state, id, TypeMode::Parameter);
  Function& event = context.functions[id];
  // Set after the signature check, so it replaces whatever result that check found: an event gives
  // nothing back.
  event.resultType = nothingType;
  event.isResultKnown = true;
  const Declaration& declaration = context.declarations[owner];
  auto reportTaken = [&](SourceLocation earlier) {
    reportTakenName(state, event.location, event.name, earlier);
  };
  // The name is compared with fields, then methods, then other events, and the first clash ends
  // the check before hidden members are added.
  if (Id<Member> member = findMemberByName(context, owner, event.name)) {
    return reportTaken(context.members[member].location);
  }
  if (Id<Function> function = findMethodByName(context, owner, event.name)) {
    return reportTaken(context.functions[function].location);
  }
  // The event itself is among those searched. If an earlier one has the same name, that one is
  // found and this one is reported, so a pair gives a single error.
  Id<Function> first = findEventByName(state, owner, event.name);
  if (first != id) return reportTaken(context.functions[first].location);
  // Events of other kinds of declaration have a signature but no hidden members.
  if (declaration.kind != DeclarationKind::ReferenceRecord) return;
  // The names are built from the prefix, the event's name and a suffix, so two events of one
  // record do not share them.
  for (std::string_view suffix : eventMemberSuffixes) {
    Text name(joinTexts(generatedPrefix, event.name, suffix));
    Id<Member> member = addMember(context, owner, name, event.location, {});
    context.members[member].type = eventMemberType(context);
    // Only the first id is kept; the others are added directly after it, in the order of
    // eventMemberSuffixes, so that order matters to whoever starts from this id.
    if (!event.firstEventMember) event.firstEventMember = member;
  }
}

// Fills declaration.interfaces from the names behind the declaration. Entries that are refused are
// left out, so the list may be shorter than interfaceNodes.
void checkInterfaceList(CheckerState& state, Id<Declaration> id) {
  CompilationContext& context = state.context;
  Declaration& declaration = context.declarations[id];
  for (Id<SyntaxNode> node : declaration.interfaceNodes) {
    TypeExprResult result = resolveTypeExpr(state, node, TypeMode::Other);
    if (isInvalidType(context, result.type)) continue;
    const Type& type = context.types[result.type];
    // Callback types have the kind Interface as well and pass this test. denotesType sorts out
    // values whose type is an interface.
    if (!result.denotesType || type.kind != TypeKind::Interface) {
      Id<Diagnostic> error = reportCheckError(
          state, nodeLocation(context, node),
          joinTexts(declaration.name, " can only name interfaces and callback types here"));
      // Struct and reference types lead to a declaration, whose name and fields the note needs.
      if (type.kind == TypeKind::Struct || type.kind == TypeKind::Reference) {
        const Declaration& base = context.declarations[type.declaration];
        addCheckNote(
            state, error,
            base.members.empty()
                ? joinTexts("write 'interface ", base.name,
                            ":', with its functions as in 'area() -> float', without a body")
                : "a record does not build on another one; give it a field of that record");
      }
    } else if (type.declaration == id) {
      reportCheckError(state, nodeLocation(context, node),
                       joinTexts("the interface ", declaration.name, " cannot build on itself"));
    } else {
      // A callback bound to an interface function is replaced by that interface, so the record has
      // to fulfil the interface itself. A callback with its own signature has no callbackInterface
      // and is entered as it is.
      Id<Declaration> bound = context.declarations[type.declaration].callbackInterface;
      declaration.interfaces.push_back(bound ? bound : type.declaration);
    }
  }
}

/// `init` and `destroy` have no result, and `destroy` no parameters.
void checkReservedFunction(CheckerState& state, Id<Declaration> owner, Id<Function> id) {
  // Runs after checkFunctionSignature and overrides the result it found.
  Declaration& declaration = state.context.declarations[owner];
  Function& function = state.context.functions[id];
  if (function.name == constructorName) {
    // Stored even if an error follows, so that calls of the record are matched with this init and
    // not reported for lacking one.
    declaration.constructor = id;
    if (function.resultNode) reportCheckError(state, function.location, "init has no result");
  } else if (function.name == destructorName) {
    declaration.destructor = id;
    if (!function.parameters.empty()) {
      reportCheckError(state, function.location, "destroy has no parameters");
    }
  } else {
    // Other functions keep the result that their signature gave them.
    return;
  }
  function.resultType = nothingType;
  function.isResultKnown = true;
}

// The order matters: checkFunctionSignature asks isCalledBack, which reads the interfaces that
// checkInterfaceList fills, so the list comes before the functions. Duplicate names are looked for
// last, when the hidden members of events exist too.
void checkRecordDeclaration(CheckerState& state, Id<Declaration> id) {
  CompilationContext& context = state.context;
  Declaration& declaration = context.declarations[id];
  CheckerPosition& position = state.position;
  checkInterfaceList(state, id);
  // Extension blocks see what their own module sees.
  auto enterModule = [&](Id<Module> module, int32_t extensionPosition) {
    position.extensionPosition = extensionPosition;
    // Members from the declaration itself pass no module and fall back to its own.
    position.module = module ? module : declaration.module;
  };
  // The count is taken once, so members that are added while the loop runs are not visited by it.
  size_t declaredMembers = declaration.members.size();
  for (size_t i = 0; i < declaredMembers; i++) {
    const Member& member = context.members[declaration.members[i]];
    enterModule(member.addedByModule, member.extensionPosition);
    checkMemberField(state, id, declaration.members[i]);
  }
  for (Id<Function> function : declaration.functions) {
    const Function& row = context.functions[function];
    // Set anew for each function, since neighbours in the list may come from different modules.
    enterModule(row.isAddedByExtension ? row.module : Id<Module>(), row.extensionPosition);
    checkFunctionSignature(state, function, TypeMode::Parameter);
    checkReservedFunction(state, id, function);
  }
  // Without this the events would be checked with the view of the last field or function, which
  // may belong to another module.
  enterModule({}, -1);
  for (Id<Function> event : declaration.events) checkFunctionMember(state, id, event);
  checkDuplicateMemberNames(state, id);
}

/// The functions that a library build exports.
void checkPublicBlock(CheckerState& state, Id<Declaration> block) {
  CompilationContext& context = state.context;
  const Declaration& declaration = context.declarations[block];
  for (Id<Function> id : declaration.functions) {
    // Must come first, as the tests below read the parameter and result types it stores.
    checkFunctionSignature(state, id, TypeMode::Parameter);
    Function& function = context.functions[id];
    // Leaving out the result means that there is none, even if the function has a body.
    // checkFunctionSignature would leave that case open.
    if (!function.resultNode) {
      function.resultType = nothingType;
      function.isResultKnown = true;
    }
    // Parameters and a written result are held to the types that checkPublicType allows; a result
    // of nothing needs no test.
    for (Id<Parameter> parameter : function.parameters) {
      const Parameter& row = context.parameters[parameter];
      checkPublicType(state, row.type, row.location);
    }
    if (function.resultNode) {
      checkPublicType(state, function.resultType, nodeLocation(context, function.resultNode));
    }
  }
  checkDuplicateMemberNames(state, block);
}

/// Finds the interface function that "callback Name = Interface.function" names. False after an
/// error.
bool bindCallback(CheckerState& state, Declaration& declaration) {
  CompilationContext& context = state.context;
  // The list is not empty: checkCallback calls this function only after testing that.
  Id<SyntaxNode> node = secondChildList(context.tree, declaration.node)[0];
  TypeExprResult result = resolveTypeExpr(state, node, TypeMode::Other);
  if (isInvalidType(context, result.type)) return false;
  const Type& type = context.types[result.type];
  // The type of a callback also has the kind Interface, so the kind of the declaration is tested
  // too; otherwise one callback could be bound to another.
  if (!result.denotesType || type.kind != TypeKind::Interface ||
      declarationKindOf(context, type.declaration) != DeclarationKind::Interface) {
    reportCheckError(
        state, nodeLocation(context, node),
        joinTexts("the callback ", declaration.name, " can only name a function of an interface"));
    return false;
  }
  Text name = context.tree.nodes[declaration.node].secondText;
  Id<Function> function = findMethodDeep(state, type.declaration, name);
  if (!function) {
    reportCheckError(state, declaration.location,
                     joinTexts("the interface ", context.declarations[type.declaration].name,
                               " has no function '", name, "'"));
    return false;
  }
  if (isReservedFunctionName(name)) {
    reportReservedCall(state, declaration.location, name);
    return false;
  }
  // Both are set together, and only on success. checkInterfaceList takes a filled
  // callbackInterface as the sign of a bound callback.
  declaration.callbackInterface = type.declaration;
  declaration.callbackFunction = function;
  return true;
}

/// Whether the code that calls a callback can read its result. Only host code reads texts: C code
/// would not know when their memory ends.
bool canReturnToCaller(const CompilationContext& context, const Declaration& callback,
                       Id<Type> result) {
  // An invalid type passes, because it needs no second report.
  if (isInvalidType(context, result) || result == nothingType) return true;
  const Type& type = context.types[result];
  // Covers a text and a text that may be null.
  bool isText =
      result == stringType || (type.kind == TypeKind::Nullable && type.first == stringType);
  // The options of the declaration around the callback decide, so parent has to be set.
  if (isText) return context.declarations[callback.parent].options.tag == hostTag;
  return isPlainInteropType(context, result);
}

// A callback either names an interface function and takes over its signature, or declares its own
// as its one function. Both forms then go through the same tests of parameters and result.
void checkCallback(CheckerState& state, Declaration& declaration) {
  CompilationContext& context = state.context;
  bool isBound = !secondChildList(context.tree, declaration.node).empty();
  // Without a bound function there is no signature to test, and bindCallback has reported why.
  if (isBound && !bindCallback(state, declaration)) return;
  Id<Function> id = isBound ? declaration.callbackFunction : declaration.functions.at(0);
  // The mode tells isCalledBack that outside code makes the calls, which loosens the rule on the
  // order of optional parameters.
  if (!isBound) checkFunctionSignature(state, id, TypeMode::ForeignParameter);
  Function& function = context.functions[id];
  for (Id<Parameter> parameter : function.parameters) {
    const Parameter& row = context.parameters[parameter];
    // Texts are allowed as parameters whatever the surrounding block, unlike results, for which
    // canReturnToCaller looks at the block's tag.
    bool isPlain = isInvalidType(context, row.type) ||
                   typeKindOf(context, row.type) == TypeKind::String ||
                   isPlainInteropType(context, row.type);
    // A plain type is not enough: output parameters and pointers are refused whatever their type.
    if (isPlain && !row.isOutput && !row.isPointer) continue;
    // The parameter of a bound callback stands in the interface, so the error is placed at the
    // callback, which made the choice.
    reportCheckError(state, isBound ? declaration.location : row.location,
                     joinTexts("the parameter '", row.name, "' of a callback cannot be ",
                               row.isOutput    ? "an output parameter"
                               : row.isPointer ? "a pointer"
                                               : typeName(context, row.type)));
  }
  // Done for the callback's own function; the function of an interface is left as it is.
  if (!isBound && !function.resultNode) {
    function.resultType = nothingType;
    function.isResultKnown = true;
  }
  if (!canReturnToCaller(context, declaration, function.resultType)) {
    // An unbound callback has a resultNode here: without one its result is nothingType, which
    // canReturnToCaller accepts.
    reportCheckError(state,
                     isBound ? declaration.location : nodeLocation(context, function.resultNode),
                     joinTexts("the callback ", declaration.name, " cannot return ",
                               typeName(context, function.resultType)));
  }
}

/// Types that written alone stand for their empty value, so that parameters of them are optional.
bool hasEmptyValue(const CompilationContext& context, Id<Type> type) {
  // This only words the help text in checkFunctionSignature. Whether a parameter is optional is
  // decided by denotesType.
  TypeKind kind = typeKindOf(context, type);
  return kind == TypeKind::Nullable || kind == TypeKind::Weak || kind == TypeKind::Array ||
         isCollectionType(context, type);
}

// Resolves one parameter, copies what was found into its row and adds the local variable that goes
// with it. The index is also its position in the signature, and the parameters before it must have
// their names set.
void checkParameter(CheckerState& state, Function& function, size_t index, TypeMode mode) {
  CompilationContext& context = state.context;
  Parameter& parameter = context.parameters[function.parameters[index]];
  TypeExprResult result = resolveTypeExpr(state, parameter.typeNode, mode);
  parameter.type = result.type;
  parameter.isRequired = result.denotesType;
  parameter.isOutput = result.isOutput;
  parameter.isPointer = result.isPointer;
  parameter.takesArgument = result.takesArgument;
  // Marks an output list that takes an argument, so that the argument is understood as a number of
  // elements.
  parameter.isElementCount =
      result.isOutput && result.takesArgument && typeKindOf(context, result.type) == TypeKind::List;
  // Added before the names are compared, so a parameter with a taken name has a local too.
  Id<Local> local = addLocalRow(context, parameter.name, parameter.location, parameter.type);
  context.locals[local].isParameter = true;
  context.locals[local].parameterPosition = int32_t(index);
  parameter.local = local;
  // Looks only backwards, so of two equal names the later is reported. Returning at the first
  // match keeps it to one error for each parameter.
  for (size_t i = 0; i < index; i++) {
    const Parameter& earlier = context.parameters[function.parameters[i]];
    if (earlier.name != parameter.name) continue;
    reportTakenName(state, parameter.location, parameter.name, earlier.location);
    return;
  }
}

/// Whether outside code calls the function: one of a callback type, or one that implements it.
bool isCalledBack(const CompilationContext& context, const Function& function, TypeMode mode) {
  if (mode == TypeMode::ForeignParameter) return true;
  // The owner's interfaces must be filled by now. Bound callbacks were replaced there by their
  // interface and do not match; this finds callbacks with a signature of their own that has a
  // function of this name.
  return function.owner &&
         std::ranges::any_of(
             context.declarations[function.owner].interfaces, [&](Id<Declaration> interface) {
               return context.declarations[interface].kind == DeclarationKind::Callback &&
                      findMethodByName(context, interface, function.name);
             });
}

}  // namespace

void checkDeclaration(CheckerState& state, Id<Declaration> id) {
  Declaration& declaration = state.context.declarations[id];
  // Also returns while the check is running, which ends cycles. The caller then finds a
  // declaration whose value type is set but whose members may not be resolved yet.
  if (declaration.checkState != CheckState::Unchecked) return;
  declaration.checkState = CheckState::Running;
  // The check may start in the middle of another declaration, so the position there is saved and
  // put back below.
  CheckerPosition saved = enterCheckerPosition(state, id);
  // Comes before the switch, because checking the members can lead back to this declaration and
  // ask for its type.
  declaration.valueType = declarationValueType(state.context, id);
  switch (declaration.kind) {
    case DeclarationKind::Enumeration: checkEnumerationDeclaration(state, id); break;
    case DeclarationKind::Record:
    case DeclarationKind::ReferenceRecord:
    case DeclarationKind::Interface:
    case DeclarationKind::ForeignStruct: checkRecordDeclaration(state, id); break;
    case DeclarationKind::ForeignBlock: checkForeignBlock(state, id); break;
    case DeclarationKind::PublicBlock: checkPublicBlock(state, id); break;
    case DeclarationKind::Callback: checkCallback(state, declaration); break;
    // These kinds need nothing beyond their value type.
    case DeclarationKind::Handle:
    case DeclarationKind::ResultRecord:
    case DeclarationKind::Tuple: break;
  }
  restoreCheckerPosition(state, std::move(saved));
  // Set after errors too, so a faulty declaration is not checked and reported again.
  declaration.checkState = CheckState::Checked;
}

// Resolves the parameters in order, then the result. Along the way it enforces that a required
// parameter does not follow an optional one, with exceptions for foreign functions and for those
// that outside code calls.
void checkFunctionSignature(CheckerState& state, Id<Function> id, TypeMode mode) {
  CompilationContext& context = state.context;
  Function& function = context.functions[id];
  bool isForeign =
      function.owner && declarationKindOf(context, function.owner) == DeclarationKind::ForeignBlock;
  // The first optional parameter so far, or null while there is none.
  const Parameter* optional = nullptr;
  for (size_t i = 0; i < function.parameters.size(); i++) {
    checkParameter(state, function, i, mode);
    Parameter& parameter = context.parameters[function.parameters[i]];
    // The caller passes nothing for such an output, so it has no part in the order of required and
    // optional ones.
    if (parameter.isOutput && !parameter.takesArgument) continue;
    if (isInvalidType(context, parameter.type)) continue;  // nobody knows what it was meant to be
    // Parameters of foreign functions are all treated as required, so optional stays null and the
    // order rule cannot fail.
    if (isForeign) parameter.isRequired = true;
    if (!parameter.isRequired) {
      // Keeps the first one, since the advice below names it: with a and b optional in front of a
      // required c, c has to move in front of a.
      if (optional == nullptr) optional = &parameter;
    } else if (optional != nullptr && isCalledBack(context, function, mode)) {
      // C passes them all, so a type that may be empty stands anywhere.
      for (size_t k = 0; k < i; k++) context.parameters[function.parameters[k]].isRequired = true;
      // The parameters before this one have just become required, so the search starts afresh. Of
      // an optional, a required and another optional parameter, only the last stays optional.
      optional = nullptr;
    } else if (optional != nullptr) {
      Id<Diagnostic> error = reportCheckError(
          state, parameter.location,
          joinTexts("the required parameter '", parameter.name, "' stands behind an optional one"));
      // A type such as a list makes a parameter optional without any written default, so the help
      // says why it counts as one.
      if (hasEmptyValue(context, optional->type)) {
        addCheckHelp(
            state, error,
            joinTexts("'", optional->name, "' may be left out: ", typeName(context, optional->type),
                      typeKindOf(context, optional->type) == TypeKind::Array ? " holds zeros then"
                                                                             : " is empty then"));
      }
      addCheckNote(state, error,
                   joinTexts("move '", parameter.name, "' in front of '", optional->name,
                             "', or give it a default"));
    }
  }
  if (function.resultNode) {
    function.resultType = resolveTypeExpr(state, function.resultNode, TypeMode::Result).type;
    function.isResultKnown = true;
  } else if (!function.hasBody) {
    // A function that has a body but no written result is left alone: isResultKnown is not set
    // here, so callers of this function must not rely on resultType in that case.
    function.resultType = nothingType;
    function.isResultKnown = true;
  }
}

}  // namespace rung
