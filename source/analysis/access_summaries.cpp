#include "analysis/access_summaries.h"

#include <algorithm>
#include <charconv>

#include "analysis/access_state.h"
#include "analysis/implementors.h"
#include "check/method_calls.h"
#include "check/nested_bodies.h"
#include "model/declaration_queries.h"
#include "model/type_parts.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// The text about a function: what its result may hold, to which records each parameter goes, and
// the stores that are right as long as no interface gets further records.
constexpr char sectionSeparator = '|';
constexpr char fieldSeparator = ';';
constexpr char itemSeparator = '+';
constexpr char numberSeparator = ':';
constexpr std::string_view absentMarker = "-";
constexpr std::string_view opaqueMarker = "opaque";
constexpr std::string_view knownMarker = "known";

/// An interface, and a record into whose fields a function puts its values.
using Obligation = std::pair<Id<Declaration>, Id<Declaration>>;

struct StoreState {
  explicit StoreState(CheckerState& checker) : access(checker), context(checker.context) {}

  AccessState access;
  CompilationContext& context;
  bool keepsTexts = false;                        // only builds that keep units read them
  std::vector<Id<Function>> savedWithRecords{};   // functions whose saved texts name records
  Map<Id<Parameter>, Set<StoreTarget>> groups{};  // where its value goes
  Implementors implementors{};
  Map<Obligation, Id<Declaration>> lateImplementors{};              // the first one, or none
  Map<std::pair<Id<Declaration>, StoreTarget>, bool> safeStores{};  // of a record or interface
  Map<Id<Function>, Set<Obligation>> obligations{};
};

// --- Which records can hold what ---

void sortRecords(std::vector<Id<Declaration>>& records) {
  std::ranges::sort(records);
  records.erase(std::unique(records.begin(), records.end()), records.end());
}

void walkHeldTypes(AccessState& state, Id<Declaration> record, Id<Type> type,
                   Set<Id<Type>>& visited) {
  if (!type) return;
  const CompilationContext& context = state.context;
  switch (typeKindOf(context, type)) {
    case TypeKind::Interface:
    case TypeKind::Registration: state.holders[type].push_back(record); return;
    case TypeKind::Struct:
      if (!isTupleType(context, type) || !visited.add(type)) return;
      [[fallthrough]];
    default:
      forEachPart(context, type,
                  [&](Id<Type> part) { walkHeldTypes(state, record, part, visited); });
  }
}

/// A value of an interface is one of every interface that it builds on, and can go on to the
/// records that hold those.
void addHoldersOfBases(AccessState& state) {
  const CompilationContext& context = state.context;
  Map<Id<Type>, std::vector<Id<Declaration>>> direct = state.holders;
  for (Id<Declaration> id : context.declarations.ids()) {
    if (declarationKindOf(context, id) != DeclarationKind::Interface) continue;
    for (Id<Declaration> base : allInterfaces(context, id)) {
      const std::vector<Id<Declaration>>* records =
          direct.find(context.declarations[base].valueType);
      if (records == nullptr) continue;
      std::vector<Id<Declaration>>& own = state.holders[context.declarations[id].valueType];
      own.insert(own.end(), records->begin(), records->end());
    }
  }
}

void findHolders(AccessState& state) {
  const CompilationContext& context = state.context;
  for (const Module& module : context.modules) {
    for (Id<Declaration> id : module.declarations) {
      if (!isTrackedRecord(context, id)) continue;
      state.trackedRecords.push_back(id);
      Set<Id<Type>> visited;
      for (Id<Member> member : context.declarations[id].members) {
        walkHeldTypes(state, id, context.members[member].type, visited);
      }
    }
  }
  for (const NestedBody& body : context.nestedBodies) {
    Set<Id<Type>> visited;
    for (Id<Local> local : body.captured) {
      walkHeldTypes(state, body.declaration, context.locals[local].type, visited);
    }
  }
  addHoldersOfBases(state);
  for (auto& entry : state.holders) sortRecords(entry.value);
}

// --- Where the values of parameters go ---

bool namesRecords(std::string_view text) {
  if (text.starts_with(opaqueMarker)) text.remove_prefix(opaqueMarker.size());
  if (text.starts_with(knownMarker)) text.remove_prefix(knownMarker.size());
  return text.find_first_not_of("0123456789:;|-") != std::string_view::npos;
}

void readSavedTexts(StoreState& state) {
  for (const auto& [function, text] : state.context.records.savedAccessSummaryTexts) {
    if (namesRecords(text)) state.savedWithRecords.push_back(function);
  }
  if (state.savedWithRecords.empty()) return;
  AccessState& access = state.access;
  for (Id<Declaration> record : access.trackedRecords) {
    access.recordsByDescription[describeDeclaration(state.context, record)] = record;
  }
}

void readSavedGroups(StoreState& state) {
  const AccessState& access = state.access;
  for (Id<Function> function : state.savedWithRecords) {
    const std::string& text = *state.context.records.savedAccessSummaryTexts.find(function);
    std::vector<std::string_view> sections = splitText(text, sectionSeparator);
    if (sections.size() < 2 || sections[1] == absentMarker) continue;
    std::vector<std::string_view> groups = splitText(sections[1], fieldSeparator);
    const std::vector<Id<Parameter>>& parameters = state.context.functions[function].parameters;
    for (size_t i = 0; i < std::min(groups.size(), parameters.size()); i++) {
      for (std::string_view name : splitText(groups[i], itemSeparator)) {
        Id<Declaration> record = access.recordsByDescription.valueOr(name, {});
        if (record) state.groups[parameters[i]].add({.record = record});
      }
    }
  }
}

/// Calls through an interface are held against what every record does with its parameters.
template <typename Link>
void linkInterfaceFunctions(StoreState& state, Link link) {
  const CompilationContext& context = state.context;
  for (Id<Declaration> record : state.access.trackedRecords) {
    const Declaration& declaration = context.declarations[record];
    for (Id<Declaration> interface : declaration.interfaces) {
      for (Id<Function> id : declaration.functions) {
        const Function& function = context.functions[id];
        Id<Function> promised = findMethodDeep(state.access.checker, interface, function.name);
        if (!promised) continue;
        const std::vector<Id<Parameter>>& parameters = context.functions[promised].parameters;
        if (parameters.size() != function.parameters.size()) continue;
        for (size_t i = 0; i < parameters.size(); i++) link(function.parameters[i], parameters[i]);
      }
    }
  }
}

void computeParameterGroups(StoreState& state) {
  struct Arrival {
    Id<Parameter> parameter{};
    StoreTarget target{};
  };
  Map<Id<Parameter>, std::vector<Id<Parameter>>> sources;  // whose values go on to the parameter
  std::vector<Arrival> arrivals;
  auto add = [&](Id<Parameter> parameter, const StoreTarget& target) {
    if (state.groups[parameter].add(target)) arrivals.push_back({parameter, target});
  };
  for (const auto& entry : state.groups) {
    for (const StoreTarget& target : entry.value) arrivals.push_back({entry.key, target});
  }
  auto link = [&](Id<Parameter> to, Id<Parameter> from) { sources[to].push_back(from); };
  linkInterfaceFunctions(state, link);
  for (const StoreCheck& check : state.access.checks) {
    if (check.summary.isOpaque) continue;
    uint64_t positions = check.summary.parameters;
    for (size_t i = 0; positions != 0; i++, positions >>= 1) {
      if ((positions & 1) == 0) continue;
      Id<Parameter> parameter = state.context.functions[check.function].parameters[i];
      if (check.parameter) {
        link(check.parameter, parameter);
      } else {
        add(parameter, check.target);
      }
    }
  }
  while (!arrivals.empty()) {
    Arrival arrival = arrivals.back();
    arrivals.pop_back();
    if (const std::vector<Id<Parameter>>* from = sources.find(arrival.parameter)) {
      for (Id<Parameter> parameter : *from) add(parameter, arrival.target);
    }
  }
}

std::span<const Id<Declaration>> recordsOf(const StoreState& state, const StoreTarget& target) {
  if (target.record) return {&target.record, 1};
  return *state.access.holders.find(target.heldType);
}

void addRecords(const StoreState& state, const StoreTarget& target,
                std::vector<Id<Declaration>>& records) {
  std::span<const Id<Declaration>> found = recordsOf(state, target);
  records.insert(records.end(), found.begin(), found.end());
}

// --- Reports ---

/// The first record with the interface that is not declared before the other record.
Id<Declaration> findLateImplementor(StoreState& state, Id<Declaration> interface,
                                    Id<Declaration> record) {
  if (const Id<Declaration>* known = state.lateImplementors.find(Obligation{interface, record})) {
    return *known;
  }
  Id<Declaration> late;
  if (const std::vector<Id<Declaration>>* found = state.implementors.find(interface)) {
    for (Id<Declaration> implementor : *found) {
      if (isDeclaredBefore(state.context, implementor, record)) continue;
      late = implementor;
      break;
    }
  }
  state.lateImplementors.add({interface, record}, late);
  return late;
}

/// Whether the code of a record names another one, perhaps through further ones of its module.
bool usesRecord(const CompilationContext& context, Id<Declaration> user, Id<Declaration> used) {
  const Declaration& target = context.declarations[used];
  std::vector<Id<Declaration>> reached{user};
  for (size_t next = 0; next < reached.size(); next++) {
    const Declaration& row = context.declarations[reached[next]];
    bool isNamed = anyNode(context, row.node, [&](const SyntaxNode& node) {
      if (node.kind != NodeKind::NameExpr && node.kind != NodeKind::MemberExpr) return false;
      if (node.text == target.name) return true;
      Id<Declaration> named = context.modules[row.module].names.valueOr(node.text, {});
      if (named && std::ranges::find(reached, named) == reached.end()) reached.push_back(named);
      return false;
    });
    if (isNamed) return true;
  }
  return false;
}

/// Why objects of one record may not go into fields of another.
std::string describeOrder(const CompilationContext& context, Id<Declaration> held,
                          Id<Declaration> holder) {
  const Declaration& source = context.declarations[held];
  const Declaration& target = context.declarations[holder];
  if (usesRecord(context, held, holder)) {
    return joinTexts(source.name, ", which uses ", target.name);
  }
  if (source.module == target.module) {
    return joinTexts(source.name, ", which is not declared before ", target.name);
  }
  return joinTexts(source.name, ", and '", context.modules[target.module].name,
                   "' uses nothing of its module");
}

/// The interface of which a value may be any record; none when it has another type.
Id<Declaration> interfaceOf(const CompilationContext& context, Id<SyntaxNode> value) {
  Id<Type> type = nodeType(context, value);
  if (type) type = withoutNull(context, type);
  if (!type || typeKindOf(context, type) != TypeKind::Interface) return {};
  return context.types[type].declaration;
}

/// Nothing is known of the value but its type: every record with the interface must suit.
std::vector<std::string> findInterfaceFaults(StoreState& state, const StoreCheck& check,
                                             Id<Declaration> record) {
  const CompilationContext& context = state.context;
  Id<Declaration> interface = interfaceOf(context, check.value);
  if (!interface) return {"it is not known what the value holds"};
  Id<Declaration> late = findLateImplementor(state, interface, record);
  if (!late) {
    if (state.keepsTexts) state.obligations[check.function].add({interface, record});
    return {};
  }
  std::string start = joinTexts("it may be any ", context.declarations[interface].name, ", also ");
  if (late == record) {
    return {joinTexts(start, context.declarations[record].name, " itself")};
  }
  return {joinTexts(start, describeOrder(context, late, record))};
}

/// Why a value may not go into a field of the record; nothing when it may.
std::vector<std::string> findStoreFaults(StoreState& state, const StoreCheck& check,
                                         Id<Declaration> record) {
  if (check.summary.isOpaque) return findInterfaceFaults(state, check, record);
  const CompilationContext& context = state.context;
  auto isLate = [&](Id<Declaration> id) { return !isDeclaredBefore(context, id, record); };
  auto isLateSource = [&](Id<Declaration> id) { return id != record && isLate(id); };
  const std::vector<Id<Declaration>>& held = check.summary.held;
  const std::vector<Id<Declaration>>& sources = check.summary.fieldSources;
  if (std::ranges::none_of(held, isLate) && std::ranges::none_of(sources, isLateSource)) return {};
  // Where it comes from does not matter when any value of its interface suits.
  if (findInterfaceFaults(state, check, record).empty()) return {};
  std::vector<std::string> faults;
  for (Id<Declaration> id : held) {
    if (!isLate(id)) continue;
    faults.push_back(
        joinTexts("it may be ", id == record ? joinTexts(context.declarations[id].name, " itself")
                                             : describeOrder(context, id, record)));
  }
  for (Id<Declaration> id : sources) {
    if (!isLateSource(id)) continue;
    faults.push_back(joinTexts("it comes from a field of ", describeOrder(context, id, record)));
  }
  return faults;
}

/// A block that keeps an interface value for the object that runs it.
struct BlockUse {
  Id<NestedBody> body{};
  Id<SyntaxNode> node{};
};

/// The first such block of the record; none when a field of it can hold such values, too.
BlockUse findBlockUse(StoreState& state, Id<Declaration> record) {
  const CompilationContext& context = state.context;
  for (Id<Member> member : context.declarations[record].members) {
    if (mayHoldInterface(state.access, context.members[member].type)) return {};
  }
  for (Id<NestedBody> id : context.nestedBodies.ids()) {
    const NestedBody& body = context.nestedBodies[id];
    if (body.declaration != record) continue;
    for (size_t i = 0; i < body.captured.size(); i++) {
      if (mayHoldInterface(state.access, context.locals[body.captured[i]].type)) {
        return {id, body.captureNodes[i]};
      }
    }
  }
  return {};
}

/// How a record keeps values of an interface that it has itself, but no further one of its own. The
/// name is that of a field, or of a local that a block uses. Empty for other types.
std::string adviceForOwnInterface(const CompilationContext& context, Id<Declaration> id, Text name,
                                  Id<Type> type) {
  Id<Type> own = findInside(context, type, [&](Id<Type> part) {
    return typeKindOf(context, part) == TypeKind::Interface &&
           declarationInherits(context, id, context.types[part].declaration);
  });
  if (!own) return {};
  const Declaration& record = context.declarations[id];
  Text interface = context.declarations[context.types[own].declaration].name;
  constexpr std::string_view usualName = "Part";
  bool isTaken = context.modules[record.module].names.contains(internText(usualName));
  std::string part = joinTexts(isTaken ? interface.view() : "", usualName);
  return joinTexts("when no ", record.name, " holds another, write 'interface ", part, '(',
                   interface, "):' with 'pass' below it, write ", part, " for ", interface,
                   " in the type of '", name, "', and name it in the records that go in");
}

/// The same for the block that gets a value, or else for the first such field.
std::string adviceForOwnInterface(const CompilationContext& context, Id<Declaration> id,
                                  const BlockUse& block) {
  std::string advice;
  if (block.body) {
    const Local& local = context.locals[context.nodeInfo[block.node].local];
    advice = adviceForOwnInterface(context, id, local.name, local.type);
  }
  for (Id<Member> member : context.declarations[id].members) {
    if (!advice.empty()) break;
    const Member& field = context.members[member];
    advice = adviceForOwnInterface(context, id, field.name, field.type);
  }
  return advice;
}

/// What to write when the value may not go to the record.
std::string adviceForStore(StoreState& state, const StoreCheck& check, Id<Declaration> id,
                           const BlockUse& block) {
  const CompilationContext& context = state.context;
  const Declaration& record = context.declarations[id];
  auto holdsAny = [&](auto matches) { return std::ranges::any_of(check.summary.held, matches); };
  auto moduleOf = [&](Id<Declaration> held) { return context.declarations[held].module; };
  if (holdsAny([&](auto held) { return !isSamePackage(context, moduleOf(held), record.module); })) {
    return joinTexts(
        "a package keeps no records of its users: give the value as an argument where it is "
        "needed, or let ",
        record.name, " emit an event");
  }
  auto isUser = [&](auto held) { return held && held != id && usesRecord(context, held, id); };
  Id<Declaration> interface = interfaceOf(context, check.value);
  std::string advice;
  if (check.summary.isOpaque ? interface && isUser(findLateImplementor(state, interface, id))
                             : holdsAny(isUser)) {
    advice = joinTexts("let ", record.name, " emit an event");
  } else if (check.summary.isOpaque || std::ranges::binary_search(check.summary.held, id)) {
    advice = adviceForOwnInterface(context, id, block);
  }
  if (advice.empty()) {
    bool isElsewhere = holdsAny([&](auto held) { return moduleOf(held) != record.module; });
    advice = joinTexts("declare ", record.name, " at the end of the ",
                       isElsewhere ? "module of the value's record" : "file");
  }
  return joinTexts(advice,
                   ", or keep all objects in a pool and link them by weak references, as in "
                   "children = [@Node]");
}

/// `others` is the number of further records that could get the value.
void reportStore(StoreState& state, const StoreCheck& check, Id<Declaration> id,
                 std::span<const std::string> faults, int64_t others) {
  const CompilationContext& context = state.context;
  DiagnosticStore& diagnostics = context.diagnostics;
  const Declaration& record = context.declarations[id];
  BlockUse block = findBlockUse(state, id);
  std::string place =
      block.body ? joinTexts("get into ", nestedBodyText(context.nestedBodies[block.body]), " of ")
                 : "go into a field of ";
  Id<Diagnostic> error = reportError(diagnostics, nodeLocation(context, check.value),
                                     joinTexts("this value cannot ", place, record.name));
  auto help = [&](const auto&... parts) { addHelp(diagnostics, error, joinTexts(parts...)); };
  if (block.body) {
    help("the block uses '", context.tree.nodes[block.node].text, "' at ",
         fileLineText(diagnostics, nodeLocation(context, block.node)));
  }
  for (const std::string& fault : faults) help(fault);
  if (Id<Type> type = check.target.heldType) {
    help(record.name, block.body ? " has a block" : " has a field",
         " that can get it from here, as ", typeName(context, type));
  }
  if (others > 0) {
    help(others, others == 1 ? " other record" : " other records", " could get it in the same way");
  }
  help(adviceForStore(state, check, id, block));
  addNote(diagnostics, error,
          joinTexts(block.body ? "blocks keep" : "fields of interface types hold",
                    " only records declared before ", record.name,
                    ", so that no objects keep each other alive"));
}

/// One error for the value, however many records could get it. They come in source order.
void checkStore(StoreState& state, const StoreCheck& check,
                std::span<const Id<Declaration>> records) {
  Id<Declaration> first;
  std::vector<std::string> faultsOfFirst;
  int64_t others = 0;
  for (Id<Declaration> record : records) {
    std::vector<std::string> faults = findStoreFaults(state, check, record);
    if (faults.empty()) continue;
    if (first) {
      others++;
    } else {
      first = record;
      faultsOfFirst = std::move(faults);
    }
  }
  if (first) reportStore(state, check, first, faultsOfFirst, others);
}

/// Whether a value may go to all records of the target. Answers of this kind are asked for again
/// and again.
template <typename Suits>
bool isSafeStore(StoreState& state, Id<Declaration> source, const StoreTarget& target,
                 Suits suits) {
  if (const bool* known = state.safeStores.find(std::pair{source, target})) return *known;
  bool isSafe = std::ranges::all_of(recordsOf(state, target), suits);
  state.safeStores.add({source, target}, isSafe);
  return isSafe;
}

bool isSafeStore(StoreState& state, const StoreCheck& check, const StoreTarget& target) {
  const CompilationContext& context = state.context;
  if (check.summary.isOpaque) {
    Id<Type> type = nodeType(context, check.value);
    if (state.keepsTexts || !type || typeKindOf(context, type) != TypeKind::Interface) return false;
    Id<Declaration> interface = context.types[type].declaration;
    return isSafeStore(state, interface, target, [&](Id<Declaration> record) {
      return !findLateImplementor(state, interface, record);
    });
  }
  auto isSafe = [&](Id<Declaration> source) {
    return isSafeStore(state, source, target, [&](Id<Declaration> record) {
      return isDeclaredBefore(context, source, record);
    });
  };
  return std::ranges::all_of(check.summary.held, isSafe) &&
         std::ranges::all_of(check.summary.fieldSources, isSafe);
}

void checkStores(StoreState& state) {
  std::vector<Id<Declaration>> records;
  for (const StoreCheck& check : state.access.checks) {
    records.clear();
    auto addUnsafe = [&](const StoreTarget& target) {
      if (!isSafeStore(state, check, target)) addRecords(state, target, records);
    };
    if (!check.parameter) {
      addUnsafe(check.target);
    } else if (const Set<StoreTarget>* group = state.groups.find(check.parameter)) {
      for (const StoreTarget& target : *group) addUnsafe(target);
    }
    sortRecords(records);
    auto written = std::ranges::find(records, check.writtenRecord);
    if (written != records.end()) std::rotate(records.begin(), written, written + 1);
    checkStore(state, check, records);
  }
}

/// Functions that an earlier build compiled rely on the records that an interface had then.
void revalidateObligations(StoreState& state) {
  const CompilationContext& context = state.context;
  if (state.savedWithRecords.empty()) return;
  Map<std::string, Id<Declaration>> declarations;
  for (const Module& module : context.modules) {
    for (Id<Declaration> id : module.declarations) {
      if (isTrackedRecord(context, id) ||
          declarationKindOf(context, id) == DeclarationKind::Interface) {
        declarations[describeDeclaration(context, id)] = id;
      }
    }
  }
  Set<std::string> handled;
  for (Id<Function> function : state.savedWithRecords) {
    const std::string& saved = *context.records.savedAccessSummaryTexts.find(function);
    std::vector<std::string_view> sections = splitText(saved, sectionSeparator);
    if (sections.size() < 3 || sections[2] == absentMarker) continue;
    for (std::string_view text : splitText(sections[2], itemSeparator)) {
      if (!handled.add(std::string(text))) continue;
      std::vector<std::string_view> parts = splitText(text, fieldSeparator);
      if (parts.size() != 3) continue;
      Id<Declaration> interface = declarations.valueOr(parts[0], {});
      Id<Declaration> record = declarations.valueOr(parts[1], {});
      const std::vector<Id<Declaration>>* found = state.implementors.find(interface);
      if (!interface || !record || found == nullptr) continue;
      Text interfaceName = context.declarations[interface].name;
      Text recordName = context.declarations[record].name;
      for (Id<Declaration> implementor : *found) {
        if (isDeclaredBefore(context, implementor, record)) continue;
        const Declaration& late = context.declarations[implementor];
        DiagnosticStore& diagnostics = context.diagnostics;
        Id<Diagnostic> error = reportError(
            diagnostics, late.location,
            joinTexts("the record ", late.name, " has the interface ", interfaceName, ", which ",
                      recordName, " keeps, and must be declared before it"));
        addHelp(diagnostics, error,
                joinTexts(parts[2], " puts any ", interfaceName, " into a field of ", recordName));
        addNote(diagnostics, error,
                joinTexts("objects of ", late.name, " and ", recordName,
                          " could keep each other alive"));
      }
    }
  }
}

// --- Texts ---

std::string recordNames(const CompilationContext& context,
                        const std::vector<Id<Declaration>>& records) {
  std::string text;
  for (Id<Declaration> record : records) {
    if (!text.empty()) text += itemSeparator;
    text += describeDeclaration(context, record);
  }
  return text;
}

std::string resultText(AccessState& state, Id<Function> function) {
  const Function& row = state.context.functions[function];
  if (row.returnValues.empty() || !mayHoldInterface(state, row.resultType)) {
    return std::string(absentMarker);
  }
  AccessSummary summary = getFunctionAccessSummary(state, function);
  std::string positions;
  for (size_t i = 0; i < countedParameters; i++) {
    if ((summary.parameters >> i & 1) == 0) continue;
    if (!positions.empty()) positions += numberSeparator;
    positions += std::to_string(i);
  }
  return joinTexts(summary.isOpaque ? opaqueMarker : knownMarker, fieldSeparator,
                   recordNames(state.context, summary.held), fieldSeparator,
                   recordNames(state.context, summary.fieldSources), fieldSeparator, positions);
}

std::string groupText(const StoreState& state, Id<Parameter> parameter) {
  std::vector<Id<Declaration>> records;
  if (const Set<StoreTarget>* group = state.groups.find(parameter)) {
    for (const StoreTarget& target : *group) addRecords(state, target, records);
  }
  sortRecords(records);
  return recordNames(state.context, records);
}

std::string summaryText(StoreState& state, Id<Function> id) {
  const CompilationContext& context = state.context;
  std::string text = resultText(state.access, id);
  text += sectionSeparator;
  for (Id<Parameter> parameter : context.functions[id].parameters) {
    text += groupText(state, parameter);
    text += fieldSeparator;  // behind the last one, too: a method has a further, empty group
  }
  text += sectionSeparator;
  const Set<Obligation>* obligations = state.obligations.find(id);
  if (obligations == nullptr) return text += absentMarker;
  bool isFirst = true;
  for (const auto& [interface, record] : *obligations) {
    if (!std::exchange(isFirst, false)) text += itemSeparator;
    text += joinTexts(describeDeclaration(context, interface), fieldSeparator,
                      describeDeclaration(context, record), fieldSeparator,
                      qualifiedFunctionName(context, id));
  }
  return text;
}

}  // namespace

AccessSummary parseAccessSummary(const AccessState& state, Id<Function> function) {
  AccessSummary opaque{.isOpaque = true};
  const std::string* text = state.context.records.savedAccessSummaryTexts.find(function);
  if (text == nullptr) return opaque;
  std::vector<std::string_view> sections = splitText(*text, sectionSeparator);
  if (sections.size() < 2 || sections[0] == absentMarker) return opaque;
  std::vector<std::string_view> fields = splitText(sections[0], fieldSeparator);
  if (fields.size() != 4) return opaque;
  auto readRecords = [&](std::string_view names) {
    std::vector<Id<Declaration>> records;
    for (std::string_view name : splitText(names, itemSeparator)) {
      Id<Declaration> record = state.recordsByDescription.valueOr(name, {});
      if (record) records.push_back(record);
    }
    std::ranges::sort(records);
    return records;
  };
  AccessSummary summary{.held = readRecords(fields[1]),
                        .fieldSources = readRecords(fields[2]),
                        .isOpaque = fields[0] == opaqueMarker};
  if (fields[3].empty() || fields[3] == absentMarker) return summary;
  for (std::string_view number : splitText(fields[3], numberSeparator)) {
    uint64_t position = 0;
    std::from_chars(number.data(), number.data() + number.size(), position);
    summary.parameters |= uint64_t(1) << position % countedParameters;
  }
  return summary;
}

void computeAccessSummaries(CheckerState& checker) {
  CompilationContext& context = checker.context;
  if (context.diagnostics.errorCount > 0) return;
  StoreState state(checker);
  state.keepsTexts = context.separateCompilation;
  AccessState& access = state.access;
  findHolders(access);
  state.implementors = findImplementors(context);
  readSavedTexts(state);
  readSavedGroups(state);
  for (Id<Function> function : checker.checkedFunctions) walkFunctionBody(access, function);
  computeParameterGroups(state);
  checkStores(state);
  revalidateObligations(state);
  if (!state.keepsTexts) return;
  for (Id<Function> function : checker.checkedFunctions) {
    context.records.accessSummaryTexts[function] = summaryText(state, function);
  }
}

}  // namespace rung
