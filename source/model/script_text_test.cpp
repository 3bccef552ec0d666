/*
 * Runs `readScriptText` over short scripts and checks its three answers: whether the text is an
 * expression, whether it gives a value and whether it waits. Each list pairs with its opposite,
 * and a failure prints the script that caused it.
 */
#include "model/script_text.h"

#include <gtest/gtest.h>

namespace rung {

TEST(ScriptText, TellsExpressionsFromStatements) {
  constexpr const char* expressions[] = {
      "text.split(';').length",
      "[1, 2].map((x) => { return x * 2; })[1]",
      "text.replace(/[';\"/]/g, '')",
      "a / b; // the share; not the rest",
      "`${list.map((x) => { return x; })}; ${'}'}`",
      "\"it's; \\\"so\\\"\"",
      "call(1, // one;\n  2)",
      "function (event) { return false; }",
      "async () => { await rest(); }",
      "{name: 'a'}",
      "{name: 'a; b', run: () => { a(); }}",
      "iffy + returned",
      "await rest();\n",
      "text.split(',')\n  // parts\n  .map((x) => x + 1)",
      "first ||\n  second\n  ? 'a'\n  : 'b'",
      "'name'\nin values /*\n*/ !==\n!wanted",
      "(x) =>\n  x * 2",
  };
  for (const char* code : expressions) EXPECT_TRUE(readScriptText(code).isExpression) << code;

  // Many of these differ from an expression by one detail. In "a()\nb()" the line break ends a
  // statement because a word follows a closed bracket, and "return(1)" has no blank behind its
  // first word.
  constexpr const char* statements[] = {
      "if (document.body) document.body.hidden = true",
      "let a = 1; return a",
      "a();\nb()",
      "a()\nb()",
      "a = 1 // one\n\n++b",
      "i++\nb = i",
      "a()\n!b && c()",
      "return(1)",
      "/* the sum */ return 1 + 1",
      "function f() { return 1 } f()",
      "{ let a = 1; b(a); }",
      "{ rows: for (const a of list) b(a); }",
      "for (const a of list) b(a)",
      "",
  };
  for (const char* code : statements) EXPECT_FALSE(readScriptText(code).isExpression) << code;

  // The cut falls behind the last code that is no blank, semicolon or comment.
  EXPECT_EQ(readScriptText("a / b; // the share").code, "a / b");
}

// A `return` counts when it stands outside of functions, even if one path alone reaches it. "a()"
// gives a value because it is an expression.
TEST(ScriptText, FindsStatementsThatGiveNothing) {
  for (const char* code : {"a()", "let b = 1; return b", "if (a) return 1\nb()",
                           "const f = () => { return 1 }; { return f() }"}) {
    EXPECT_TRUE(readScriptText(code).givesValue) << code;
  }
  for (const char* code :
       {"let b = 1\nb", "returned(); a.return", "a('return'); b // return",
        "let b = a.map((x) => { return x * 2; })\nb.length", "function f(x) { return x } f(1)"}) {
    EXPECT_FALSE(readScriptText(code).givesValue) << code;
  }
}

// The word must stand whole, outside of quotes and comments and not behind a dot. Code in `${}` of
// a template counts.
TEST(ScriptText, FindsWhatWaits) {
  constexpr const char* waiting[] = {"await rest()", "`${await text()}`",
                                     "let a = [await b]; return a[0]"};
  for (const char* code : waiting) EXPECT_TRUE(readScriptText(code).waits) << code;
  constexpr const char* others[] = {"show('await')", "awaited(1)", "list.await", "a() // await"};
  for (const char* code : others) EXPECT_FALSE(readScriptText(code).waits) << code;
}

}  // namespace rung
