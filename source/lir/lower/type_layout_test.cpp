/*
 * Checks the sizes, alignments, offsets and value types that lowering computes, against numbers
 * written out by hand. Each test makes a Lowering of its own, interns the types it needs in that
 * context and hands the state to the layout queries, so nothing carries over between tests. The
 * expected numbers also record the memory format: a change to one of them changes how compiled
 * programs lay out their data.
 */
#include "lir/lower/type_layout.h"

#include <gtest/gtest.h>

#include "lir/lower/foreign_layout.h"
#include "lir/lower/function_lowering.h"
#include "model/type_queries.h"

namespace rung {
namespace {

// The order of the members matters: the context refers to the diagnostics, and the state is made
// from the context, the program and the module, so each must be initialized before what uses it.
struct Lowering {
  DiagnosticStore diagnostics;
  CompilationContext context{diagnostics};
  IrProgram program;
  LowIrModule module;
  CodegenState state = newCodegenState(context, program, module);

  Id<Type> type(TypeKind kind, Id<Type> first = {}, int64_t count = 0) {
    return internType(context.types, {.kind = kind, .first = first, .count = count});
  }
  // Every record and every field has the same name, as these tests tell them apart by declaration
  // and position only. The field types are set by hand, since no earlier compiler stage runs here.
  Id<Type> declared(TypeKind kind, DeclarationKind declarationKind,
                    const std::vector<Id<Type>>& fields) {
    Id<Declaration> declaration =
        addDeclaration(context, declarationKind, Text("Record"), noLocation, {}, {});
    for (Id<Type> field : fields) {
      Id<Member> member = addMember(context, declaration, Text("field"), noLocation, {});
      context.members[member].type = field;
    }
    return internType(context.types, {.kind = kind, .declaration = declaration});
  }
  Id<Type> structOf(const std::vector<Id<Type>>& fields) {
    return declared(TypeKind::Struct, DeclarationKind::Record, fields);
  }
};

}  // namespace

TEST(TypeLayout, PlacesValuesInMemory) {
  Lowering lowering;
  Id<Type> i8 = builtinType(TypeKind::I8);
  Id<Type> i16 = builtinType(TypeKind::I16);
  auto nullable = [&](Id<Type> of) { return lowering.type(TypeKind::Nullable, of); };
  auto outcome = [&](Id<Type> of) { return lowering.type(TypeKind::Outcome, of); };
  using enum LirValueType;
  // Some rows worked out: the struct with holes has its fields at 0, 8 and 16, ends at 18 and is
  // rounded up to 24. A nullable int needs a flag padded to 8 bytes plus 8 for the number, while a
  // nullable string needs no flag and stays at 8. An array without elements still takes the room
  // of one, and a product that overflows stops at largestSize.
  const struct {
    const char* name;
    Id<Type> type;
    int64_t size;
    int64_t alignment;
    // None stands for values that are not loaded as one scalar, but handled through their address.
    LirValueType valueType;
  } cases[] = {
      {"no type", {}, 0, 1, None},
      {"nothing", nothingType, 0, 1, None},
      {"truth value", boolType, 1, 1, Int8},
      {"character", charType, 4, 4, Int32},
      {"string", stringType, 8, 8, Pointer},
      {"array", lowering.type(TypeKind::Array, i16, 5), 10, 2, None},
      {"array without elements", lowering.type(TypeKind::Array, i16, 0), 2, 2, None},
      {"array beyond all memory",
       lowering.type(TypeKind::Array, lowering.type(TypeKind::Array, intType, INT64_MAX), 16777216),
       largestSize, 8, None},
      {"nullable byte", nullable(i8), 2, 1, None},
      {"nullable 32 bits", nullable(i32Type), 8, 4, None},
      {"nullable int", nullable(intType), 16, 8, None},
      {"nullable string", nullable(stringType), 8, 8, Pointer},
      {"outcome without a value", outcome({}), 16, 8, None},
      {"outcome of an int", outcome(intType), 24, 8, None},
      {"struct without fields", lowering.structOf({}), 1, 1, None},
      {"struct with holes", lowering.structOf({i8, intType, i16}), 24, 8, None},
      {"struct of three bytes", lowering.structOf({i8, i8, i8}), 3, 1, None},
      {"reference",
       lowering.declared(TypeKind::Reference, DeclarationKind::ReferenceRecord, {i8, intType}), 8,
       8, Pointer},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(typeSizeOf(lowering.state, c.type), c.size);
    EXPECT_EQ(typeAlignmentOf(lowering.state, c.type), c.alignment);
    EXPECT_EQ(lirTypeOf(lowering.state, c.type), c.valueType);
  }
}

// One row has 16777216 ints of 8 bytes, which is 128 MiB and still accepted. Eight more rows add 1
// GiB, and the function is reported.
TEST(TypeLayout, FindsFunctionsThatNoStackCanHold) {
  Lowering lowering;
  IrProgram& program = lowering.program;
  Id<IrFunction> function =
      newIrFunction(program, Text("f"), Text("f"), {0}, IrFunctionKind::Ordinary);
  Id<Type> row = lowering.type(TypeKind::Array, intType, 16777216);
  addIrLocal(program, function, row, {});
  EXPECT_FALSE(findOversizedFrame(lowering.state));
  addIrLocal(program, function, lowering.type(TypeKind::Array, row, 8), {});
  EXPECT_EQ(findOversizedFrame(lowering.state), function);
}

// The same three fields are laid out twice. In an object they move by the 16 bytes of its header:
// the last one ends at 34, and rounding up to 8 gives 40.
TEST(TypeLayout, PlacesFieldsBehindTheHeaderOfAnObject) {
  Lowering lowering;
  std::vector<Id<Type>> fields{builtinType(TypeKind::I8), intType, builtinType(TypeKind::I16)};
  // Copies the offsets into a vector because a span has no comparison operator.
  auto offsets = [&](Id<Type> type) {
    std::span<const int64_t> all = fieldOffsets(lowering.state, type);
    return std::vector<int64_t>(all.begin(), all.end());
  };
  Id<Type> object =
      lowering.declared(TypeKind::Reference, DeclarationKind::ReferenceRecord, fields);
  EXPECT_EQ(offsets(lowering.structOf(fields)), (std::vector<int64_t>{0, 8, 16}));
  EXPECT_EQ(offsets(object), (std::vector<int64_t>{16, 24, 32}));
  EXPECT_EQ(extendedObjectSize(lowering.state, object), 40);
}

// Fields 1 and 2 are both lists, but only field 1 is marked, so field 2 gets -1 like the plain
// int. The entry after the three fields is 104: 40 bytes for header and fields and 64 for the
// list, 32 of them for its four numbers.
TEST(TypeLayout, KeepsMarkedListsInsideTheirRecord) {
  Lowering lowering;
  Id<Type> numbers = lowering.type(TypeKind::List, intType);
  Id<Type> object = lowering.declared(TypeKind::Reference, DeclarationKind::ReferenceRecord,
                                      {intType, numbers, numbers});
  // The key of a field has the index of the declaration above the low 16 bits and the position of
  // the field, counted from 0, in them.
  int64_t location = int64_t(lowering.context.types[object].declaration.index) << 16;
  lowering.program.inlineListFields[location + 1] = true;
  std::span<const int64_t> layout = extendedFieldLayout(lowering.state, object);
  // Three fields end at 40; the list has its header words and 4 numbers.
  EXPECT_EQ(std::vector<int64_t>(layout.begin(), layout.end()),
            (std::vector<int64_t>{-1, 24, -1, 104}));
}

TEST(TypeLayout, LaysStructsOutAsCDoes) {
  Lowering lowering;
  Id<Type> type = lowering.structOf({builtinType(TypeKind::I8), floatType});
  const struct {
    const char* name;
    Architecture architecture;
    Platform platform;
    int64_t offset, size, alignment;
  } cases[] = {
      {"64-bit", Architecture::X64, Platform::Linux, 8, 16, 8},
      {"32-bit Windows", Architecture::X86, Platform::Windows, 8, 16, 8},
      {"32-bit Linux", Architecture::X86, Platform::Linux, 4, 12, 4},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // The layout reads the target again at each call, so one struct type serves all the rows.
    lowering.context.target.architecture = c.architecture;
    lowering.context.target.platform = c.platform;
    CStructLayout layout = cStructLayout(lowering.state, type);
    EXPECT_EQ(layout.offsets.back(), c.offset);
    EXPECT_EQ(layout.size, c.size);
    EXPECT_EQ(layout.alignment, c.alignment);
  }
}

}  // namespace rung
