/*
 * Finds out what a call expression calls and gives the type of its result. The entry splits calls
 * by the callee: null(T), a member, a name that is no local, or something that cannot be called. A
 * member call tries the meanings of its receiver in a fixed order: type word, declaration, module,
 * and at last a value, whose type then picks the kind of method call. What is found is recorded on
 * the call node, as resolution, declaration and function. Refused calls still have their argument
 * values checked.
 */
#include "check/call_expressions.h"

#include "check/arguments.h"
#include "check/builtin_methods.h"
#include "check/checker_services.h"
#include "check/construction_calls.h"
#include "check/declaration_checks.h"
#include "check/expressions.h"
#include "check/extension_members.h"
#include "check/method_calls.h"
#include "check/named_calls.h"
#include "check/names.h"
#include "check/node_access.h"
#include "check/scopes.h"
#include "check/type_expressions.h"
#include "check/type_names.h"
#include "model/builtins.h"
#include "model/language_words.h"

namespace rung {
namespace {

// Stands at the start of messages, as in "a call on a parallel object cannot return ...".
constexpr std::string_view parallelObjectCall = "a call on a parallel object";

/// Reports the error, checks the arguments for their own errors, and gives the invalid type.
template <typename... Notes>
Id<Type> rejectCall(CheckerState& state, Id<SyntaxNode> call, Id<SyntaxNode> at,
                    std::string message, const Notes&... notes) {
  // With no notes the fold below expands to nothing and the variable is not used, hence the
  // attribute.
  [[maybe_unused]] Id<Diagnostic> error =
      reportCheckError(state, nodeOf(state, at).location, std::move(message));
  (addCheckNote(state, error, notes), ...);
  checkArgumentValues(state, call);
  return invalidType;
}

/// "null(T)".
Id<Type> checkNullCall(CheckerState& state, Id<SyntaxNode> call) {
  std::span<const Id<SyntaxNode>> arguments = callArguments(state, call);
  SourceLocation location = nodeOf(state, call).location;
  // An argument that carries a text in its own node is refused in the same way as a wrong count;
  // the type is looked for in the child.
  if (arguments.size() != 1 || !nodeOf(state, arguments[0]).text.empty()) {
    reportCheckError(state, location, "null(...) takes one type: null(int)");
    return invalidType;
  }
  Id<SyntaxNode> operand = nodeOf(state, arguments[0]).childA;
  // The operand must be a type and is resolved as one. It is not checked as a value, so
  // checkArgumentValues is not called on these error paths.
  if (!requireTypeExpression(state, operand, "null(...)", "null(int)")) return invalidType;
  Id<Type> type = resolveTypeExpr(state, operand, TypeMode::Other).type;
  if (isInvalid(state, type)) return invalidType;
  // Keeps a nullable from being put inside another: null(T) fails when T can be null itself.
  if (hasKind(state, type, TypeKind::Nullable)) {
    reportCheckError(state, location,
                     joinTexts(typeName(state.context, type), " can be null already"));
    return invalidType;
  }
  setNodeResolution(state, call, NodeResolution::EmptyNullable);
  return typeOver(state, TypeKind::Nullable, type);
}

// Always ends in the invalid type. A callee that names a local gets a message about that local;
// any other callee is checked as an expression first, and the general message follows only if that
// check found no error.
Id<Type> rejectLocalCallee(CheckerState& state, Id<SyntaxNode> call, Id<SyntaxNode> callee) {
  Id<Local> local = isKind(state, callee, NodeKind::NameExpr)
                        ? lookupName(state, nodeOf(state, callee).text)
                        : Id<Local>{};
  if (!local) {
    if (!isInvalid(state, checkExpression(state, callee)))
      return rejectCall(state, call, callee, "only functions and types can be called");
    checkArgumentValues(state, call);
    return invalidType;
  }
  Local& row = state.context.locals[local];
  // Even a refused call counts as a use of the local.
  row.isUsed = true;
  // The type of the local has failed already, so a further message about the call would only
  // repeat the trouble.
  if (isInvalid(state, row.type)) {
    checkArgumentValues(state, call);
    return invalidType;
  }
  std::string_view kind = row.isParameter ? "parameter" : "local";
  if (!state.context.builtinNames.functions.contains(row.name))
    return rejectCall(state, call, callee,
                      joinTexts("the ", kind, " '", row.name, "' cannot be called"),
                      "functions are no values; one of an interface is called on its object");
  return rejectCall(state, call, callee,
                    joinTexts("'", row.name, "' is the ", kind, " of line ", lineOf(row.location),
                              " here, which hides the function ", row.name),
                    joinTexts("give the ", kind, " another name"));
}

/// "float.from_bits(number)", the only function that a type word has.
Id<Type> checkTypeNameCall(CheckerState& state, Id<SyntaxNode> call, Id<SyntaxNode> callee,
                           TypeKind kind) {
  Text name = nodeOf(state, callee).text;
  Id<Type> type = builtinType(kind);
  bool isFloat = kind == TypeKind::F32 || kind == TypeKind::F64;
  // The number must be as wide as the result: u32 for f32 and u64 for f64. The result is the type
  // in front of the dot.
  if (isFloat && name == fromBitsName) {
    setNodeResolution(state, call, NodeResolution::BuiltinFunction);
    factsOf(state, call).builtin = Builtin::FloatFromBits;
    checkFixedArguments(state, call,
                        {builtinType(kind == TypeKind::F32 ? TypeKind::U32 : TypeKind::U64)}, name);
    return type;
  }
  std::string word = typeName(state.context, type);
  // The advice is overwritten step by step, so the last condition that holds wins. A function that
  // values of the type have beats the advice for float, bool and text.
  std::string advice = joinTexts("a value is converted with ", word, "(...)");
  if (isFloat) advice = joinTexts(word, ".from_bits(...) makes a number from its bits");
  if (kind == TypeKind::Bool) advice = "a bool comes from a comparison, such as value != 0";
  if (kind == TypeKind::String) advice = "to_text(value) makes a text of any value";
  if (state.context.builtinNames.methods.contains(std::pair(kind, name)))
    advice = joinTexts("it is called on a value: value.", name, "(...)");
  return rejectCall(state, call, callee, joinTexts(word, " has no function '", name, "'"), advice);
}

/// "Tools.square(3)": a function that needs no object.
Id<Type> checkStaticCall(CheckerState& state, Id<SyntaxNode> call, Id<SyntaxNode> callee,
                         Id<Declaration> declaration) {
  CompilationContext& context = state.context;
  Text name = nodeOf(state, callee).text;
  Text owner = context.declarations[declaration].name;
  Id<Function> function = findMethodByName(context, declaration, name);
  if (!function) {
    reportMissingMethod(state, callee, declaration);
    checkArgumentValues(state, call);
    return invalidType;
  }
  const Function& row = context.functions[function];
  // The names that the language reserves are refused even if the function uses no receiver, as
  // such a function is called when an object begins or ends.
  if (!row.usesNoReceiver || isReservedFunctionName(name))
    return rejectCall(
        state, call, callee, joinTexts("'", name, "' needs an object"),
        isReservedFunctionName(name)
            ? joinTexts("it is called by itself when an object of ", owner,
                        name == constructorName ? " begins" : " ends")
            : joinTexts("make a ", owner, " and call ", name, " on it: value.", name, "(...)"));
  checkAddedFunctionUse(state, callee, declaration, function);
  checkDeclaration(state, declaration);
  setNodeResolution(state, call, NodeResolution::FunctionCall);
  NodeInfo& facts = factsOf(state, call);
  facts.declaration = declaration;
  facts.function = function;
  // Calls on objects get the same resolution, FunctionCall; this fact tells the two apart.
  setNodeFact(facts, NodeFact::StaticCall);
  // The name in front of the dot is not checked as an expression on this path, so its type is set
  // by hand.
  setNodeType(state, nodeOf(state, callee).childA, declarationValueType(context, declaration));
  matchArguments(state, call, function);
  return functionResultType(state, function, nodeOf(state, call).location);
}

// True when an object can be made without arguments: there is no constructor, and no member is
// required. A declaration without members counts as well.
bool isMadeByDefaults(const CheckerState& state, Id<Declaration> declaration) {
  const Declaration& row = state.context.declarations[declaration];
  if (row.constructor) return false;
  for (Id<Member> member : row.members)
    if (state.context.members[member].isRequired) return false;
  return true;
}

/// C.available() and C.resolve(context).
Id<Type> checkLibraryAvailable(CheckerState& state, Id<SyntaxNode> call, Id<Declaration> block) {
  const Declaration& row = state.context.declarations[block];
  // The error does not stop the check: the call is still resolved and has the type bool.
  if (!row.options.optional)
    reportCheckError(state, nodeOf(state, call).location,
                     joinTexts(row.name,
                               " is always available; write optional=true in its "
                               "parentheses to run without it"));
  // The empty list means that the function takes no arguments.
  checkFixedArguments(state, call, {}, availableName);
  setNodeResolution(state, call, NodeResolution::LibraryAvailable);
  factsOf(state, call).declaration = block;
  return boolType;
}

// Takes no argument or one. The result is bool even after an error, and with too many arguments
// the first is still tested for its type.
Id<Type> checkLibraryResolve(CheckerState& state, Id<SyntaxNode> call, Id<Declaration> block) {
  std::span<const Id<SyntaxNode>> arguments = callArguments(state, call);
  if (arguments.size() > 1)
    reportCheckError(state, nodeOf(state, call).location,
                     joinTexts(resolveName, " takes 0 to 1 arguments, not ", arguments.size()));
  // Must run before typeOf below, which reads the type that this check gives to the argument.
  checkArgumentValues(state, call);
  if (!arguments.empty()) {
    Id<SyntaxNode> value = nodeOf(state, arguments[0]).childA;
    Id<Type> type = typeOf(state, value);
    const Type& row = rowOf(state, type);
    bool isHandle = row.kind == TypeKind::Handle;
    // An int, a pointer-sized number or a handle that is a pointer can be passed. A handle that is
    // a plain number is refused and gets a note that says so; an invalid type passes, as its error
    // is out already.
    bool accepted = isInvalid(state, type) || row.kind == TypeKind::I64 ||
                    row.kind == TypeKind::UWord ||
                    (isHandle && !state.context.declarations[row.declaration].isNumberHandle);
    if (!accepted) {
      Id<Diagnostic> error =
          reportCheckError(state, nodeOf(state, value).location,
                           joinTexts("the argument of resolve must be int or a handle, not ",
                                     typeName(state.context, type)));
      if (isHandle) addCheckNote(state, error, "this handle is a plain number, not a pointer");
    }
  }
  setNodeResolution(state, call, NodeResolution::LibraryResolve);
  factsOf(state, call).declaration = block;
  return boolType;
}

// Walks the parameters by position and marks the arguments given for pointers. A parameter may
// have no argument, so an empty result is skipped, but the position still moves on.
void markLentArguments(CheckerState& state, Id<SyntaxNode> call, Id<Function> function) {
  int position = 0;
  for (Id<Parameter> parameter : state.context.functions[function].parameters) {
    Id<SyntaxNode> given = argumentForParameter(state.context, call, position++);
    if (given && state.context.parameters[parameter].isPointer) markLentToC(state, given);
  }
}

/// "Block.name(...)" for a foreign or public block.
Id<Type> checkDeclarationMemberCall(CheckerState& state, Id<SyntaxNode> call,
                                    Id<Declaration> block) {
  CompilationContext& context = state.context;
  const Declaration& row = context.declarations[block];
  Id<SyntaxNode> callee = nodeOf(state, call).childA;
  Text name = nodeOf(state, callee).text;
  // Refused before anything is looked up, so the message is the same whether or not the block has
  // such a function.
  if (row.kind == DeclarationKind::PublicBlock)
    return rejectCall(state, call, call,
                      joinTexts("the functions of ", row.name,
                                " are for users of the library; the program cannot call them"));
  checkDeclaration(state, block);
  Id<Function> function = findMethodByName(context, block, name);
  // A function that the block declares itself goes first: 'available' and 'resolve' have their
  // special meaning only when no function of that name is found.
  if (name == availableName && !function) return checkLibraryAvailable(state, call, block);
  // Without a resolver, 'resolve' runs on to the end of the function, where the error tells how to
  // give the block one.
  if (name == resolveName && !row.options.resolver.empty() && !function)
    return checkLibraryResolve(state, call, block);
  // A nested type is tried before the function, so the call makes an object when both have the
  // name.
  if (Id<Declaration> nested = findNestedDeclaration(context, block, name))
    return checkConstructorCall(state, call, nested);
  if (function) {
    setNodeResolution(state, call, NodeResolution::ForeignCall);
    factsOf(state, call).function = function;
    factsOf(state, call).declaration = block;
    // Named arguments are refused for foreign functions. Arguments are marked as lent only when
    // they match the parameters.
    if (rejectNamedArguments(state, call, joinTexts(row.name, memberSeparator, name)) &&
        matchArguments(state, call, function)) {
      markLentArguments(state, call, function);
    }
    // The result type is given even if the arguments do not match, so the code around the call can
    // still be checked.
    return widenPointerSizedType(context, context.functions[function].resultType);
  }
  if (name == resolveName)
    return rejectCall(state, call, callee, joinTexts(row.name, " has no function 'resolve'"),
                      "it needs resolver=\"name\" in the parentheses of the foreign block");
  return rejectCall(state, call, callee, joinTexts(row.name, " has no function '", name, "'"));
}

/// A call on a parallel object, which runs on the object's own thread.
Id<Type> checkParallelObjectCall(CheckerState& state, Id<SyntaxNode> call, Id<SyntaxNode> callee,
                                 Id<Type> receiver) {
  CompilationContext& context = state.context;
  Text name = nodeOf(state, callee).text;
  // The functions belong to the declaration of the receiver's first member type, not to the
  // parallel type around it.
  Id<Declaration> declaration = rowOf(state, firstMemberType(context, receiver)).declaration;
  Id<Function> function = findMethodByName(context, declaration, name);
  if (!function) {
    std::string message =
        joinTexts(qualifiedName(context, declaration), " has no function '", name, "'");
    // A field of that name does exist in the second case, so the message gets a note that fields
    // of a parallel object cannot be reached.
    if (!findMemberByName(context, declaration, name))
      return rejectCall(state, call, callee, std::move(message));
    return rejectCall(state, call, callee, std::move(message),
                      joinTexts("'", name, "' is a field; a parallel object has only functions"));
  }
  if (rejectReservedCall(state, call)) return invalidType;
  checkAddedFunctionUse(state, callee, declaration, function);
  setNodeResolution(state, call, NodeResolution::FunctionCall);
  factsOf(state, call).declaration = declaration;
  factsOf(state, call).function = function;
  matchArguments(state, call, function);
  // The call is entered in a set of the context, since its resolution is the same as that of an
  // ordinary call on an object.
  context.parallelObjectCalls.add(call);
  checkParallelArguments(state, function, call, parallelObjectCall);
  SourceLocation location = nodeOf(state, call).location;
  Id<Type> result = functionResultType(state, function, location);
  // The answer is not used: an error is reported if the result cannot change threads, but the call
  // keeps its type.
  checkParallelResult(state, result, location, parallelObjectCall);
  return result;
}

Id<Type> checkInterfaceCall(CheckerState& state, Id<SyntaxNode> call, Id<SyntaxNode> callee,
                            Id<Type> receiver) {
  CompilationContext& context = state.context;
  Id<Declaration> interface = rowOf(state, receiver).declaration;
  Text name = nodeOf(state, callee).text;
  checkDeclaration(state, interface);
  // The search can end in another declaration than the receiver's interface. That is why the owner
  // of the function is checked and recorded below, not the interface.
  Id<Function> function = findMethodDeep(state, interface, name);
  if (!function)
    return rejectCall(state, call, callee,
                      joinTexts("the interface ", qualifiedName(context, interface),
                                " has no function '", name, "'"));
  if (rejectReservedCall(state, call)) return invalidType;
  const Function& row = context.functions[function];
  checkDeclaration(state, row.owner);
  setNodeResolution(state, call, NodeResolution::InterfaceCall);
  factsOf(state, call).function = function;
  factsOf(state, call).declaration = row.owner;
  matchArguments(state, call, function);
  // A function without a result type gives nothingType, never an empty id, which a caller could
  // take for "no answer".
  return row.resultType ? widenPointerSizedType(context, row.resultType) : nothingType;
}

/// Whether the chain of members in front of a call begins with an imported module.
bool beginsWithModule(CheckerState& state, Id<SyntaxNode> node) {
  while (isKind(state, node, NodeKind::MemberExpr)) node = nodeOf(state, node).childA;
  // The loop has stopped at the first name: for limits.Sizes.largest this is limits. A local of
  // that name hides the module.
  return isNonLocalName(state, node) &&
         classifyModuleName(state, nodeOf(state, node).text) == NameScope::ModuleAlias;
}

/// A call behind the name of a module makes an object of a type there. None when the receiver is a
/// value all the same: "limits.Sizes.largest.bits()".
Id<Type> checkModuleCall(CheckerState& state, Id<SyntaxNode> call, Id<SyntaxNode> callee) {
  Id<SyntaxNode> receiver = nodeOf(state, callee).childA;
  // The receiver is a type in the module, as in shapes.Circle.area(). Such a call is refused, and
  // the advice is to import the type by its name.
  if (Id<Declaration> owner = resolveQualifiedName(state, receiver).declaration) {
    const Declaration& row = state.context.declarations[owner];
    return rejectCall(
        state, call, callee,
        joinTexts("the functions of ", row.name,
                  " cannot be called through the name of its module"),
        joinTexts("write: from ", importedName(state, row.module), " import ", row.name));
  }
  // Now the whole callee is tried as a type: shapes.Circle(2) makes an object of Circle.
  QualifiedName named = resolveQualifiedName(state, callee);
  if (named.declaration) return checkConstructorCall(state, call, named.declaration);
  if (!named.reported) {
    // A longer chain in front may still be a value, so the empty id sends the caller on to check
    // it as one. With just the module's name in front, nothing else is possible and the error is
    // reported here.
    if (!isKind(state, receiver, NodeKind::NameExpr)) return {};
    checkExpression(state, callee);  // says that the module has no such type
  }
  checkArgumentValues(state, call);
  return invalidType;
}

Id<Type> checkMemberCall(CheckerState& state, Id<SyntaxNode> call) {
  CompilationContext& context = state.context;
  Id<SyntaxNode> callee = nodeOf(state, call).childA;
  Id<SyntaxNode> receiver = nodeOf(state, callee).childA;
  Text name = nodeOf(state, callee).text;

  // A local with the name of a type word goes first, so the word is looked up only when no local
  // hides it.
  if (isNonLocalName(state, receiver)) {
    if (const TypeKind* kind = context.builtinNames.types.find(nodeOf(state, receiver).text))
      return checkTypeNameCall(state, call, callee, *kind);
  }
  if (Id<Declaration> declaration = declarationOfNameNode(state, receiver)) {
    DeclarationKind kind = context.declarations[declaration].kind;
    // Foreign and public blocks are no values, so each call on them is settled there and does not
    // come back to the checks below.
    if (kind == DeclarationKind::ForeignBlock || kind == DeclarationKind::PublicBlock)
      return checkDeclarationMemberCall(state, call, declaration);
    bool onFreshValue = false;
    if (kind == DeclarationKind::Record) {
      checkDeclaration(state, declaration);
      // A record that needs no arguments can be called through its name: Counter.next() is then
      // checked as Counter().next(). The function must exist, or else the static path reports what
      // is missing.
      onFreshValue =
          isMadeByDefaults(state, declaration) && findMethodByName(context, declaration, name);
    }
    if (onFreshValue) {
      // The tree is rewritten: a new call node takes the type's name as its callee and becomes the
      // receiver. From here on the receiver is a value like any other.
      Id<SyntaxNode> made =
          addSyntheticNode(state, NodeKind::CallExpr, nodeOf(state, receiver).location);
      nodeOf(state, made).childA = receiver;
      nodeOf(state, callee).childA = receiver = made;
    } else if (isRecordKind(kind)) {
      return checkStaticCall(state, call, callee, declaration);
    }
  } else if (beginsWithModule(state, receiver)) {
    // An empty type means that the receiver is a value after all, and the check goes on below.
    if (Id<Type> type = checkModuleCall(state, call, callee)) return type;
  }

  bool isCall = isKind(state, receiver, NodeKind::CallExpr);
  // The receiver is in the set only while it is checked, so its check can see that the result is
  // used for a further call. The removal must stay ahead of the return for invalid types.
  if (isCall) state.receiverCalls.add(receiver);
  Id<Type> type = checkValue(state, receiver);
  if (isCall) state.receiverCalls.remove(receiver);
  if (isInvalid(state, type)) {
    checkArgumentValues(state, call);
    return invalidType;
  }
  // The content takes the place of the cell in the tree before the kind is looked at, so the
  // method is searched on the content.
  if (isSharedCellType(context, type)) {
    receiver = valueOfSharedCell(state, receiver);
    nodeOf(state, callee).childA = receiver;
    type = typeOf(state, receiver);
  }
  // Must come before the switch, which looks at the kind alone and would treat the object like one
  // of the same thread.
  if (isParallelObjectType(context, type))
    return checkParallelObjectCall(state, call, callee, type);
  switch (rowOf(state, type).kind) {
    case TypeKind::Struct:
    case TypeKind::Reference: return checkValueMethodCall(state, call, type);
    case TypeKind::Interface: return checkInterfaceCall(state, call, callee, type);
    default: return checkBuiltinTypeMethodCall(state, call, type);
  }
}

}  // namespace

// The expected type is passed on for calls by name only; null(T) and member calls find their type
// without it. A name that is a local falls through to the refusal, since locals cannot be called.
Id<Type> checkCallExpression(CheckerState& state, Id<SyntaxNode> call, Id<Type> expected) {
  Id<SyntaxNode> callee = nodeOf(state, call).childA;
  switch (nodeOf(state, callee).kind) {
    case NodeKind::NullExpr: return checkNullCall(state, call);
    case NodeKind::MemberExpr: return checkMemberCall(state, call);
    case NodeKind::NameExpr:
      if (isNonLocalName(state, callee)) return checkNamedCall(state, call, expected);
      [[fallthrough]];
    default: return rejectLocalCallee(state, call, callee);
  }
}

// Tests the types of the parameters, not those of the arguments, so a function that cannot take
// part is reported even where an argument is missing. The label opens the message and names the
// kind of call.
void checkParallelArguments(CheckerState& state, Id<Function> function, Id<SyntaxNode> call,
                            std::string_view label) {
  CompilationContext& context = state.context;
  const Function& row = context.functions[function];
  for (size_t i = 0; i < row.parameters.size(); i++) {
    const Parameter& parameter = context.parameters[row.parameters[i]];
    if (isInvalid(state, parameter.type) ||
        isTransferableType(context, parameter.type, true, false))
      continue;
    SourceLocation location = nodeOf(state, call).location;
    // A portable record is made anew on the other thread, so it must be possible to make one
    // without arguments. Without a constructor there is nothing to test.
    if (isPortableRecord(context, parameter.type)) {
      const Declaration& record = context.declarations[rowOf(state, parameter.type).declaration];
      if (!record.constructor) continue;
      for (Id<Parameter> needed : context.functions[record.constructor].parameters) {
        if (!context.parameters[needed].isRequired) continue;
        Text name = context.parameters[needed].name;
        Id<Diagnostic> error = reportCheckError(
            state, location,
            joinTexts(record.name, " cannot be made on another thread: its 'init' needs '", name,
                      "'"));
        addCheckNote(state, error, joinTexts("give '", name, "' a default value"));
        // One required parameter is enough for the error; with two of them only the first is
        // reported for this record.
        break;
      }
      continue;
    }
    // The error points at the argument for this parameter, or at the call when none was given.
    if (Id<SyntaxNode> value = argumentForParameter(context, call, int(i)))
      location = nodeOf(state, value).location;
    Id<Diagnostic> error = reportCheckError(
        state, location,
        joinTexts(label, " cannot take '", parameter.name, "' of ",
                  qualifiedFunctionName(context, function), ": ",
                  untransferablePart(context, parameter.type), " cannot go to another thread"));
    addCheckNote(state, error, transferNote);
  }
}

// True means that no error was reported here. An invalid type counts as accepted, because its own
// error is out already.
bool checkParallelResult(CheckerState& state, Id<Type> type, SourceLocation location,
                         std::string_view label) {
  if (isInvalid(state, type) || isTransferableType(state.context, type, true, false)) return true;
  Id<Diagnostic> error =
      reportCheckError(state, location,
                       joinTexts(label, " cannot return ", untransferablePart(state.context, type),
                                 ", which cannot come from another thread"));
  addCheckNote(state, error, transferNote);
  return false;
}

}  // namespace rung
