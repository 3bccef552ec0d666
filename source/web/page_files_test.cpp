/*
 * Compares the page and the loader script with the text they should have. A name must be escaped
 * differently in a title, an address and a script, and a page counts as written by a build only
 * while its text is unchanged. The script must group imports by their block, whatever order they
 * were declared in.
 */
#include "web/page_files.h"

#include <gtest/gtest.h>

#include "lir/low_ir_builder.h"
#include "lir/low_ir_module.h"

namespace rung {

TEST(PageFiles, NamesAreEscapedForTheirPlace) {
  constexpr std::string_view name = "a&b's <\"#>";
  std::string page = buildHostPage(name);
  EXPECT_NE(page.find("<title>a&amp;b's &lt;&quot;#&gt;</title>"), std::string::npos);
  EXPECT_NE(page.find("src=\"a%26b%27s%20%3C%22%23%3E.js\""), std::string::npos);
  EXPECT_TRUE(isHostPage(page, name));
  // Without the mark, isHostPage has no hash to check and compares the whole text with the forms
  // it knows.
  std::string oldPage = page.substr(0, page.rfind("<!--"));
  EXPECT_TRUE(isHostPage(oldPage, name));
  oldPage.insert(oldPage.find("</head>"), "<link rel=\"icon\" href=\"data:,\">\n");
  EXPECT_TRUE(isHostPage(oldPage, name));
  // The first page still has its mark, so the hash reveals the change; the other fails the
  // comparison of the whole text.
  for (std::string* changed : {&page, &oldPage}) {
    EXPECT_FALSE(isHostPage(changed->replace(changed->find("<body>"), 6, "<body hidden>"), name));
  }
  EXPECT_FALSE(isHostPage("", name));

  // The name also stands in a comment of one line, which a raw line break would end.
  std::string script = buildLoaderScript({}, "a\"b\n\\\u2028", "");
  EXPECT_EQ(script,
            "// a\\\"b\\x0A\\\\\\u2028.js loads a\\\"b\\x0A\\\\\\u2028.wasm\n"
            "(function $script() {\n\"use strict\";\n"
            "$host.run_program(\"a\\\"b\\x0A\\\\\\u2028.wasm\", []);\n}).call(this);\n");
}

TEST(PageFiles, ScriptHasTheFunctionsOfEachBlock) {
  LowIrModule module;
  int32_t page = lirInternNamePair(module, Text("Page (a)"), Text("let pen;"));
  int32_t timer = lirInternNamePair(module, Text("Timer (b)"), {});
  lirDeclareImport(module, page, Text("draw.0"), Text("(x) => { return draw(x); }, \"n\""), false);
  lirDeclareImport(module, timer, Text("rest.1"), Text("async () => { await rest(); }, \"\""),
                   true);
  // Declared last but listed with the first block, under its own id 2. It may wait, so 2 also
  // stands in the list for `run_program`.
  lirDeclareImport(module, page, Text("clear.2"), Text("() => { return clear(); }, \"\""), true);
  EXPECT_EQ(buildLoaderScript(module, "x", "// Shared\n\n  shared();  // once\n  // the end\n"),
            "// x.js loads x.wasm\n"
            "(function $script() {\n\"use strict\";\n"
            "shared();  // once\n"
            "try { // Page (a)\nlet pen;\n"
            "$host.functions[\"0\"] = [\"draw\", (x) => { return draw(x); }, \"n\"]\n"
            "$host.functions[\"2\"] = [\"clear\", () => { return clear(); }, \"\"]\n"
            "} catch (error) { $host.give_up_block(error); }\n"
            "try { // Timer (b)\n"
            "$host.functions[\"1\"] = [\"rest\", async () => { await rest(); }, \"\"]\n"
            "} catch (error) { $host.give_up_block(error); }\n"
            "$host.run_program(\"x.wasm\", [1, 2]);\n}).call(this);\n");
}

}  // namespace rung
