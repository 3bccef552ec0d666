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

// An operation has the name of the run-time function behind it; those that need none have a number.
constexpr std::string_view operationTexts[] = {
    "print_string",
    "string_from_int",
    "string_join_parts",
    "string_concat",
    "string_append",
    "op5",
    "string_at",
    "string_decode",
    "string_contains",
    "string_contains_char",
    "string_chars",
    "string_split",
    "string_bytes",
    "string_find",
    "string_slice",
    "string_trim",
    "string_to_upper",
    "string_to_lower",
    "string_insert",
    "string_replace",
    "string_truncate",
    "string_clear",
    "string_starts_with",
    "string_ends_with",
    "string_parse_int",
    "string_parse_float",
    "string_join",
    "string_from_char",
    "char_from_string",
    "char_from_int",
    "list_new",
    "op31",
    "list_push1",
    "list_pop",
    "list_insert",
    "list_remove_at",
    "list_get",
    "list_clear",
    "list_sort",
    "list_reverse",
    "list_contains",
    "list_extreme",
    "list_extreme",
    "map_new",
    "op44",
    "map_set_word",
    "map_get_word",
    "map_remove",
    "map_has_word",
    "map_keys",
    "map_values",
    "map_clear",
    "op52",
    "map_entry_used",
    "map_entry_key",
    "map_entry_value",
    "array_fill",
    "array_contains",
    "op58",
    "array_extreme",
    "array_extreme",
    "op61",
    "op62",
    "op63",
    "op64",
    "string_empty",
    "op66",
    "fail",
    "exit",
    "op69",
    "op70",
    "string_append_int",
    "list_copy",
    "map_copy",
    "channel_new",
    "op75",
    "channel_send",
    "channel_try_receive",
    "channel_receive",
    "sleep",
    "task_start",
    "task_yield",
    "library_symbol",
    "string_utf16",
    "string_from_utf8",
    "op85",
    "op86",
    "op87",
    "handle_is",
    "handle_is_value",
    "handle_equals",
    "pool_new",
    "op92",
    "pool_remove",
    "pool_next",
    "list_init_inline",
    "list_drop_inline",
    "map_entry",
    "task_exiting",
    "task_cancel",
    "task_poll",
    "op101",
    "loop_open",
    "loop_close",
    "loop_chunk_count",
    "loop_chunk",
    "loop_end_chunk",
    "loop_check_groups",
    "loop_group",
    "loop_end_group",
    "loop_range_count",
    "list_new",
    "loop_frame_new",
    "op113",
    "op114",
    "loop_run",
    "list_element_address",
    "task_call",
    "task_new_identifier",
    "task_release_object",
};
static_assert(std::size(operationTexts) == size_t(BuiltinOperation::Last) + 1);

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

constexpr size_t longestString = 60;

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
    if (characters == longestString) return text + "...\"";
    DecodedCharacter decoded = decodeCharacter(value, at);
    at += size_t(decoded.length);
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
  if (node.isZero) return "zero";
  TypeKind kind = typeKindOf(context, node.type);
  if (kind == TypeKind::String) return stringText(program.strings[node.string].text);
  if (isFloatType(context, node.type)) return floatText(node.real);
  if (kind == TypeKind::U64 || kind == TypeKind::UWord) {
    return std::to_string(uint64_t(node.integer));
  }
  if (kind == TypeKind::Bool) return node.integer != 0 ? "true" : "false";
  return std::to_string(node.integer);
}

bool hasBorrowedFlag(const IrNode& node) {
  switch (node.builtin) {
    case BuiltinOperation::ListGet:
    case BuiltinOperation::MapSet:
    case BuiltinOperation::MapGet:
    case BuiltinOperation::WeakToReference:
    case BuiltinOperation::MapEntry: return node.integer == 1;
    default: return false;
  }
}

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
    case IrNodeKind::FieldAddress:
    case IrNodeKind::Field: appendText(text, joinTexts(" .", node.target)); break;
    case IrNodeKind::Call:
    case IrNodeKind::FunctionReference:
      appendText(text, joinTexts(' ', program.functions[{node.target}].name));
      break;
    case IrNodeKind::CallSlot: appendText(text, joinTexts(" #", node.target)); break;
    case IrNodeKind::CallForeign:
      appendText(text, joinTexts(' ', program.declaredFunctions[{node.target}].externalName));
      break;
    case IrNodeKind::Builtin:
      appendText(text, joinTexts(' ', operationTexts[size_t(node.builtin)]));
      if (hasBorrowedFlag(node)) text += " borrowed";
      if (node.builtin == BuiltinOperation::TaskStart && node.integer == 1) text += " owned";
      break;
    default: break;
  }
  if (node.kind == IrNodeKind::Constant) {
    appendText(text, joinTexts(' ', constantText(context, program, node)));
  }
}

std::string locationText(const CompilationContext& context, SourceLocation location) {
  Id<SourceFile> file = fileOf(location);
  if (lineOf(location) == 0 || !file || file.index >= context.diagnostics.files.size()) return {};
  return joinTexts("  ; ", context.diagnostics.files[file].name, ':', lineOf(location), ':',
                   columnOf(location));
}

}  // namespace

std::string printIrNode(const CompilationContext& context, const IrProgram& program,
                        Id<IrFunction> function, Id<IrNode> id) {
  const IrNode& node = program.nodes[id];
  std::string text = "    ";
  if (node.destination) {
    appendText(text, joinTexts(localText(program, function, node.destination), " = "));
  }
  appendText(text, nodeMnemonics[node.kind]);
  appendDetails(text, context, program, node);
  std::string_view separator = " ";
  for (Id<IrLocal> operand : irOperands(program, id)) {
    appendText(text, joinTexts(separator, localText(program, function, operand)));
    separator = ", ";
  }
  if (node.kind == IrNodeKind::Jump) appendText(text, joinTexts(" b", node.thenBlock));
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
    if (position == function.parameterCount) break;
    appendText(text, joinTexts(position == 0 ? "" : ", ", localText(program, id, {position}), ": ",
                               typeName(context, local.type)));
    position++;
  }
  appendText(text, joinTexts(") -> ", typeName(context, function.resultType), "\n  locals\n"));
  for (; position < int32_t(function.locals.size()); position++) {
    appendText(text, joinTexts("    ", localText(program, id, {position}), ": ",
                               typeName(context, function.locals[size_t(position)].type), '\n'));
  }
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
