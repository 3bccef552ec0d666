#include "iropt/text_rests.h"

#include <algorithm>
#include <optional>

#include "iropt/node_changes.h"
#include "iropt/text_search.h"
#include "model/builtins.h"
#include "model/declaration_queries.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr size_t maximumNodes = 600;  // of a function that gets a second form
constexpr int maximumCopies = 4;      // from one local to the next

/// A parameter that takes a text.
struct TextParameter {
  Id<IrFunction> function{};
  int32_t position = 0;
};

/// The form of a function that takes the rests of texts: behind the other parameters one for each
/// text that tells where the rest begins.
struct RestForm {
  Id<IrFunction> function{};
  std::vector<int32_t> texts{};  // positions of the parameters, in this order
};

/// Which functions can work on rests of the texts that they are given.
struct RestSearch {
  TextSearch text;
  Map<int64_t, std::vector<TextParameter>> readers{};  // by parameter: who gets the text from there
  Map<Id<IrFunction>, RestForm> forms{};
  // About the open function.
  std::vector<Id<IrLocal>> cut{};  // variables that lose letters in front
  Set<Id<IrNode>> cuts{};          // the nodes that take them
  Set<Id<IrNode>> rests{};         // that give the end of a text: `text.slice(2, length(text))`

  static int64_t keyOf(TextParameter parameter) {
    return int64_t(parameter.function.index) << 16 | parameter.position;
  }
  bool takesRest(TextParameter parameter) const { return readers.contains(keyOf(parameter)); }
  bool isCut(Id<IrLocal> local) const { return std::ranges::count(cut, local) > 0; }
  bool isText(Id<IrLocal> local) const { return currentLocalType(text.state, local) == stringType; }
};

/// The variable whose address the local is.
Id<IrLocal> variableAt(const TextSearch& search, Id<IrLocal> address) {
  Id<IrNode> definition = search.definitionOf(address);
  return definition && search.node(definition).kind == IrNodeKind::LocalAddress
             ? search.operand(definition, 0)
             : Id<IrLocal>{};
}

/// The variable whose text the node changes in place.
Id<IrLocal> changedVariable(const TextSearch& search, Id<IrNode> id) {
  const IrNode& node = search.node(id);
  bool changes = node.kind == IrNodeKind::Builtin &&
                 operationFacts(node.builtin).changes == OperationChange::Place;
  return changes ? variableAt(search, search.operand(id, 0)) : Id<IrLocal>{};
}

/// Whether the text in the variable may become another one from the first node up to the second, in
/// the same block.
bool changesBetween(const TextSearch& search, Id<IrNode> first, Id<IrNode> second,
                    Id<IrLocal> variable) {
  std::span<const Id<IrNode>> nodes = irBlockNodes(
      search.state.program, search.state.currentFunction, search.state.nodeBlock[second]);
  auto start = size_t(search.state.nodePosition[first]);
  nodes = nodes.subspan(start, size_t(search.state.nodePosition[second]) - start);
  return std::ranges::any_of(nodes, [&](Id<IrNode> id) {
    return search.node(id).destination == variable || changedVariable(search, id) == variable;
  });
}

/// Whether the value is the length that the text has where the node stands.
bool isLengthOf(const TextSearch& search, Id<IrLocal> value, Id<IrLocal> text, Id<IrNode> user) {
  Id<IrNode> definition = search.definitionOf(value);
  if (definition && search.node(definition).kind == IrNodeKind::Copy) {
    definition = search.definitionOf(search.operand(definition, 0));
  }
  return definition && search.isOperation(definition, BuiltinOperation::StringLength) &&
         search.operand(definition, 0) == text && search.isBefore(definition, user) &&
         !changesBetween(search, definition, user, text);
}

/// Whether the node leaves the end of a text: `text = text.slice(2, length(text))`.
bool cutsFront(const TextSearch& search, Id<IrNode> id) {
  if (!search.isOperation(id, BuiltinOperation::StringKeepPart)) return false;
  Id<IrLocal> variable = variableAt(search, search.operand(id, 0));
  return variable && isLengthOf(search, search.operand(id, 2), variable, id);
}

/// Whether the node gives the end of a text: `text.slice(2, length(text))`.
bool isRest(const TextSearch& search, Id<IrNode> id) {
  return search.isOperation(id, BuiltinOperation::StringSlice) &&
         isLengthOf(search, search.operand(id, 2), search.operand(id, 0), id);
}

/// Whether the function can come back to its first block.
bool repeatsStart(const IrProgram& program, const IrFunction& function) {
  for (int32_t block = 0; block < int32_t(function.blocks.size()); block++) {
    if (std::ranges::count(irSuccessors(program, function, block), 0) > 0) return true;
  }
  return false;
}

/// Whether the text in a variable that loses letters in front can stay whole: nobody else reaches
/// it through an address.
bool canStayWhole(const TextSearch& search, Id<IrLocal> variable, bool isRepeated) {
  if (isRepeated && isParameter(search.state, variable)) return false;
  return std::ranges::all_of(search.usesOf(variable), [&](Id<IrNode> use) {
    return search.node(use).kind != IrNodeKind::LocalAddress ||
           isOnlyChangedAt(search, search.node(use).destination);
  });
}

/// Opens a function and finds its variables that lose letters in front and can stay whole.
void openForRests(RestSearch& search, Id<IrFunction> function) {
  TextSearch& text = search.text;
  const IrProgram& program = text.state.program;
  search.cut.clear();
  search.cuts = {};
  search.rests = {};
  openFunction(text, function);
  bool isRepeated = repeatsStart(program, program.functions[function]);
  Map<Id<IrLocal>, bool> examined;  // a long function may cut the same text thousands of times
  for (Id<IrBlock> block : program.functions[function].blocks) {
    for (Id<IrNode> id : program.blocks[block].nodes) {
      if (isRest(text, id)) search.rests.add(id);
      if (!cutsFront(text, id)) continue;
      Id<IrLocal> variable = variableAt(text, text.operand(id, 0));
      if (!examined.contains(variable)) {
        examined.add(variable, canStayWhole(text, variable, isRepeated));
        if (examined.valueOr(variable, false)) search.cut.push_back(variable);
      }
      if (examined.valueOr(variable, false)) search.cuts.add(id);
    }
  }
}

/// Whether the value is a text that stands in the program.
bool isConstantText(const TextSearch& search, Id<IrLocal> value) {
  Id<IrNode> definition = search.definitionOf(value);
  return definition && search.node(definition).kind == IrNodeKind::Constant;
}

/// Whether the operation can as well work on the end of its first operand.
bool readsRests(BuiltinOperation operation) {
  switch (operation) {
    case BuiltinOperation::StringLength:
    case BuiltinOperation::StringAt:
    case BuiltinOperation::StringFind:
    case BuiltinOperation::StringSlice:
    case BuiltinOperation::StringStartsWith:
    case BuiltinOperation::StringPartEquals: return true;
    default: return false;
  }
}

/// Whether everything that happens to the text can as well happen to the rest of a longer one. Adds
/// the parameters that get it, for which the same has to hold.
bool canBeRest(const RestSearch& search, Id<IrLocal> value, std::vector<TextParameter>& readers,
               int copies = maximumCopies) {
  const TextSearch& text = search.text;
  if (search.isCut(value)) return true;
  return std::ranges::all_of(text.usesOf(value), [&](Id<IrNode> use) {
    const IrNode& node = text.node(use);
    std::span<const Id<IrLocal>> operands = irOperands(text.state.program, use);
    switch (node.kind) {
      case IrNodeKind::Retain:
      case IrNodeKind::Release: return true;
      case IrNodeKind::Copy:
      case IrNodeKind::CopyRetain:
        return search.isCut(node.destination) ||
               (copies > 0 && findSoleDefinition(text.state, node.destination) == use &&
                canBeRest(search, node.destination, readers, copies - 1));
      case IrNodeKind::Compare:
        return (node.operation == IrOperator::Equal || node.operation == IrOperator::NotEqual) &&
               isConstantText(text, operands[operands[0] == value ? 1 : 0]);
      case IrNodeKind::Call:
        for (size_t i = 0; i < operands.size(); i++) {
          if (operands[i] == value) readers.push_back({{node.target}, int32_t(i)});
        }
        return true;
      case IrNodeKind::Builtin:
        return readsRests(node.builtin) && operands[0] == value &&
               std::ranges::count(operands, value) == 1;
      default: return false;
    }
  });
}

/// Whether a second form of the function can be made, whatever its parameters are.
bool canCopyFunction(const TextSearch& search, const IrFunction& function) {
  const IrProgram& program = search.state.program;
  if (function.kind != IrFunctionKind::Ordinary || function.blocks.empty() || function.maySuspend ||
      function.isNestedBody || !function.ownedParameters.empty() ||
      isCoreModule(search.state.context, function.module)) {
    return false;
  }
  size_t count = 0;
  for (Id<IrBlock> block : function.blocks) {
    const std::vector<Id<IrNode>>& nodes = program.blocks[block].nodes;
    count += nodes.size();
    if (count > maximumNodes) return false;
    for (Id<IrNode> id : nodes) {
      const IrNode& node = program.nodes[id];
      if (node.kind == IrNodeKind::Unused) return false;
      if (node.kind != IrNodeKind::Builtin) continue;
      if (operationFacts(node.builtin).keepsCounts || operationFacts(node.builtin).waits) {
        return false;
      }
    }
  }
  return true;
}

/// Finds the parameters for which rests will do.
void findReaders(RestSearch& search) {
  TextSearch& text = search.text;
  const IrProgram& program = text.state.program;
  for (Id<IrFunction> id : program.functions.ids()) {
    const IrFunction& function = program.functions[id];
    auto parameters = std::span(function.locals).first(size_t(function.parameterCount));
    bool hasText = std::ranges::any_of(
        parameters, [](const IrLocal& local) { return local.type == stringType; });
    if (!hasText || !canCopyFunction(text, function)) continue;
    openForRests(search, id);
    for (int32_t i = 0; i < function.parameterCount; i++) {
      std::vector<TextParameter> readers;
      if (search.isText({i}) && canBeRest(search, {i}, readers)) {
        search.readers.add(RestSearch::keyOf({id, i}), readers);
      }
    }
  }
  // What hands a text on to a function that needs it whole needs it, too.
  for (bool hasChanged = true; hasChanged;) {
    std::vector<int64_t> others;
    for (const auto& entry : search.readers) {
      bool isRead = std::ranges::all_of(
          entry.value, [&](TextParameter reader) { return search.takesRest(reader); });
      if (!isRead) others.push_back(entry.key);
    }
    hasChanged = !others.empty();
    for (int64_t key : others) search.readers.remove(key);
  }
}

/// The parameters that get the text in the open function, when a rest will do for all that is done
/// with it.
std::optional<std::vector<TextParameter>> readersOf(const RestSearch& search, Id<IrLocal> value) {
  std::vector<TextParameter> readers;
  bool fits =
      canBeRest(search, value, readers) &&
      std::ranges::all_of(readers, [&](TextParameter reader) { return search.takesRest(reader); });
  return fits ? std::optional(readers) : std::nullopt;
}

/// The parameters that the node gives a rest that needs no text of its own.
std::vector<TextParameter> readersOfRest(const RestSearch& search, Id<IrNode> id) {
  const TextSearch& text = search.text;
  const IrNode& node = text.node(id);
  std::span<const Id<IrLocal>> operands = irOperands(text.state.program, id);
  bool isCopy = (node.kind == IrNodeKind::Copy || node.kind == IrNodeKind::CopyRetain) &&
                search.isCut(operands[0]);
  if (isCopy || search.rests.contains(id)) {
    return readersOf(search, node.destination).value_or(std::vector<TextParameter>{});
  }
  std::vector<TextParameter> readers;
  if (node.kind != IrNodeKind::Call) return readers;
  for (size_t i = 0; i < operands.size(); i++) {
    TextParameter parameter{{node.target}, int32_t(i)};
    if (search.isCut(operands[i]) && search.takesRest(parameter)) readers.push_back(parameter);
  }
  return readers;
}

void declareForm(RestSearch& search, Id<IrFunction> function) {
  IrProgram& program = search.text.state.program;
  IrFunction row = program.functions[function];
  RestForm form;
  for (int32_t i = 0; i < row.parameterCount; i++) {
    if (search.takesRest({function, i})) form.texts.push_back(i);
  }
  row.displayName = Text(joinTexts(row.displayName, "_Rest"));
  row.blocks.clear();
  row.locals.insert(row.locals.begin() + row.parameterCount, form.texts.size(), {.type = intType});
  row.parameterCount += int32_t(form.texts.size());
  form.function = program.functions.add(std::move(row));
  search.forms.add(function, form);
}

void copyBody(RestSearch& search, Id<IrFunction> function, const RestForm& form) {
  IrProgram& program = search.text.state.program;
  int32_t count = program.functions[function].parameterCount;
  auto mapped = [&](Id<IrLocal> local) {
    return local && local.index >= count ? Id<IrLocal>{local.index + int32_t(form.texts.size())}
                                         : local;
  };
  for (Id<IrBlock> block : program.functions[function].blocks) {
    std::vector<Id<IrNode>> nodes;
    for (Id<IrNode> id : program.blocks[block].nodes) {
      IrNode node = program.nodes[id];
      std::vector<Id<IrLocal>> operands;
      for (Id<IrLocal> operand : irOperands(program, id)) operands.push_back(mapped(operand));
      node.destination = mapped(node.destination);
      nodes.push_back(program.nodes.add(node));
      setIrOperands(program, nodes.back(), operands);
      if (program.initialStores.contains(id)) program.initialStores.add(nodes.back());
      if (const int64_t* location = program.inlineListLoads.find(id)) {
        int64_t known = *location;
        program.inlineListLoads.add(nodes.back(), known);
      }
    }
    int32_t position = newIrBlock(program, form.function);
    irBlockNodes(program, form.function, position) = std::move(nodes);
  }
}

/// Makes the second forms of all functions that are given rests.
void makeForms(RestSearch& search) {
  const IrProgram& program = search.text.state.program;
  std::vector<Id<IrFunction>> wanted;
  auto want = [&](Id<IrFunction> function) {
    if (search.forms.contains(function)) return;
    declareForm(search, function);
    wanted.push_back(function);
  };
  for (int32_t i = 0, count = program.functions.size(); i < count; i++) {
    openForRests(search, {i});
    std::vector<TextParameter> readers;
    for (Id<IrBlock> block : program.functions[{i}].blocks) {
      for (Id<IrNode> id : program.blocks[block].nodes) {
        std::ranges::copy(readersOfRest(search, id), std::back_inserter(readers));
      }
    }
    for (TextParameter reader : readers) want(reader.function);
  }
  for (size_t i = 0; i < wanted.size(); i++) {
    RestForm form = *search.forms.find(wanted[i]);
    for (int32_t position : form.texts) {
      for (TextParameter reader : *search.readers.find(RestSearch::keyOf({wanted[i], position}))) {
        want(reader.function);
      }
    }
  }
  for (const auto& form : search.forms) copyBody(search, form.key, form.value);
}

/// Whether a few letters can be compared one by one.
bool isShortPlain(Text text) {
  constexpr size_t maximumLetters = 4;
  return !text.empty() && text.view().size() <= maximumLetters &&
         std::ranges::all_of(text.view(), [](char letter) { return uint8_t(letter) < 0x80; });
}

/// Tells how many letters a text of the open function has at least.
struct LetterCounts {
  static constexpr int64_t largest = 64;
  static constexpr int64_t notReached = INT64_MAX;

  const RestSearch& search;
  Map<Id<IrLocal>, std::vector<int64_t>> known{};  // at the start of each block

  const TextSearch& text() const { return search.text; }
  const IrNode* constantOf(Id<IrLocal> value) const {
    Id<IrNode> definition = text().definitionOf(value);
    if (definition && text().node(definition).kind == IrNodeKind::Copy) {
      definition = text().definitionOf(text().operand(definition, 0));
    }
    bool isConstant = definition && text().node(definition).kind == IrNodeKind::Constant;
    return isConstant ? &text().node(definition) : nullptr;
  }
  /// The number when it is a constant that a text can have as many letters as.
  std::optional<int64_t> smallNumber(Id<IrLocal> value) const {
    const IrNode* constant = constantOf(value);
    bool isSmall = constant != nullptr && constant->integer >= 0 && constant->integer < INT32_MAX;
    return isSmall ? std::optional(constant->integer) : std::nullopt;
  }
  int64_t behind(Id<IrNode> id, Id<IrLocal> value, int64_t count) const {
    const IrNode& node = text().node(id);
    if (search.cuts.contains(id) && changedVariable(text(), id) == value) {
      std::optional<int64_t> lost = smallNumber(text().operand(id, 1));
      return lost ? std::max<int64_t>(count - *lost, 0) : 0;
    }
    if (node.destination == value || changedVariable(text(), id) == value) return 0;
    if (text().isOperation(id, BuiltinOperation::StringAt) && text().operand(id, 0) == value) {
      std::optional<int64_t> index = smallNumber(text().operand(id, 1));
      if (index) return std::max(count, std::min(*index + 1, largest));
    }
    return count;
  }
  /// What the outcome of a test says about the length that it compares.
  int64_t fromComparison(IrOperator operation, int64_t number, bool outcome) const {
    switch (operation) {
      case IrOperator::Equal: return outcome ? number : number == 0;
      case IrOperator::NotEqual: return outcome ? number == 0 : number;
      case IrOperator::Less: return outcome ? 0 : number;
      case IrOperator::LessOrEqual: return outcome ? 0 : number + 1;
      case IrOperator::Greater: return outcome ? number + 1 : 0;
      case IrOperator::GreaterOrEqual: return outcome ? number : 0;
      default: return 0;
    }
  }
  int64_t fromBranch(Id<IrNode> branch, Id<IrLocal> value, bool outcome) const {
    Id<IrNode> test = text().definitionOf(text().operand(branch, 0));
    if (!test || !text().isBefore(test, branch)) return 0;
    const IrNode& node = text().node(test);
    if (node.kind == IrNodeKind::Compare) {
      std::optional<int64_t> number = smallNumber(text().operand(test, 1));
      bool isLength = number && isLengthOf(text(), text().operand(test, 0), value, branch);
      return isLength ? fromComparison(node.operation, *number, outcome) : 0;
    }
    bool starts = outcome && text().isOperation(test, BuiltinOperation::StringStartsWith) &&
                  text().operand(test, 0) == value && !changesBetween(text(), test, branch, value);
    const IrNode* part = starts ? constantOf(text().operand(test, 1)) : nullptr;
    bool isPlain = part != nullptr && part->string &&
                   isShortPlain(text().state.program.strings[part->string].text);
    return isPlain ? int64_t(text().state.program.strings[part->string].text.view().size()) : 0;
  }
  std::span<const Id<IrNode>> nodesOf(int32_t block) const {
    return irBlockNodes(text().state.program, text().state.currentFunction, block);
  }
  /// Follows the text through the function.
  std::vector<int64_t> follow(Id<IrLocal> value) const {
    const IrProgram& program = text().state.program;
    std::vector<int64_t> counts(program.functions[text().state.currentFunction].blocks.size(),
                                notReached);
    std::vector<int32_t> work{0};
    counts[0] = 0;
    auto reach = [&](int32_t block, int64_t count) {
      count = std::min(count, largest);
      if (count >= counts[size_t(block)]) return;
      counts[size_t(block)] = count;
      work.push_back(block);
    };
    while (!work.empty()) {
      int32_t block = work.back();
      work.pop_back();
      int64_t count = counts[size_t(block)];
      std::span<const Id<IrNode>> nodes = nodesOf(block);
      for (Id<IrNode> id : nodes) count = behind(id, value, count);
      const IrNode& last = program.nodes[nodes.back()];
      if (last.kind == IrNodeKind::Jump) reach(last.thenBlock, count);
      if (last.kind != IrNodeKind::Branch) continue;
      reach(last.thenBlock, std::max(count, fromBranch(nodes.back(), value, true)));
      reach(last.elseBlock, std::max(count, fromBranch(nodes.back(), value, false)));
    }
    return counts;
  }
  /// How many letters the text has at least where the node stands.
  int64_t at(Id<IrNode> id, Id<IrLocal> value) {
    if (!known.contains(value)) known.add(value, follow(value));
    int32_t block = text().state.nodeBlock[id];
    int64_t count = (*known.find(value))[size_t(block)];
    if (count == notReached) return 0;
    std::span<const Id<IrNode>> nodes = nodesOf(block);
    for (Id<IrNode> before : nodes.first(size_t(text().state.nodePosition[id]))) {
      count = behind(before, value, count);
    }
    return count;
  }
};

/// Lets the open function count into its texts.
struct RestWriter {
  RestSearch& search;
  Id<IrFunction> function{};
  LetterCounts counts{search};
  Map<Id<IrLocal>, Id<IrLocal>> starts{};  // by text: where the rest begins
  NodeChanges changes{};
  Map<Id<IrNode>, int64_t> letters{};      // by what takes a part: the text has at least so many
  Map<Id<IrNode>, Id<IrLocal>> lengths{};  // by what gives the length: of which rest
  Id<IrLocal> nextStart{};                 // of what the node gives that was written last

  IrProgram& program() const { return search.text.state.program; }
  IrNode& node(Id<IrNode> id) const { return program().nodes[id]; }
  Id<IrLocal> operand(Id<IrNode> id, int position) const {
    return search.text.operand(id, position);
  }
  Id<IrLocal> startOf(Id<IrLocal> text) const { return starts.valueOr(text, {}); }

  Id<IrLocal> add(Id<IrNode> before, IrNode added, const std::vector<Id<IrLocal>>& operands) {
    if (!added.destination && added.type && added.type != nothingType) {
      added.destination = addIrLocal(program(), function, added.type, {});
    }
    insertNode(program(), changes, before, added, operands);
    return added.destination;
  }
  Id<IrLocal> number(Id<IrNode> before, int64_t value) {
    return add(before, {.kind = IrNodeKind::Constant, .type = intType, .integer = value}, {});
  }
  Id<IrLocal> binary(Id<IrNode> before, IrOperator operation, Id<IrLocal> a, Id<IrLocal> b) {
    return add(before, {.kind = IrNodeKind::Binary, .operation = operation, .type = intType},
               {a, b});
  }
  Id<IrLocal> limit(Id<IrNode> before, Builtin which, Id<IrLocal> a, Id<IrLocal> b) {
    return add(before,
               {.kind = IrNodeKind::Builtin,
                .builtin = BuiltinOperation::Math,
                .target = int32_t(which),
                .type = intType},
               {a, b});
  }
  Id<IrLocal> lengthOf(Id<IrNode> before, Id<IrLocal> text) {
    return add(
        before,
        {.kind = IrNodeKind::Builtin, .builtin = BuiltinOperation::StringLength, .type = intType},
        {text});
  }
  void set(Id<IrNode> before, Id<IrLocal> variable, Id<IrLocal> value) {
    add(before, {.kind = IrNodeKind::Copy, .destination = variable}, {value});
  }
  void change(Id<IrNode> id, IrNode row, const std::vector<Id<IrLocal>>& operands) {
    row.destination = node(id).destination;
    row.location = node(id).location;
    node(id) = row;
    setIrOperands(program(), id, operands);
  }
  /// Where a position in the text, which may be a rest, stands in the whole one; the end of that
  /// for those behind it.
  Id<IrLocal> placeOf(Id<IrNode> before, Id<IrLocal> text, Id<IrLocal> position) {
    Id<IrLocal> start = startOf(text);
    std::optional<int64_t> number = counts.smallNumber(position);
    if (number == 0) return start ? start : this->number(before, 0);
    Id<IrLocal> place =
        number && start ? binary(before, IrOperator::Add, start, position) : position;
    if (number && *number <= letters.valueOr(before, 0)) return place;
    Id<IrLocal> length = lengthOf(before, text);
    if (number) return limit(before, Builtin::Min, place, length);
    Id<IrLocal> inside = limit(before, Builtin::Max, position, this->number(before, 0));
    if (!start) return limit(before, Builtin::Min, inside, length);
    Id<IrLocal> left = binary(before, IrOperator::Subtract, length, start);
    return binary(before, IrOperator::Add, start, limit(before, Builtin::Min, inside, left));
  }
  /// Takes the letters off that the variable has lost.
  void settle(Id<IrNode> before, Id<IrLocal> text) {
    Id<Type> type = placeType(search.text);
    Id<IrLocal> place = add(before, {.kind = IrNodeKind::LocalAddress, .type = type}, {text});
    add(before, {.kind = IrNodeKind::Builtin, .builtin = BuiltinOperation::StringKeepPart},
        {place, startOf(text), lengthOf(before, text)});
    set(before, startOf(text), number(before, 0));
  }
  bool readsRest(Id<IrLocal> text) const { return text && starts.contains(text); }
  /// Whether the node can work on the rest of the text that is its operand.
  bool takesRest(Id<IrNode> id, int32_t position) const {
    Id<IrLocal> text = operand(id, position);
    switch (node(id).kind) {
      case IrNodeKind::Retain:
      case IrNodeKind::Release:
      case IrNodeKind::LocalAddress: return true;
      case IrNodeKind::Copy:
      case IrNodeKind::CopyRetain: {
        // The old value of a variable is only kept to be released.
        auto isRelease = [&](Id<IrNode> use) { return node(use).kind == IrNodeKind::Release; };
        return readsRest(node(id).destination) ||
               std::ranges::all_of(search.text.usesOf(node(id).destination), isRelease);
      }
      case IrNodeKind::Compare:
        return (node(id).operation == IrOperator::Equal ||
                node(id).operation == IrOperator::NotEqual) &&
               operand(id, 1 - position) != text && (position == 0 || !readsRest(operand(id, 0)));
      case IrNodeKind::Call: {
        const RestForm* form = search.forms.find(Id<IrFunction>{node(id).target});
        return form != nullptr && std::ranges::count(form->texts, position) > 0;
      }
      case IrNodeKind::Builtin:
        return position == 0 && readsRests(node(id).builtin) &&
               std::ranges::count(irOperands(program(), id), text) == 1;
      default: return false;
    }
  }
  /// The variables that the node needs without the letters that they have lost.
  std::vector<Id<IrLocal>> neededBy(Id<IrNode> id) const {
    std::vector<Id<IrLocal>> needed;
    std::span<const Id<IrLocal>> operands = irOperands(program(), id);
    for (size_t i = 0; i < operands.size(); i++) {
      if (search.isCut(operands[i]) && !takesRest(id, int32_t(i))) needed.push_back(operands[i]);
    }
    Id<IrLocal> changed = changedVariable(search.text, id);
    if (search.isCut(changed) && !search.cuts.contains(id)) needed.push_back(changed);
    return needed;
  }

  Id<IrString> shortText(Id<IrLocal> value) const {
    const IrNode* constant = counts.constantOf(value);
    bool isShort = constant != nullptr && constant->string &&
                   isShortPlain(program().strings[constant->string].text);
    return isShort ? constant->string : Id<IrString>{};
  }
  /// Whether the node compares the length of a rest with a number. The whole length is compared
  /// with where so many letters of the rest end.
  bool compareLength(Id<IrNode> id) {
    Id<IrNode> length = search.text.definitionOf(operand(id, 0));
    std::optional<int64_t> number = counts.smallNumber(operand(id, 1));
    if (!number || !lengths.contains(length)) return false;
    Id<IrLocal> text = *lengths.find(length);
    if (!search.text.isBefore(length, id) || changesBetween(search.text, length, id, text)) {
      return false;
    }
    Id<IrLocal> start = startOf(text);
    Id<IrLocal> end = *number == 0 ? start : binary(id, IrOperator::Add, start, operand(id, 1));
    change(id, node(id), {lengthOf(id, text), end});
    return true;
  }

  void cutFront(Id<IrNode> id, Id<IrLocal> variable) {
    set(id, startOf(variable), placeOf(id, variable, operand(id, 1)));
    changes.removed.add(id);
    Id<IrLocal> address = operand(id, 0);
    if (search.text.usesOf(address).size() == 1) {
      changes.removed.add(search.text.definitionOf(address));
    }
  }
  /// Gives the text and a place in it in place of its end.
  void shareText(Id<IrNode> id) {
    Id<IrLocal> text = operand(id, 0);
    nextStart = placeOf(id, text, operand(id, 1));
    change(id, {.kind = IrNodeKind::CopyRetain}, {text});
  }
  void compare(Id<IrNode> id) {
    int first = readsRest(operand(id, 0)) ? 0 : 1;
    Id<IrLocal> text = operand(id, first);
    Id<IrLocal> other = operand(id, 1 - first);
    IrNode test{.kind = IrNodeKind::Builtin,
                .builtin = BuiltinOperation::StringPartEquals,
                .type = boolType};
    std::vector<Id<IrLocal>> operands{text, startOf(text)};
    if (Id<IrString> known = shortText(other)) {
      test.builtin = BuiltinOperation::StringRestStartsWith;
      test.string = known;
      test.integer = 1;
    } else {
      operands.insert(operands.end(), {lengthOf(id, text), other});
    }
    if (node(id).operation == IrOperator::Equal) return change(id, test, operands);
    Id<IrLocal> isSame = add(id, test, operands);
    change(id, {.kind = IrNodeKind::Unary, .operation = IrOperator::Not, .type = boolType},
           {isSame});
  }
  void readRest(Id<IrNode> id) {
    Id<IrLocal> text = operand(id, 0);
    Id<IrLocal> start = startOf(text);
    IrNode row = node(id);
    switch (row.builtin) {
      case BuiltinOperation::StringLength:
        lengths.add(id, text);
        return change(
            id, {.kind = IrNodeKind::Binary, .operation = IrOperator::Subtract, .type = intType},
            {lengthOf(id, text), start});
      case BuiltinOperation::StringAt: {
        row.builtin = BuiltinOperation::StringRestAt;
        row.integer = counts.smallNumber(operand(id, 1)).has_value();
        return change(id, row, {text, start, operand(id, 1)});
      }
      case BuiltinOperation::StringFind: return change(id, row, {text, operand(id, 1), start});
      case BuiltinOperation::StringSlice: {
        Id<IrLocal> first = placeOf(id, text, operand(id, 1));
        Id<IrLocal> last =
            search.rests.contains(id) ? lengthOf(id, text) : placeOf(id, text, operand(id, 2));
        return change(id, row, {text, first, last});
      }
      case BuiltinOperation::StringStartsWith: {
        Id<IrLocal> part = operand(id, 1);
        row.builtin = BuiltinOperation::StringRestStartsWith;
        row.string = shortText(part);
        if (row.string) return change(id, row, {text, start});
        return change(id, row, {text, start, part});
      }
      case BuiltinOperation::StringPartEquals: {
        Id<IrLocal> first = placeOf(id, text, operand(id, 1));
        return change(id, row, {text, first, placeOf(id, text, operand(id, 2)), operand(id, 3)});
      }
      default: failCheck("reads no rest");
    }
  }
  void callForm(Id<IrNode> id) {
    const RestForm* form = search.forms.find(Id<IrFunction>{node(id).target});
    std::vector<Id<IrLocal>> operands(irOperands(program(), id).begin(),
                                      irOperands(program(), id).end());
    std::vector<Id<IrLocal>> places;
    for (size_t i = 0; i < operands.size(); i++) {
      bool takesRest = form != nullptr && std::ranges::count(form->texts, int32_t(i)) > 0;
      if (takesRest) {
        Id<IrLocal> start = startOf(operands[i]);
        places.push_back(start ? start : number(id, 0));
      }
    }
    if (form == nullptr) return;
    operands.insert(operands.end(), places.begin(), places.end());
    IrNode row = node(id);
    row.target = form->function.index;
    change(id, row, operands);
  }
  void rewrite(Id<IrNode> id) {
    if (node(id).kind == IrNodeKind::Call) return callForm(id);
    if (search.rests.contains(id) && readsRest(node(id).destination)) return shareText(id);
    if (search.cuts.contains(id)) return cutFront(id, changedVariable(search.text, id));
    if (node(id).kind == IrNodeKind::Compare && compareLength(id)) return;
    std::span<const Id<IrLocal>> operands = irOperands(program(), id);
    for (size_t i = 0; i < operands.size(); i++) {
      if (!readsRest(operands[i]) || !takesRest(id, int32_t(i))) continue;
      if (node(id).kind == IrNodeKind::Compare) return compare(id);
      if (node(id).kind == IrNodeKind::Builtin) return readRest(id);
    }
  }
  /// Notes where the new value of a variable begins.
  void noteStart(Id<IrNode> id, Id<IrNode> next) {
    Id<IrLocal> start = startOf(node(id).destination);
    if (!start) return;
    bool isCopy = node(id).kind == IrNodeKind::Copy || node(id).kind == IrNodeKind::CopyRetain;
    Id<IrLocal> from = nextStart ? nextStart : isCopy ? startOf(operand(id, 0)) : Id<IrLocal>{};
    set(next, start, from ? from : number(next, 0));
    nextStart = {};
  }
  void addStart(Id<IrLocal> text) {
    if (!readsRest(text)) starts.add(text, addIrLocal(program(), function, intType, {}));
  }
  /// Finds the texts that can be rests beside the variables: copies, and what is only given to
  /// functions.
  void findRests() {
    for (bool hasChanged = true; hasChanged;) {
      int64_t before = starts.size();
      for (Id<IrBlock> block : program().functions[function].blocks) {
        for (Id<IrNode> id : program().blocks[block].nodes) {
          Id<IrLocal> made = node(id).destination;
          if (!made || readsRest(made) || findSoleDefinition(search.text.state, made) != id) {
            continue;
          }
          bool isCopy =
              (node(id).kind == IrNodeKind::Copy || node(id).kind == IrNodeKind::CopyRetain) &&
              readsRest(operand(id, 0));
          if (!isCopy && !search.rests.contains(id)) continue;
          std::optional<std::vector<TextParameter>> readers = readersOf(search, made);
          if (readers && (isCopy || !readers->empty())) addStart(made);
        }
      }
      hasChanged = starts.size() > before;
    }
  }
  /// Before which nodes the variables lose their letters that others need without them: right where
  /// they have got their values, so that a text is the same while an expression is evaluated.
  std::vector<std::vector<Id<IrLocal>>> findSettled(const std::vector<Id<IrNode>>& nodes) const {
    std::vector<std::vector<Id<IrLocal>>> settled(nodes.size());
    Map<Id<IrLocal>, size_t> since;
    for (size_t i = 0; i < nodes.size(); i++) {
      for (Id<IrLocal> text : neededBy(nodes[i])) {
        std::vector<Id<IrLocal>>& place = settled[since.valueOr(text, 0)];
        if (std::ranges::count(place, text) == 0) place.push_back(text);
      }
      Id<IrLocal> changed = changedVariable(search.text, nodes[i]);
      for (Id<IrLocal> text : {changed, node(nodes[i]).destination}) {
        if (search.isCut(text)) since[text] = i + 1;
      }
    }
    return settled;
  }
  void rewriteBlock(const std::vector<Id<IrNode>>& nodes) {
    std::vector<std::vector<Id<IrLocal>>> settled = findSettled(nodes);
    for (size_t i = 0; i < nodes.size(); i++) {
      for (Id<IrLocal> text : settled[i]) settle(nodes[i], text);
      rewrite(nodes[i]);
      if (i + 1 < nodes.size()) noteStart(nodes[i], nodes[i + 1]);
    }
  }
  void countLetters() {
    for (Id<IrBlock> block : program().functions[function].blocks) {
      for (Id<IrNode> id : program().blocks[block].nodes) {
        Id<IrLocal> text;
        if (search.cuts.contains(id)) text = changedVariable(search.text, id);
        if (search.text.isOperation(id, BuiltinOperation::StringSlice) ||
            search.text.isOperation(id, BuiltinOperation::StringPartEquals)) {
          text = operand(id, 0);
        }
        bool isNeeded =
            readsRest(text) || (search.rests.contains(id) && readsRest(node(id).destination));
        if (isNeeded) letters.add(id, counts.at(id, text));
      }
    }
  }
  void run() {
    std::vector<Id<IrLocal>> fresh;  // parameters that are whole when the function begins
    for (Id<IrLocal> text : search.cut) {
      if (readsRest(text)) continue;
      addStart(text);
      if (isParameter(search.text.state, text)) fresh.push_back(text);
    }
    findRests();
    countLetters();
    const std::vector<Id<IrBlock>> blocks = program().functions[function].blocks;
    Id<IrNode> first = program().blocks[blocks[0]].nodes[0];
    for (Id<IrLocal> text : fresh) set(first, startOf(text), number(first, 0));
    for (Id<IrBlock> block : blocks) {
      rewriteBlock(program().blocks[block].nodes);
    }
    changeNodes(program(), function, changes);
  }
};

/// Whether something can change in the open function.
bool hasRests(const RestSearch& search) {
  const TextSearch& text = search.text;
  const IrProgram& program = text.state.program;
  if (!search.cut.empty()) return true;
  return std::ranges::any_of(
      program.functions[text.state.currentFunction].blocks, [&](Id<IrBlock> block) {
        return std::ranges::any_of(program.blocks[block].nodes, [&](Id<IrNode> id) {
          return text.node(id).kind == IrNodeKind::Call &&
                 search.forms.contains(Id<IrFunction>{text.node(id).target});
        });
      });
}

}  // namespace

void countIntoTexts(ReferenceState& state) {
  const IrProgram& program = state.program;
  RestSearch search{.text = {state}};
  bool takesParts = false;
  for (Id<IrFunction> function : program.functions.ids()) {
    takesParts = takesParts || hasOperation(program, function, BuiltinOperation::StringKeepPart) ||
                 hasOperation(program, function, BuiltinOperation::StringSlice);
  }
  if (!takesParts) return;
  findReaders(search);
  if (!search.readers.empty()) makeForms(search);
  Map<Id<IrFunction>, const RestForm*> ownForms;
  for (const auto& form : search.forms) ownForms.add(form.value.function, &form.value);
  for (Id<IrFunction> function : program.functions.ids()) {
    const RestForm* form = ownForms.valueOr(function, nullptr);
    openForRests(search, function);
    if (form == nullptr && !hasRests(search)) continue;
    RestWriter writer{.search = search, .function = function};
    for (size_t i = 0; form != nullptr && i < form->texts.size(); i++) {
      int32_t start = state.firstLocal - int32_t(form->texts.size() - i);
      writer.starts.add({form->texts[i]}, {start});
    }
    writer.run();
  }
}

}  // namespace rung
