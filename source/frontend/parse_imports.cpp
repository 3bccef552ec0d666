/*
 * Parses import lines and the compile-time 'when' conditional, and sorts what a finished
 * conditional holds into imports and other items. parseCompileTimeConditional hands the context
 * and the enclosing declaration down unchanged through parseBody to parseBodyItem, which calls it
 * again for a 'when' inside a 'when'. Failure travels upwards as an empty id or empty text, so
 * callers test each result before they go on. opensConditional and rejectConditional look ahead
 * without consuming tokens.
 */
#include "frontend/contextual_words.h"
#include "frontend/parser_state.h"

namespace rung {
namespace {

/// Library modules import each other under paths of their own and use the last part as the name.
constexpr std::string_view aliasedPathPrefix = "core.";

/// The path of a module; the empty text when it failed.
Text parseImportPath(ParserState& state) {
  // A run of leading dots can arrive as a mix of Dot and DotDot tokens, so the text of each is
  // appended until neither follows.
  std::string path;
  while (atToken(state, TokenKind::Dot) || atToken(state, TokenKind::DotDot)) {
    path += operatorText(currentKind(state));
    advance(state);
  }
  // Tested only behind dots, as in "from . import x". Without it the 'import' would reach
  // parseDottedName as a wrong name and get a less fitting message.
  if (!path.empty() && atToken(state, TokenKind::ImportKeyword)) {
    reportParseError(state, "the name of a module is missing behind the '.'");
    return {};
  }
  if (atToken(state, TokenKind::StringLiteral)) {
    reportParseError(state, "the name of a module is written without quotes");
    return {};
  }
  Text name = parseDottedName(state);
  // An empty name is returned as it is, because joining it to the dots would make a failed path
  // look like a good one.
  return name.empty() || path.empty() ? name : internText(joinTexts(path, name));
}

// Fills the import's child list with one ImportedName for each name. The result is taken from
// state.panic alone, so the early breaks count as failure only through the flag that the failed
// expectName leaves behind.
bool parseImportedNames(ParserState& state, Id<SyntaxNode> import) {
  if (atToken(state, TokenKind::Star)) {
    reportParseError(state, "'*' does not import everything; list the names, or import the module");
    return false;
  }
  NodeList names(state);
  // Each comma demands another name, so a comma at the end of the line is an error.
  do {
    Id<SyntaxNode> item = newNode(state, NodeKind::ImportedName, currentLocation(state));
    SyntaxNode& node = state.node(item);
    // text is the name in the module, secondText the name used here. Both start equal, and 'as'
    // replaces only the second: "a as b" gives "a" and "b".
    node.text = node.secondText = expectName(state, "a name to import");
    if (node.text.empty()) break;
    if (acceptToken(state, TokenKind::AsKeyword)) {
      node.secondText = expectName(state, "a new name behind 'as'");
      if (node.secondText.empty()) break;
    }
    names.add(item);
  } while (acceptToken(state, TokenKind::Comma));
  setChildList(state.tree, import, names.nodes());
  return !state.panic;
}

Id<SyntaxNode> parseBody(ParserState& state, ConditionalContext context,
                         Id<SyntaxNode> declaration);

// Blank lines, nested conditionals, compile-time calls and 'pass' mean the same in every context,
// so they are handled before the switch on the context.
void parseBodyItem(ParserState& state, ConditionalContext context, Id<SyntaxNode> declaration,
                   NodeList& list) {
  // A failed item comes back as an empty id and must not enter the list, whose members are later
  // used as indexes into the tree.
  auto addItem = [&](Id<SyntaxNode> item) {
    if (item) list.add(item);
  };
  TokenKind kind = currentKind(state);
  if (kind == TokenKind::Newline) return advance(state);
  if (kind == TokenKind::WhenKeyword) {
    return addItem(parseCompileTimeConditional(state, context, declaration));
  }
  if (isNameTextAt(state, compileTimeNamespaceName)) {
    return addItem(parseAssignmentOrExpressionStatement(state, currentLocation(state)));
  }
  // 'pass' leaves no node, so a body that holds nothing else becomes a Block without children.
  if (kind == TokenKind::PassKeyword) {
    advance(state);
    expectEndOfStatement(state);
    return;
  }
  switch (context) {
    case ConditionalContext::Module:
      if (kind == TokenKind::ImportKeyword || kind == TokenKind::FromKeyword) {
        // With false, parseImport does not complain about the place of an import inside a
        // conditional.
        return addItem(parseImport(state, false));
      }
      return addItem(parseTopLevelItem(state));
    case ConditionalContext::DeclarationMembers:
      return parseDeclarationMember(state, declaration, list);
    case ConditionalContext::ForeignBlock: return parseForeignBlockItem(state, list);
    case ConditionalContext::Statements: break;
  }
  failCheck("a body of statements, not of items");
}

/// The body of one branch: statements, or items as they stand around the conditional.
Id<SyntaxNode> parseBody(ParserState& state, ConditionalContext context,
                         Id<SyntaxNode> declaration) {
  Id<SyntaxNode> body;
  if (context == ConditionalContext::Statements) {
    body = parseBlock(state);
  } else {
    // Bodies can nest through parseBodyItem, so the depth is guarded here. parseBlock takes a
    // Nesting of its own, which is why the other branch has none.
    Nesting nesting(state);
    if (!nesting.isAllowed() ||
        !expectBlockStart(state, "the lines below a 'when' must be indented by 4 spaces")) {
      return {};
    }
    body = newNode(state, NodeKind::Block, previousLocation(state));
    NodeList items(state);
    parseLines(state, [&] { parseBodyItem(state, context, declaration, items); });
    setChildList(state.tree, body, items.nodes());
  }
  // Read after the whole body is parsed: the nodes made for the body are counted by then, and
  // those of later branches are not.
  if (body) state.node(body).intValue = state.tree.nodes.size();
  return body;
}

/// The indented "case" branches; the current token is the first one.
Id<SyntaxNode> parseCompileTimeBranches(ParserState& state, SourceLocation location,
                                        Id<SyntaxNode> value, ConditionalContext context,
                                        Id<SyntaxNode> declaration) {
  Id<SyntaxNode> conditional = newNode(state, NodeKind::CompileTimeMatch, location);
  state.node(conditional).childA = value;
  // parseCaseBranches calls this with the state alone, so context and declaration are captured. A
  // missing 'case', bad patterns and a failed body all leave childB empty, and the one test at the
  // end covers the three.
  auto parseBranch = [context, declaration](ParserState& at) {
    Id<SyntaxNode> branch = newNode(at, NodeKind::CaseBranch, currentLocation(at));
    if (!acceptToken(at, TokenKind::CaseKeyword)) {
      reportParseError(at, joinTexts("expected 'case', but found ", describeToken(at)));
    } else if (parseCasePatterns(at, branch)) {
      at.node(branch).childB = parseBody(at, context, declaration);
    }
    return at.node(branch).childB ? branch : Id<SyntaxNode>{};
  };
  return parseCaseBranches(state, conditional, parseBranch) ? conditional : Id<SyntaxNode>{};
}

}  // namespace

// Grows the name part by part: "a.b.c" passes through "a" and "a.b". A missing part, as in "a.",
// empties the name, which both ends the loop and tells the caller of the failure.
Text parseDottedName(ParserState& state) {
  constexpr std::string_view description = "the name of a module";
  Text name = expectName(state, description);
  while (!name.empty() && acceptToken(state, TokenKind::Dot)) {
    Text part = expectName(state, description);
    name = part.empty() ? part : internText(joinTexts(name, '.', part));
  }
  return name;
}

// The current token must be 'import' or 'from', since the second branch skips its token without a
// look. An import that comes too late is reported but still parsed, so its node exists for later
// steps.
Id<SyntaxNode> parseImport(ParserState& state, bool seenDeclaration) {
  SourceLocation location = currentLocation(state);
  if (seenDeclaration) {
    reportError(state.diagnostics, location, "imports must stand before all declarations");
  }
  Id<SyntaxNode> import = newNode(state, NodeKind::ImportDecl, location);
  SyntaxNode& node = state.node(import);
  if (acceptToken(state, TokenKind::ImportKeyword)) {
    node.text = parseImportPath(state);
    if (node.text.empty()) return {};
    std::string_view path = node.text;
    if (acceptToken(state, TokenKind::AsKeyword)) {
      node.secondText = expectName(state, "a new name behind 'as'");
      if (node.secondText.empty()) return {};
    } else if (path.starts_with(aliasedPathPrefix)) {
      node.secondText = internText(path.substr(path.rfind('.') + 1));
    }
  } else {
    advance(state);
    setNodeFlag(node, NodeFlag::ImportsNames);
    node.text = parseImportPath(state);
    if (node.text.empty() || !expectToken(state, TokenKind::ImportKeyword) ||
        !parseImportedNames(state, import)) {
      return {};
    }
  }
  // Must come before expectEndOfStatement, while the previous token is still the last one of the
  // import itself.
  node.location = joinLocations(location, previousLocation(state));
  // The comma and the slash are tested before the general check for the end of the line, to give
  // advice that fits. Only the plain 'import' form can meet a comma here, as parseImportedNames
  // takes those of the other form.
  if (atToken(state, TokenKind::Comma)) {
    reportParseError(state, "one 'import' names one module; write a line for each");
    return {};
  }
  if (atToken(state, TokenKind::Slash)) {
    reportParseError(state, "write '.' for '/' in the name of a module");
    return {};
  }
  return expectEndOfStatement(state) ? import : Id<SyntaxNode>{};
}

// "when = 1" is an assignment, and "when x" opens a conditional. Behind "when(" two more tokens
// decide: "when((a", "when(not a" and "when(a.b" open one, while "when(a=1)" and "when(a)" do not.
bool opensConditional(const ParserState& state) {
  if (!atToken(state, TokenKind::WhenKeyword)) return false;
  TokenKind next = peekToken(state, 1);
  if (next != TokenKind::LeftParen) return next != TokenKind::Assign;
  // A parameter is written "name=".
  TokenKind first = peekToken(state, 2);
  return first == TokenKind::LeftParen || first == TokenKind::NotKeyword ||
         (first == TokenKind::Name && peekToken(state, 3) == TokenKind::Dot);
}

// True means that the error is reported and the caller must stop. Only a name or 'not' behind
// 'when' counts; before other tokens the caller goes on as usual.
bool rejectConditional(ParserState& state) {
  TokenKind next = peekToken(state, 1);
  if (!atToken(state, TokenKind::WhenKeyword) ||
      (next != TokenKind::Name && next != TokenKind::NotKeyword)) {
    return false;
  }
  reportParseError(state, "a 'when' cannot stand here; write it around the whole block");
  return true;
}

Id<SyntaxNode> parseCompileTimeConditional(ParserState& state, ConditionalContext context,
                                           Id<SyntaxNode> declaration) {
  SourceLocation location = currentLocation(state);
  advance(state);
  Id<SyntaxNode> condition = parseExpression(state);
  if (!condition) return {};
  // Four tokens are compared before one is consumed, because in the other form parseBody needs the
  // ':' itself. The loop then skips ':', the newline and the indent, which puts the first 'case'
  // under the cursor.
  if (atToken(state, TokenKind::Colon) && peekToken(state, 1) == TokenKind::Newline &&
      peekToken(state, 2) == TokenKind::Indent && peekToken(state, 3) == TokenKind::CaseKeyword) {
    for (int i = 0; i < 3; i++) advance(state);
    return parseCompileTimeBranches(state, location, condition, context, declaration);
  }
  Id<SyntaxNode> conditional = newNode(state, NodeKind::CompileTimeIf, location);
  NodeList branches(state);
  // Each round wraps a condition that is already parsed: the first comes from above, later ones
  // from behind 'elif' at the end of the round before.
  while (true) {
    Id<SyntaxNode> branch =
        newNode(state, NodeKind::ConditionBranch, state.node(condition).location);
    state.node(branch).childA = condition;
    state.node(branch).childB = parseBody(state, context, declaration);
    if (!state.node(branch).childB) return {};
    branches.add(branch);
    if (!acceptToken(state, TokenKind::ElifKeyword)) break;
    condition = parseExpression(state);
    if (!condition) return {};
  }
  // The 'else' body has no condition and so stays out of the branch list; it hangs on childC of
  // the conditional.
  if (acceptToken(state, TokenKind::ElseKeyword)) {
    state.node(conditional).childC = parseBody(state, context, declaration);
    if (!state.node(conditional).childC) return {};
  }
  setChildList(state.tree, conditional, branches.nodes());
  return conditional;
}

// Visits the bodies of all branches and the 'else' body, and descends into nested conditionals. An
// import beside a nested 'when' that holds a record sets both flags.
ConditionalContents classifyConditionalItems(const SyntaxTree& tree, Id<SyntaxNode> conditional) {
  ConditionalContents contents;
  auto classifyBody = [&](Id<SyntaxNode> body) {
    for (Id<SyntaxNode> item : childList(tree, body)) {
      switch (tree.nodes[item].kind) {
        case NodeKind::ImportDecl: contents.hasImports = true; break;
        // Sets neither flag, so a body with nothing but compile-time calls counts as empty here.
        case NodeKind::ExpressionStmt: break;
        case NodeKind::CompileTimeIf:
        case NodeKind::CompileTimeMatch: {
          ConditionalContents inner = classifyConditionalItems(tree, item);
          contents.hasImports |= inner.hasImports;
          contents.hasOtherItems |= inner.hasOtherItems;
          break;
        }
        default: contents.hasOtherItems = true;
      }
    }
  };
  for (Id<SyntaxNode> branch : childList(tree, conditional)) {
    classifyBody(tree.nodes[branch].childB);
  }
  if (Id<SyntaxNode> otherwise = tree.nodes[conditional].childC) classifyBody(otherwise);
  return contents;
}

}  // namespace rung
