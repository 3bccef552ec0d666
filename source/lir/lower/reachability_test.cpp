/*
 * Checks the folding of field tests on a small hand-built program. Each case starts from a fresh
 * `BoxProgram`, changes it through a callback, runs foldDecidedBranches and looks at whether the
 * `HasValue` node became a constant. The cases differ in what is written to the field and whether
 * the writing code can be reached.
 */
#include "lir/lower/reachability.h"

#include <gtest/gtest.h>

#include "model/type_queries.h"

namespace rung {
namespace {

/// A program with a record `Box` of one nullable field. `Main` tests the field and calls `guarded`
/// when it has a value.
struct BoxProgram {
  DiagnosticStore diagnostics;
  CompilationContext context{diagnostics};
  IrProgram program;
  Id<Type> box{}, field{}, address{};
  Id<IrFunction> main{}, guarded{};
  Id<IrNode> test{};

  BoxProgram() {
    Id<Module> module = addModuleRecord(context, Text("main"), {}, false);
    field = internType(context.types, {.kind = TypeKind::Nullable, .first = intType});
    Id<Declaration> declaration = addDeclaration(context, DeclarationKind::ReferenceRecord,
                                                 Text("Box"), noLocation, {}, module);
    context.members[addMember(context, declaration, Text("value"), noLocation, {})].type = field;
    box = internType(context.types, {.kind = TypeKind::Reference, .declaration = declaration});
    address = internType(context.types, {.kind = TypeKind::Address, .first = field});
    guarded = newFunction("guarded");
    // Without blocks the function has no body to walk; the case that needs one adds its own block.
    program.functions[guarded].blocks.clear();
    main = newFunction("main");
    program.entry = main;

    // `main` already has block 0, so these are blocks 1 and 2. The cases add their nodes to block
    // 2, the else side, which is reached whatever the test gives.
    int32_t then = newIrBlock(program, main);
    int32_t otherwise = newIrBlock(program, main);
    Id<IrLocal> object = addIrLocal(program, main, box, {});
    Id<IrLocal> loaded = addIrLocal(program, main, field, {});
    Id<IrLocal> isPresent = addIrLocal(program, main, boolType, {});
    // The inner call appends the field address before the load is appended. The order matters,
    // because definitions are searched backwards from their use.
    add(main, 0, IrNodeKind::Load, loaded, {fieldAddress(main, 0, object)});
    test = add(main, 0, IrNodeKind::HasValue, isPresent, {loaded});
    Id<IrNode> branch = add(main, 0, IrNodeKind::Branch, {}, {isPresent});
    program.nodes[branch].thenBlock = then;
    program.nodes[branch].elseBlock = otherwise;
    program.nodes[add(main, then, IrNodeKind::Call, {}, {})].target = guarded.index;
    add(main, then, IrNodeKind::Return, {}, {});
    add(main, otherwise, IrNodeKind::Return, {}, {});
  }

  Id<IrFunction> newFunction(std::string_view name) {
    Id<IrFunction> function =
        newIrFunction(program, Text(name), Text(name), {0}, IrFunctionKind::Ordinary);
    newIrBlock(program, function);
    return function;
  }
  Id<IrNode> add(Id<IrFunction> function, int32_t block, IrNodeKind kind, Id<IrLocal> destination,
                 std::vector<Id<IrLocal>> operands) {
    Id<IrNode> node = newIrNode(program, kind, destination, noLocation);
    setIrOperands(program, node, operands);
    irBlockNodes(program, function, block).push_back(node);
    return node;
  }
  Id<IrLocal> fieldAddress(Id<IrFunction> function, int32_t block, Id<IrLocal> object) {
    Id<IrLocal> place = addIrLocal(program, function, address, {});
    // Target 0 is the index of `value`, the only member of `Box`.
    program.nodes[add(function, block, IrNodeKind::FieldAddress, place, {object})].target = 0;
    return place;
  }
  /// Stores into the field of a box, in a block of the function.
  void store(Id<IrFunction> function, int32_t block, bool isNull) {
    // This is a different object from the one that `main` tests. The store still counts, because
    // fields are tracked by declaration and not by object.
    Id<IrLocal> object = addIrLocal(program, function, box, {});
    Id<IrLocal> value = addIrLocal(program, function, field, {});
    // With `isZero` set the constant is null and the store leaves the field empty; otherwise the
    // store fills it.
    program.nodes[add(function, block, IrNodeKind::Constant, value, {})].isZero = isNull;
    add(function, block, IrNodeKind::Store, {}, {fieldAddress(function, block, object), value});
  }
};

}  // namespace

TEST(Reachability, FoldsTestsOfFieldsThatNothingFills) {
  const struct {
    const char* name;
    void (*change)(BoxProgram&);
    bool isFolded;
  } cases[] = {
      {"the field is never written", [](BoxProgram&) {}, true},
      {"only null is stored", [](BoxProgram& p) { p.store(p.main, 2, true); }, true},
      {"a value is stored", [](BoxProgram& p) { p.store(p.main, 2, false); }, false},
      {"a value is stored by code behind the test itself",
       [](BoxProgram& p) {
         // `guarded` is called only from the then side. While the field is held to be empty, that
         // side is skipped and this store is never seen, so the assumption confirms itself.
         newIrBlock(p.program, p.guarded);
         p.store(p.guarded, 0, false);
       },
       true},
      {"the address leaves the function",
       [](BoxProgram& p) {
         Id<IrLocal> object = addIrLocal(p.program, p.main, p.box, {});
         Id<IrLocal> place = p.fieldAddress(p.main, 2, object);
         // No store is visible here; handing the address to a call is enough to count the field as
         // filled.
         p.program.nodes[p.add(p.main, 2, IrNodeKind::Call, {}, {place})].target = p.guarded.index;
       },
       false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // Folding rewrites the program, so the cases cannot share one.
    BoxProgram box;
    c.change(box);
    foldDecidedBranches(box.context, box.program);
    EXPECT_EQ(box.program.nodes[box.test].kind == IrNodeKind::Constant, c.isFolded);
  }
}

}  // namespace rung
