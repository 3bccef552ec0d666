#include "iropt/appending_forms.h"

#include <algorithm>
#include <utility>

#include "model/declaration_queries.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr size_t maximumNodes = 300;  // of a function that gets a second form
constexpr size_t maximumCopied = 60;  // of one that stays beside its second form

/// Whether the value of the node can as well be appended piece by piece.
bool isMade(const TextSearch& search, Id<IrNode> id) {
  if (!id) return false;
  const IrNode& node = search.node(id);
  if (node.kind == IrNodeKind::Constant) return bool(node.string);
  if (node.kind == IrNodeKind::Call) return search.forms.contains(Id<IrFunction>{node.target});
  return search.isSum(id) || search.isOperation(id, BuiltinOperation::ToText) ||
         search.isOperation(id, BuiltinOperation::StringFromChar);
}

std::vector<Id<IrNode>> returnsOf(const TextSearch& search) {
  std::vector<Id<IrNode>> returns;
  const IrProgram& program = search.state.program;
  for (Id<IrBlock> block : program.functions[search.state.currentFunction].blocks) {
    const std::vector<Id<IrNode>>& nodes = program.blocks[block].nodes;
    if (!nodes.empty() && program.nodes[nodes.back()].kind == IrNodeKind::Return) {
      returns.push_back(nodes.back());
    }
  }
  return returns;
}

/// The variable of the current function that begins as an empty text, only grows, and is what every
/// way through the function returns.
Id<IrLocal> findGrowingResult(const TextSearch& search, const std::vector<Id<IrNode>>& returns) {
  Id<IrLocal> variable;
  for (Id<IrNode> id : returns) {
    Id<IrLocal> result = search.operand(id, 0);
    Id<IrNode> copy = search.definitionOf(result);
    if (!copy || search.node(copy).kind != IrNodeKind::Copy || !search.isBefore(copy, id) ||
        search.usesOf(result).size() != 1) {
      return {};
    }
    Id<IrLocal> source = search.operand(copy, 0);
    if (variable && variable != source) return {};
    variable = source;
  }
  if (!variable || isParameter(search.state, variable)) return {};
  bool begins = false;
  for (Id<IrNode> id : search.definitionsOf(variable)) {
    const IrNode& node = search.node(id);
    if (node.kind == IrNodeKind::Default) continue;
    if (begins || node.kind != IrNodeKind::Copy || search.state.nodeBlock[id] != 0 ||
        !isEmptyText(search.state, search.operand(id, 0))) {
      return {};
    }
    begins = true;
  }
  size_t copies = 0;
  for (Id<IrNode> use : search.usesOf(variable)) {
    IrNodeKind kind = search.node(use).kind;
    if (kind == IrNodeKind::Copy) copies++;
    bool fits =
        kind == IrNodeKind::Copy || (kind == IrNodeKind::LocalAddress &&
                                     isOnlyAppendedTo(search, search.node(use).destination));
    if (!fits) return {};
  }
  // The first block must not be part of a loop.
  const IrFunction& function = search.state.program.functions[search.state.currentFunction];
  for (int32_t block = 0; block < int32_t(function.blocks.size()); block++) {
    if (std::ranges::count(irSuccessors(search.state.program, function, block), 0) > 0) return {};
  }
  return begins && copies == returns.size() ? variable : Id<IrLocal>{};
}

/// Whether a second form of the function can be made, whatever it returns.
bool canCopyFunction(const TextSearch& search, const IrFunction& function) {
  const IrProgram& program = search.state.program;
  if (function.kind != IrFunctionKind::Ordinary || function.blocks.empty() ||
      function.resultType != stringType || function.maySuspend || function.isNestedBody ||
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

/// Whether the current function returns texts that it makes for that.
bool makesTexts(const TextSearch& search) {
  std::vector<Id<IrNode>> returns = returnsOf(search);
  bool isAnyMade = false;
  for (Id<IrNode> id : returns) {
    Id<IrLocal> result = search.operand(id, 0);
    for (Id<IrNode> definition : search.definitionsOf(result)) {
      const IrNode& node = search.node(definition);
      bool isZero =
          node.kind == IrNodeKind::Default || (node.kind == IrNodeKind::Constant && !node.string);
      if (isZero) return false;
    }
    isAnyMade |= isMade(search, search.definitionOf(result));
  }
  return isAnyMade || findGrowingResult(search, returns);
}

/// Whether the result of the call is appended, joined or returned.
bool isPutTogether(const TextSearch& search, Id<IrNode> call) {
  return std::ranges::any_of(search.usesOf(search.node(call).destination), [&](Id<IrNode> use) {
    return search.isSum(use) || search.isAppend(use) || search.node(use).kind == IrNodeKind::Return;
  });
}

/// Finds the functions whose texts others put together, as far as they can have a second form, and
/// notes who does that.
std::vector<Id<IrFunction>> findWanted(TextSearch& search) {
  const IrProgram& program = search.state.program;
  Set<Id<IrFunction>> wanted;
  for (Id<IrFunction> function : program.functions.ids()) {
    std::vector<Id<IrNode>> calls;
    for (Id<IrBlock> block : program.functions[function].blocks) {
      std::ranges::copy_if(program.blocks[block].nodes, std::back_inserter(calls),
                           [&](Id<IrNode> id) {
                             const IrNode& node = program.nodes[id];
                             return node.kind == IrNodeKind::Call && node.destination &&
                                    program.functions[{node.target}].resultType == stringType;
                           });
    }
    if (calls.empty()) continue;
    openFunction(search, function);
    std::erase_if(calls, [&](Id<IrNode> call) { return !isPutTogether(search, call); });
    for (Id<IrNode> call : calls) wanted.add({program.nodes[call].target});
    if (!calls.empty()) search.callers.push_back(function);
  }
  std::vector<Id<IrFunction>> result;
  for (Id<IrFunction> function : wanted) {
    if (canCopyFunction(search, program.functions[function])) result.push_back(function);
  }
  return result;
}

void declareForm(TextSearch& search, Id<IrFunction> function) {
  IrProgram& program = search.state.program;
  IrFunction row = program.functions[function];
  row.displayName = Text(joinTexts(row.displayName, "_Appended"));
  row.resultType = nothingType;
  row.blocks.clear();
  Id<IrLocal> place{row.parameterCount++};
  row.locals.insert(row.locals.begin() + place.index, {.type = placeType(search)});
  if (!row.ownedParameters.empty()) row.ownedParameters.resize(size_t(row.parameterCount));
  Id<IrFunction> form = program.functions.add(std::move(row));
  search.forms.add(function, {form, place});
}

void declareForms(TextSearch& search) {
  constexpr int maximumRounds = 4;
  std::vector<Id<IrFunction>> left = findWanted(search);
  // A function that only hands on the text of another one comes behind it.
  for (int round = 0; round < maximumRounds; round++) {
    size_t count = left.size();
    std::erase_if(left, [&](Id<IrFunction> function) {
      openFunction(search, function);
      if (!makesTexts(search)) return false;
      declareForm(search, function);
      return true;
    });
    if (left.size() == count) break;
  }
}

/// Copies the nodes of a function into its second form.
struct FormWriter {
  TextSearch& search;
  AppendingForm form{};
  Id<IrLocal> growing{};  // the variable in place of which the caller's text grows
  std::vector<Id<IrNode>>* nodes = nullptr;

  Id<IrLocal> mapped(Id<IrLocal> local) const {
    return local && local >= form.place ? Id<IrLocal>{local.index + 1} : local;
  }
  void add(IrNode node, const std::vector<Id<IrLocal>>& operands) {
    nodes->push_back(search.state.program.nodes.add(node));
    setIrOperands(search.state.program, nodes->back(), operands);
  }
  void copy(Id<IrNode> id) {
    IrProgram& program = search.state.program;
    IrNode node = program.nodes[id];
    std::vector<Id<IrLocal>> operands;
    for (Id<IrLocal> operand : irOperands(program, id)) operands.push_back(mapped(operand));
    node.destination = mapped(node.destination);
    add(node, operands);
    if (const int64_t* location = program.inlineListLoads.find(id)) {
      int64_t known = *location;
      program.inlineListLoads.add(nodes->back(), known);
    }
  }
  void copyReturn(Id<IrNode> id) {
    SourceLocation location = search.node(id).location;
    Id<IrLocal> result = search.operand(id, 0);
    if (!growing) {
      add({.kind = IrNodeKind::Builtin,
           .builtin = BuiltinOperation::StringAppend,
           .location = location},
          {form.place, mapped(result)});
      Id<IrNode> definition = search.definitionOf(result);
      bool isConstant = definition && search.node(definition).kind == IrNodeKind::Constant;
      if (!isConstant) add({.kind = IrNodeKind::Release, .location = location}, {mapped(result)});
    }
    add({.kind = IrNodeKind::Return, .location = location}, {});
  }
  /// The variable that grows has become the caller's text.
  bool copyGrowing(Id<IrNode> id) {
    const IrNode& node = search.node(id);
    if (!growing) return false;
    if (node.destination == growing) return true;
    if (irOperands(search.state.program, id).empty() || search.operand(id, 0) != growing) {
      return false;
    }
    if (node.kind == IrNodeKind::LocalAddress) {
      add({.kind = IrNodeKind::Copy,
           .destination = mapped(node.destination),
           .location = node.location},
          {form.place});
    }
    return true;
  }
};

void writeForm(TextSearch& search, Id<IrFunction> function, AppendingForm form) {
  IrProgram& program = search.state.program;
  openFunction(search, function);
  FormWriter writer{search, form, findGrowingResult(search, returnsOf(search))};
  for (Id<IrBlock> block : program.functions[function].blocks) {
    std::vector<Id<IrNode>> nodes;
    writer.nodes = &nodes;
    for (Id<IrNode> id : program.blocks[block].nodes) {
      if (writer.copyGrowing(id)) continue;
      if (program.nodes[id].kind == IrNodeKind::Return) {
        writer.copyReturn(id);
      } else {
        writer.copy(id);
      }
    }
    int32_t position = newIrBlock(program, form.function);
    irBlockNodes(program, form.function, position) = std::move(nodes);
  }
}

size_t countNodes(const IrProgram& program, Id<IrFunction> function) {
  size_t count = 0;
  for (Id<IrBlock> block : program.functions[function].blocks) {
    count += program.blocks[block].nodes.size();
  }
  return count;
}

/// The second forms that are called, other than by those that nobody calls.
Set<Id<IrFunction>> findUsedForms(const TextSearch& search) {
  const IrProgram& program = search.state.program;
  Set<Id<IrFunction>> forms;
  for (const auto& form : search.forms) forms.add(form.value.function);
  Set<Id<IrFunction>> used;
  std::vector<Id<IrFunction>> work = search.callers;
  while (!work.empty()) {
    Id<IrFunction> caller = work.back();
    work.pop_back();
    for (Id<IrBlock> block : program.functions[caller].blocks) {
      for (Id<IrNode> id : program.blocks[block].nodes) {
        Id<IrFunction> callee{search.node(id).target};
        bool isForm = search.node(id).kind == IrNodeKind::Call && forms.contains(callee);
        if (isForm && used.add(callee)) work.push_back(callee);
      }
    }
  }
  return used;
}

bool callsItself(const IrProgram& program, Id<IrFunction> function) {
  return std::ranges::any_of(program.functions[function].blocks, [&](Id<IrBlock> block) {
    return std::ranges::any_of(program.blocks[block].nodes, [&](Id<IrNode> id) {
      const IrNode& node = program.nodes[id];
      return node.kind == IrNodeKind::Call && node.target == function.index;
    });
  });
}

/// The functions that others call in loops, and some more: whatever stands between a block and one
/// before it that it leads to counts as a loop.
Set<Id<IrFunction>> findRepeated(const IrProgram& program) {
  Set<Id<IrFunction>> repeated;
  for (Id<IrFunction> caller : program.functions.ids()) {
    const IrFunction& function = program.functions[caller];
    auto loopStart = int32_t(function.blocks.size());
    for (int32_t position = loopStart; position-- > 0;) {
      for (int32_t next : irSuccessors(program, function, position)) {
        if (next <= position) loopStart = std::min(loopStart, next);
      }
      if (loopStart > position) continue;
      for (Id<IrNode> id : program.blocks[function.blocks[size_t(position)]].nodes) {
        const IrNode& node = program.nodes[id];
        if (node.kind == IrNodeKind::Call && node.target != caller.index)
          repeated.add({node.target});
      }
    }
  }
  return repeated;
}

/// Lets the function return what its second form appends to an empty text, as a copy: texts that
/// are kept have no room to grow.
void callForm(IrProgram& program, Id<IrFunction> function, AppendingForm form, Id<Type> placeType) {
  IrFunction& row = program.functions[function];
  SourceLocation location = row.location;
  row.blocks.clear();
  row.locals.resize(size_t(row.parameterCount));
  std::vector<Id<IrLocal>> operands;
  for (int32_t i = 0; i < row.parameterCount; i++) operands.push_back({i});
  int32_t block = newIrBlock(program, function);
  auto add = [&](IrNode node, const std::vector<Id<IrLocal>>& nodeOperands) {
    node.location = location;
    Id<IrNode> id = program.nodes.add(node);
    setIrOperands(program, id, nodeOperands);
    irBlockNodes(program, function, block).push_back(id);
  };
  Id<IrLocal> empty = addIrLocal(program, function, stringType, {});
  Id<IrLocal> text = addIrLocal(program, function, stringType, {});
  Id<IrLocal> place = addIrLocal(program, function, placeType, {});
  add({.kind = IrNodeKind::Constant,
       .destination = empty,
       .type = stringType,
       .string = internIrString(program, Text())},
      {});
  add({.kind = IrNodeKind::Copy, .destination = text}, {empty});
  add({.kind = IrNodeKind::LocalAddress, .destination = place}, {text});
  operands.push_back(place);
  add({.kind = IrNodeKind::Call, .target = form.function.index, .type = nothingType}, operands);
  Id<IrLocal> result = addIrLocal(program, function, stringType, {});
  add({.kind = IrNodeKind::Builtin,
       .builtin = BuiltinOperation::StringConcat,
       .destination = result,
       .type = stringType},
      {text, empty});
  add({.kind = IrNodeKind::Release}, {text});
  add({.kind = IrNodeKind::Return}, {result});
}

}  // namespace

void makeAppendingForms(TextSearch& search) {
  declareForms(search);
  for (const auto& form : search.forms) writeForm(search, form.key, form.value);
}

void shareLongBodies(TextSearch& search) {
  IrProgram& program = search.state.program;
  Set<Id<IrFunction>> used = findUsedForms(search);
  Set<Id<IrFunction>> repeated = findRepeated(program);
  for (const auto& form : search.forms) {
    Id<IrFunction> second = form.value.function;
    // Where the second one calls itself, one text more counts for little.
    bool isSeldom = !repeated.contains(form.key) || callsItself(program, second);
    if (used.contains(second) && isSeldom && countNodes(program, form.key) > maximumCopied) {
      callForm(program, form.key, form.value, placeType(search));
    }
  }
}

}  // namespace rung
