/*
 * Parses what stands at the top level of a source file: records, interfaces, enumerations, foreign
 * blocks, public blocks and extensions, with the members inside them. parseTopLevelItem chooses a
 * parser by the current token, and parseNamedItem looks up to two tokens further when that token
 * is a name. The parsers share one ParserState: each moves its position forward, creates nodes in
 * its tree and collects finished members in a NodeList that becomes the parent's child list.
 * Failure goes to the caller as an empty Id or as false, and state.panic is tested where an error
 * may have come from a nested call. A member that cannot be read is reported and stays out of its
 * parent's list.
 */
#include "frontend/contextual_words.h"
#include "frontend/declaration_advice.h"
#include "frontend/parser_state.h"
#include "support/kind_table.h"

namespace rung {
namespace {

// Mentions 'pass' because the bodies that use this text, those of records, foreign blocks and
// public blocks, may be empty.
constexpr std::string_view membersMessage =
    "expected the members of the declaration, indented by 4 spaces; write 'pass' when there are "
    "none";

constexpr std::string_view enumerationMessage =
    "expected the members of the enumeration, at least one, each on a line indented by 4 spaces";

/// A record is named like Account or _Account.
bool hasDeclarationName(const Token& token) {
  // Leading underscores are skipped, so "_Account" is judged by its 'A'. Only the ASCII capitals A
  // to Z count.
  std::string_view name = token.text;
  size_t first = name.find_first_not_of('_');
  // A name of underscores alone, such as "__", gives npos, which has to be ruled out before
  // name[first] is read.
  return first != std::string_view::npos && name[first] >= 'A' && name[first] <= 'Z';
}

// --- Functions ---

bool parseParameters(ParserState& state, Id<SyntaxNode> function) {
  // Reads "(name = value, ...)". The '=' and its expression are required for each parameter; the
  // expression becomes childA of the ParameterDecl.
  if (!expectToken(state, TokenKind::LeftParen)) return false;
  NodeList parameters(state);
  while (!atToken(state, TokenKind::RightParen)) {
    // Created before the name is read, so that the node has the location of the parameter's first
    // token.
    Id<SyntaxNode> parameter = newNode(state, NodeKind::ParameterDecl, currentLocation(state));
    if (rejectParameterStart(state)) break;
    Text name = expectName(state, "the name of a parameter");
    if (name.empty()) break;
    if (!acceptToken(state, TokenKind::Assign)) {
      reportParameterForm(state, function, name);
      break;
    }
    Id<SyntaxNode> value = parseExpression(state);
    if (!value || rejectParameterEnd(state, name, value)) break;
    state.node(parameter).text = name;
    state.node(parameter).childA = value;
    parameters.add(parameter);
    // After a comma the loop condition looks for ')' again, so a trailing comma as in "(a = 1,)"
    // is accepted.
    if (!acceptToken(state, TokenKind::Comma)) break;
  }
  setChildList(state.tree, function, parameters.nodes());
  // The loop is left by break both after the last parameter and after an error. Testing
  // state.panic first keeps an error in a parameter from being followed by a second one about the
  // missing ')'.
  return !state.panic && expectToken(state, TokenKind::RightParen);
}

/// "-> T".
bool parseResultClause(ParserState& state, Id<SyntaxNode> function) {
  // Has to come before the test for the arrow: '=>' is not an Arrow token, so the function would
  // pass as one without a result and the '=' would confuse the caller.
  if (areJoined(state, state.position + 1, TokenKind::Assign, TokenKind::Greater)) {
    reportParseError(state, "write '->' for '=>'");
    return false;
  }
  // A missing clause is a success; the function then has neither the HasResult flag nor a childA.
  if (!acceptToken(state, TokenKind::Arrow)) return true;
  if (isNameTextAt(state, "None") || isNameTextAt(state, "void")) {
    reportParseError(state, joinTexts("leave out '-> ", currentToken(state).text,
                                      "': a function without a result has none"));
    return false;
  }
  setNodeFlag(state.node(function), NodeFlag::HasResult);
  state.node(function).childA = parseExpression(state);
  // In "-> int, string" the expression ends at the comma with only 'int' read. The test of childA
  // avoids a second report when the expression itself failed.
  if (state.node(function).childA && atToken(state, TokenKind::Comma)) {
    reportParseError(state, "several results are one tuple, in parentheses: '-> (int, string)'");
  }
  return !state.panic;
}

// The location starts at the given place and is as long as the name, 4 for "read". Callers must
// take the place before they consume the name.
Id<SyntaxNode> newFunction(ParserState& state, SourceLocation place, Text name) {
  SourceLocation location =
      newLocation(fileOf(place), lineOf(place), columnOf(place), int64_t(name.view().size()));
  Id<SyntaxNode> function = newNode(state, NodeKind::FunctionDecl, location);
  state.node(function).text = name;
  return function;
}

// Reads the name, the parameters and the result, and stops there. What may follow, a ':' with a
// body or the end of the line, is decided by the caller. On failure the Id is empty, although the
// node may already have been created.
Id<SyntaxNode> parseFunctionHeader(ParserState& state) {
  SourceLocation place = currentLocation(state);
  bool isSpecial =
      atToken(state, TokenKind::InitKeyword) || atToken(state, TokenKind::DestroyKeyword);
  // 'init' and 'destroy' are keywords, so their text is taken directly; another name has to pass
  // expectName.
  Text name = isSpecial ? takeNameText(state) : expectName(state, "the name of a function", true);
  if (name.empty()) return {};
  Id<SyntaxNode> function = newFunction(state, place, name);
  return parseParameters(state, function) && parseResultClause(state, function) ? function
                                                                                : Id<SyntaxNode>{};
}

// --- Records and interfaces ---

void parseDeclarationBody(ParserState& state, Id<SyntaxNode> declaration) {
  // Lives until the function returns and so covers the members read below. When another level is
  // not allowed, the declaration is left without members.
  Nesting nesting(state);
  if (!nesting.isAllowed() || !expectBlockStart(state, membersMessage)) return;
  NodeList members(state);
  // The declaration goes along because its kind decides which members are allowed: an interface
  // takes no fields and no function bodies.
  parseLines(state, [&] { parseDeclarationMember(state, declaration, members); });
  setChildList(state.tree, declaration, members.nodes());
}

/// "in a, b.c" behind the name of a record. None when it failed.
Id<SyntaxNode> parseFileList(ParserState& state) {
  Id<SyntaxNode> list = newNode(state, NodeKind::FileList, currentLocation(state));
  advance(state);
  // The parentheses are optional: "in a, b" and "in (a, b)" give the same list.
  bool isParenthesised = acceptToken(state, TokenKind::LeftParen);
  NodeList names(state);
  do {
    // Allows a trailing comma, but only within parentheses and after at least one name. "in (a,
    // b,)" is accepted, while for "in ()" parseDottedName is still called and has to find a name.
    if (isParenthesised && !names.empty() && atToken(state, TokenKind::RightParen)) break;
    Id<SyntaxNode> name = newNode(state, NodeKind::ImportedName, currentLocation(state));
    Text text = parseDottedName(state);
    if (text.empty()) return {};
    state.node(name).text = text;
    // Widens the location from the first token of a dotted name to its last one, which is the
    // previous token by now.
    state.node(name).location = joinLocations(state.node(name).location, previousLocation(state));
    names.add(name);
  } while (acceptToken(state, TokenKind::Comma));
  if (isParenthesised && !expectToken(state, TokenKind::RightParen)) return {};
  setChildList(state.tree, list, names.nodes());
  return list;
}

// Serves records and interfaces alike. An interface has its keyword in front, whereas a record
// begins with the name itself, so acceptToken leaves the position alone for a record.
Id<SyntaxNode> parseTypeDeclaration(ParserState& state) {
  bool isInterface = acceptToken(state, TokenKind::InterfaceKeyword);
  Id<SyntaxNode> declaration =
      newNamedNode(state, isInterface ? NodeKind::InterfaceDecl : NodeKind::TypeDecl,
                   isInterface ? "the name of an interface" : "the name of a record");
  if (!declaration) return {};
  // Only interfaces get here with a '<' or '['. parseNamedItem starts a record only when ':', 'in'
  // or '(' follows the name, and reports "Account<" itself.
  if (atToken(state, TokenKind::Less) || atToken(state, TokenKind::LeftBracket)) {
    reportParseError(state, "an interface has no types as parameters");
    return {};
  }
  // The entries in parentheses go into the second child list, as the first one is for the members.
  // An empty pair and a trailing comma are both accepted.
  if (acceptToken(state, TokenKind::LeftParen)) {
    NodeList header(state);
    while (!atToken(state, TokenKind::RightParen)) {
      Id<SyntaxNode> expression = parsePostfix(state);
      if (!expression) break;
      header.add(expression);
      if (!acceptToken(state, TokenKind::Comma)) break;
    }
    if (!state.panic) expectToken(state, TokenKind::RightParen);
    setSecondChildList(state.tree, declaration, header.nodes());
  }
  // Catches a failed entry as well as a missing ')', since the result of expectToken above is not
  // used.
  if (state.panic) return {};
  if (!isInterface && atToken(state, TokenKind::InKeyword)) {
    state.node(declaration).childC = parseFileList(state);
    if (state.panic) return {};
  }
  // A body begins on a new line, so a name directly behind the ':' is read as an interface.
  // "Account: Reader" leads to the advice 'Account(Reader):'.
  if (atToken(state, TokenKind::Colon) && peekToken(state, 1) == TokenKind::Name) {
    reportParseError(
        state, joinTexts("the interfaces of a record stand in parentheses: '",
                         state.node(declaration).text, "(", tokenAhead(state, 1).text, "):'"));
    return {};
  }
  // The declaration is returned whatever became of its body, so the record stays in the tree even
  // when members were rejected.
  parseDeclarationBody(state, declaration);
  return declaration;
}

// Relies on parseDeclarationMember having seen the event word, a name and '('. An event is an
// ordinary FunctionDecl node marked with EventFunction, and it joins the list only when it has
// neither a result nor a body.
void parseEvent(ParserState& state, NodeList& list) {
  advance(state);
  Id<SyntaxNode> event = parseFunctionHeader(state);
  if (!event) return;
  setNodeFlag(state.node(event), NodeFlag::EventFunction);
  if (hasNodeFlag(state.node(event), NodeFlag::HasResult)) {
    reportErrorAt(state, state.node(event).location, "an event has no result; leave out the '->'");
  } else if (atToken(state, TokenKind::Colon)) {
    reportParseError(state,
                     "an event has no body; those who listen to it write 'on object.event(...):'");
  } else if (expectEndOfStatement(state)) {
    list.add(event);
  }
}

/// Where the code goes on. `noLocation` when nothing follows.
SourceLocation nextCodeLocation(const ParserState& state) {
  // Skips line ends and dedents. Behind the last method of a record this passes the Dedent tokens
  // and stops at the name of the next record. EndOfInput is not skipped, which ends the loop at
  // the latest.
  int32_t ahead = 0;
  while (tokenAhead(state, ahead).kind == TokenKind::Dedent ||
         tokenAhead(state, ahead).kind == TokenKind::Newline) {
    ahead++;
  }
  const Token& next = tokenAhead(state, ahead);
  return next.kind == TokenKind::EndOfInput ? noLocation : next.location;
}

void parseMethod(ParserState& state, Id<SyntaxNode> declaration, NodeList& list) {
  Id<SyntaxNode> method = parseFunctionHeader(state);
  if (!method) return;
  // Must come before the test for ':', which would take this line end as the end of a function
  // without a body and leave the indented lines over.
  if (atToken(state, TokenKind::Newline) && peekToken(state, 1) == TokenKind::Indent) {
    return reportParseError(state, "a ':' is missing before the body of the function");
  }
  if (!atToken(state, TokenKind::Colon)) {
    // A function without a body is accepted here in a record as well as in an interface; childB
    // then stays unset.
    if (expectEndOfStatement(state)) list.add(method);
    return;
  }
  if (state.node(declaration).kind == NodeKind::InterfaceDecl) {
    reportBodilessFunction(state, "the functions of an interface have no body; leave out the ':'");
    return;
  }
  // Recognises a result type written behind a colon: "size(): int:" gets the advice to write '->
  // int:'.
  if (peekToken(state, 1) == TokenKind::Name && peekToken(state, 2) == TokenKind::Colon) {
    Text type = tokenAhead(state, 1).text;
    return reportParseError(state, joinTexts("write '-> ", type, ":' for ': ", type, ":'"));
  }
  // Keeps the place of the ':'. It has to be read now, because parseBlock starts at that token and
  // moves past it.
  state.node(method).secondLocation = currentLocation(state);
  Id<SyntaxNode> body = parseBlock(state);
  if (!body) return;
  state.node(method).childB = body;
  // Has to follow parseBlock: only then is the current token behind the body, where the search for
  // the next code begins.
  state.node(body).secondLocation = nextCodeLocation(state);
  list.add(method);
}

// The caller must have checked that a name and then '=' stand here, since the name is taken and
// the '=' is skipped without a test.
void parseField(ParserState& state, NodeList& list, bool isPublic) {
  Id<SyntaxNode> field = newNode(state, NodeKind::FieldDecl, currentLocation(state));
  state.node(field).text = takeNameText(state);
  if (isPublic) setNodeFlag(state.node(field), NodeFlag::PublicField);
  advance(state);
  Id<SyntaxNode> value = parseExpression(state);
  // An expression followed by something other than the end of the statement drops the whole field
  // from the list.
  if (!value || !expectEndOfStatement(state)) return;
  state.node(field).childA = value;
  list.add(field);
}

// --- Enumerations ---

Id<SyntaxNode> parseEnumeration(ParserState& state) {
  // Skips the 'enum' keyword, which both callers, the top level and a foreign block, have already
  // checked.
  advance(state);
  Id<SyntaxNode> enumeration =
      newNamedNode(state, NodeKind::EnumerationDecl, "the name of an enumeration");
  if (!enumeration || !expectBlockStart(state, enumerationMessage)) return {};
  NodeList members(state);
  parseLines(state, [&] {
    if (rejectConditional(state)) return;
    Id<SyntaxNode> member = newNode(state, NodeKind::EnumerationMember, currentLocation(state));
    state.node(member).text = expectName(state, "the name of a member", true);
    // A value is optional. Without '=' the member has no childA, and no number is assigned to it
    // here.
    if (!state.node(member).text.empty() && acceptToken(state, TokenKind::Assign)) {
      state.node(member).childA = parseExpression(state);
    }
    // Reached when a member is followed by a comma, as in "Red, Green" on one line.
    if (atToken(state, TokenKind::Comma)) {
      reportParseError(state, "each member of an enumeration stands on a line of its own");
    }
    if (atToken(state, TokenKind::LeftParen)) {
      reportParseError(state, "an enumeration has members only, no functions");
    }
    // The single point where a member joins the list; state.panic keeps out a member for which an
    // error was raised above.
    if (!state.panic && expectEndOfStatement(state)) members.add(member);
  });
  // Only the members that were read completely are attached, and the enumeration is returned even
  // when some of its lines were rejected.
  setChildList(state.tree, enumeration, members.nodes());
  return enumeration;
}

// --- Options of foreign and public blocks ---

enum class OptionValue : uint8_t { Flag, Text, TextOrExpression, Case, Encoding, Convention };

// Describes one option. Each row is valid in a foreign block; inPublicBlock tells whether a public
// block takes it too.
struct OptionForm {
  std::string_view name;
  OptionValue value;
  bool inPublicBlock;
};
// Searched by parseOptionItem. A new option needs a row here, and a new kind of value also needs
// its case in checkOptionText and, if it is not a plain string, a branch in parseOptionValue.
constexpr OptionForm optionForms[] = {
    {threadSafeOption, OptionValue::Flag, true},
    {optionalOption, OptionValue::Flag, false},
    {moduleOption, OptionValue::TextOrExpression, false},
    {prefixOption, OptionValue::Text, true},
    {caseOption, OptionValue::Case, true},
    {textOption, OptionValue::Encoding, false},
    {resolverOption, OptionValue::Text, false},
    {objectOption, OptionValue::Text, false},
    {conventionOption, OptionValue::Convention, false},
};

/// A string on its own: the whole value of an option.
bool atLoneString(const ParserState& state) {
  // The token behind the string decides: in ("lib", ...) or ("lib") it is the whole value, while
  // in ("lib" + suffix) it only begins an expression.
  TokenKind next = peekToken(state, 1);
  return atToken(state, TokenKind::StringLiteral) &&
         (next == TokenKind::Comma || next == TokenKind::RightParen);
}

bool isOneOf(std::string_view text, std::initializer_list<std::string_view> choices) {
  return std::find(choices.begin(), choices.end(), text) != choices.end();
}

/// Why a string is no value of the option; empty when it is one.
std::string_view checkOptionText(OptionValue form, std::string_view value) {
  // Each kind is listed and there is no default, so that a compiler can warn when a new
  // OptionValue is not handled. A break means that the string is accepted.
  switch (form) {
    case OptionValue::Case:
      if (isOneOf(value, {caseKeep, caseCamel, casePascal})) break;
      return "the option 'case' is \"keep\", \"camel\" or \"pascal\"";
    case OptionValue::Encoding:
      if (isOneOf(value, {textUtf8, textUtf16})) break;
      return "the option 'text' is \"utf8\" or \"utf16\"";
    case OptionValue::Convention:
      if (isOneOf(value, {conventionC, conventionSystem})) break;
      return "the option 'convention' is \"c\" or \"system\"";
    case OptionValue::Flag:
    case OptionValue::Text:
    case OptionValue::TextOrExpression: break;
  }
  return {};
}

// Flags and expressions are dealt with first; the rest needs a string. A null form stands for an
// option this block does not know. The value ends up in intValue, childA or secondText, depending
// on the form.
bool parseOptionValue(ParserState& state, Id<SyntaxNode> item, const OptionForm* form) {
  SyntaxNode& node = state.node(item);
  if (form != nullptr && form->value == OptionValue::Flag) {
    if (!atToken(state, TokenKind::TrueKeyword) && !atToken(state, TokenKind::FalseKeyword)) {
      reportParseError(state, joinTexts("the option '", node.text, "' is 'true' or 'false'"));
      return false;
    }
    node.intValue = atToken(state, TokenKind::TrueKeyword) ? 1 : 0;
    advance(state);
    return true;
  }
  // A lone string is passed on to the code below and stored as secondText. Anything else becomes
  // an expression in childA, so a reader of the node has to look at both.
  if (form != nullptr && form->value == OptionValue::TextOrExpression && !atLoneString(state)) {
    node.childA = parseExpression(state);
    return bool(node.childA);
  }
  if (!atToken(state, TokenKind::StringLiteral)) {
    reportParseError(state, joinTexts("the value of the option '", node.text,
                                      "' must be a string, but found ", describeToken(state)));
    return false;
  }
  node.secondText = currentToken(state).text;
  advance(state);
  // Tested only after a string was read, so an unknown option with a value such as 'true' is
  // reported for not being a string instead.
  if (form == nullptr) {
    reportErrorAt(state, node.location,
                  joinTexts("this block has no option named '", node.text, '\''));
    return false;
  }
  std::string_view fault = checkOptionText(form->value, node.secondText);
  // Points at the name of the option, because node.location was taken there and the value has
  // already been passed.
  if (!fault.empty()) reportErrorAt(state, node.location, std::string(fault));
  return fault.empty();
}

Id<SyntaxNode> parseOptionItem(ParserState& state, bool inForeignBlock) {
  SourceLocation location = currentLocation(state);
  // Keywords are allowed as option names too; a test for Name alone would refuse them.
  if (!atToken(state, TokenKind::Name) && !isKeyword(currentKind(state))) {
    reportParseError(state,
                     joinTexts("expected the name of an option, but found ", describeToken(state)));
    return {};
  }
  Text name = takeNameText(state);
  if (!expectToken(state, TokenKind::Assign)) return {};
  Id<SyntaxNode> item = newNode(state, NodeKind::OptionItem, location);
  state.node(item).text = name;
  const OptionForm* found = nullptr;
  for (const OptionForm& form : optionForms) {
    // An option meant for foreign blocks only is not found in a public block, and parseOptionValue
    // then reports it like an unknown name.
    if (name == form.name && (inForeignBlock || form.inPublicBlock)) found = &form;
  }
  return parseOptionValue(state, item, found) ? item : Id<SyntaxNode>{};
}

/// "("library", option=value)" behind the name of a foreign or public block.
bool parseOptionsClause(ParserState& state, Id<SyntaxNode> declaration) {
  SyntaxNode& node = state.node(declaration);
  bool inForeignBlock = node.kind == NodeKind::ForeignBlockDecl;
  if (!expectToken(state, TokenKind::LeftParen)) return false;
  // Remembers where the first value stands, which the location of the declaration, taken at its
  // name, does not tell.
  node.secondLocation = currentLocation(state);
  // Tested before the expression, so that a plain string is kept as secondText and not as a node.
  // Only a foreign block may have an expression here, in childA.
  if (atLoneString(state)) {
    node.secondText = currentToken(state).text;
    advance(state);
  } else if (inForeignBlock) {
    node.childA = parseExpression(state);
    if (!node.childA) return false;
  } else {
    reportParseError(state,
                     "a string must stand first between the parentheses of a 'public' block");
    return false;
  }
  NodeList options(state);
  // Each comma must be followed by an option, so unlike a parameter list this one takes no
  // trailing comma.
  while (acceptToken(state, TokenKind::Comma)) {
    Id<SyntaxNode> option = parseOptionItem(state, inForeignBlock);
    if (!option) return false;
    options.add(option);
  }
  // Options use the second child list; the first is set by the caller to the members of the block.
  setSecondChildList(state.tree, declaration, options.nodes());
  return expectToken(state, TokenKind::RightParen);
}

// --- Foreign blocks ---

Id<SyntaxNode> parseForeignBlock(ParserState& state) {
  advance(state);
  Id<SyntaxNode> block =
      newNamedNode(state, NodeKind::ForeignBlockDecl, "a name for the foreign block");
  // The three steps consume tokens in the order of the source, and the first that fails stops the
  // others.
  if (!block || !parseOptionsClause(state, block) || !expectBlockStart(state, membersMessage)) {
    return {};
  }
  NodeList members(state);
  parseLines(state, [&] { parseForeignBlockItem(state, members); });
  setChildList(state.tree, block, members.nodes());
  return block;
}

void parseNestedDeclaration(ParserState& state, NodeList& list) {
  Id<SyntaxNode> nested = newNamedNode(state, NodeKind::NestedDecl, "the name of a struct");
  if (!nested) return;
  // Uses the same body parser as a record, which also accepts functions; that is why the loop
  // below looks for them afterwards.
  parseDeclarationBody(state, nested);
  for (Id<SyntaxNode> member : childList(state.tree, nested)) {
    if (state.node(member).kind != NodeKind::FunctionDecl) continue;
    reportError(state.diagnostics, state.node(member).location,
                "a struct of a foreign block has fields only, no functions");
    // One report is enough for a struct, however many functions it has. The struct still joins the
    // list.
    break;
  }
  list.add(nested);
}

/// What stands behind the "=" of a foreign function: its number or its name in the library.
bool parseFunctionBinding(ParserState& state, Id<SyntaxNode> function) {
  // The word counts as special only directly before '(', as in "= slot(3)".
  if (isNameTextAt(state, slotWord) && peekToken(state, 1) == TokenKind::LeftParen) {
    constexpr uint64_t highestIndex = 4095;
    advance(state);
    advance(state);
    const Token& index = currentToken(state);
    // An overflowing literal is refused by its flag, so its value is compared only when it could
    // be represented.
    if (index.kind != TokenKind::IntegerLiteral || index.integerOverflow ||
        index.value > highestIndex) {
      reportParseError(state, joinTexts("'slot' needs a number from 0 to ", highestIndex));
      return false;
    }
    // Stored one higher than written: slot(0) gives 1 and slot(4095) gives 4096. A stored 0
    // therefore never stands for a slot, and readers must subtract 1.
    state.node(function).intValue = int64_t(index.value) + 1;
    advance(state);
    return expectTokenWithMessage(state, TokenKind::RightParen,
                                  "a ')' must follow the number of the slot");
  }
  if (!atToken(state, TokenKind::StringLiteral)) {
    reportParseError(state,
                     "behind the '=' stands the function's name in the library as a string, or "
                     "slot(number)");
    return false;
  }
  state.node(function).secondText = currentToken(state).text;
  advance(state);
  return true;
}

void parseForeignFunction(ParserState& state, NodeList& list) {
  // Taken in a statement of its own, because the order in which C++ evaluates arguments is not
  // fixed and takeNameText moves to the next token.
  SourceLocation place = currentLocation(state);
  Id<SyntaxNode> function = newFunction(state, place, takeNameText(state));
  setNodeFlag(state.node(function), NodeFlag::BlockFunction);
  if (!parseParameters(state, function) || !parseResultClause(state, function)) return;
  // The binding is optional; only an '=' that is followed by something invalid ends the function
  // here.
  if (acceptToken(state, TokenKind::Assign) && !parseFunctionBinding(state, function)) return;
  if (atToken(state, TokenKind::Colon)) {
    reportBodilessFunction(state, "a function of a foreign block has no body; leave out the ':'");
  } else if (expectEndOfStatement(state)) {
    list.add(function);
  }
}

// Accepts "handle Name" and "handle Name(number)". The second form is recognised later by its
// non-empty secondText.
void parseHandleType(ParserState& state, NodeList& list) {
  advance(state);
  Id<SyntaxNode> handle = newNamedNode(state, NodeKind::HandleMember, "the name of a handle");
  if (!handle) return;
  if (acceptToken(state, TokenKind::LeftParen)) {
    // Kept from before the word is consumed, so that a wrong word is reported at its own position.
    SourceLocation place = currentLocation(state);
    Text word = expectName(state, "'number'");
    if (word.empty()) return;
    if (word != numberWord) {
      reportErrorAt(state, place, "only 'number' can stand between the parentheses of a handle");
      return;
    }
    state.node(handle).secondText = word;
    if (!expectToken(state, TokenKind::RightParen)) return;
  }
  if (expectEndOfStatement(state)) list.add(handle);
}

// A callback has one of two forms. With '=' it names a function of an interface, stored as the
// object in the second child list and the function's name in secondText. Otherwise it has a
// signature of its own, stored as the only entry of the first child list.
void parseCallbackType(ParserState& state, NodeList& list) {
  advance(state);
  SourceLocation location = currentLocation(state);
  Id<SyntaxNode> callback = newNamedNode(state, NodeKind::CallbackMember, "the name of a callback");
  if (!callback) return;
  if (acceptToken(state, TokenKind::Assign)) {
    Id<SyntaxNode> access = parsePostfix(state);
    if (!access || !expectEndOfStatement(state)) return;
    // "Interface.function" must be a member access; a single name or a call has no object and
    // function name to split below.
    if (state.node(access).kind != NodeKind::MemberExpr) {
      reportError(state.diagnostics, state.node(access).location,
                  "a callback is bound to a function of an interface: Interface.function");
      return;
    }
    Id<SyntaxNode> object = state.node(access).childA;
    setSecondChildList(state.tree, callback, {&object, 1});
    state.node(callback).secondText = state.node(access).text;
  } else {
    // The signature is a FunctionDecl located at the callback's name, but its text is the fixed
    // bindingFunctionName.
    Id<SyntaxNode> signature = newNode(state, NodeKind::FunctionDecl, location);
    state.node(signature).text = internText(bindingFunctionName);
    if (!parseParameters(state, signature) || !parseResultClause(state, signature) ||
        !expectEndOfStatement(state)) {
      return;
    }
    setChildList(state.tree, callback, {&signature, 1});
  }
  list.add(callback);
}

// --- Public blocks ---

Id<SyntaxNode> parseOptionBlock(ParserState& state) {
  advance(state);
  TokenKind next = peekToken(state, 1);
  // Recognises 'public' before a record, as in "public Account:". In a public block '(' follows
  // the name, so it does not match.
  if (atToken(state, TokenKind::Name) && (next == TokenKind::Name || next == TokenKind::Colon)) {
    reportParseError(state, "leave out 'public': records can be used everywhere");
    return {};
  }
  Id<SyntaxNode> block =
      newNamedNode(state, NodeKind::PublicBlockDecl, "a name for the public block");
  if (!block || !parseOptionsClause(state, block) || !expectBlockStart(state, membersMessage)) {
    return {};
  }
  NodeList functions(state);
  parseLines(state, [&] {
    if (acceptToken(state, TokenKind::PassKeyword)) {
      expectEndOfStatement(state);
      return;
    }
    if (rejectConditional(state)) return;
    Id<SyntaxNode> function = parseFunctionHeader(state);
    if (!function) return;
    // Called without a look at the next token, so a function needs a body here, while parseMethod
    // accepts one without.
    Id<SyntaxNode> body = parseBlock(state);
    if (!body) return;
    state.node(function).childB = body;
    state.node(body).secondLocation = nextCodeLocation(state);
    functions.add(function);
  });
  setChildList(state.tree, block, functions.nodes());
  return block;
}

// --- Top level ---

Id<SyntaxNode> parseExtension(ParserState& state) {
  advance(state);
  Id<SyntaxNode> extension = newNamedNode(state, NodeKind::ExtendDecl, "the name of a record");
  // The extension's kind is not InterfaceDecl, so its members follow the rules of a record, with
  // fields and function bodies allowed.
  if (extension) parseDeclarationBody(state, extension);
  return extension;
}

void reportLoneFunction(ParserState& state, Text name) {
  reportParseError(state, joinTexts("'", name,
                                    "(...)' cannot stand alone: functions and statements belong in "
                                    "a record, such as 'Main:'"));
}

/// An item that begins with a name, or with a keyword that looks like a statement.
Id<SyntaxNode> parseNamedItem(ParserState& state) {
  // The order of the tests matters: pairs of words come first, then valid records, then forms that
  // deserve advice of their own, and last the general message. Each branch for an error returns an
  // empty Id.
  const Token& token = currentToken(state);
  TokenKind next = peekToken(state, 1);
  if (token.kind == TokenKind::Name) {
    std::string_view word = token.text;
    // The word is special only before a name or a string. In "foreign:" it is the name of a record
    // and reaches parseTypeDeclaration below.
    if (word == keywordText(TokenKind::ForeignWord) &&
        (next == TokenKind::Name || next == TokenKind::StringLiteral)) {
      return parseForeignBlock(state);
    }
    if (next == TokenKind::Name) {
      if (word == "class") {
        reportParseError(state, joinTexts("a record is written ", tokenAhead(state, 1).text,
                                          ": without 'class'"));
        return {};
      }
      if (word == packageWord) {
        reportParseError(state, "the 'package' line must be the first line of its file");
        return {};
      }
      if (word == requiresWord) {
        reportParseError(state, "a 'requires' line must stand directly below the 'package' line");
        return {};
      }
      if (word == extendWord) return parseExtension(state);
      if (rejectUnsupportedWordPair(state)) return {};
      TokenKind third = peekToken(state, 2);
      // A lower-case second name before '(' looks like a function with a word in front: "def run("
      // is reported as 'run(...)' standing alone.
      if (third == TokenKind::LeftParen && !hasDeclarationName(tokenAhead(state, 1))) {
        reportLoneFunction(state, tokenAhead(state, 1).text);
        return {};
      }
      // Handles a needless word before a record: "struct Account:" gets the advice to leave out
      // 'struct'.
      if (third == TokenKind::Colon || third == TokenKind::LeftBrace) {
        reportParseError(state,
                         joinTexts("leave out '", word, "': a record begins with its name, '",
                                   tokenAhead(state, 1).text, ":'"));
        return {};
      }
    }
    // A capital is demanded only before '(', where "print(" would be a call but "Account(" begins
    // a record. Before ':' or 'in' any name will do.
    if (next == TokenKind::Colon || next == TokenKind::InKeyword ||
        (next == TokenKind::LeftParen && hasDeclarationName(token))) {
      return parseTypeDeclaration(state);
    }
    if (next == TokenKind::LeftParen) {
      reportLoneFunction(state, token.text);
      return {};
    }
    if (next == TokenKind::Assign) {
      reportParseError(state, joinTexts("'", token.text,
                                        " = ...' cannot stand alone: values belong in a record, "
                                        "such as 'Main:'"));
      return {};
    }
    // For three names in a row the middle one is taken as a linking word: "Account implements
    // Reader" leads to 'Account(Reader):'.
    if (hasDeclarationName(token) && next == TokenKind::Name &&
        peekToken(state, 2) == TokenKind::Name) {
      reportParseError(state, joinTexts("the interfaces of a record stand in parentheses: '",
                                        token.text, "(", tokenAhead(state, 2).text, "):'"));
      return {};
    }
    if (hasDeclarationName(token) && (next == TokenKind::Less || next == TokenKind::LeftBracket)) {
      reportParseError(state, "a record has no types as parameters");
      return {};
    }
    if (reportForeignWord(state, state.position)) return {};
    if (hasDeclarationName(token) && (next == TokenKind::Newline || next == TokenKind::LeftBrace)) {
      reportParseError(state,
                       joinTexts("a ':' must follow the name of a record: '", token.text, ":'"));
      return {};
    }
  }
  // Keywords such as 'if' and 'return' come straight here, as the tests above apply to names only.
  reportParseError(state, joinTexts("expected a declaration, but found ", describeToken(state),
                                    "; statements belong in the functions of a record"));
  return {};
}

}  // namespace

// Reads a word, a name and a version in quotes, up to the end of the line. The caller supplies the
// word for the messages and the kind of the node. The version is kept as text in secondText and is
// not checked.
Id<SyntaxNode> parsePackageLine(ParserState& state, NodeKind kind, std::string_view word) {
  Id<SyntaxNode> line = newNode(state, kind, currentLocation(state));
  advance(state);
  Text name = expectName(state, joinTexts(word, " name"));
  if (name.empty()) return {};
  state.node(line).text = name;
  if (!atToken(state, TokenKind::StringLiteral)) {
    reportParseError(state,
                     joinTexts("a version must follow, as in '", word, ' ', name, " \"1.0\"'"));
    return {};
  }
  state.node(line).secondText = currentToken(state).text;
  advance(state);
  return expectEndOfStatement(state) ? line : Id<SyntaxNode>{};
}

namespace {

/// Whether a field stands there, or what another language writes for one.
bool beginsField(const ParserState& state, int32_t ahead) {
  // The offset counts from the current token; 1 looks past 'public'. Besides "count = 0" this
  // accepts "count: int" and "int count", so that these are not mistaken for functions, but it
  // refuses "int count(".
  TokenKind second = peekToken(state, ahead + 1);
  if (second == TokenKind::Assign) return true;
  return peekToken(state, ahead) == TokenKind::Name &&
         (second == TokenKind::Colon ||
          (second == TokenKind::Name && peekToken(state, ahead + 2) != TokenKind::LeftParen));
}

}  // namespace

void parseDeclarationMember(ParserState& state, Id<SyntaxNode> declaration, NodeList& list) {
  if (acceptToken(state, TokenKind::PassKeyword)) {
    expectEndOfStatement(state);
    return;
  }
  // All three tokens are needed, so "event = 0" remains a field and "event(...)" a method.
  if (isNameTextAt(state, eventWord) && peekToken(state, 1) == TokenKind::Name &&
      peekToken(state, 2) == TokenKind::LeftParen) {
    return parseEvent(state, list);
  }
  bool isPublic = atToken(state, TokenKind::PublicKeyword);
  if (isPublic) {
    if (!beginsField(state, 1)) {
      return reportParseError(state,
                              "'public' marks fields only, as in 'public count = 0'; functions can "
                              "be called from everywhere");
    }
    advance(state);
  }
  // Read only after 'public' was skipped, since it must be the token behind the member's own name.
  TokenKind next = peekToken(state, 1);
  if (opensConditional(state)) {
    Id<SyntaxNode> conditional =
        parseCompileTimeConditional(state, ConditionalContext::DeclarationMembers, declaration);
    if (conditional) list.add(conditional);
    return;
  }
  bool isNamed =
      atNameToken(state, true) && (next == TokenKind::LeftParen || next == TokenKind::Assign);
  // No '(' is required for 'init' and 'destroy' at this point; parseParameters reports it when it
  // is missing.
  if (atToken(state, TokenKind::InitKeyword) || atToken(state, TokenKind::DestroyKeyword) ||
      (isNamed && next == TokenKind::LeftParen)) {
    return parseMethod(state, declaration, list);
  }
  if (!isNamed) {
    if (!rejectUnsupportedWordPair(state)) reportMemberForm(state);
    return;
  }
  // What is left by now is a name followed by '=', the form of a field.
  if (state.node(declaration).kind == NodeKind::InterfaceDecl) {
    return reportParseError(state, "an interface has functions only, no fields");
  }
  parseField(state, list, isPublic);
}

void parseForeignBlockItem(ParserState& state, NodeList& list) {
  TokenKind kind = currentKind(state);
  TokenKind next = peekToken(state, 1);
  bool isNamed = next == TokenKind::LeftParen && atNameToken(state, true);
  // Lets a keyword serve as the name of a function: "handle(" is read as a function, not as a
  // handle type. A line that opens a conditional keeps its own kind.
  if (isNamed && !opensConditional(state)) kind = TokenKind::Name;
  switch (kind) {
    case TokenKind::Name:
    case TokenKind::InitKeyword:
    case TokenKind::DestroyKeyword:
      if (rejectUnsupportedWordPair(state) || rejectCForm(state)) return;
      // A name with ':' begins a struct. 'init' and 'destroy' never do and go on to
      // parseForeignFunction.
      if (kind == TokenKind::Name && next == TokenKind::Colon) {
        return parseNestedDeclaration(state, list);
      }
      return parseForeignFunction(state, list);
    case TokenKind::EnumKeyword:
      if (Id<SyntaxNode> enumeration = parseEnumeration(state)) list.add(enumeration);
      return;
    case TokenKind::HandleKeyword: return parseHandleType(state, list);
    case TokenKind::CallbackKeyword: return parseCallbackType(state, list);
    case TokenKind::PassKeyword:
      advance(state);
      expectEndOfStatement(state);
      return;
    case TokenKind::WhenKeyword:
      if (Id<SyntaxNode> conditional =
              parseCompileTimeConditional(state, ConditionalContext::ForeignBlock)) {
        list.add(conditional);
      }
      return;
    default:
      reportParseError(state, joinTexts("expected a function, a struct, an 'enum', a 'handle' or a "
                                        "'callback', but found ",
                                        describeToken(state)));
  }
}

Id<SyntaxNode> parseTopLevelItem(ParserState& state) {
  switch (currentKind(state)) {
    // Indented lines that belong to a declaration are consumed by its body parser, so an Indent
    // seen here has no owner.
    case TokenKind::Indent:
      reportParseError(state, "this line is indented, but it belongs to no declaration above");
      return {};
    case TokenKind::InterfaceKeyword: return parseTypeDeclaration(state);
    case TokenKind::EnumKeyword: return parseEnumeration(state);
    case TokenKind::PublicKeyword: return parseOptionBlock(state);
    case TokenKind::Name:
    // These keywords cannot begin a declaration; parseNamedItem answers them with the hint that
    // statements belong in the functions of a record.
    case TokenKind::IfKeyword:
    case TokenKind::WhileKeyword:
    case TokenKind::ForKeyword:
    case TokenKind::ReturnKeyword: return parseNamedItem(state);
    case TokenKind::SlashSlash:
      reportParseError(state, "a comment begins with '#', not with '//'");
      return {};
    default:
      reportParseError(state,
                       joinTexts("expected a declaration, but found ", describeToken(state)));
      return {};
  }
}

}  // namespace rung
