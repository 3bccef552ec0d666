/*
 * Tests the compile-time passes from source text to the changed tree. A helper parses one source
 * with a fixed set of defines, runs the passes and prints the tree as compact text, so a case
 * compares strings rather than nodes. The tests cover values, conditions, nested conditionals, the
 * word when used as a name, error messages and embedded files. Most also compare the collected
 * messages, so an unexpected report fails them too.
 */
#include <gtest/gtest.h>

#include "frontend/lexer.h"
#include "frontend/parser.h"
#include "loader/comptime_passes.h"
#include "model/compilation_context.h"
#include "support/float_text.h"

namespace rung {
namespace {

/// One source file behind its compile-time passes.
struct LoadedFile {
  // Must stay before the context, which is constructed from it.
  DiagnosticStore diagnostics;
  CompilationContext context{diagnostics};
  Id<SyntaxNode> root{};

  // The defines cover the awkward inputs: a negative number, a flag without a value, a number with
  // spaces, sign, underscore and exponent, and a byte that is not valid UTF-8.
  explicit LoadedFile(std::string path = "folder/main.rg") : path_(std::move(path)) {
    define("level", "-3");
    define("name", "Ada");
    define("flag", {});
    define("number", " +1_0.5e1 ");
    define("latin", "caf\xe9");
  }
  void define(std::string_view name, std::optional<std::string_view> value) {
    context.target.defineValues[Text(name)] = Text(value.value_or(""));
    // A define without a value is stored as empty text, so this second map is what tells it from
    // one that was given an empty value.
    context.target.definedWithValue[Text(name)] = value.has_value();
  }
  void load(std::string_view source) {
    Id<SourceFile> file = addSourceFile(diagnostics, path_, path_, std::string(source));
    TokenTable tokens;
    // Taken before the parse, because the passes treat the nodes from here on as those of the
    // file.
    int32_t firstNode = context.tree.nodes.size();
    root = parseModule(diagnostics, context.tree, file, tokens);
    runComptimePasses(context, path_, root, firstNode);
  }
  /// Names of declarations and members, values of fields, calls of statements.
  std::string describe(Id<SyntaxNode> id) const {
    const SyntaxNode& node = context.tree.nodes[id];
    switch (node.kind) {
      case NodeKind::IntegerExpr: return std::to_string(node.intValue);
      case NodeKind::FloatExpr: return floatText(node.floatValue());
      case NodeKind::BoolExpr: return node.intValue ? "true" : "false";
      case NodeKind::StringExpr: return joinTexts('"', node.text, '"');
      // Prints a minus for whatever the operator is. Negative values arrive as a minus before a
      // literal, so -3 is a unary node here.
      case NodeKind::UnaryExpr: return "-" + describe(node.childA);
      case NodeKind::NameExpr: return node.text.string();
      case NodeKind::MemberExpr: return joinTexts(describe(node.childA), '.', node.text);
      case NodeKind::ArgumentExpr:
      case NodeKind::ExpressionStmt: return describe(node.childA);
      // Prints the body alone; the condition of a branch does not show up in the expected texts.
      case NodeKind::ConditionBranch: return describe(node.childB);
      case NodeKind::FieldDecl: return joinTexts(node.text, '=', describe(node.childA));
      case NodeKind::CallExpr: return joinTexts(describe(node.childA), '(', describeList(id), ')');
      case NodeKind::FunctionDecl: return joinTexts(node.text, '(', describe(node.childB), ')');
      case NodeKind::StartBlockStmt: return joinTexts("start(", describe(node.childB), ')');
      case NodeKind::ListExpr: return joinTexts('[', describeList(id), ']');
      // A node without a name, such as a block, shows as bare parentheses around its children.
      // This is where the nested parentheses in the expected texts come from.
      default: return joinTexts(node.text, '(', describeList(id), ')');
    }
  }
  std::string describeList(Id<SyntaxNode> id) const {
    std::string text;
    for (Id<SyntaxNode> child : childList(context.tree, id)) {
      text += (text.empty() ? "" : " ") + describe(child);
    }
    return text;
  }
  // Joins the main messages, one per line. Notes and help texts are not part of it.
  std::string messages() const {
    std::string text;
    for (const Diagnostic& diagnostic : diagnostics.diagnostics) text += diagnostic.message + "\n";
    return text;
  }

 private:
  std::string path_;
};

}  // namespace

TEST(Comptime, PutsValuesIntoTheTree) {
  // The fallback decides the form of a define's value: level is -3 beside 5, -3.0 beside 5.0 and
  // i8(-3) beside i8(5). The text of number reads as 10.5 times 10, hence 105.0. As other is not
  // defined, its fallback -5 comes back. The platform cases rely on the target that a new context
  // starts with.
  const struct {
    const char* expression;
    const char* value;
  } cases[] = {
      {"comptime.platform", "\"linux\""},
      {"comptime.pointer_bits", "64"},
      {"comptime.is_linux", "true"},
      {"comptime.is_web", "false"},
      {"comptime.is_unix", "true"},
      {"comptime.defined(\"flag\")", "true"},
      {"comptime.defined(\"other\")", "false"},
      {"comptime.value(\"level\", 5)", "-3"},
      {"comptime.value(\"level\", 5.0)", "-3.0"},
      {"comptime.value(\"level\", i8(5))", "i8(-3)"},
      {"comptime.value(\"number\", 0.5)", "105.0"},
      {"comptime.value(\"other\", -5)", "-5"},
      {"comptime.value(\"name\", \"\")", "\"Ada\""},
      {"comptime.value(\"latin\", \"\")", "\"caf\ufffd\""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.expression);
    // Each case gets a new context, so nodes and messages of one case cannot reach the next.
    LoadedFile file;
    file.load(joinTexts("Limits:\n    a = ", c.expression, "\n"));
    EXPECT_EQ(file.describeList(file.root), joinTexts("Limits(a=", c.value, ")"));
    EXPECT_EQ(file.messages(), "");
  }
}

TEST(Comptime, DecidesConditions) {
  // Covers membership, ordering, formatted text and the conditional expression. Texts compare from
  // the first character on, so "b" is not below "abc" although it is shorter.
  const struct {
    const char* condition;
    bool holds;
  } cases[] = {
      {"comptime.platform == \"linux\" and not comptime.is_web", true},
      {"comptime.platform in [\"web\", \"windows\"]", false},
      {"comptime.platform not in [\"web\", \"windows\"]", true},
      {"comptime.value(\"level\", 0) < 0", true},
      {"comptime.pointer_bits >= 64", true},
      {"f\"{comptime.platform}-{comptime.pointer_bits}\" == \"linux-64\"", true},
      {"\"b\" <= \"abc\"", false},
      {"\"yes\" == (\"yes\" if comptime.is_linux else \"no\")", true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.condition);
    LoadedFile file;
    // Both branches declare something, so a false condition shows as B and cannot be confused with
    // an empty result.
    file.load(joinTexts("when ", c.condition,
                        ":\n    A:\n        x = 1\nelse:\n    B:\n        y = 1\n"));
    EXPECT_EQ(file.describeList(file.root), c.holds ? "A(x=1)" : "B(y=1)");
    EXPECT_EQ(file.messages(), "");
  }
}

TEST(Comptime, ResolvesConditionalsAtEveryDepth) {
  LoadedFile file;
  // Conditionals stand around imports, among members, inside a function body, within each other
  // and in a start block. The web branches and the else branch with missing are the ones not
  // chosen.
  file.load(R"(
import tools
when comptime.is_web:
    import pages
else:
    import files
Main:
    when comptime.platform:
        case "linux", "macos":
            x = 1
        case _:
            x = 2
    run():
        if true:
            when comptime.is_linux:
                when comptime.is_unix:
                    print(1)
            else:
                print(missing)
        start:
            when comptime.is_linux:
                print(2)
)");
  EXPECT_EQ(file.messages(), "");
  std::string imports;
  for (Id<SyntaxNode> import : secondChildList(file.context.tree, file.root)) {
    imports += file.context.tree.nodes[import].text.string() + " ";
  }
  // The chosen import takes the place of its conditional, so the order of the source is kept.
  EXPECT_EQ(imports, "tools files ");
  // The four parentheses after run are those of the function, its body, the if and the body of the
  // if. The two nested conditionals add no level, because their statements moved up into the
  // surrounding body.
  EXPECT_EQ(file.describeList(file.root), "Main(x=1 run((((print(1))) start((print(2))))))");
  // Imports and names from bodies that were not chosen are gone from the tree but remain known in
  // the context.
  EXPECT_TRUE(file.context.discardedCodeImports.contains(Text("pages")));
  EXPECT_TRUE(file.context.discardedCodeNames.contains(Text("missing")));

  LoadedFile switchedOff;
  // The condition without a colon belongs to the whole file. The unknown property below it brings
  // no message, because a switched-off file is not scanned.
  switchedOff.load("when comptime.is_web\nA:\n    x = comptime.nothing\n");
  EXPECT_EQ(switchedOff.context.tree.nodes[switchedOff.root].intValue, 1);
  EXPECT_EQ(switchedOff.describeList(switchedOff.root), "");
  EXPECT_EQ(switchedOff.messages(), "");
}

TEST(Comptime, TellsConditionsFromNamesByWhatFollows) {
  LoadedFile file;
  // Here when serves both as a conditional and as a plain name. A parenthesis behind it does not
  // decide: the first line goes on after the closing one and is a condition, while when(at=int)
  // declares a function and when(2) calls it.
  file.load(R"(
Main:
    when (comptime.is_web or comptime.is_linux) and comptime.is_unix:
        x = 1
    when(at=int):
        when (comptime.is_web or comptime.is_linux) and comptime.is_unix:
            print(1)
        when(2)
        when = [3]
        when[0] = 4
)");
  EXPECT_EQ(file.messages(), "");
  // The conditional in the body has become print(1), the call is kept, and the two assignments
  // print as empty parentheses since they have neither a name nor listed children.
  EXPECT_EQ(file.describeList(file.root), "Main(x=1 when((print(1) when(2) () ())))");
}

TEST(Comptime, ReportsEachFaultOnce) {
  // Several cases put the fault inside a larger condition, where the missing value passes through
  // comparisons and operators without a second report. The large number is 2 to the power of 64
  // minus 1, above the int64 limit of 9223372036854775807. The when with just a linux case must
  // name the four platforms left over.
  const struct {
    const char* source;
    const char* message;
  } cases[] = {
      {"A:\n    x = comptime.colour\n", "there is no property 'comptime.colour'"},
      {"when comptime.colour == 1:\n    A:\n        x = 1\n",
       "there is no property 'comptime.colour'"},
      {"A:\n    x = comptime\n", "'comptime' cannot be used by itself"},
      {"A:\n    x = comptime.platform.trim()\n", "there is no function 'comptime.platform.trim'"},
      {"A:\n    x = comptime.virtual_machine\n",
       "'comptime.virtual_machine' is reserved for the library"},
      {"when comptime.platform == \"linus\":\n    A:\n        x = 1\n",
       "'linus' is never the value of comptime.platform"},
      {"when not comptime.colour or comptime.is_linux:\n    A:\n        x = 1\n",
       "there is no property 'comptime.colour'"},
      {"when comptime.pointer_bits < 18446744073709551615:\n    A:\n        x = 1\n",
       "the number does not fit into int"},
      {"A:\n    x = comptime.defined(\"\")\n", "comptime.defined needs a name in quotes first"},
      {"when comptime.pointer_bits:\n    A:\n        x = 1\n",
       "the condition must be true or false"},
      {"when comptime.pointer_bits == \"64\":\n    A:\n        x = 1\n",
       "the two sides of this comparison have different types"},
      {"when comptime.pointer_bits + 1 == 65:\n    A:\n        x = 1\n",
       "this expression cannot be evaluated at compile time"},
      {"when comptime.is_linux:\n    comptime.error(f\"no {comptime.platform}\")\n", "no linux"},
      {"A:\n    x = comptime.value(\"flag\", 1)\n",
       "the define 'flag' has no value: give it as -D flag=VALUE"},
      {"A:\n    x = comptime.value(\"name\", 1)\n", "the define 'name=Ada' must be a whole number"},
      {"when comptime.platform:\n    case \"linux\":\n        A:\n            x = 1\n",
       "this 'when' has no case for comptime.platform 'windows', 'macos', 'android', 'web'"},
      {"A:\n    x = comptime.read_text(\"nowhere.txt\")\n",
       "comptime.read_text: 'nowhere.txt' cannot be read (looked for folder/nowhere.txt)"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.source);
    LoadedFile file;
    file.load(c.source);
    // The whole text is compared, so the same fault reported twice would fail.
    EXPECT_EQ(file.messages(), joinTexts(c.message, '\n'));
  }
}

TEST(Comptime, EmbedsFiles) {
  using namespace platform;
  // The files are real ones in a directory of their own, which the last line of the test removes.
  std::string folder = createPrivateDirectory(temporaryDirectory(), "comptime-test-");
  createDirectories(folder + "/assets/deep/.hidden");
  for (const char* name :
       {"b.txt", "a.txt", ".c.txt", "deep/d.txt", "deep/.hidden/e.txt", "f.png", "caf\xe9"}) {
    // Each file holds its own relative name, so a pair shows which file its contents came from.
    writeWholeFile(joinTexts(folder, "/assets/", name), name, WriteMode::Plain);
  }
  std::string everyByte;
  // Includes the zero byte, line breaks and bytes above 127, none of which may be changed or cut
  // off by read_bytes.
  for (int i = 0; i < 256; i++) everyByte += char(i);
  writeWholeFile(folder + "/bytes", everyByte, WriteMode::Plain);
  // The pattern *.txt also finds deep/d.txt, but not .c.txt or anything in .hidden. The matches
  // come in sorted order, although b.txt was written before a.txt. With several patterns a file
  // needs to match just one. Bytes arrive as a literal with a call of bytes() behind it.
  const struct {
    const char* expression;
    std::string value;
  } cases[] = {
      {"comptime.read_text(\"assets/a.txt\")", "\"a.txt\""},
      {"comptime.read_bytes(\"bytes\")", joinTexts('"', everyByte, "\".bytes()")},
      {"comptime.embed_directory(\"assets\", \"*.txt\")",
       "[(\"a.txt\" \"a.txt\") (\"b.txt\" \"b.txt\") (\"deep/d.txt\" \"deep/d.txt\")]"},
      {"comptime.embed_directory(\"assets\", \"deep/*\", \"**.png\")",
       "[(\"deep/d.txt\" \"deep/d.txt\") (\"f.png\" \"f.png\")]"},
      // A name is text for those who read it; the contents stay as they are.
      {"comptime.embed_directory(\"assets\", \"caf*\")", "[(\"caf\ufffd\" \"caf\xe9\")]"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.expression);
    // The source path lies in the new directory, so assets and bytes are found relative to it; the
    // path itself need not exist as a file.
    LoadedFile file(folder + "/main.rg");
    file.load(joinTexts("A:\n    x = ", c.expression, "\n"));
    EXPECT_EQ(file.describeList(file.root), joinTexts("A(x=", c.value, ")"));
    EXPECT_EQ(file.messages(), "");
    // The map is keyed by the source file, so it has one entry no matter how many files were
    // embedded.
    EXPECT_EQ(file.context.target.comptimeFilePaths.size(), 1);
  }
  // The same bytes that read_bytes accepts are refused as text: 0x80 follows 0x7f without a lead
  // byte, which UTF-8 does not allow.
  LoadedFile file(folder + "/main.rg");
  file.load("A:\n    x = comptime.read_text(\"bytes\")\n");
  EXPECT_EQ(file.messages(), "the file holds no text in UTF-8\n");
  deleteTree(folder);
}

}  // namespace rung
