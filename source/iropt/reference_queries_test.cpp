/*
 * Checks the queries on types and on a small function that are put together by hand. One test
 * looks for the places of references in nested records, the other follows references that come
 * from a new list and from a parameter. The second fills the lists and marks of the analysis
 * itself before it asks, because the queries read them.
 */
#include "iropt/reference_queries.h"

#include <gtest/gtest.h>

#include "ir/emit.h"
#include "ir/function_bodies.h"
#include "ir/ir_functions.h"
#include "model/type_queries.h"

namespace rung {
namespace {

/// Functions written by hand, without a program behind them.
struct ReferenceQueriesTest : testing::Test {
  DiagnosticStore diagnostics;
  // Members are built in the order they are declared, and the later ones take earlier ones, so
  // this order has to stay.
  CompilationContext context{diagnostics};
  IrProgram program;
  LoweringState state{context, program};
  Id<Module> module = addModuleRecord(context, Text("main"), {}, false);

  Id<Type> listOf(Id<Type> type) {
    return internType(context.types, {.kind = TypeKind::List, .first = type});
  }
};

TEST_F(ReferenceQueriesTest, KnowsTheReferencesInsideRecords) {
  // Inner has a text; Outer an int, an array of Inner and a list.
  auto record = [&](std::initializer_list<Id<Type>> fields) {
    // Each record gets its own declaration, which tells the types apart although all share one
    // name.
    Id<Declaration> declaration =
        addDeclaration(context, DeclarationKind::Record, Text("R"), {}, {}, module);
    for (Id<Type> type : fields) {
      context.members[addMember(context, declaration, Text("f"), {}, {})].type = type;
    }
    return internType(context.types, {.kind = TypeKind::Struct, .declaration = declaration});
  };
  Id<Type> inner = record({stringType});
  Id<Type> array = internType(context.types, {.kind = TypeKind::Array, .first = inner, .count = 2});
  Id<Type> outer = record({intType, array, listOf(intType)});
  ReferenceState analysis(program, context);
  // The int at position 0 gives nothing, the array its field and its elements, the list only its
  // field. Inner comes last, as nested records wait until Outer is done.
  EXPECT_EQ(structFieldLocations(analysis, outer),
            (std::vector<AbstractLocation>{
                fieldLocation(analysis, outer, 1), elementLocation(array),
                fieldLocation(analysis, outer, 2), fieldLocation(analysis, inner, 0)}));
  EXPECT_TRUE(containsStructType(context, nullableType(state, outer)));
  EXPECT_FALSE(containsStructType(context, nullableType(state, stringType)));
}

TEST_F(ReferenceQueriesTest, FollowsWhereReferencesComeFromAndGo) {
  Id<Type> list = listOf(stringType);
  Id<IrFunction> function =
      newIrFunction(program, Text("work"), Text("work"), module, IrFunctionKind::Ordinary);
  // Added first, the parameter is local 0, which the body names as `{0}`.
  addIrLocal(program, function, list, {});
  program.functions[function].parameterCount = 1;
  beginFunctionBody(state, function, {}, {});
  Id<IrLocal> made = emitOperation(state, BuiltinOperation::ListNew, list, {}, {});
  Id<IrLocal> copy = emitPlainCopy(state, made, {});
  Id<IrLocal> borrowedCopy = emitPlainCopy(state, {0}, {});
  Id<IrLocal> zero = emitIntConstant(state, intType, 0, {});
  Id<IrLocal> address = emitElementAddress(state, {0}, zero, list, stringType, false, {});
  emitLoad(state, address, stringType, {});
  emitReturn(state, {}, {});
  ReferenceState analysis(program, context);
  // The lists have to be built after the last node is emitted, or its uses would be missing.
  buildDefUseLists(analysis, state.function);
  placeNodes(analysis, state.function);
  analysis.nodeMarks.growTo(program.nodes.size(), {});
  analysis.localMarks.resize(program.functions[state.function].locals.size());
  EXPECT_TRUE(isFreshReferenceLocal(analysis, copy));
  EXPECT_FALSE(isFreshReferenceLocal(analysis, borrowedCopy));
  EXPECT_TRUE(isReadOnlyUseLocal(analysis, address));
  // A plain copy uses `made`, and that is not among the allowed uses, while `address` is only
  // loaded from.
  EXPECT_FALSE(isReadOnlyUseLocal(analysis, made));
}

}  // namespace
}  // namespace rung
