/*
 * Makes the rows of IR functions on demand: name, kind, location, result type and parameters, but
 * no instructions. The getters look in a map of the state or program first and make a row only if
 * none is there, so asking again gives the same function. Parameters are the first locals of a
 * row: an implicit object, receiver or pool if the form has one, then those from the source, after
 * which closeParameters fixes their count. Constructors that allocate are also queued in the
 * state. The functions at the end find the hidden members of an event and tell what is known about
 * its handlers.
 */
#include "ir/ir_functions.h"

#include <algorithm>

#include "ir/emit.h"
#include "ir/places.h"
#include "model/type_queries.h"
#include "support/hash.h"
#include "support/names.h"

namespace rung {
namespace {

constexpr std::string_view taskObjectName = "$object";
constexpr std::string_view eventObjectName = "$source";
constexpr std::string_view poolName = "$pool";

const Declaration& declarationOf(const LoweringState& state, Id<Declaration> declaration) {
  return state.context.declarations[declaration];
}

// The parts are joined before sanitizing, so that the uniqueness which sanitizeIrName gives covers
// the whole name and not just the declaration's share of it.
template <typename... Parts>
std::string displayName(const LoweringState& state, Id<Declaration> declaration,
                        const Parts&... parts) {
  Id<Module> module = declarationOf(state, declaration).module;
  return sanitizeIrName(joinTexts(state.context.modules[module].symbolName, '_',
                                  qualifiedName(state.context, declaration), parts...));
}

/// Adds a parameter for each that callers give. The parameters of a function with a source body are
/// its variables, too.
void addParameters(LoweringState& state, Id<IrFunction> function, Id<Function> source,
                   bool bindLocals) {
  for (Id<Parameter> id : state.context.functions[source].parameters) {
    const Parameter& parameter = state.context.parameters[id];
    Id<IrLocal> local =
        addIrLocal(state.program, function, irParameterType(state, id), parameter.name);
    // Only the function that holds the source body may bind. A task or constructor form of the
    // same source function has locals of its own, and binding those would redirect the body's
    // variables to the wrong function.
    if (bindLocals && parameter.local) state.context.locals[parameter.local].irLocal = local;
  }
}

// Counts every local added so far as a parameter, so it must run after the last parameter and
// before any other local. A receiver and two parameters give 3; a temporary added later gets index
// 3 and stays outside the count.
void closeParameters(LoweringState& state, Id<IrFunction> function) {
  IrFunction& row = state.program.functions[function];
  row.parameterCount = int32_t(row.locals.size());
}

// What sets the three constructor forms apart. The fields are filled by position, and the first
// three are all texts, so their order matters to each caller.
struct ConstructorForm {
  std::string_view namePrefix;
  std::string_view nameSuffix;
  std::string_view displaySuffix;
  IrFunctionKind kind;
};

// Builds the signature that the constructor forms share. It doesn't register the function: the
// caller adds it to the map of its own form, or the next request would make a second one.
Id<IrFunction> newConstructor(LoweringState& state, Id<Declaration> id, const ConstructorForm& form,
                              Id<Type> resultType, Id<Type> poolType) {
  const Declaration& declaration = declarationOf(state, id);
  Id<IrFunction> function = newIrFunction(
      state.program,
      Text(joinTexts(form.namePrefix, qualifiedName(state.context, id), form.nameSuffix)),
      Text(irFunctionDisplayName(state, id) + std::string(form.displaySuffix)), declaration.module,
      form.kind);
  IrFunction& row = state.program.functions[function];
  row.location = declaration.location;
  row.resultType = resultType;
  row.isEmittedOnUse = form.kind == IrFunctionKind::Ordinary;
  // The pool has to be local 0, ahead of the arguments of `init`. With two such arguments the pool
  // form has three parameters and the other forms have two.
  if (poolType) addIrLocal(state.program, function, poolType, Text(poolName));
  row.maySuspend = declaration.maySuspendWhenMade;
  // A declaration without a constructor still gets a function; it then takes the pool at most.
  if (declaration.constructor) {
    addParameters(state, function, declaration.constructor, false);
  }
  closeParameters(state, function);
  return function;
}

/// The function of a nested body. Its first parameter is an object.
Id<IrFunction> newBodyFunction(LoweringState& state, Id<NestedBody> id, std::string_view name,
                               std::string_view display, Id<Type> objectType,
                               std::string_view objectName) {
  const NestedBody& body = state.context.nestedBodies[id];
  Id<IrFunction> function =
      newIrFunction(state.program, Text(name), Text(display),
                    declarationOf(state, body.declaration).module, IrFunctionKind::Ordinary);
  // Start bodies and handlers share this map, keyed by the nested body. The parameter count is
  // still open on return: the caller adds its remaining parameters and then closes them.
  state.nestedBodies.add(id, function);
  IrFunction& row = state.program.functions[function];
  row.location = syntaxOf(state, body.node).location;
  row.resultType = nothingType;
  row.maySuspend = body.maySuspend;
  row.isNestedBody = true;
  addIrLocal(state.program, function, objectType, Text(objectName));
  return function;
}

}  // namespace

std::string sanitizeIrName(std::string_view text) {
  // Two texts may differ only in what was replaced.
  std::string name = sanitizeIdentifier(text);
  // The hash is made from the unchanged text. If two texts both sanitize to `a_b`, the one that
  // already was `a_b` keeps its name and the other gets a hash.
  return name == text ? name : identifierWithHash(text);
}

std::string irFunctionDisplayName(const LoweringState& state, Id<Declaration> id) {
  // Tuples and synthetic records are named by their description instead of by module and qualified
  // name.
  if (declarationOf(state, id).kind == DeclarationKind::Tuple ||
      state.context.syntheticRecords.contains(id)) {
    return sanitizeIrName(describeDeclaration(state.context, id));
  }
  return displayName(state, id);
}

Id<Type> irParameterType(LoweringState& state, Id<Parameter> parameter) {
  const Parameter& row = state.context.parameters[parameter];
  // Function, task and constructor forms all take their parameter types from here, so they agree
  // on which arguments come by address.
  if (!row.isReadOnly) return row.type;
  return pointerTypeOf(state, structTypeOf(state.context, row.type));
}

Id<IrFunction> irFunctionOf(LoweringState& state, Id<Function> id) {
  if (const Id<IrFunction>* known = state.program.functionBySource.find(id)) return *known;
  const Function& source = state.context.functions[id];
  const Declaration& owner = declarationOf(state, source.owner);
  // Functions of a public block become exports and have no receiver, so their first source
  // parameter is local 0. In other functions it is local 1.
  bool isExport = owner.kind == DeclarationKind::PublicBlock;
  Id<IrFunction> function =
      newIrFunction(state.program, Text(qualifiedFunctionName(state.context, id)),
                    Text(displayName(state, source.owner, '_', source.name)), owner.module,
                    isExport ? IrFunctionKind::Export : IrFunctionKind::Ordinary);
  state.program.functionBySource.add(id, function);
  IrFunction& row = state.program.functions[function];
  row.location = source.location;
  row.resultType = source.resultType;
  row.maySuspend = source.maySuspend;
  row.hasReceiver = !isExport;
  if (row.hasReceiver) {
    Id<Type> type = owner.valueType;
    // A reference record's value type serves as the receiver type as it is. For other owners the
    // receiver is a pointer, so the method works on the caller's value and not on a copy.
    if (owner.kind != DeclarationKind::ReferenceRecord) type = pointerTypeOf(state, type);
    addIrLocal(state.program, function, type, Text(receiverName));
  }
  addParameters(state, function, id, true);
  closeParameters(state, function);
  return function;
}

// Makes a second row for the same source function, with the object in place of the receiver. The
// name's " as task" and the display name's "Procedure" keep it apart from the row of irFunctionOf.
Id<IrFunction> taskFunctionOf(LoweringState& state, Id<Function> id) {
  if (const Id<IrFunction>* known = state.taskFunctions.find(id)) return *known;
  const Function& source = state.context.functions[id];
  Id<IrFunction> function =
      newIrFunction(state.program, Text(qualifiedFunctionName(state.context, id) + " as task"),
                    Text(displayName(state, source.owner, '_', source.name, "Procedure")),
                    declarationOf(state, source.owner).module, IrFunctionKind::Ordinary);
  state.taskFunctions.add(id, function);
  IrFunction& row = state.program.functions[function];
  row.location = source.location;
  row.resultType = source.resultType;
  row.maySuspend = source.maySuspend;
  addIrLocal(state.program, function, eventMemberType(state.context), Text(taskObjectName));
  addParameters(state, function, id, false);
  closeParameters(state, function);
  return function;
}

Id<IrFunction> startBodyFunction(LoweringState& state, Id<NestedBody> id) {
  if (const Id<IrFunction>* known = state.nestedBodies.find(id)) return *known;
  const NestedBody& body = state.context.nestedBodies[id];
  // The index of the nested body goes into both names, because one declaration can have several
  // bodies.
  Id<IrFunction> function = newBodyFunction(
      state, id, joinTexts(qualifiedName(state.context, body.declaration), " body ", id.index),
      displayName(state, body.declaration, "_Body", id.index), eventMemberType(state.context),
      taskObjectName);
  // Captured variables follow the object in the order of `body.captured`, and whoever starts the
  // body has to pass them in that order. They have their storage type, which need not be the type
  // of the variable itself.
  for (Id<Local> variable : body.captured) {
    addIrLocal(state.program, function, variableStorageType(state, variable),
               state.context.locals[variable].name);
  }
  closeParameters(state, function);
  return function;
}

Id<IrFunction> handlerFunction(LoweringState& state, Id<NestedBody> id) {
  if (const Id<IrFunction>* known = state.nestedBodies.find(id)) return *known;
  const NestedBody& body = state.context.nestedBodies[id];
  const Function& event = state.context.functions[body.event];
  // The body must belong to an event: its owner gives the type of the first parameter, and its
  // parameters follow in order.
  Id<IrFunction> function =
      newBodyFunction(state, id,
                      joinTexts(qualifiedName(state.context, body.declaration), " handler ",
                                id.index, " of ", event.name),
                      displayName(state, body.declaration, "_Handler", id.index, '_', event.name),
                      declarationOf(state, event.owner).valueType, eventObjectName);
  for (Id<Parameter> parameter : event.parameters) {
    const Parameter& given = state.context.parameters[parameter];
    addIrLocal(state.program, function, given.type, given.name);
  }
  closeParameters(state, function);
  return function;
}

Id<IrFunction> valueConstructor(LoweringState& state, Id<Declaration> declaration) {
  if (const Id<IrFunction>* known = state.valueConstructors.find(declaration)) return *known;
  // Being of kind Constructor, this form isn't marked as emitted on use, unlike the two below. It
  // isn't queued either.
  Id<IrFunction> function =
      newConstructor(state, declaration, {"", "", "_Value", IrFunctionKind::Constructor},
                     declarationOf(state, declaration).valueType, {});
  state.valueConstructors.add(declaration, function);
  return function;
}

Id<IrFunction> allocatingConstructor(LoweringState& state, Id<Declaration> declaration) {
  if (const Id<IrFunction>* known = state.allocatingConstructors.find(declaration)) return *known;
  Id<Type> type = referenceTypeOf(state.context, declarationOf(state, declaration).valueType);
  Id<IrFunction> function =
      newConstructor(state, declaration, {"new ", "", "_New", IrFunctionKind::Ordinary}, type, {});
  state.allocatingConstructors.add(declaration, function);
  // Reached only when the function is new, so a declaration is queued once.
  state.pendingAllocatingConstructors.push_back(declaration);
  return function;
}

Id<IrFunction> poolConstructor(LoweringState& state, Id<Declaration> declaration) {
  if (const Id<IrFunction>* known = state.poolConstructors.find(declaration)) return *known;
  Id<Type> type = declarationOf(state, declaration).valueType;
  // A value record is wrapped in an object of its own, so the result becomes a reference to it.
  // Other kinds keep their value type. The pool's element type is the same as the result type.
  if (declarationOf(state, declaration).kind == DeclarationKind::Record) {
    type = referenceTypeOf(state.context, type);
  }
  Id<Type> poolType = internType(state.context.types, {.kind = TypeKind::Pool, .first = type});
  Id<IrFunction> function = newConstructor(
      state, declaration, {"", "_Wrap", "_Wrap", IrFunctionKind::Ordinary}, type, poolType);
  state.poolConstructors.add(declaration, function);
  state.pendingPoolConstructors.push_back(declaration);
  return function;
}

// Unlike the getters above, this makes a new function at each call and overwrites the record's
// `destroy`, so call it once for a type.
Id<IrFunction> newDestroyHelper(LoweringState& state, Id<Declaration> id, Id<Type> type) {
  const Declaration& declaration = declarationOf(state, id);
  // The suffix has to be chosen before `type` is filled in, since afterwards the two cases look
  // alike.
  std::string_view suffix = type ? "_Drop" : "_Destroy";
  if (!type) type = declaration.valueType;
  Id<IrFunction> function =
      newIrFunction(state.program, Text(joinTexts(qualifiedName(state.context, id), suffix)),
                    Text(irFunctionDisplayName(state, id) + std::string(suffix)),
                    declaration.module, IrFunctionKind::Destroy);
  IrFunction& row = state.program.functions[function];
  row.location = declaration.location;
  row.resultType = nothingType;
  addIrLocal(state.program, function, type, Text(receiverName));
  closeParameters(state, function);
  const Id<IrRecord>* record = state.program.recordByType.find(type);
  // The record row must have been made before its helper; it is looked up by the final type, so a
  // "_Drop" helper lands in a different row than "_Destroy" if the types differ.
  check(record != nullptr, "the type has a record row");
  state.program.records[*record].destroy = function;
  if (declaration.destructor) {
    // This may add another function row, so the helper's own row is finished before it.
    state.program.records[*record].finalizer = irFunctionOf(state, declaration.destructor);
  }
  return function;
}

// Appends to `methods` without clearing it. Names are compared only within one call, so entries
// that were there before don't hide new ones.
void collectMethods(const LoweringState& state, Id<Declaration> declaration,
                    std::vector<Id<Function>>& methods) {
  Set<Text> names;
  for (Id<Declaration> interface : withInterfaces(state.context, declaration)) {
    for (Id<Function> function : declarationOf(state, interface).functions) {
      // `add` is true only for a name not seen yet, so the order of withInterfaces decides which
      // function wins.
      if (names.add(state.context.functions[function].name)) methods.push_back(function);
    }
  }
}

// The hidden members of an event lie in a row. If the first has index 12, eventPoolMember gives 12
// + 3 = 15. `which` isn't checked.
Id<Member> eventMember(const LoweringState& state, Id<Function> event, int which) {
  return {state.context.functions[event].firstEventMember.index + which};
}

// Until the state says that handlers are known, the answer is no, and callers must take the
// general path. With separate compilation an event of a library stays unknown, since other
// programs may attach handlers to it.
bool knowsAllHandlers(const LoweringState& state, Id<Function> event) {
  if (!state.handlersAreKnown) return false;
  return !state.context.separateCompilation ||
         !isLibraryDeclaration(state.context, state.context.functions[event].owner);
}

// An empty list proves nothing by itself; it counts only once the list is known to be complete.
bool hasNoHandlers(const LoweringState& state, Id<Function> event) {
  return state.context.functions[event].handlers.empty() && knowsAllHandlers(state, event);
}

bool hasSingleHandler(const LoweringState& state, Id<Function> event) {
  return knowsAllHandlers(state, event) && state.context.functions[event].handlers.size() == 1;
}

// The answer follows hasSingleHandler, which can change when handlers become known, so code that
// attaches and code that tests must ask in the same state.
Id<Member> handlerTestMember(const LoweringState& state, Id<Function> event) {
  return eventMember(state, event,
                     hasSingleHandler(state, event) ? eventReceiverMember : eventFunctionMember);
}

}  // namespace rung
