#pragma once

#include <cstdint>

namespace rung {

/// Kinds of syntax nodes, and what each keeps in the fields of its `SyntaxNode`. Fields that a
/// kind does not name have their default value.
///
/// "list" is the node's child list, "second list" its second child list. "span" locations reach
/// from the first to the last token named, as long as both stand on one line.
enum class NodeKind : uint8_t {
  // --- Expressions ---

  /// 42. intValue: the value. Flags: PrefixedBase, IntegerOverflow.
  IntegerExpr,
  /// 1.5. floatValue().
  FloatExpr,
  /// "abc". text: the characters, escapes resolved.
  StringExpr,
  /// f"{a} b". list: parts in order, FormatTextExpr or any expression.
  FormatStringExpr,
  /// The plain text between the braces of a format string. text.
  FormatTextExpr,
  /// true, false. intValue: 1 or 0.
  BoolExpr,
  /// null.
  NullExpr,
  /// A name. text.
  NameExpr,
  /// self.
  SelfExpr,
  /// object.member. childA: object; text: member; secondLocation: where the member stands.
  MemberExpr,
  /// callee(arguments). childA: callee; list: ArgumentExpr nodes.
  CallExpr,
  /// childA: value. A named argument (name=value) also has text: name; secondLocation: its place.
  ArgumentExpr,
  /// object[index]. childA: object; childB: index.
  IndexExpr,
  /// -a ~a &a *a @a. operation: Minus, Tilde, Ampersand, Star or At; childA: operand.
  UnaryExpr,
  /// a + b, a == b, a in b, a is b, a as T. operation; childA: left; childB: right.
  /// Operations: Plus Minus Star Slash SlashSlash Percent StarStar Ampersand Bar Caret ShiftLeft
  /// ShiftRight EqualEqual NotEqual Less LessEqual Greater GreaterEqual InKeyword IsKeyword
  /// AsKeyword.
  BinaryExpr,
  /// a not in b. operation: NotKeyword; childA: left; childB: right.
  NotInExpr,
  /// a is not b. operation: IsKeyword; childA: left; childB: right.
  IsNotExpr,
  /// a and b. operation: AndKeyword; childA: left; childB: right.
  AndExpr,
  /// a or b. operation: OrKeyword; childA: left; childB: right.
  OrExpr,
  /// not a. childA: operand.
  NotExpr,
  /// a if condition else b. childA: value when it holds; childB: the other value; childC:
  /// condition.
  ConditionalExpr,
  /// [a, b]. list: elements. Flag: TrailingComma.
  ListExpr,
  /// [k: v, l: w]. list: keys; second list: values, in the same order. Flag: TrailingComma.
  MapExpr,
  /// [a, b; count]. list: elements before the semicolon; childB: count. Flag: TrailingComma for a
  /// comma directly before the semicolon.
  RepeatExpr,
  /// (a, b), and a, b after "=" and "return". list: elements.
  TupleExpr,
  /// low..high, in patterns of case branches only. operation: DotDot; childA: low; childB: high.
  RangeExpr,
  /// on name. text: the name after the word; location: the word.
  EventTestExpr,
  /// parallel Name(...). childA: the expression after the word.
  ParallelExpr,
  /// parallel [element for a, b in items]. childB: element; text: first variable;
  /// secondLocation: its place; secondText: second variable, empty when there is one;
  /// secondNameLocation(): its place; childA: the iterated expression.
  ParallelLoopExpr,

  // --- Blocks and statements ---

  /// list: statements or items in order. The body of a compile-time conditional also has intValue:
  /// the number of nodes in the tree when the body was complete, one past its last node, and the
  /// body of a function secondLocation: the next token behind it, `noLocation` at the end.
  Block,
  /// childA: expression.
  ExpressionStmt,
  /// target = value. childA: target; childB: value, which may be a TupleExpr without parentheses.
  AssignStmt,
  /// target += value. childA: target; operation: the plain operator, Plus; childB: value.
  AugmentedAssignStmt,
  /// a, b = value. list: targets; childA: value, which may be a TupleExpr without parentheses.
  MultipleAssignStmt,
  /// list: a ConditionBranch for "if" and for every "elif"; childC: block of "else".
  /// Flag: HasElse.
  IfStmt,
  /// childA: condition; childB: body (Block). For "if name := value:" also text: name;
  /// secondLocation: its place.
  ConditionBranch,
  /// childA: its ConditionBranch.
  WhileStmt,
  /// for a, b in items. text: first variable; secondLocation: its place; secondText: second
  /// variable, empty when there is one; secondNameLocation(): its place; childA: the iterated
  /// expression; childB: body.
  ForStmt,
  BreakStmt,
  ContinueStmt,
  /// childA: value or none; it may be a TupleExpr without parentheses.
  ReturnStmt,
  PassStmt,
  /// start call(). childA: expression.
  StartCallStmt,
  /// start: and a block. childB: block.
  StartBlockStmt,
  /// pause.
  PauseStmt,
  /// emit name(arguments). childA: a CallExpr whose callee is a NameExpr.
  EmitStmt,
  /// on object.event(parameters): and a block. childA: a CallExpr whose callee is a MemberExpr;
  /// childB: block.
  OnStmt,
  /// off object.event. childA: a MemberExpr.
  OffStmt,
  /// match value. childA: value; list: CaseBranch nodes, at least one.
  MatchStmt,
  /// list: patterns (expressions or RangeExpr); childB: body. Flag: CatchAll for "case _:", which
  /// has no patterns.
  CaseBranch,

  // --- Modules, imports and declarations ---

  /// list: items in order; second list: imports in order, ImportDecl nodes and the compile-time
  /// conditionals that hold imports only; childA: the condition of "when CONDITION" on the first
  /// line; childC: PackageHeader. intValue: 1 when the loader switched the module off because its
  /// condition does not hold; both lists are empty then.
  ModuleRoot,
  /// text: path of the module, "a.b"; secondText: local alias or empty. "from a import b" has the
  /// flag ImportsNames and list: ImportedName nodes.
  ImportDecl,
  /// text: the imported name; secondText: the name that it gets here. In a FileList text is the
  /// dotted name of a module, and secondText is empty.
  ImportedName,
  /// enum Name:. text; list: EnumerationMember nodes.
  EnumerationDecl,
  /// text: name; childA: value or none.
  EnumerationMember,
  /// Name(Interface) in files:. text: name; second list: expressions in the parentheses after the
  /// name; childC: FileList; list: members (FieldDecl, FunctionDecl, compile-time conditionals).
  TypeDecl,
  /// interface Name:. text; second list: as in TypeDecl; list: FunctionDecl nodes without body.
  InterfaceDecl,
  /// foreign Name("library", options):. text: name; secondLocation: the first token in the
  /// parentheses; secondText: the string that stands there, or else childA: the expression;
  /// second list: OptionItem nodes; list: FunctionDecl, NestedDecl, HandleMember,
  /// CallbackMember, EnumerationDecl, compile-time conditionals.
  ForeignBlockDecl,
  /// public Name("...", options):. text: name; secondLocation and secondText: as in
  /// ForeignBlockDecl; second list: OptionItem nodes; list: FunctionDecl nodes with bodies.
  PublicBlockDecl,
  /// handle Name, handle Name(number). text: name; secondText: "number" when it was written.
  HandleMember,
  /// callback Name = object.function: text: name; second list: [object]; secondText: function.
  /// callback Name(parameters) -> T: text: name; list: [a FunctionDecl named "call"].
  CallbackMember,
  /// Name: among the members of a foreign block. text: name; list: members.
  NestedDecl,
  /// name=value among the options of a block. text: name; the value in one of intValue (1 true,
  /// 0 false), secondText (a string), childA (an expression).
  OptionItem,
  /// name = value in a declaration. text: name; childA: value. Flag: PublicField.
  FieldDecl,
  /// text: name; list: ParameterDecl nodes; childA: result type, with the flag HasResult;
  /// childB: body (Block) or none. Flags: BlockFunction, EventFunction. In foreign blocks also
  /// intValue: index of "slot(index)" + 1, 0 for none, or secondText: the bound name. In records
  /// with a body also secondLocation: the ":" before it.
  FunctionDecl,
  /// name=value. text: name; childA: value.
  ParameterDecl,
  /// extend Name:. text: name; list: members.
  ExtendDecl,
  /// when condition:. list: one ConditionBranch for each condition (childA: condition, childB:
  /// body); childC: body of "else".
  CompileTimeIf,
  /// when value: and "case" branches. childA: value; list: CaseBranch nodes.
  CompileTimeMatch,
  /// package name "1.0". text: name; secondText: version; list: PackageDependency nodes.
  PackageHeader,
  /// requires name "1.0". text: name; secondText: version.
  PackageDependency,
  /// in a, b.c after the name of a record. list: ImportedName nodes.
  FileList,

  Last = FileList,
};

/// Bits of `SyntaxNode::flags`.
enum class NodeFlag : uint16_t {
  TrailingComma = 1,    // ListExpr, MapExpr, RepeatExpr
  Parenthesised = 2,    // any expression that is written in parentheses of its own
  PrefixedBase = 4,     // IntegerExpr written as 0x, 0b or 0o
  IntegerOverflow = 8,  // IntegerExpr that does not fit into 64 unsigned bits
  HasResult = 16,       // FunctionDecl written with "->"
  CatchAll = 32,        // CaseBranch "case _:"
  ImportsNames = 64,    // ImportDecl "from a import b"
  HasElse = 128,        // IfStmt
  BlockFunction = 256,  // FunctionDecl of a foreign block
  EventFunction = 512,  // FunctionDecl written with "event"
  PublicField = 1024,   // FieldDecl marked "public"
};

}  // namespace rung
