/*
 * Runs the interning, naming and questions about types against small modules built in memory. Each
 * test makes its own `Program`, whose context holds all tables, and adds types and records to it
 * through the helpers. Type ids come from that context alone, so only the builtin constants such
 * as `intType` mean the same in all tests. Several tests build recursive or deeply shared types on
 * purpose, because a plain walk over those would not end.
 */
#include "model/type_queries.h"

#include <gtest/gtest.h>

namespace rung {
namespace {

/// A module with nothing but what a test adds.
struct Program {
  // Has to stay declared before `context`, which is initialised from it.
  DiagnosticStore diagnostics;
  CompilationContext context{diagnostics};

  Program() { context.moduleOrder.push_back(addModuleRecord(context, Text("main"), {0}, false)); }

  Id<Type> type(TypeKind kind, Id<Type> first = {}, Id<Type> second = {}) {
    return internType(context.types, {.kind = kind, .first = first, .second = second});
  }
  Id<Type> tuple(std::initializer_list<Id<Type>> elements) {
    return internTupleType(context, std::span<const Id<Type>>(elements.begin(), elements.size()));
  }
  Id<Declaration> record(const char* name, std::initializer_list<Id<Type>> members) {
    Id<Declaration> result =
        addDeclaration(context, DeclarationKind::Record, Text(name), {}, {0}, {0});
    for (Id<Type> member : members) addField(result, member);
    return result;
  }
  void addField(Id<Declaration> owner, Id<Type> type) {
    // The name comes from the current number of members, so fields of one record are called m0, m1
    // and so on and do not collide.
    Text name(joinTexts('m', context.declarations[owner].members.size()));
    context.members[addMember(context, owner, name, {}, {})].type = type;
  }
};

TEST(Types, EqualTypesHaveOneId) {
  Program program;
  EXPECT_EQ(program.type(TypeKind::I64), intType);
  EXPECT_EQ(program.type(TypeKind::List, intType), program.type(TypeKind::List, intType));
  EXPECT_NE(program.type(TypeKind::List, intType), program.type(TypeKind::List, boolType));
  EXPECT_EQ(program.tuple({intType, boolType}), program.tuple({intType, boolType}));
  EXPECT_NE(program.tuple({}), program.tuple({intType}));
  EXPECT_EQ(internBoxType(program.context, intType), internBoxType(program.context, intType));
}

TEST(Types, ReadAsTheProgramWritesThem) {
  Program program;
  CompilationContext& context = program.context;
  Id<Type> point = declarationValueType(context, program.record("Point", {intType}));
  Id<Type> reference = referenceTypeOf(context, point);
  // The expected texts are the syntax of the language, so a weak type and a pool, which both hold
  // the reference `&Point`, show the bare name.
  const struct {
    Id<Type> type;
    const char* text;
  } cases[] = {
      {program.type(TypeKind::Map, stringType, program.type(TypeKind::List, floatType)),
       "[string: [float]]"},
      {program.tuple({intType}), "(int,)"},
      {program.tuple({intType, program.type(TypeKind::Nullable, point)}), "(int, null(Point))"},
      {reference, "&Point"},
      {program.type(TypeKind::Weak, reference), "@Point"},
      {program.type(TypeKind::Pool, reference), "pool(Point)"},
      {internParallelObjectType(context, reference), "parallel Point"},
      {internSharedCellType(context, program.type(TypeKind::List, intType)), "shared([int])"},
      {{}, "unknown type"},
  };
  for (const auto& c : cases) EXPECT_EQ(typeName(context, c.type), c.text);
}

TEST(Types, QuestionsEndOnTypesThatReachThemselves) {
  Program program;
  CompilationContext& context = program.context;
  Id<Declaration> node = program.record("Node", {intType});
  Id<Type> type = declarationValueType(context, node);
  // The list is added only now because it needs the id of `type`. It closes the circle Node,
  // [Node], Node.
  program.addField(node, program.type(TypeKind::List, type));
  EXPECT_TRUE(isEqualityComparableType(context, type));
  EXPECT_TRUE(isRefCountedType(context, type));
  EXPECT_FALSE(isTransferableType(context, type, true, false));
}

TEST(Types, QuestionsAreQuickOnTypesThatHoldAPartManyTimes) {
  Program program;
  CompilationContext& context = program.context;
  Id<Type> type = intType;
  // Each round adds one tuple that holds the former one twice. After 60 rounds there are 60 tuples
  // but 2^60 paths down to `int`, so an answer that follows each path would never arrive.
  for (int i = 0; i < 60; i++) type = program.tuple({type, type});
  EXPECT_FALSE(isRefCountedType(context, type));
  EXPECT_TRUE(isHashableType(context, type));
  EXPECT_TRUE(isOrderedType(context, type));
  EXPECT_FALSE(isTransferableType(context, type, true, false));  // nested too deeply
  // The text is cut a little after 400 characters, but each tuple still open then adds up to six
  // more, as in ", ...)". That makes about 360 for 60 tuples, which stays below the limit here.
  EXPECT_LT(typeName(context, type).size(), 1000u);
}

TEST(Types, Unify) {
  Program program;
  CompilationContext& context = program.context;
  Id<Type> nullable = program.type(TypeKind::Nullable, intType);
  Id<Type> bare = program.type(TypeKind::Outcome);
  Id<Type> outcome = program.type(TypeKind::Outcome, intType);
  // An empty result means that the two types have no common one. An invalid type gives way to the
  // other, so an earlier error does not cause a second.
  const struct {
    Id<Type> x, y, result;
  } cases[] = {
      {nullType, intType, nullable},   {nullable, nullType, nullable},
      {intType, nullable, nullable},   {bare, outcome, outcome},
      {nullType, nothingType, {}},     {intType, floatType, {}},
      {invalidType, intType, intType},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(typeName(context, c.x) + " with " + typeName(context, c.y));
    EXPECT_EQ(unifyBranchTypes(context, c.x, c.y), c.result);
    // The order of the branches must not matter, so each pair is also asked the other way round.
    EXPECT_EQ(unifyBranchTypes(context, c.y, c.x), c.result);
  }
}

}  // namespace
}  // namespace rung
