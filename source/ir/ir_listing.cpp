/*
 * Turns the IR of a program into readable text without changing it. printIr writes the tables
 * first, that is records, interfaces, implementations and foreign functions, and then each
 * function through printIrFunction, which in turn calls printIrNode for every instruction. Locals
 * are written by localText everywhere, so an operand can be matched with its declaration by
 * number. Everything is printed in the order of the rows.
 */
#include "ir/ir_listing.h"

#include "model/type_queries.h"
#include "support/float_text.h"
#include "support/kind_table.h"
#include "support/utf8.h"

namespace rung {
namespace {

constexpr KindTable<IrNodeKind, std::string_view> nodeMnemonics({
    {IrNodeKind::Constant, "const"},
    {IrNodeKind::Copy, "copy"},
    {IrNodeKind::CopyRetain, "copy_retain"},
    {IrNodeKind::Retain, "retain"},
    {IrNodeKind::Release, "release"},
    {IrNodeKind::Default, "default"},
    {IrNodeKind::Binary, "binary"},
    {IrNodeKind::Unary, "unary"},
    {IrNodeKind::Compare, "compare"},
    {IrNodeKind::Convert, "convert"},
    {IrNodeKind::LocalAddress, "local_address"},
    {IrNodeKind::FieldAddress, "field_address"},
    {IrNodeKind::ElementAddress, "element_address"},
    {IrNodeKind::Load, "load"},
    {IrNodeKind::Store, "store"},
    {IrNodeKind::Field, "field"},
    {IrNodeKind::Allocate, "allocate"},
    {IrNodeKind::Free, "free"},
    {IrNodeKind::Call, "call"},
    {IrNodeKind::CallSlot, "call_slot"},
    {IrNodeKind::CallForeign, "call_foreign"},
    {IrNodeKind::Builtin, "builtin"},
    {IrNodeKind::ToInterface, "to_interface"},
    {IrNodeKind::Cast, "cast"},
    {IrNodeKind::Same, "same"},
    {IrNodeKind::Wrap, "wrap"},
    {IrNodeKind::HasValue, "has_value"},
    {IrNodeKind::Payload, "payload"},
    {IrNodeKind::Fail, "fail"},
    {IrNodeKind::Unused, "unused"},
    {IrNodeKind::Jump, "jump"},
    {IrNodeKind::Branch, "branch"},
    {IrNodeKind::Return, "return"},
    {IrNodeKind::Unreachable, "unreachable"},
    {IrNodeKind::FunctionReference, "function"},
    {IrNodeKind::CallValue, "call_value"},
});

// Written after the mnemonic with a colon, as in `binary:add` or `compare:lt`.
constexpr KindTable<IrOperator, std::string_view> operatorTexts({
    {IrOperator::Add, "add"},
    {IrOperator::Subtract, "sub"},
    {IrOperator::Multiply, "mul"},
    {IrOperator::Divide, "div"},
    {IrOperator::FloorDivide, "floor_div"},
    {IrOperator::Remainder, "rem"},
    {IrOperator::Power, "pow"},
    {IrOperator::And, "and"},
    {IrOperator::Or, "or"},
    {IrOperator::ExclusiveOr, "xor"},
    {IrOperator::ShiftLeft, "shl"},
    {IrOperator::ShiftRight, "shr"},
    {IrOperator::Negate, "neg"},
    {IrOperator::Not, "not"},
    {IrOperator::Complement, "complement"},
    {IrOperator::Equal, "eq"},
    {IrOperator::NotEqual, "ne"},
    {IrOperator::Less, "lt"},
    {IrOperator::LessOrEqual, "le"},
    {IrOperator::Greater, "gt"},
    {IrOperator::GreaterOrEqual, "ge"},
});

constexpr KindTable<IrRecordClass, std::string_view> recordWords({
    {IrRecordClass::Value, "value"},
    {IrRecordClass::Reference, "reference"},
    {IrRecordClass::Other, "struct"},
});
constexpr KindTable<IrFunctionKind, std::string_view> functionWords({
    {IrFunctionKind::Ordinary, "func"},
    {IrFunctionKind::Constructor, "constructor"},
    {IrFunctionKind::Destroy, "destroy"},
    {IrFunctionKind::Export, "export"},
});

// Counts decoded characters, not bytes, so a cut never splits a character of several bytes.
constexpr size_t longestString = 60;

// The number comes first because names may be missing or occur twice: local 3 named `total` gives
// `%3:total`, and without a name just `%3`. The index must be one of this function's locals.
std::string localText(const IrProgram& program, Id<IrFunction> function, Id<IrLocal> local) {
  Text name = program.functions[function].locals[size_t(local.index)].name;
  std::string text = joinTexts('%', local.index);
  if (!name.empty()) appendText(text, joinTexts(':', name));
  return text;
}

std::string stringText(std::string_view value) {
  std::string text = "\"";
  size_t characters = 0;
  for (size_t at = 0; at < value.size(); characters++) {
    // Tested only while text is left, so 60 characters are printed whole and 61 give the first 60
    // and three dots. An escaped character counts once, though it takes two places in the output.
    if (characters == longestString) return text + "...\"";
    DecodedCharacter decoded = decodeCharacter(value, at);
    at += size_t(decoded.length);
    // A raw line break would split the instruction over two lines of the listing, and a raw quote
    // would look like the end of the string.
    if (decoded.character == '\n') {
      text += "\\n";
    } else if (decoded.character == '"') {
      text += "\\\"";
    } else {
      appendCharacter(text, decoded.character);
    }
  }
  return text + '"';
}

std::string constantText(const CompilationContext& context, const IrProgram& program,
                         const IrNode& node) {
  // Has to come first: a zero constant can be of any type, also of one for which none of the
  // branches below has a fitting value.
  if (node.isZero) return "zero";
  TypeKind kind = typeKindOf(context, node.type);
  if (kind == TypeKind::String) return stringText(program.strings[node.string].text);
  if (isFloatType(context, node.type)) return floatText(node.real);
  // The integer is held as signed. Without the cast the largest U64 would be printed as -1 instead
  // of 18446744073709551615.
  if (kind == TypeKind::U64 || kind == TypeKind::UWord) {
    return std::to_string(uint64_t(node.integer));
  }
  if (kind == TypeKind::Bool) return node.integer != 0 ? "true" : "false";
  return std::to_string(node.integer);
}

// Writes what belongs between the mnemonic and the operands. Kinds without a case add nothing, so
// a new kind that carries more than operands needs a case here to show it.
void appendDetails(std::string& text, const CompilationContext& context, const IrProgram& program,
                   const IrNode& node) {
  switch (node.kind) {
    case IrNodeKind::Constant:
    case IrNodeKind::Convert:
    case IrNodeKind::Allocate:
    case IrNodeKind::ToInterface:
    case IrNodeKind::Cast: appendText(text, joinTexts(' ', typeName(context, node.type))); break;
    case IrNodeKind::Binary:
    case IrNodeKind::Unary:
    case IrNodeKind::Compare:
      appendText(text, joinTexts(':', operatorTexts[node.operation]));
      break;
    case IrNodeKind::Copy:
      if (takesFromPlace(node)) text += " taken";
      break;
    // `target` means something different for each kind: a field number here, a function row for
    // calls, a slot for CallSlot and a declared function for CallForeign.
    case IrNodeKind::FieldAddress:
    case IrNodeKind::Field: appendText(text, joinTexts(" .", node.target)); break;
    case IrNodeKind::Call:
    case IrNodeKind::FunctionReference:
      appendText(text, joinTexts(' ', program.functions[{node.target}].name));
      break;
    // The number can be looked up in the interface's line at the top of the listing, where slots
    // are written in the same way.
    case IrNodeKind::CallSlot: appendText(text, joinTexts(" #", node.target)); break;
    case IrNodeKind::CallForeign:
      appendText(text, joinTexts(' ', program.declaredFunctions[{node.target}].externalName));
      break;
    case IrNodeKind::Builtin:
      appendText(text, joinTexts(' ', operationFacts(node.builtin).text));
      // `integer` is a flag here whose meaning depends on the operation, so it is read as
      // "borrowed" only if the operation has a loan, and as "owned" only for TaskStart.
      if (operationFacts(node.builtin).loan != OperationLoan::None && node.integer == 1) {
        text += " borrowed";
      }
      if (node.builtin == BuiltinOperation::TaskStart && node.integer == 1) text += " owned";
      break;
    default: break;
  }
  // The switch has already written the type, so a constant shows its type and then its value.
  if (node.kind == IrNodeKind::Constant) {
    appendText(text, joinTexts(' ', constantText(context, program, node)));
  }
}

// Gives an empty text if there is no line, no file, or a file index past the end of the list, so
// nodes without a source position can be printed as well. Otherwise it gives, for example, `  ;
// name:12:5`.
std::string locationText(const CompilationContext& context, SourceLocation location) {
  Id<SourceFile> file = fileOf(location);
  if (lineOf(location) == 0 || !file || file.index >= context.diagnostics.files.size()) return {};
  return joinTexts("  ; ", context.diagnostics.files[file].name, ':', lineOf(location), ':',
                   columnOf(location));
}

}  // namespace

// Gives one full line with its line break. An addition may read `%2 = binary:add %0, %1`, indented
// by four spaces and followed by its location.
std::string printIrNode(const CompilationContext& context, const IrProgram& program,
                        Id<IrFunction> function, Id<IrNode> id) {
  const IrNode& node = program.nodes[id];
  std::string text = "    ";
  if (node.destination) {
    appendText(text, joinTexts(localText(program, function, node.destination), " = "));
  }
  appendText(text, nodeMnemonics[node.kind]);
  appendDetails(text, context, program, node);
  // The first operand follows a space and later ones a comma, so a node without operands leaves no
  // trailing separator.
  std::string_view separator = " ";
  for (Id<IrLocal> operand : irOperands(program, id)) {
    appendText(text, joinTexts(separator, localText(program, function, operand)));
    separator = ", ";
  }
  if (node.kind == IrNodeKind::Jump) appendText(text, joinTexts(" b", node.thenBlock));
  // The condition has been printed as an operand by now, which makes the line read `branch %1 ? b2
  // : b3`.
  if (node.kind == IrNodeKind::Branch) {
    appendText(text, joinTexts(" ? b", node.thenBlock, " : b", node.elseBlock));
  }
  return text + locationText(context, node.location) + '\n';
}

std::string printIrFunction(const CompilationContext& context, const IrProgram& program,
                            Id<IrFunction> id) {
  const IrFunction& function = program.functions[id];
  std::string text = joinTexts(functionWords[function.kind], ' ', function.name, '(');
  int32_t position = 0;
  for (const IrLocal& local : function.locals) {
    // The first parameterCount locals are the parameters. `position` keeps its value for the loop
    // below, which goes on with the rest: of three locals with two parameters, %0 and %1 stand in
    // the parentheses and %2 under "locals".
    if (position == function.parameterCount) break;
    appendText(text, joinTexts(position == 0 ? "" : ", ", localText(program, id, {position}), ": ",
                               typeName(context, local.type),
                               isOwnedParameter(function, size_t(position)) ? " owned" : ""));
    position++;
  }
  appendText(text, joinTexts(") -> ", typeName(context, function.resultType), "\n  locals\n"));
  for (; position < int32_t(function.locals.size()); position++) {
    appendText(text, joinTexts("    ", localText(program, id, {position}), ": ",
                               typeName(context, function.locals[size_t(position)].type),
                               function.locals[size_t(position)].isView ? " view" : "", '\n'));
  }
  // Labels are positions within this function and start again at b0 in each one; they aren't the
  // program-wide ids of the blocks.
  int32_t block = 0;
  for (Id<IrBlock> nodes : function.blocks) {
    appendText(text, joinTexts('b', block++, ":\n"));
    for (Id<IrNode> node : program.blocks[nodes].nodes) {
      text += printIrNode(context, program, id, node);
    }
  }
  return text + '\n';
}

std::string printIr(const CompilationContext& context, const IrProgram& program) {
  std::string text = "mid-level IR\n";
  for (const IrRecord& record : program.records) {
    appendText(text, joinTexts(recordWords[record.recordClass], ' ', record.name, " {"));
    // Empty before the first member and a comma after it, which gives `{ a: T, b: T }`; a record
    // without members gives `{ }`.
    std::string_view separator;
    for (Id<Member> id : context.declarations[record.declaration].members) {
      const Member& member = context.members[id];
      appendText(text,
                 joinTexts(separator, ' ', member.name, ": ", typeName(context, member.type)));
      separator = ",";
    }
    text += " }\n";
  }
  for (const IrInterface& interface : program.interfaces) {
    appendText(text, joinTexts("interface ", interface.name, " {"));
    // The slot number is the position in `slots`, counted from 0.
    int slot = 0;
    for (Id<Function> function : interface.slots) {
      appendText(
          text, joinTexts(slot == 0 ? "" : ",", " #", slot, ' ', context.functions[function].name));
      slot++;
    }
    text += " }\n";
  }
  for (const IrImplementation& row : program.implementations) {
    std::string_view name;
    // A row may have no interface. Its name then stays empty and the line ends after "as".
    if (row.interface) name = program.interfaces[row.interface].name;
    appendText(text, joinTexts("table ", typeName(context, row.type), " as ", name, '\n'));
  }
  for (const DeclaredFunction& function : program.declaredFunctions) {
    appendText(text, joinTexts("foreign ", function.name, " = ", function.externalName, " from ",
                               program.libraries[function.library].library, '\n'));
  }
  text += '\n';
  for (Id<IrFunction> function : program.functions.ids()) {
    text += printIrFunction(context, program, function);
  }
  return text;
}

}  // namespace rung
