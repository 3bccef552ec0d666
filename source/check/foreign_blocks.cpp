/*
 * Checks a block of foreign functions: first the declarations nested in it, then each function,
 * and at the end the names of its members. For a function the signature is resolved, its parameter
 * and result types are held against what can cross the boundary, and the rules of the block's tag
 * are applied. The steps share the function's row and fill it in as they go: the callback flag,
 * the declared result, the final result and the external name. Later steps read what earlier ones
 * wrote, so their order matters.
 */
#include "check/foreign_blocks.h"

#include <cctype>

#include "check/checker_services.h"
#include "check/checker_state.h"
#include "check/declaration_checks.h"
#include "check/function_records.h"
#include "check/interface_checks.h"
#include "check/type_expressions.h"
#include "model/external_names.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

bool isAllowedParameter(const CompilationContext& context, const Parameter& parameter) {
  const Type& type = context.types[parameter.type];
  // Output parameters have rules of their own and never reach the tests below. A text is refused
  // here, although it can be passed in.
  if (parameter.isOutput) {
    if (isPlainInteropType(context, parameter.type)) return true;
    if (type.kind == TypeKind::Array) {
      return isScalarKind(context, type.first) ||
             typeKindOf(context, type.first) == TypeKind::Handle;
    }
    // A list can serve as output only if the parameter also takes an argument.
    return type.kind == TypeKind::List && parameter.takesArgument &&
           isPlainInteropType(context, type.first);
  }
  // This must come before the pointer test: a foreign struct may be passed directly or behind a
  // pointer, while other types behind a pointer are refused.
  if (isForeignStructType(context, parameter.type)) return true;
  if (parameter.isPointer) return false;
  switch (type.kind) {
    case TypeKind::String:
    case TypeKind::Handle: return true;
    // A nullable handle or text is accepted, but a nullable number is not.
    case TypeKind::Nullable: {
      TypeKind element = typeKindOf(context, type.first);
      return element == TypeKind::Handle || element == TypeKind::String;
    }
    // An interface passes only as a callback type, and lists and arrays only with scalar elements,
    // so a list of texts is refused.
    case TypeKind::Interface: return isCallbackType(context, parameter.type);
    case TypeKind::List:
    case TypeKind::Array: return isScalarKind(context, type.first);
    default: return isScalarKind(context, parameter.type);
  }
}

void checkMemberParameterType(CheckerState& state, const Parameter& parameter) {
  CompilationContext& context = state.context;
  // An invalid type is passed over, since a second message about it would tell nothing new.
  if (isInvalidType(context, parameter.type) || isAllowedParameter(context, parameter)) return;
  std::string_view form = parameter.isPointer  ? " behind a pointer"
                          : parameter.isOutput ? " as an output parameter"
                                               : "";
  Id<Diagnostic> error = reportCheckError(
      state, parameter.location,
      joinTexts("foreign functions do not take ", typeName(context, parameter.type), form));
  // The first matching branch picks the help. The pointer case leads, as the form in the message
  // does, and a text as output gets its own advice before the general one.
  if (parameter.isPointer) {
    addCheckHelp(state, error, "pointer(...) takes a struct of the foreign block");
  } else if (parameter.isOutput && isForeignStructType(context, parameter.type)) {
    addCheckHelp(state, error,
                 "a struct that holds texts, lists or callbacks can be passed by "
                 "pointer(...)");
  } else if (parameter.isOutput && parameter.type == stringType) {
    addCheckHelp(
        state, error,
        "out(word) receives its address; a C function that takes this can return the text");
  } else {
    addCheckHelp(state, error, "lists of numbers can be passed, and several texts joined to one");
  }
}

/// An integer literal gives a parameter the type int, which C's int is not on 32-bit machines.
void warnWideDefaultParameter(CheckerState& state, const Declaration& block,
                              const Parameter& parameter) {
  CompilationContext& context = state.context;
  Text tag = block.options.tag;
  // The warning needs all of this: a 32-bit x86 target, a tag other than the host, intrinsic and
  // runtime ones, a module outside the core, and a plain parameter whose type comes from an
  // integer literal. So "count=0" is reported, while a parameter whose type is written out as int
  // is not. Where arguments go on the stack, a 64-bit value takes two slots where C's int takes
  // one, which shifts the arguments behind it.
  if (context.target.architecture != Architecture::X86 || tag.empty() || tag == hostTag ||
      tag == intrinsicTag || tag == runtimeTag || isCoreModule(context, block.module) ||
      parameter.isOutput || parameter.isPointer || !parameter.typeNode ||
      nodeKind(context, parameter.typeNode) != NodeKind::IntegerExpr || parameter.type != intType) {
    return;
  }
  Id<Diagnostic> warning = reportCheckWarning(
      state, parameter.location,
      joinTexts("the parameter '", parameter.name, "' has 64 bits, C's int has 32"));
  addCheckHelp(state, warning,
               joinTexts("write ", parameter.name, "=i32, or i64 when 64 bits are meant"));
}

/// "slot(n)": the function stands in a table of the object in the first argument.
void checkMarkedMemberFunction(CheckerState& state, const Declaration& block,
                               const Function& function) {
  CompilationContext& context = state.context;
  Text tag = block.options.tag;
  // A function table belongs to a native object, so a block without a tag, or with the intrinsic
  // or host one, is refused before the parameters are looked at.
  if (tag.empty() || tag == intrinsicTag || tag == hostTag) {
    reportCheckError(state, function.location,
                     joinTexts("a block \"", tag, "\" has no function tables"));
    return;
  }
  if (function.parameters.empty()) {
    Id<Diagnostic> error =
        reportCheckError(state, function.location,
                         joinTexts(function.name, " needs the object whose function it calls"));
    addCheckNote(state, error, "the first parameter is the handle that holds the function table");
    return;
  }
  const Parameter& first = context.parameters[function.parameters[0]];
  if (isInvalidType(context, first.type)) return;
  const Type& type = context.types[first.type];
  // The object must be a handle passed by value. A handle declared over a number does not count,
  // nor does one that is an output or stands behind a pointer.
  bool isObject = type.kind == TypeKind::Handle &&
                  !context.declarations[type.declaration].isNumberHandle && !first.isOutput &&
                  !first.isPointer;
  if (!isObject) {
    Id<Diagnostic> error =
        reportCheckError(state, first.location,
                         joinTexts("the first parameter of ", function.name,
                                   ", a function with a slot, must be a handle"));
    addCheckNote(state, error, "handle NAME, not handle NAME(number)");
    return;
  }
  // This reads declaredResultType, which checkForeignResult has set by now. resultType would not
  // do, as it may have become the registration type.
  Id<Type> result = function.declaredResultType;
  if (!isInvalidType(context, result) && typeKindOf(context, result) == TypeKind::Struct) {
    Id<Diagnostic> error = reportCheckError(
        state, nodeLocation(context, function.resultNode),
        joinTexts(function.name, ", a function with a slot, cannot return a struct"));
    addCheckNote(state, error, "take the struct through an output parameter");
  }
}

/// "-> registration" and "-> registration(T)": the function keeps callbacks.
void takeRegistrationResult(CheckerState& state, Function& function) {
  CompilationContext& context = state.context;
  Id<SyntaxNode> node = function.resultNode;
  // Only the form with parentheses is taken apart here. A bare "-> registration" passes unchanged,
  // is resolved with the signature, and is recognised by its type in checkForeignResult.
  if (!node || nodeKind(context, node) != NodeKind::CallExpr) return;
  const SyntaxNode& callee = context.tree.nodes[nodeChildA(context, node)];
  if (callee.kind != NodeKind::NameExpr || callee.text != registrationWord) return;
  std::span<const Id<SyntaxNode>> arguments = childList(context.tree, node);
  // An argument with a name has a text and is refused. For "registration(i32)" the flag is set and
  // the result node becomes the one of "i32", so the signature is resolved as if only i32 had been
  // written.
  if (arguments.size() == 1 && context.tree.nodes[arguments[0]].text.empty()) {
    function.keepsCallbacks = true;
    function.resultNode = nodeChildA(context, arguments[0]);
  } else {
    reportCheckError(state, nodeLocation(context, node), "registration(...) takes one type");
    // With the node emptied, the signature check that follows does not meet the faulty call again.
    function.resultNode = {};
  }
}

/// A registration keeps callbacks, so one must be passed.
void checkRegistrationParameters(CheckerState& state, const Function& function) {
  CompilationContext& context = state.context;
  for (Id<Parameter> id : function.parameters) {
    const Parameter& parameter = context.parameters[id];
    // An output parameter carries nothing into the call, so it cannot supply the callback.
    if (isInvalidType(context, parameter.type) || parameter.isOutput) continue;
    if (isCallbackType(context, parameter.type)) return;
    // A callback may also arrive inside a struct, so one struct that holds a callback is enough.
    if (isForeignStructType(context, parameter.type) &&
        structHoldsCallback(context, context.types[parameter.type].declaration, true)) {
      return;
    }
  }
  Id<Diagnostic> error =
      reportCheckError(state, function.location,
                       joinTexts(function.name, " returns a registration but takes no callback"));
  addCheckHelp(state, error,
               "a registration keeps the callbacks alive that are passed in the call");
}

void checkForeignResult(CheckerState& state, Function& function) {
  CompilationContext& context = state.context;
  Id<Type> result = function.resultType;
  // This is the bare "-> registration". The function itself then returns nothing, and that is what
  // declaredResultType records.
  if (result && typeKindOf(context, result) == TypeKind::Registration) {
    function.keepsCallbacks = true;
    result = nothingType;
  }
  function.declaredResultType = result;
  if (!isInvalidType(context, result)) {
    const Type& type = context.types[result];
    // Nothing, a text, a nullable text and the plain interop types can come back. Lists and
    // outcomes cannot, and the help below depends on which of them it was.
    bool isAllowed = type.kind == TypeKind::Nothing || type.kind == TypeKind::String ||
                     (type.kind == TypeKind::Nullable && type.first == stringType) ||
                     isPlainInteropType(context, result);
    if (!isAllowed) {
      Id<Diagnostic> error = reportCheckError(
          state, nodeLocation(context, function.resultNode),
          joinTexts("foreign functions do not return ", typeName(context, result)));
      if (type.kind == TypeKind::Outcome &&
          context.declarations[function.owner].options.tag == hostTag) {
        addCheckHelp(
            state, error,
            "a script that throws ends the program; catch what may fail and return a text");
      } else if (type.kind == TypeKind::List) {
        bool hasNumbers = isScalarKind(context, type.first);
        addCheckHelp(state, error,
                     hasNumbers
                         ? "the function can change the elements of a list of numbers that it takes"
                         : "one function can give their number, and another one each element");
      }
    }
  }
  // The flag may come from the type above or from takeRegistrationResult, so this runs after both.
  if (function.keepsCallbacks) checkRegistrationParameters(state, function);
  // A bare registration has the declared result nothing and gets the registration type here.
  // "registration(i32)" keeps i32 as its result, and only the flag tells that callbacks are kept.
  function.resultType =
      function.keepsCallbacks && result == nothingType ? registrationType : result;
}

/// Host code sees plain values only.
void checkHostFunction(CheckerState& state, const Function& function) {
  CompilationContext& context = state.context;
  // The parameters have already passed the general rules, so this only narrows them: outputs,
  // pointers and foreign structs are turned away as well.
  for (Id<Parameter> id : function.parameters) {
    const Parameter& parameter = context.parameters[id];
    if (isInvalidType(context, parameter.type)) continue;
    // The pointer flag stands for a written pointer(...) here, because checkForeignFunction does
    // not set it for arrays in host blocks. If it did, array parameters would be refused at this
    // point.
    if (parameter.isOutput || parameter.isPointer) {
      Id<Diagnostic> error =
          reportCheckError(state, parameter.location, "host functions have no output parameters");
      addCheckHelp(state, error, "return the value instead");
    } else if (isForeignStructType(context, parameter.type)) {
      reportCheckError(
          state, parameter.location,
          joinTexts("host functions do not take the struct ", typeName(context, parameter.type)));
    }
  }
  Id<Type> result = function.declaredResultType;
  if (!isInvalidType(context, result) && isForeignStructType(context, result)) {
    reportCheckError(
        state, function.location,
        joinTexts("host functions do not return the struct ", typeName(context, result)));
  }
}

void checkRuntimeFunction(CheckerState& state, const Function& function) {
  CompilationContext& context = state.context;
  // The services are the methods of one declaration in a core module. The search ends at the first
  // match, and if there is none, nothing is reported.
  for (Id<Declaration> id : context.declarations.ids()) {
    const Declaration& row = context.declarations[id];
    if (row.name != runtimeServicesName || !isCoreModule(context, row.module)) continue;
    // The external name is compared, not the name in the block, so a function can be called
    // differently from its service. It must have been filled in before.
    if (!findMethodByName(context, id, function.externalName)) {
      reportCheckError(state, function.location,
                       joinTexts("the runtime has no service '", function.externalName, "'"));
    }
    return;
  }
}

/// The rules of the block's tag.
void checkTagRules(CheckerState& state, Id<Declaration> block, Id<Function> id) {
  const Declaration& row = state.context.declarations[block];
  const Function& function = state.context.functions[id];
  // At most one branch applies. A block with another tag, or a core module's block for the virtual
  // machine, has no further rules here.
  Text tag = row.options.tag;
  if (tag == hostTag) {
    checkHostFunction(state, function);
  } else if (tag == intrinsicTag) {
    checkIntrinsicFunction(state, block, id);
  } else if (tag == runtimeTag) {
    checkRuntimeFunction(state, function);
  } else if (tag == virtualMachineTag && !isCoreModule(state.context, row.module)) {
    reportCheckError(state, function.location,
                     "services of the virtual machine are for the built-in library only");
  }
}

/// Programs ask by this name whether an optional library is there.
void rejectAvailable(CheckerState& state, const Function& function) {
  Id<Diagnostic> error = reportCheckError(
      state, function.location,
      joinTexts("'", availableName, "' tells whether the library is there (optional=true)"));
  addCheckHelp(state, error,
               joinTexts("write another name and this one behind it: is_there() -> i32 = \"",
                         function.externalName, "\""));
}

void checkForeignFunction(CheckerState& state, Id<Declaration> block, Id<Function> id) {
  CompilationContext& context = state.context;
  const Declaration& row = context.declarations[block];
  Function& function = context.functions[id];
  // This must precede the signature check, which would otherwise resolve "registration(T)" as a
  // whole instead of T.
  takeRegistrationResult(state, function);
  checkFunctionSignature(state, id, TypeMode::ForeignParameter);
  Text tag = row.options.tag;
  // Intrinsic functions skip the limits on parameter types, but their results are still checked
  // below.
  if (tag != intrinsicTag) {
    for (Id<Parameter> taken : function.parameters) {
      Parameter& parameter = context.parameters[taken];
      // Both checks must run before the array is marked as a pointer. isAllowedParameter refuses a
      // pointer to anything but a foreign struct, so an array of numbers marked first would be
      // reported.
      checkMemberParameterType(state, parameter);
      warnWideDefaultParameter(state, row, parameter);
      // As in C, where such a parameter is the address of the array.
      parameter.isPointer |= tag != hostTag && !parameter.isOutput &&
                             typeKindOf(context, parameter.type) == TypeKind::Array;
    }
  }
  checkForeignResult(state, function);
  // An external name that is already set is kept; otherwise it is derived from the block's options
  // and the function's name. rejectAvailable and checkRuntimeFunction read it, so it is filled in
  // before them.
  if (function.externalName.empty()) {
    function.externalName = Text(externalName(row.options, function.name));
  }
  // The name is reserved only in optional blocks; elsewhere a function may bear it.
  if (function.name == availableName && row.options.optional) rejectAvailable(state, function);
  // A negative index means that the function has no slot.
  if (function.slotIndex >= 0) checkMarkedMemberFunction(state, row, function);
  checkTagRules(state, block, id);
  addResultRecord(state, block, id);
}

}  // namespace

void checkForeignBlock(CheckerState& state, Id<Declaration> block) {
  CompilationContext& context = state.context;
  const Declaration& row = context.declarations[block];
  Map<Text, SourceLocation> names;
  // Result records are added to the nested declarations on the way, checked already.
  for (size_t i = 0; i < row.nested.size(); i++) {
    // The nested declarations are checked before the functions, whose signatures can name them.
    Id<Declaration> nested = row.nested[i];
    const Declaration& declaration = context.declarations[nested];
    // add fails for a name that is taken, and the report gets the place of the first holder as
    // well. The second declaration is still checked, so errors inside it are not lost.
    if (!names.add(declaration.name, declaration.location)) {
      reportTakenName(state, declaration.location, declaration.name, *names.find(declaration.name));
    }
    checkDeclaration(state, nested);
  }
  for (Id<Function> id : row.functions) checkForeignFunction(state, block, id);
  checkDuplicateMemberNames(state, block);
}

bool isPlainInteropType(const CompilationContext& context, Id<Type> type) {
  const Type& row = context.types[type];
  // Scalars, handles, nullable handles and foreign structs without callbacks count as plain. Texts
  // do not, nullable or not, so callers that accept them test for them separately.
  if (row.kind == TypeKind::Handle || isScalarKind(context, type)) return true;
  if (row.kind == TypeKind::Nullable) return typeKindOf(context, row.first) == TypeKind::Handle;
  return isForeignStructType(context, type) &&
         !structHoldsCallback(context, row.declaration, false);
}

}  // namespace rung
