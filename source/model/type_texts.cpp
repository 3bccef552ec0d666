/*
 * Writes types as text in two forms: `typeName` in the syntax of the language, for messages, and
 * `typeSymbolText` and `describeDeclaration` in a form for symbols. Both walk a type recursively
 * and append to one string. The first simply stops adding parts once the text is long. The second
 * must keep different types apart, so it writes each tuple once, reuses that text, and replaces
 * the tail of a long text by a hash of the whole.
 */
#include "model/builtin_names.h"
#include "model/language_words.h"
#include "model/type_queries.h"
#include "support/hash.h"

namespace rung {
namespace {

constexpr std::string_view unknownTypeText = "unknown type";

/// A type can hold one part many times over; messages then end somewhere, and symbols in a hash.
constexpr size_t longTypeText = 400;

void appendTypeName(const CompilationContext& context, std::string& text, Id<Type> type) {
  // The length is tested before each part, not after, so brackets already open are still closed
  // and the result may exceed the limit. The test for "..." keeps neighbouring parts that are left
  // out from repeating the dots.
  if (text.size() > longTypeText) {
    if (!text.ends_with("...")) text += "...";
    return;
  }
  if (!type) {
    text += unknownTypeText;
    return;
  }
  const Type& row = context.types[type];
  auto wrap = [&](std::string_view open, Id<Type> inner, std::string_view close) {
    text += open;
    appendTypeName(context, text, inner);
    text += close;
  };
  // Weak types and pools hold `&Name`. Naming the declaration directly gives "@Point", where
  // `appendTypeName` would give "@&Point".
  auto declared = [&](Id<Type> inner) {
    return qualifiedName(context, context.types[inner].declaration);
  };
  switch (row.kind) {
    case TypeKind::Invalid: text += unknownTypeText; return;
    case TypeKind::Nothing: text += "nothing"; return;
    case TypeKind::List: return wrap("[", row.first, "]");
    // Two calls share one pair of brackets: the key goes between "[" and ": ", the value between
    // nothing and "]", as in "[string: [float]]".
    case TypeKind::Map: wrap("[", row.first, ": "); return wrap("", row.second, "]");
    case TypeKind::Array: return wrap("[", row.first, joinTexts("; ", row.count, "]"));
    case TypeKind::Nullable: return wrap("null(", row.first, ")");
    case TypeKind::Outcome:
      if (!row.first) {
        text += outcomeWord;
        return;
      }
      return wrap("outcome(", row.first, ")");
    case TypeKind::Channel: return wrap("channel(", row.first, ")");
    case TypeKind::Address: return wrap("address of ", row.first, "");
    case TypeKind::Registration: text += registrationWord; return;
    case TypeKind::Null: text += nullableWord; return;
    case TypeKind::Weak: text += joinTexts('@', declared(row.first)); return;
    case TypeKind::Pool: text += joinTexts("pool(", declared(row.first), ')'); return;
    case TypeKind::Struct:
    case TypeKind::Reference:
    case TypeKind::Interface:
    // The text of these four depends on the declaration, which is looked at after the switch.
    case TypeKind::Handle: break;
    default: text += builtinTypeWord(row.kind); return;
  }
  const Declaration& declaration = context.declarations[row.declaration];
  if (declaration.kind == DeclarationKind::Tuple) {
    text += '(';
    for (size_t i = 0; i < declaration.members.size(); i++) {
      if (i > 0) text += ", ";
      appendTypeName(context, text, context.members[declaration.members[i]].type);
    }
    // A single element keeps its comma, "(int,)", and an empty tuple becomes "()".
    text += declaration.members.size() == 1 ? ",)" : ")";
  } else if (isAnyReferenceType(context, type)) {
    // This and the next two cases come before the general one, which would show the name of the
    // declaration instead of the form that a program writes.
    text += joinTexts('&', anyReferenceName);
  } else if (isParallelObjectType(context, type)) {
    text += joinTexts("parallel ", declared(firstMemberType(context, type)));
  } else if (isSharedCellType(context, type)) {
    wrap("shared(", firstMemberType(context, type), ")");
  } else {
    if (row.kind == TypeKind::Reference && declaration.node) text += '&';
    text += qualifiedName(context, row.declaration);
  }
}

}  // namespace

std::string typeName(const CompilationContext& context, Id<Type> type) {
  std::string text;
  appendTypeName(context, text, type);
  return text;
}

namespace {

/// Writes the texts of types. It keeps those of tuples, which can hold one part many times over.
struct SymbolWriter {
  const CompilationContext& context;
  std::string text{};
  Map<Id<Declaration>, std::string> tuples{};

  void addType(Id<Type> type);
  void addDeclaration(Id<Declaration> declaration);
  void addTuple(Id<Declaration> tuple);
};

// A text of up to 400 characters stays as it is. A longer one becomes its first 200, a '#' and a
// number. The hash covers the whole text, so two texts that differ only after the first 200
// characters still get different symbols, unless their hashes collide.
std::string shortenedSymbolText(std::string text) {
  if (text.size() <= longTypeText) return text;
  return joinTexts(text.substr(0, longTypeText / 2), '#',
                   int64_t(hashFnv1a(hashOffsetBasis, text)));
}

void SymbolWriter::addType(Id<Type> type) {
  const Type& row = context.types[type];
  auto wrap = [&](std::string_view open) {
    text += open;
    // An outcome without a value type has no `first` and becomes "outcome()".
    if (row.first) addType(row.first);
    text += ')';
  };
  switch (row.kind) {
    case TypeKind::Invalid: text += "error"; return;
    case TypeKind::Nothing: text += "nothing"; return;
    case TypeKind::I64: text += "i64"; return;
    case TypeKind::F64: text += "f64"; return;
    case TypeKind::List: return wrap("list(");
    case TypeKind::Map:
      text += "map(";
      addType(row.first);
      text += ',';
      addType(row.second);
      text += ')';
      return;
    // The count comes first, so four ints give "array(4,i64)". The joined text is a temporary,
    // which lives until `wrap` returns.
    case TypeKind::Array: return wrap(joinTexts("array(", row.count, ','));
    case TypeKind::Nullable: return wrap("null(");
    case TypeKind::Outcome: return wrap("outcome(");
    case TypeKind::Address: return wrap("address(");
    case TypeKind::Channel: return wrap("channel(");
    case TypeKind::Weak: return wrap("weak(");
    case TypeKind::Pool: return wrap("pool(");
    case TypeKind::Registration: text += "holder"; return;
    case TypeKind::Null: text += "null"; return;
    case TypeKind::Reference:
      // A value of a record is written as its bare declaration, so a reference to the same record
      // needs "ref(" to differ from it.
      if (!isValueRecordReference(context, type)) return addDeclaration(row.declaration);
      text += "ref(";
      addDeclaration(row.declaration);
      text += ')';
      return;
    case TypeKind::Struct:
    case TypeKind::Interface:
    case TypeKind::Handle: return addDeclaration(row.declaration);
    default: text += builtinTypeWord(row.kind);
  }
}

void SymbolWriter::addTuple(Id<Declaration> tuple) {
  // A tuple that holds another twice walks it once and copies the text the second time. Without
  // this the work would double with each level of nesting.
  if (const std::string* known = tuples.find(tuple)) {
    text += *known;
    return;
  }
  // The text so far is set aside, so that the members append to a fresh one and the tuple's own
  // part can be shortened and kept by itself.
  std::string before = std::exchange(text, "tuple(");
  const std::vector<Id<Member>>& members = context.declarations[tuple].members;
  for (size_t i = 0; i < members.size(); i++) {
    if (i > 0) text += ',';
    addType(context.members[members[i]].type);
  }
  // Shortening happens at each level, so an outer tuple is put together from short parts however
  // deep the nesting is.
  std::string own = shortenedSymbolText(text + ')');
  // `own` has to be appended before the next line moves it into the map.
  text = before + own;
  tuples.add(tuple, std::move(own));
}

void SymbolWriter::addDeclaration(Id<Declaration> declaration) {
  const Declaration& row = context.declarations[declaration];
  auto wrap = [&](std::string_view open) {
    text += open;
    // Parallel objects, shared cells and boxes are told by their first member, so each needs at
    // least one.
    addType(context.members[row.members[0]].type);
    text += ')';
  };
  // While the id is not set, it would equal the value type of a declaration that has none, hence
  // the first test.
  if (context.eventMemberTypeId && row.valueType == context.eventMemberTypeId) {
    text += "code";
  } else if (row.kind == DeclarationKind::Tuple) {
    addTuple(declaration);
  } else if (context.parallelObjectRecords.contains(declaration)) {
    wrap("parallel(");
  } else if (context.sharedCellRecords.contains(declaration)) {
    wrap("shared(");
  } else if (context.syntheticRecords.contains(declaration)) {
    wrap("box(");
  } else {
    // The module's symbol name keeps declarations of the same name in different modules apart.
    text += joinTexts(context.modules[row.module].symbolName, memberSeparator,
                      qualifiedName(context, declaration));
  }
}

}  // namespace

std::string typeSymbolText(const CompilationContext& context, Id<Type> type) {
  SymbolWriter writer{context};
  writer.addType(type);
  // Only tuples are shortened on the way, so a map or list around long ones can still exceed the
  // limit here.
  return shortenedSymbolText(std::move(writer.text));
}

std::string describeDeclaration(const CompilationContext& context, Id<Declaration> declaration) {
  SymbolWriter writer{context};
  // It starts at the declaration, so the text has no "ref(" even where the symbol text of a
  // reference to it would.
  writer.addDeclaration(declaration);
  return shortenedSymbolText(std::move(writer.text));
}

}  // namespace rung
