/*
 * Boils a unit down to what other units can see of it: its source text without function bodies,
 * facts about its functions, and one hash over both. `describeUnit` drives the work and passes an
 * `InterfaceBuilder` along, whose running hash takes in each piece in turn, so a changed order of
 * steps changes the result. A result type that a header leaves out is written behind it; when its
 * text would not mean the same type in that file, the unit falls back to no sources and a hash of
 * its whole files. `functionFlags` and `restoreFunctionFlags` share one bit layout and have to
 * change together.
 */
#include "cache/unit_interface.h"

#include <algorithm>

#include "lir/runtime_functions.h"
#include "lir/symbol_names.h"
#include "model/compilation_context.h"
#include "model/declaration_queries.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr std::string_view resultMarker = " -> ";
// Bits 0 to 7 belong to `keptMarks` and bits 8 to 15 are free for more marks before the two ranges
// would collide.
constexpr int flagsOfParameters = 16;  // first bit
// Parameters take bits 16 to 62 (16 + 47 = 63), so no shift reaches the width of the 64-bit word.
// Later parameters are neither kept nor restored.
constexpr size_t countedParameters = 47;
// One bit each, from the first on.
constexpr bool Function::*keptMarks[] = {&Function::writesReceiver, &Function::leaksReceiver,
                                         &Function::usesNoReceiver, &Function::hasNestedBody,
                                         &Function::maySuspend,     &Function::runsTasks,
                                         &Function::startsTasks,    &Function::lendsReceiver};
// The position in `keptMarks` is the bit number. `functionFlags` clears this mark by its constant,
// not its position, so an entry put in before it would make that step clear another mark.
static_assert(keptMarks[5] == &Function::runsTasks && runsTasksFlag == 1 << 5);

// --- Types as a source file writes them ---

/// Where the text of a type has to mean the type.
struct Place {
  // A text holds for one file of one module: the same declaration may be nameable in one place and
  // not in another.
  const CompilationContext& context;
  Id<Module> module{};
  Id<SourceFile> file{};
};

using TypeText = std::optional<std::string>;

/// None when the name means something else at the place.
TypeText declarationNameText(const Place& place, Id<Declaration> id) {
  // A null id has to end here, since the lookups below yield a null id for an unknown name and
  // would then count as a match.
  if (!id) return {};
  const Declaration& row = place.context.declarations[id];
  if (!row.node) return {};
  // A nested declaration is written from the outside in, as in "Outer.Inner". Only the outermost
  // name is looked up at the place; the names inside follow from it.
  if (row.parent) {
    TypeText parent = declarationNameText(place, row.parent);
    if (!parent) return {};
    return joinTexts(*parent, '.', row.name);
  }
  // Comparing ids, not just finding the name, rules out another declaration of that name. It is
  // enough that the module's own names or the imports of the file lead to this one.
  bool isOwn = place.context.modules[place.module].names.valueOr(row.name, {}) == id;
  bool isImported = place.context.fileNames[place.file].importedNames.valueOr(row.name, {}) == id;
  if (!isOwn && !isImported) return {};
  return row.name.string();
}

// Builds the text from the inside out. One part that cannot be written makes the whole type
// unwritable, however deep it lies: a list of nullable values of an unreachable record gives none,
// not a text with a gap.
TypeText interfaceTypeText(const Place& place, Id<Type> type) {
  if (!type) return {};
  const CompilationContext& context = place.context;
  const Type& row = context.types[type];
  // Passes a missing inner text on, so the cases below need no test of their own.
  auto wrap = [](std::string_view open, const TypeText& inner, std::string_view close) -> TypeText {
    if (!inner) return {};
    return joinTexts(open, *inner, close);
  };
  auto part = [&](Id<Type> inner) { return interfaceTypeText(place, inner); };
  auto declared = [&](Id<Type> inner) {
    return declarationNameText(place, context.types[inner].declaration);
  };
  switch (row.kind) {
    case TypeKind::List: return wrap("[", part(row.first), "]");
    case TypeKind::Map: {
      // The value comes first because its text is part of the closing piece: with key K and value
      // V, the wrap is "[", "K", ": V]".
      TypeText value = part(row.second);
      return value ? wrap("[", part(row.first), joinTexts(": ", *value, "]")) : TypeText();
    }
    case TypeKind::Array: return wrap("[", part(row.first), joinTexts("; ", row.count, "]"));
    case TypeKind::Nullable: return wrap("null(", part(row.first), ")");
    case TypeKind::Outcome: return wrap("outcome(", part(row.first), ")");
    case TypeKind::Channel: return wrap("channel(", part(row.first), ")");
    // Uses the bare declared name, as `part` would put "&" before a reference. The same goes for
    // pools.
    case TypeKind::Weak: return wrap("@", declared(row.first), "");
    case TypeKind::Pool: return wrap("pool(", declared(row.first), ")");
    case TypeKind::Struct:
    case TypeKind::Reference:
    case TypeKind::Interface:
    // These kinds also cover tuples, the any-reference, parallel objects and shared cells, which
    // have a notation of their own and are told apart below, before the plain name is tried.
    case TypeKind::Handle: break;
    case TypeKind::Invalid:
    case TypeKind::Registration:
    case TypeKind::Null:
    case TypeKind::Address: return {};
    case TypeKind::Nothing:
    case TypeKind::Bool:
    case TypeKind::I8:
    case TypeKind::I16:
    case TypeKind::I32:
    case TypeKind::I64:
    case TypeKind::U8:
    case TypeKind::U16:
    case TypeKind::U32:
    case TypeKind::U64:
    case TypeKind::Word:
    case TypeKind::UWord:
    case TypeKind::F32:
    case TypeKind::F64:
    case TypeKind::Char:
    case TypeKind::String: return typeName(context, type);
  }
  if (isTupleType(context, type)) {
    std::string text = "(";
    std::vector<Id<Type>> members = memberTypesOf(context, type);
    for (size_t i = 0; i < members.size(); i++) {
      TypeText member = part(members[i]);
      if (!member) return {};
      text += joinTexts(i > 0 ? ", " : "", *member);
    }
    // A single member gets a trailing comma, "(T,)", to differ from a type in brackets. No members
    // give "()".
    return text + (members.size() == 1 ? ",)" : ")");
  }
  if (isAnyReferenceType(context, type)) return "&Any";
  if (isParallelObjectType(context, type)) {
    return wrap("parallel ", declared(firstMemberType(context, type)), "");
  }
  if (isSharedCellType(context, type)) {
    return wrap("shared(", part(firstMemberType(context, type)), ")");
  }
  return wrap(row.kind == TypeKind::Reference ? "&" : "", declared(type), "");
}

// --- Source files without bodies ---

/// A function whose body stands in the file.
struct FunctionBody {
  // The text of the header's last line is cut at this column.
  SourceLocation colon{};  // behind the header
  // `noLocation` when nothing follows, which makes the body reach to the end of the file.
  SourceLocation next{};   // where the code goes on behind the body
  std::string result;      // to be written behind the header
};

struct InterfaceBuilder {
  const CompilationContext& context;
  // Holds only the functions handed to `describeUnit`. A node that is not in it gets a null
  // function, for which no result is added.
  Map<Id<SyntaxNode>, Id<Function>> functionOfNode{};
  // Steps that fail may already have changed it, so the fallback in `describeUnit` starts it anew.
  uint64_t hash = hashOffsetBasis;
};

/// The defaults of parameters are evaluated where the function is called, and name their own line
/// when they fail.
bool mayFailInDefault(const CompilationContext& context, Id<Function> function) {
  if (!function) return false;
  return std::ranges::any_of(context.functions[function].parameters, [&](Id<Parameter> id) {
    const Parameter& parameter = context.parameters[id];
    // For a parameter that is not required, this node is looked at as the expression of its
    // default.
    if (parameter.isRequired || !parameter.typeNode) return false;
    switch (nodeKind(context, parameter.typeNode)) {
      case NodeKind::BinaryExpr:
      case NodeKind::IndexExpr:
      case NodeKind::ConditionalExpr: return true;
      // A call node can also resolve to something else, which does not count here.
      case NodeKind::CallExpr:
        return nodeResolution(context, parameter.typeNode) == NodeResolution::FunctionCall ||
               nodeResolution(context, parameter.typeNode) == NodeResolution::ConstructorCall;
      default: return false;
    }
  });
}

/// What a header lacks when its body tells the result. None when the type cannot be written.
TypeText missingResult(const Place& place, Id<Function> function, const SyntaxNode& node) {
  // An empty text means that the header is complete as it stands, whereas none means that the unit
  // cannot be given as text. Callers must keep the two apart.
  if (!function || hasNodeFlag(node, NodeFlag::HasResult)) return "";
  Id<Type> type = place.context.functions[function].resultType;
  if (!type || type == nothingType) return "";
  TypeText text = interfaceTypeText(place, type);
  // The body of an announced function stands elsewhere, and with it what the result is.
  if (!text || !node.childB) return {};
  return joinTexts(resultMarker, *text);
}

/// False when the type of a result cannot be written in the file.
bool collectFunctionBodies(InterfaceBuilder& builder, const Place& place, Id<SyntaxNode> item,
                           std::vector<FunctionBody>& bodies) {
  const CompilationContext& context = builder.context;
  // Types nested in the item are searched too, so bodies may arrive out of source order;
  // `addSources` sorts them.
  for (Id<SyntaxNode> child : childList(context.tree, item)) {
    const SyntaxNode& node = context.tree.nodes[child];
    if (node.kind == NodeKind::TypeDecl && !collectFunctionBodies(builder, place, child, bodies)) {
      return false;
    }
    // A module can have several files under one root, and this pass gathers for one of them.
    if (node.kind != NodeKind::FunctionDecl || fileOf(node.location) != place.file) continue;
    Id<Function> function = builder.functionOfNode.valueOr(child, {});
    TypeText result = missingResult(place, function, node);
    if (!result) return false;
    if (!node.childB) continue;
    if (mayFailInDefault(context, function)) {
      builder.hash = hashNumber(builder.hash, uint64_t(lineOf(node.location)));
    }
    SourceLocation next = context.tree.nodes[node.childB].secondLocation;
    bodies.push_back({node.secondLocation, next, std::move(*result)});
  }
  return true;
}

/// Every line keeps its number: the lines of bodies are empty. They do not count for the hash.
std::string declarationText(InterfaceBuilder& builder, const SourceFile& source,
                            const std::vector<FunctionBody>& functions) {
  // The bodies must be sorted and must not overlap, because `next` only moves forward through
  // these lines.
  std::vector<std::string_view> lines = splitText(source.contents, '\n');
  std::string text;
  // The line break goes into the hash so that "ab", "c" and "a", "bc" differ. It is not added to
  // the text here, since the caller decides how many breaks follow.
  auto keep = [&](std::string_view line) {
    text += line;
    builder.hash = hashFnv1a(hashFnv1a(builder.hash, line), "\n");
  };
  size_t next = 0;
  // `next` and `end` count from 0, while locations count from 1, hence the subtractions below.
  auto keepUntil = [&](size_t end) {
    for (; next < end; next++) {
      keep(lines[next]);
      text += '\n';
    }
  };
  for (const FunctionBody& function : functions) {
    // A header over several lines keeps its earlier lines whole; only the line with the colon is
    // cut.
    keepUntil(size_t(lineOf(function.colon)) - 1);
    // With the colon in column 6, the first 5 characters stay and the result goes behind them: "
    // f():" becomes "  f() -> T". The rest of the line goes away with the body.
    keep(joinTexts(lines[next].substr(0, size_t(columnOf(function.colon)) - 1), function.result));
    size_t end = function.next == noLocation ? lines.size() : size_t(lineOf(function.next)) - 1;
    text.append(end - next, '\n');
    next = end;
  }
  keepUntil(lines.size());
  return text;
}

/// Whether the record, where nobody names it, changes nothing for the rest of a program. Whoever
/// implements an interface or has events does.
bool isOnDemand(const CompilationContext& context, const Declaration& row) {
  // A nested record is left out because its text lies within the item of its parent, and a parent
  // with nested ones is left out as well.
  return isRecordKind(row.kind) && row.node && nodeKind(context, row.node) == NodeKind::TypeDecl &&
         !row.parent && row.interfaceNodes.empty() && row.interfaces.empty() &&
         row.events.empty() && row.extensionModules.empty() && row.nested.empty();
}

/// The records of a file that nothing but their name brings into a program, as they stand in the
/// text. A record ends before the next line that begins without a space and is no comment.
std::vector<OnDemandItem> findItemsOnDemand(const CompilationContext& context, Id<Module> module,
                                            Id<SourceFile> file, std::string_view text) {
  const Module& row = context.modules[module];
  // The compiler itself asks for declarations of the library.
  if (context.diagnostics.files[file].path.starts_with(builtinPrefix)) return {};
  // Used to tell whether a line at the margin really starts an item or continues the one before.
  Set<int64_t> firstLines;  // of all items
  for (Id<SyntaxNode> item : childList(context.tree, row.rootNode)) {
    firstLines.add(lineOf(context.tree.nodes[item].location));
  }
  // Keyed by line, which works on the text without bodies only because `declarationText` keeps
  // line numbers.
  Map<int64_t, Id<Declaration>> records;
  for (Id<Declaration> id : row.declarations) {
    const Declaration& declaration = context.declarations[id];
    if (fileOf(declaration.location) == file && isOnDemand(context, declaration)) {
      records.add(lineOf(declaration.location), id);
    }
  }
  std::vector<OnDemandItem> items;
  bool isOpen = false;  // the last item goes on
  uint64_t line = 1;
  for (size_t start = 0; start < text.size(); line++) {
    // The last line may lack a break. `find` then gives the largest value, and without the limit
    // adding 1 would wrap to 0 and the loop would not end. For the text "ab", the limit gives 1 +
    // 1 = 2, its size. The loop condition rules out an empty text.
    size_t end = std::min(text.find('\n', start), text.size() - 1) + 1;
    std::string_view content = text.substr(start, end - start);
    // Blank lines, indented lines and comments fail this test and so stay with the item that is
    // open.
    if (content.find_first_not_of(" \t\r\n") == 0 && content[0] != '#') {
      if (isOpen) {
        items.back().end = start;
        items.back().endLine = line;
        // What begins no item may belong to this one: a bracket, a string, a condition.
        if (!firstLines.contains(int64_t(line))) items.pop_back();
      }
      const Id<Declaration>* record = records.find(int64_t(line));
      isOpen = record != nullptr;
      if (isOpen) {
        std::string_view name = context.declarations[*record].name;
        size_t place = start + content.find(name);
        // The end is the end of the text until a later line at the margin closes the item, so a
        // record that comes last keeps it.
        items.push_back({.start = start,
                         .end = text.size(),
                         .line = line,
                         .endLine = line,
                         .nameStart = place,
                         .nameEnd = place + name.size()});
      }
    }
    start = end;
  }
  return items;
}

/// The files of a unit, each with a module that it belongs to.
std::vector<std::pair<Id<SourceFile>, Id<Module>>> filesOf(const CompilationContext& context,
                                                           const std::vector<Id<Module>>& modules) {
  // The order of modules and their files decides the order of the hash and of the stored sources.
  std::vector<std::pair<Id<SourceFile>, Id<Module>>> files;
  for (Id<Module> module : modules) {
    for (Id<SourceFile> file : context.modules[module].files) files.emplace_back(file, module);
  }
  return files;
}

/// Blocks behind "on" give their record hidden fields, which a text without bodies would lose.
bool hasHiddenFields(const CompilationContext& context, const std::vector<Id<Module>>& modules) {
  return std::ranges::any_of(context.nestedBodies, [&](const NestedBody& body) {
    Id<Module> module = context.declarations[body.declaration].module;
    return body.hiddenMember && std::ranges::find(modules, module) != modules.end();
  });
}

// On false, `unit` may hold some of the sources and the hash is half built; the caller has to
// discard both.
bool addSources(InterfaceBuilder& builder, const std::vector<Id<Module>>& modules,
                UnitInterface& unit) {
  const CompilationContext& context = builder.context;
  if (hasHiddenFields(context, modules)) return false;
  for (auto [file, module] : filesOf(context, modules)) {
    const SourceFile& source = context.diagnostics.files[file];
    builder.hash = hashFnv1a(builder.hash, source.name);
    std::vector<FunctionBody> bodies;
    for (Id<SyntaxNode> item : childList(context.tree, context.modules[module].rootNode)) {
      NodeKind kind = nodeKind(context, item);
      // Items of other kinds stay in the text whole, so a change within them reaches the hash.
      if (kind != NodeKind::TypeDecl && kind != NodeKind::ExtendDecl) continue;
      if (!collectFunctionBodies(builder, {context, module, file}, item, bodies)) return false;
    }
    // `declarationText` goes through the file once from top to bottom and relies on this order.
    std::ranges::sort(bodies, {}, &FunctionBody::colon);
    std::string text = declarationText(builder, source, bodies);
    // The offsets of items refer to the text without bodies, so they are found after it is built
    // and before it is moved away.
    std::vector<OnDemandItem> items = findItemsOnDemand(context, module, file, text);
    unit.sources.push_back({source.path, std::move(text), std::move(items)});
  }
  return true;
}

// --- The core library ---

/// The source text from one place to another.
std::string_view textBetween(const std::vector<std::string_view>& lines, SourceLocation from,
                             SourceLocation to) {
  // The lines are views into one buffer, the contents of the file. That makes the difference of
  // two such pointers a valid length, even when a header spans lines.
  auto at = [&](SourceLocation place) {
    return lines[size_t(lineOf(place)) - 1].data() + columnOf(place) - 1;
  };
  return {at(from), size_t(at(to) - at(from))};
}

/// The line of the location and all that belong to it.
std::string_view wholeItem(const std::vector<std::string_view>& lines, SourceLocation location) {
  auto first = size_t(lineOf(location)) - 1;
  // Lines that begin with a space belong to the item; an empty line ends it.
  size_t last = first;
  while (last + 1 < lines.size() && lines[last + 1].starts_with(' ')) last++;
  return {lines[first].data(), size_t(lines[last].end() - lines[first].begin())};
}

/// All that programs see of the core library, in place of its files: the interfaces, and the
/// functions that generated code or the other modules of the library call.
std::string coreText(const CompilationContext& context, Id<Module> core) {
  // Each file is split once, on its first use, as the declarations of the module can lie in
  // several.
  Map<Id<SourceFile>, std::vector<std::string_view>> lines;
  auto linesAt = [&](SourceLocation location) -> const std::vector<std::string_view>& {
    Id<SourceFile> file = fileOf(location);
    if (!lines.contains(file)) {
      lines.add(file, splitText(context.diagnostics.files[file].contents, '\n'));
    }
    return *lines.find(file);
  };
  std::string text;
  for (Id<Declaration> id : context.modules[core].declarations) {
    const Declaration& row = context.declarations[id];
    bool isRuntime = row.name == runtimeRecord;
    if (row.kind == DeclarationKind::Interface) {
      text += joinTexts(wholeItem(linesAt(row.location), row.location), '\n');
    }
    // Besides interfaces, two records are written. The runtime record is cut down to functions
    // with the runtime prefix; the services record keeps all of its functions.
    if (!isRuntime && row.name != runtimeServicesName) continue;
    text += joinTexts(row.name, ":\n");
    for (Id<Function> function : row.functions) {
      std::string_view name = context.functions[function].name;
      if (isRuntime && !name.starts_with(runtimePrefix)) continue;
      const SyntaxNode& node = context.tree.nodes[context.functions[function].node];
      TypeText result = missingResult({context, core, fileOf(node.location)}, function, node);
      // There is no fallback for the core module, so a type that cannot be written stops the build
      // here.
      check(result.has_value(), "the library writes its types so that all can name them");
      std::string_view header =
          textBetween(linesAt(node.location), node.location, node.secondLocation);
      text += joinTexts("    ", header, *result, '\n');
    }
  }
  return text;
}

}  // namespace

// Expects at least one module. `functions` should be those of the same unit in a stable order, as
// the hash and the stored facts follow it.
UnitInterface describeUnit(const CompilationContext& context,
                           const std::vector<Id<Module>>& modules,
                           const std::vector<Id<Function>>& functions) {
  UnitInterface unit;
  InterfaceBuilder builder{context};
  for (Id<Function> id : functions) {
    if (context.functions[id].node) builder.functionOfNode.add(context.functions[id].node, id);
  }
  Id<Module> first = modules.front();
  if (isCoreModule(context, first) && context.modules[first].name == coreModuleName) {
    const std::string& path = context.diagnostics.files[context.modules[first].file].path;
    // All files of the core module become a single source under the path of its first file.
    unit.sources.push_back({path, coreText(context, first), {}});
  } else if (!addSources(builder, modules, unit)) {
    // Without a text to compare, users of the unit depend on the whole contents of its files, so
    // here a change within a body alters the hash too.
    unit.sources.clear();
    builder.hash = hashOffsetBasis;
    for (auto [file, module] : filesOf(context, modules)) {
      builder.hash = hashFnv1a(builder.hash, context.diagnostics.files[file].name);
      builder.hash = hashNumber(builder.hash, context.records.fileContentHashes.valueOr(file, 0));
    }
  }
  for (Id<Function> id : functions) {
    UnitInterface::FunctionFacts facts{
        .key = {}, .flags = functionFlags(context, id), .accessSummary = {}};
    if (const std::string* summary = context.records.accessSummaryTexts.find(id)) {
      facts.accessSummary = *summary;
    }
    // Nothing is stored for a function without marks, read-only parameters or a summary; its
    // absence says as much.
    if (facts.flags == 0 && facts.accessSummary.empty()) continue;
    facts.key = functionCacheKey(context, id);
    facts.function = id;
    // The key goes in with the flags, so that the same facts on another function give another
    // hash.
    builder.hash = hashNumber(hashFnv1a(builder.hash, facts.key), facts.flags);
    builder.hash = hashFnv1a(builder.hash, facts.accessSummary);
    unit.functions.push_back(std::move(facts));
  }
  unit.hash = builder.hash;
  return unit;
}

// Kept apart from `unit.hash`, whose flags leave this mark out. Takes the keys of the functions
// that run tasks, in stored order; a unit without any gives the starting value.
uint64_t hashOfTasks(const CompilationContext& context, const UnitInterface& unit) {
  uint64_t hash = hashOffsetBasis;
  for (const UnitInterface::FunctionFacts& row : unit.functions) {
    // A row with a function id reads the current mark from the context; one without falls back on
    // its stored flag.
    bool runsTasks =
        row.function ? context.functions[row.function].runsTasks : (row.flags & runsTasksFlag) != 0;
    if (runsTasks) hash = hashFnv1a(hash, row.key);
  }
  return hash;
}

std::string functionCacheKey(const CompilationContext& context, Id<Function> function) {
  const Function& row = context.functions[function];
  return joinTexts(describeDeclaration(context, row.owner), '.', row.name);
}

// For a function that writes its receiver (bit 0), may suspend (bit 4) and has a read-only second
// parameter (bit 17), the result is 1 + 16 + 131072 = 131089.
uint64_t functionFlags(const CompilationContext& context, Id<Function> function) {
  const Function& row = context.functions[function];
  uint64_t flags = 0;
  for (size_t i = 0; i < std::size(keptMarks); i++) flags |= uint64_t(row.*keptMarks[i]) << i;
  // Whether a function runs tasks is left to `hashOfTasks`, so that it does not change the hash of
  // the interface.
  flags &= ~runsTasksFlag;
  for (size_t i = 0; i < std::min(row.parameters.size(), countedParameters); i++) {
    bool isReadOnly = context.parameters[row.parameters[i]].isReadOnly;
    flags |= uint64_t(isReadOnly) << (flagsOfParameters + i);
  }
  return flags;
}

// Overwrites all the marks, also with false. Flags straight from `functionFlags` therefore reset
// `runsTasks`, unless the caller has added that bit.
void restoreFunctionFlags(CompilationContext& context, Id<Function> function, uint64_t flags) {
  Function& row = context.functions[function];
  for (size_t i = 0; i < std::size(keptMarks); i++) row.*keptMarks[i] = (flags >> i & 1) != 0;
  // The limit has to be the one used for writing. Parameters beyond it keep the value they have.
  for (size_t i = 0; i < std::min(row.parameters.size(), countedParameters); i++) {
    context.parameters[row.parameters[i]].isReadOnly = (flags >> (flagsOfParameters + i) & 1) != 0;
  }
}

}  // namespace rung
