/*
 * Parses short texts and compares the resulting trees, printed as nested brackets, and the error
 * messages with what is expected. Parse runs the parser in its constructor and keeps the tree and
 * diagnostics, so that its print method can walk the nodes afterwards. Statements and expressions
 * go through parseStatementText, which wraps them in a function of a record, while modules are
 * parsed as they stand. Further tests check that a broken statement does not spread its error to
 * its neighbours, and that extreme nesting ends in a single error.
 */
#include "frontend/parser.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/platform.h"
#include "support/kind_table.h"

namespace rung {
namespace {

// Names for the printed tree. NameExpr has an empty one because a plain name is printed as its
// bare text; one with flags takes the long form, which explains the blank in "( a #2)".
constexpr KindTable<NodeKind, const char*> kindNames({
    {NodeKind::IntegerExpr, "int"},
    {NodeKind::FloatExpr, "float"},
    {NodeKind::StringExpr, "str"},
    {NodeKind::FormatStringExpr, "format"},
    {NodeKind::FormatTextExpr, "text"},
    {NodeKind::BoolExpr, "bool"},
    {NodeKind::NullExpr, "null"},
    {NodeKind::NameExpr, ""},
    {NodeKind::SelfExpr, "self"},
    {NodeKind::MemberExpr, "."},
    {NodeKind::CallExpr, "call"},
    {NodeKind::ArgumentExpr, "arg"},
    {NodeKind::IndexExpr, "index"},
    {NodeKind::UnaryExpr, "unary"},
    {NodeKind::BinaryExpr, "binary"},
    {NodeKind::NotInExpr, "notin"},
    {NodeKind::IsNotExpr, "isnot"},
    {NodeKind::AndExpr, "and"},
    {NodeKind::OrExpr, "or"},
    {NodeKind::NotExpr, "not"},
    {NodeKind::ConditionalExpr, "choose"},
    {NodeKind::ListExpr, "list"},
    {NodeKind::MapExpr, "map"},
    {NodeKind::RepeatExpr, "repeat"},
    {NodeKind::TupleExpr, "tuple"},
    {NodeKind::RangeExpr, "range"},
    {NodeKind::EventTestExpr, "on"},
    {NodeKind::ParallelExpr, "parallel"},
    {NodeKind::ParallelLoopExpr, "each"},
    {NodeKind::Block, "block"},
    {NodeKind::ExpressionStmt, "do"},
    {NodeKind::AssignStmt, "assign"},
    {NodeKind::AugmentedAssignStmt, "update"},
    {NodeKind::MultipleAssignStmt, "assignall"},
    {NodeKind::IfStmt, "if"},
    {NodeKind::ConditionBranch, "branch"},
    {NodeKind::WhileStmt, "while"},
    {NodeKind::ForStmt, "for"},
    {NodeKind::BreakStmt, "break"},
    {NodeKind::ContinueStmt, "continue"},
    {NodeKind::ReturnStmt, "return"},
    {NodeKind::PassStmt, "pass"},
    {NodeKind::StartCallStmt, "start"},
    {NodeKind::StartBlockStmt, "startblock"},
    {NodeKind::PauseStmt, "pause"},
    {NodeKind::EmitStmt, "emit"},
    {NodeKind::OnStmt, "listen"},
    {NodeKind::OffStmt, "off"},
    {NodeKind::MatchStmt, "match"},
    {NodeKind::CaseBranch, "case"},
    {NodeKind::ModuleRoot, "module"},
    {NodeKind::ImportDecl, "import"},
    {NodeKind::ImportedName, "name"},
    {NodeKind::EnumerationDecl, "enum"},
    {NodeKind::EnumerationMember, "member"},
    {NodeKind::TypeDecl, "record"},
    {NodeKind::InterfaceDecl, "interface"},
    {NodeKind::ForeignBlockDecl, "foreign"},
    {NodeKind::PublicBlockDecl, "public"},
    {NodeKind::HandleMember, "handle"},
    {NodeKind::CallbackMember, "callback"},
    {NodeKind::NestedDecl, "struct"},
    {NodeKind::OptionItem, "option"},
    {NodeKind::FieldDecl, "field"},
    {NodeKind::FunctionDecl, "function"},
    {NodeKind::ParameterDecl, "parameter"},
    {NodeKind::ExtendDecl, "extend"},
    {NodeKind::CompileTimeIf, "when"},
    {NodeKind::CompileTimeMatch, "whenmatch"},
    {NodeKind::PackageHeader, "package"},
    {NodeKind::PackageDependency, "requires"},
    {NodeKind::FileList, "in"},
});

struct Parse {
  DiagnosticStore diagnostics;
  SyntaxTree tree;
  Id<SyntaxNode> root{};
  std::string errors;  // "line:column message" of each, one on a line

  explicit Parse(std::string_view text) {
    Id<SourceFile> file = addSourceFile(diagnostics, "a.rg", "a.rg", std::string(text));
    // The table ends with the constructor while the tree is printed later, so print reads from the
    // tree alone.
    TokenTable tokens;
    root = parseModule(diagnostics, tree, file, tokens);
    for (const Diagnostic& diagnostic : diagnostics.diagnostics) {
      errors += joinTexts(lineOf(diagnostic.location), ':', columnOf(diagnostic.location), ' ',
                          diagnostic.message, '\n');
    }
  }

  /// (kind text operator numbers flags children [list] [second list]), without what is not set.
  std::string print(Id<SyntaxNode> id) const {
    // Unset children are left out further down, so "-" appears only for the id that was passed in
    // from outside or for an empty entry in a list.
    if (!id) return "-";
    const SyntaxNode& node = tree.nodes[id];
    bool isOnlyName = node.kind == NodeKind::NameExpr && node.flags == 0;
    if (isOnlyName) return node.text.string();
    std::string result = joinTexts('(', kindNames[node.kind]);
    auto add = [&](std::string_view part) { result += joinTexts(' ', part); };
    if (!node.text.empty()) add(node.text);
    if (!node.secondText.empty()) add(joinTexts('/', node.secondText));
    // EndOfInput is the value of a node without an operator.
    if (node.operation != TokenKind::EndOfInput) {
      add(isKeyword(node.operation) ? keywordText(node.operation) : operatorText(node.operation));
    }
    if (node.kind == NodeKind::FloatExpr) {
      // A float prints its value even when it is zero. An integer of zero is left out, so "b = 0"
      // shows its value as "(int)". The numbers of blocks and of the two kinds of loop are left
      // out as well, so the expected texts do not cover them.
      add(std::to_string(node.floatValue()));
    } else if (node.intValue != 0 && node.kind != NodeKind::Block &&
               node.kind != NodeKind::ForStmt && node.kind != NodeKind::ParallelLoopExpr) {
      add(std::to_string(node.intValue));
    }
    // Flags are printed as one decimal number, with the bits of several flags added together.
    if (node.flags != 0) add(joinTexts('#', node.flags));
    // An unset child leaves no gap, so the text alone does not tell childA from childB: a block
    // printed first may be either.
    if (node.childA) add(print(node.childA));
    if (node.childB) add(print(node.childB));
    if (node.childC) add(print(node.childC));
    auto addList = [&](std::span<const Id<SyntaxNode>> list) {
      std::string items;
      for (Id<SyntaxNode> item : list) items += joinTexts(items.empty() ? "" : " ", print(item));
      add(joinTexts('[', items, ']'));
    };
    // The first list is printed even when only the second has entries. "(module a [] [(import b.c
    // /d) ...])" thus shows that the import stands in the second list.
    if (node.list.count > 0 || node.secondList.count > 0) addList(childList(tree, id));
    if (node.secondList.count > 0) addList(secondChildList(tree, id));
    return result + ')';
  }
};

/// The statement in a function of a record.
std::string parseStatementText(std::string_view text, std::string& errors) {
  // Each line of the text gets eight blanks and stands below two lines of wrapping, so a position
  // in `errors` lies two lines and eight columns further on than in the text itself.
  std::string source = "A:\n    f():\n        ";
  for (char c : text) source += c == '\n' ? "\n        " : std::string(1, c);
  Parse parse(source + "\n");
  errors = parse.errors;
  std::span<const Id<SyntaxNode>> items = childList(parse.tree, parse.root);
  // When the record could not be read, the result is empty and the comparison fails with the
  // messages in `errors` at hand.
  if (items.empty()) return "";
  Id<SyntaxNode> function = childList(parse.tree, items[0])[0];
  std::string result;
  // The body of a function is its childB. The statements are joined without a separator, so two of
  // them print as "(assign ...)(assign ...)".
  for (Id<SyntaxNode> item : childList(parse.tree, parse.tree.nodes[function].childB)) {
    result += parse.print(item);
  }
  return result;
}

TEST(Parser, ReadsExpressions) {
  // The cases fix precedence and grouping: '-' groups to the left, "**" to the right, and a minus
  // before "a ** b" covers the whole power. The literal 99999999999999999999 does not fit into 64
  // bits. Five times 2^64 is 92233720368547758080, and the remainder 7766279631452241919 is what
  // the node holds, with flag 8 set and no error from the parser.
  const struct {
    const char* text;
    const char* tree;
  } cases[] = {
      {"a - b - c * d", "(binary - (binary - a b) (binary * c d))"},
      {"a or b and not c == d | e ^ f & g << h",
       "(or or a (and and b (not (binary == c (binary | d (binary ^ e (binary & f (binary << g "
       "h))))))))"},
      {"-a ** -b ** c", "(unary - (binary ** a (unary - (binary ** b c))))"},
      {"a is not b", "(isnot is a b)"},
      {"a not in b", "(notin not a b)"},
      {"a as &T", "(binary as a (unary & T))"},
      {"x if c else y if d else z", "(choose x (choose y z d) c)"},
      {"(a)", "( a #2)"},
      {"(a,)", "(tuple [a])"},
      {"(a, b,)", "(tuple [a b])"},
      {"[]", "(list)"},
      {"[a,]", "(list #1 [a])"},
      {"[k: v, l: w,]", "(map #1 [k l] [v w])"},
      {"[a, b; n]", "(repeat n [a b])"},
      {"f(a, b=1,)(c)[0].if",
       "(. if (index (call (call f [(arg a) (arg b (int 1))]) [(arg c)]) "
       "(int)))"},
      {"parallel [x for x, i in y]", "(each x /i y x)"},
      {"parallel [i]", "(index parallel i)"},
      {"parallel A(1).b", "(parallel (. b (call A [(arg (int 1))])))"},
      {"f(on x)", "(call f [(arg (on x))])"},
      {"when.is", "(. is when)"},
      {"f\"a{b + f\"\"\"{c}\"\"\"}\"", "(format [(text a) (binary + b (format [c]))])"},
      {"0x10 + 99999999999999999999", "(binary + (int 16 #4) (int 7766279631452241919 #8))"},
      {"[\n  a,\n  b\n]", "(list [a b])"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    std::string errors;
    // An expression that stands alone is an expression statement, which prints as "do", so the
    // expected texts leave that wrapper out.
    EXPECT_EQ(parseStatementText(c.text, errors), joinTexts("(do ", c.tree, ')'));
    EXPECT_EQ(errors, "");
  }
}

TEST(Parser, ReadsStatements) {
  // Several cases show words that are special only in some places: "start f()" and "start:" begin
  // statements, while "start = 1" assigns to a name, and the same holds for "when". In the case
  // with "else", the list has one branch each for "if" and "elif", and the block before the list
  // is the body of "else".
  const struct {
    const char* text;
    const char* tree;
  } cases[] = {
      {"a = b, c,", "(assign a (tuple [b c]))"},
      {"a, b, = c", "(assignall c [a b])"},
      {"a //= b", "(update // a b)"},
      {"if x := f():\n    pass\nelif b:\n    pass\nelse:\n    pass",
       "(if #128 (block [(pass)]) [(branch x (call f) (block [(pass)])) (branch b (block "
       "[(pass)]))])"},
      {"while a:\n    break\n    continue", "(while (branch a (block [(break) (continue)])))"},
      {"for k, v in m:\n    pause", "(for k /v m (block [(pause)]))"},
      {"match a:\n    case 1..5, 7:\n        return\n    case _:\n        return a, b",
       "(match a [(case (block [(return)]) [(range .. (int 1) (int 5)) (int 7)]) (case #32 (block "
       "[(return (tuple [a b]))]))])"},
      {"start f()", "(start (call f))"},
      {"start:\n    pass", "(startblock (block [(pass)]))"},
      {"start = 1", "(assign start (int 1))"},
      {"emit a(1)", "(emit (call a [(arg (int 1))]))"},
      {"on a.b(c=int):\n    pass", "(listen (call (. b a) [(arg c int)]) (block [(pass)]))"},
      {"off a.b", "(off (. b a))"},
      {"when = 1\nwhen.a = 2", "(assign when (int 1))(assign (. a when) (int 2))"},
      {"when a:\n    pass\nelif b:\n    pass",
       "(when [(branch a (block [(pass)])) (branch b (block [(pass)]))])"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    std::string errors;
    EXPECT_EQ(parseStatementText(c.text, errors), c.tree);
    EXPECT_EQ(errors, "");
  }
}

TEST(Parser, ReadsModules) {
  // Items are printed before imports, whatever their order in the text. The second case has colons
  // behind brackets that span lines, so hasOuterColon must look past the line end to tell
  // conditionals from a file-wide 'when'; the third has no colon, and its condition becomes a
  // child of the module. An import without "as" is known by its last part, as "/y" for core.x.y.
  const struct {
    const char* text;
    const char* tree;
  } cases[] = {
      {"", "(module)"},
      {"when a == (\n  b):\n    import c\nwhen (a\n):\n    A:\n        pass",
       "(module [(when [(branch ( a #2) (block [(record A)]))])] [(when [(branch (binary == a ( b "
       "#2)) (block [(import c)]))])])"},
      {"when a\nimport b.c as d\nfrom ..e import f as g, h",
       "(module a [] [(import b.c /d) (import ..e #64 [(name f /g) (name h /h)])])"},
      {"package a \"1.2\"\n\nrequires b \"1\"\nimport core.x.y",
       "(module (package a /1.2 [(requires b /1)]) [] [(import core.x.y /y)])"},
      {"A(B, c.D) in x, y.z:\n    a = int\n    public b = 0\n    event c(d=int)\n    init():\n"
       "        pass\n    null() -> int",
       "(module [(record A (in [(name x) (name y.z)]) [(field a int) (field b #1024 (int)) "
       "(function "
       "c #512 [(parameter d int)]) (function init (block [(pass)])) (function null #16 int)] [B "
       "(. "
       "D c)])])"},
      {"interface A:\n    f()\nenum B:\n    null = 1\n    c\nextend A:\n    pass",
       "(module [(interface A [(function f)]) (enum B [(member null (int 1)) (member c)]) (extend "
       "A)])"},
      {"foreign A(\"x\", text=\"utf16\", optional=true, module=a.b):\n    f(a=int) -> int = "
       "slot(3)\n"
       "    g() = \"h\"\n    handle C(number)\n    callback D = E.f\n    callback F(a=int)\n    "
       "G:\n"
       "        a = int\n    handle()",
       "(module [(foreign A /x [(function f 4 #272 int [(parameter a int)]) (function g /h #256) "
       "(handle C /number) (callback D /f [] [E]) (callback F [(function call [(parameter a "
       "int)])]) "
       "(struct G [(field a int)]) (function handle #256)] [(option text /utf16) (option optional "
       "1) "
       "(option module (. b a))])])"},
      {"public A(\"x\", case=\"camel\"):\n    f():\n        pass",
       "(module [(public A /x [(function f (block [(pass)]))] [(option case /camel)])])"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    Parse parse(c.text);
    EXPECT_EQ(parse.print(parse.root), c.tree);
    EXPECT_EQ(parse.errors, "");
  }
}

TEST(Parser, ReportsEveryBrokenStatementOnce) {
  Parse parse(
      "A:\n"
      "    f():\n"
      "        a = ) )\n"
      "        if a = 1:\n"
      "            b\n"
      "        else:\n"
      "            c\n"
      "        match a:\n"
      "            case 1 2:\n"
      "                b\n"
      "            case 3:\n"
      "                b\n"
      "        d = *\n"
      "    g(\n"
      "        h) = 1\n"
      "import b\n"
      "x = 1\n"
      "    y\n"
      "B:\n"
      "    f(a):\n"
      "        pass\n"
      "    c = 0\n");
  EXPECT_EQ(parse.errors,
            "3:13 this ')' closes nothing: there is no open '('\n"
            "3:15 this ')' closes nothing: there is no open '('\n"
            "4:14 '=' assigns a value; write '==' to compare\n"
            "9:20 expected ':', but found whole number\n"
            "13:14 expected an expression, but found end of line\n"
            "15:9 the parameter 'h' needs a type or a default: 'h=int' or 'h=0'\n"
            "16:1 imports must stand before all declarations\n"
            "17:1 'x = ...' cannot stand alone: values belong in a record, such as 'Main:'\n"
            "20:7 the parameter 'a' needs a type or a default: 'a=int' or 'a=0'\n");
}

void checkNestingLimits() {
  // 5,000 brackets stay below the limit of 10,000 levels. The longer runs must give exactly one
  // error: more would mean that the unwinding levels report again.
  const struct {
    std::string text;
    int64_t errors;
  } cases[] = {
      {std::string(5000, '(') + '1' + std::string(5000, ')'), 0},
      {std::string(1'000'000, '('), 1},
      {std::string(1'000'000, '-') + '1', 1},
      {"1" + std::string(100'000, '+'), 1},
  };
  for (const auto& c : cases) {
    // Ten characters are enough to tell the cases apart; the full texts have up to a million.
    SCOPED_TRACE(c.text.substr(0, 10));
    EXPECT_EQ(Parse("A:\n    a = " + c.text).diagnostics.errorCount, c.errors);
  }
  // A sum nests without any bracket: each " + 1" makes the sum so far the left operand of a new
  // node, so 20,000 additions give a tree 20,000 levels high. Later phases follow it by recursion,
  // so it must be refused like deep brackets.
  std::string sum = "A:\n    a = 1";
  for (int i = 0; i < 20'000; i++) sum += " + 1";
  EXPECT_EQ(Parse(sum).diagnostics.errorCount, 1);
}

// The compiler works on a large stack, too.
TEST(Parser, LimitsNesting) {
  // Each level up to the limit takes stack space in the recursive parse functions, so the check
  // runs with a stack size of 1 << 30, which is 1,073,741,824.
  platform::runOnLargeStack(size_t(1) << 30, [] {
    checkNestingLimits();
    return 0;
  });
}

}  // namespace
}  // namespace rung
