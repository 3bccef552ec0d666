/*
 * Builds the text of a C header for the exported functions of a program: definitions of the
 * structs that travel by value, opaque typedefs for the boundary types that cross as pointers, and
 * then the prototypes. The result and parameter types of the exports are walked first, because C
 * needs a struct defined before another holds it and because the spelling of a reference depends
 * on which records were found. HeaderState carries the text and both collections through the
 * helpers, and typeText spells a type wherever one is printed. Prototypes grow in a string of
 * their own and are appended last.
 */
#include "lir/lower/c_header.h"

#include "lir/lower/type_layout.h"
#include "lir/lower/value_types.h"
#include "model/compilation_context.h"
#include "model/external_names.h"
#include "model/type_queries.h"

namespace rung {
namespace {

struct HeaderState {
  CodegenState& lowering;
  std::string text{};
  std::vector<Id<Type>> structs{};  // each behind those that it holds
  Set<Id<Declaration>> values{};    // records that travel as values
};

// A missing type reads as void. `asResult` matters for strings only: a returned text is a plain
// char *, while a parameter is const. References look into `header.values`, so collectStructs must
// have seen the exports before the first call.
std::string typeText(const HeaderState& header, Id<Type> type, bool asResult = false) {
  if (!type) return "void";
  const CodegenState& state = header.lowering;
  const Type& row = state.context.types[type];
  auto recordName = [&] { return state.context.declarations[row.declaration].name; };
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
    // The flag tells objectTypeName whether the same record is also defined as a struct, whose
    // name is the prefix and the record name as in the case below.
    case TypeKind::Reference:
      return objectTypeName(state.program.exportPrefix, recordName(),
                            header.values.contains(row.declaration)) +
             "*";
    case TypeKind::Struct: return joinTexts(state.program.exportPrefix, recordName());
    default: return "void *";
  }
}

// Walks depth first and appends a struct after its members: if A holds B, the order becomes B, A.
// An array counts as its element type.
void collectStructs(HeaderState& header, Id<Type> type) {
  const CompilationContext& context = header.lowering.context;
  TypeKind kind = typeKindOf(context, type);
  if (kind == TypeKind::Array) return collectStructs(header, context.types[type].first);
  // Adding to `values` doubles as the check for repeats, so a struct used by several exports is
  // defined once. The kind is tested first, which keeps records that are only reached by reference
  // out of the set.
  if (kind != TypeKind::Struct || !header.values.add(context.types[type].declaration)) return;
  for (Id<Type> member : memberTypesOf(context, type)) collectStructs(header, member);
  header.structs.push_back(type);
}

/// C places the members where they are in the language, too. Only on 32-bit x86 compilers differ in
/// the alignment of 64-bit numbers, so bits without a name, which no initialiser counts, stand for
/// what is free there. Elsewhere they could change the registers that the record travels in.
void defineStruct(HeaderState& header, Id<Type> type) {
  CodegenState& state = header.lowering;
  const CompilationContext& context = state.context;
  TargetAbi abi = targetAbi(state);
  bool isPadded = abi == TargetAbi::X86Windows || abi == TargetAbi::X86SystemV;
  std::string name = typeText(header, type);
  std::string& text = header.text;
  int64_t end = 0;
  auto padTo = [&](int64_t offset) {
    // Each unnamed field fills one byte. If a member ends at 4 and the next has offset 8, four of
    // them are written.
    for (; isPadded && end < offset; end++) text += "    uint8_t : 8;\n";
  };
  text += joinTexts("typedef struct ", name, " {\n");
  int64_t i = 0;
  for (Id<Member> id : context.declarations[context.types[type].declaration].members) {
    const Member& member = context.members[id];
    const Type& row = context.types[member.type];
    int64_t offset = fieldOffset(state, type, i++);
    padTo(offset);
    bool isArray = row.kind == TypeKind::Array;
    // C puts the count behind the name, so an array of four I32 becomes "int32_t name[4];" and
    // only the element type goes in front.
    text +=
        joinTexts("    ", typeText(header, isArray ? row.first : member.type), ' ', member.name);
    text += isArray ? joinTexts('[', row.count, "];\n") : ";\n";
    end = offset + typeSizeOf(state, member.type);
  }
  // Standard C has no struct without members, so an empty record gets one byte.
  if (i == 0) {
    text += "    uint8_t padding0[1];\n";
  } else {
    padTo(typeSizeOf(state, type));
  }
  text += joinTexts("} ", name, ";\n");
}

// The parameters are the first locals of the function. One without a name is called p and its
// index, as in p0, and an empty list becomes void, since empty parentheses would not be a
// prototype in older C.
std::string parameterList(const HeaderState& header, const IrFunction& function) {
  std::string text;
  for (int32_t i = 0; i < function.parameterCount; i++) {
    const IrLocal& parameter = function.locals[size_t(i)];
    if (i > 0) text += ", ";
    text += joinTexts(typeText(header, parameter.type), ' ');
    text += parameter.name.empty() ? joinTexts('p', i) : parameter.name.string();
  }
  return text.empty() ? "void" : text;
}

/// SHAPES_H for shapes.h. A macro cannot begin with a digit.
std::string guardName(std::string_view fileName) {
  // Reads the first character, so the name must not be empty. The name 3d-shapes.h gives
  // _3D_SHAPES_H.
  std::string name(fileName[0] >= '0' && fileName[0] <= '9' ? "_" : "");
  for (char c : fileName) {
    // One character for each character of the name.
    if ((c & 0xc0) == 0x80) continue;
    bool isLower = c >= 'a' && c <= 'z';
    bool stays = (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
    name += isLower ? char(c - 'a' + 'A') : stays ? c : '_';
  }
  return name;
}

}  // namespace

std::string buildCHeaderText(CodegenState& state, std::string_view fileName) {
  const IrProgram& program = state.program;
  std::string guard = guardName(fileName);
  HeaderState header{state};
  header.text = joinTexts("/* ", fileName, " */\n#ifndef ", guard, "\n#define ", guard,
                          "\n\n#include <stdbool.h>\n#include <stdint.h>\n\n#ifdef __cplusplus\n"
                          "extern \"C\" {\n#endif\n\n");
  std::string prototypes;
  bool returnsText = false;
  // All exports are visited before anything about types is printed, so that `values` is complete
  // when typeText reads it.
  for (Id<IrFunction> id : program.exportedFunctions) {
    const IrFunction& function = program.functions[id];
    collectStructs(header, function.resultType);
    for (int32_t i = 0; i < function.parameterCount; i++) {
      collectStructs(header, function.locals[size_t(i)].type);
    }
  }
  for (Id<Type> type : header.structs) defineStruct(header, type);
  for (Id<Type> type : state.boundaryTypes) {
    // typeText ends a reference with an asterisk, and removing that one character leaves the bare
    // name for the typedef.
    std::string name = typeText(header, type);
    name.pop_back();  // the pointer
    header.text += joinTexts("typedef struct ", name, ' ', name, ";\n");
  }
  // Names and functions are parallel lists, so one index serves both.
  for (size_t i = 0; i < program.exportedFunctions.size(); i++) {
    const IrFunction& function = program.functions[program.exportedFunctions[i]];
    bool hasResult = !isNoValue(state, function.resultType);
    returnsText |= hasResult && typeKindOf(state.context, function.resultType) == TypeKind::String;
    prototypes += joinTexts(hasResult ? typeText(header, function.resultType, true) : "void", ' ',
                            program.exportNames[i], '(', parameterList(header, function), ");\n");
  }
  for (Id<Type> type : state.boundaryTypes) {
    Text record = state.context.declarations[state.context.types[type].declaration].name;
    prototypes += joinTexts("void ", program.exportPrefix, record, releaseSuffix, '(',
                            typeText(header, type), " object);\n");
  }
  // The function that frees texts is declared only if at least one export returns a string.
  if (returnsText) {
    prototypes += joinTexts("void ", program.exportPrefix, freeTextName, "(const char *text);\n");
  }
  return joinTexts(header.text, '\n', prototypes, "\n#ifdef __cplusplus\n}\n#endif\n\n#endif\n");
}

}  // namespace rung
