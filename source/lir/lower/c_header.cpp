#include "lir/lower/c_header.h"

#include "lir/lower/type_layout.h"
#include "lir/lower/value_types.h"
#include "model/compilation_context.h"

namespace rung {
namespace {

constexpr std::string_view defaultLibraryName = "library";

struct HeaderState {
  CodegenState& lowering;
  std::string text{};
  Set<Id<Type>> defined{};
};

std::string typeText(const CodegenState& state, Id<Type> type, bool asResult = false) {
  if (!type) return "void";
  const Type& row = state.context.types[type];
  auto declared = [&] {
    return joinTexts(state.program.exportPrefix, state.context.declarations[row.declaration].name);
  };
  switch (row.kind) {
    case TypeKind::Nothing: return "void";
    case TypeKind::Bool: return "bool";
    case TypeKind::I8: return "int8_t";
    case TypeKind::I16: return "int16_t";
    case TypeKind::I32: return "int32_t";
    case TypeKind::I64: return "int64_t";
    case TypeKind::U8: return "uint8_t";
    case TypeKind::U16: return "uint16_t";
    case TypeKind::U32:
    case TypeKind::Char: return "uint32_t";
    case TypeKind::U64: return "uint64_t";
    case TypeKind::F32: return "float";
    case TypeKind::F64: return "double";
    case TypeKind::String: return asResult ? "char *" : "const char *";
    case TypeKind::Reference: return declared() + "*";
    case TypeKind::Struct: return declared();
    default: return "void *";
  }
}

void defineType(HeaderState& header, Id<Type> type);

/// What C would leave free stands there as a member, so that every compiler agrees.
void defineStruct(HeaderState& header, Id<Type> type) {
  CodegenState& state = header.lowering;
  const CompilationContext& context = state.context;
  std::span<const Id<Member>> members =
      context.declarations[context.types[type].declaration].members;
  for (Id<Member> id : members) {
    const Type& member = context.types[context.members[id].type];
    defineType(header, member.kind == TypeKind::Array ? member.first : context.members[id].type);
  }
  TargetAbi abi = targetAbi(state);
  bool isNarrow = abi == TargetAbi::X86Windows || abi == TargetAbi::X86SystemV;
  std::string name = typeText(state, type);
  std::string& text = header.text;
  int64_t end = 0;
  int64_t paddings = 0;
  auto padTo = [&](int64_t offset) {
    if (end < offset) {
      text += joinTexts("    uint8_t padding", paddings++, '[', offset - end, "];\n");
    }
  };
  text += joinTexts("typedef struct ", name, " {\n");
  for (size_t i = 0; i < members.size(); i++) {
    const Member& member = context.members[members[i]];
    const Type& row = context.types[member.type];
    int64_t offset = fieldOffset(state, type, int64_t(i));
    padTo(offset);
    if (row.kind == TypeKind::Array) {
      text +=
          joinTexts("    ", typeText(state, row.first), ' ', member.name, '[', row.count, "];\n");
    } else {
      text += joinTexts("    ", typeText(state, member.type), ' ', member.name, ";\n");
    }
    bool isPointer = row.kind == TypeKind::String || row.kind == TypeKind::Reference;
    end = offset + (isPointer && isNarrow ? 4 : typeSizeOf(state, member.type));
  }
  padTo(typeSizeOf(state, type));
  text += joinTexts("} ", name, ";\n");
}

void defineType(HeaderState& header, Id<Type> type) {
  if (!type) return;
  TypeKind kind = typeKindOf(header.lowering.context, type);
  if (kind != TypeKind::Struct && kind != TypeKind::Reference) return;
  if (!header.defined.add(type)) return;
  if (kind == TypeKind::Struct) {
    defineStruct(header, type);
    return;
  }
  std::string name = typeText(header.lowering, type);
  name.pop_back();  // the pointer
  header.text += joinTexts("typedef struct ", name, ' ', name, ";\n");
}

std::string parameterList(const CodegenState& state, const IrFunction& function) {
  std::string text;
  for (int32_t i = 0; i < function.parameterCount; i++) {
    const IrLocal& parameter = function.locals[size_t(i)];
    if (i > 0) text += ", ";
    text += joinTexts(typeText(state, parameter.type), ' ');
    text += parameter.name.empty() ? joinTexts('p', i) : parameter.name.string();
  }
  return text.empty() ? "void" : text;
}

std::string guardName(Text library) {
  std::string guard = library.empty() ? std::string(defaultLibraryName) : library.string();
  std::string name;
  for (char c : guard) {
    // One character for each character of the name.
    if ((c & 0xc0) == 0x80) continue;
    bool isLower = c >= 'a' && c <= 'z';
    bool stays = (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
    name += isLower ? char(c - 'a' + 'A') : stays ? c : '_';
  }
  return name + "_H";
}

}  // namespace

std::string buildCHeaderText(CodegenState& state, std::string_view fileName) {
  const IrProgram& program = state.program;
  std::string guard = guardName(program.exportLibrary);
  HeaderState header{state};
  header.text = joinTexts("/* ", fileName, " */\n#ifndef ", guard, "\n#define ", guard,
                          "\n\n#include <stdbool.h>\n#include <stdint.h>\n\n#ifdef __cplusplus\n"
                          "extern \"C\" {\n#endif\n\n");
  for (Id<IrFunction> id : program.exportedFunctions) {
    const IrFunction& function = program.functions[id];
    defineType(header, function.resultType);
    for (int32_t i = 0; i < function.parameterCount; i++) {
      defineType(header, function.locals[size_t(i)].type);
    }
  }
  std::string prototypes;
  bool returnsText = false;
  for (size_t i = 0; i < program.exportedFunctions.size(); i++) {
    const IrFunction& function = program.functions[program.exportedFunctions[i]];
    bool hasResult = !isNoValue(state, function.resultType);
    returnsText |= hasResult && typeKindOf(state.context, function.resultType) == TypeKind::String;
    prototypes += joinTexts(hasResult ? typeText(state, function.resultType, true) : "void", ' ',
                            program.exportNames[i], '(', parameterList(state, function), ");\n");
  }
  for (Id<Type> type : state.boundaryTypes) {
    std::string name = typeText(state, type);
    prototypes += joinTexts("void ", std::string_view(name).substr(0, name.size() - 1), "_release(",
                            name, " object);\n");
  }
  if (returnsText) {
    prototypes += joinTexts("void ", program.exportPrefix, "free_text(const char *text);\n");
  }
  return joinTexts(header.text, '\n', prototypes, "\n#ifdef __cplusplus\n}\n#endif\n\n#endif\n");
}

}  // namespace rung
