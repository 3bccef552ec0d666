#include "model/builtin_names.h"
#include "model/language_words.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr std::string_view unknownTypeText = "unknown type";

/// A type can hold one part many times over; messages then end somewhere.
constexpr size_t longTypeText = 400;

void appendTypeName(const CompilationContext& context, std::string& text, Id<Type> type) {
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
  auto declared = [&](Id<Type> inner) {
    return qualifiedName(context, context.types[inner].declaration);
  };
  switch (row.kind) {
    case TypeKind::Invalid: text += unknownTypeText; return;
    case TypeKind::Nothing: text += "nothing"; return;
    case TypeKind::List: return wrap("[", row.first, "]");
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
    text += declaration.members.size() == 1 ? ",)" : ")";
  } else if (isAnyReferenceType(context, type)) {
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

std::string typeSymbolText(const CompilationContext& context, Id<Type> type) {
  const Type& row = context.types[type];
  auto wrap = [&](std::string_view open) {
    return joinTexts(open, '(', row.first ? typeSymbolText(context, row.first) : std::string(),
                     ')');
  };
  switch (row.kind) {
    case TypeKind::Invalid: return "error";
    case TypeKind::Nothing: return "nothing";
    case TypeKind::I64: return "i64";
    case TypeKind::F64: return "f64";
    case TypeKind::List: return wrap("list");
    case TypeKind::Map:
      return joinTexts("map(", typeSymbolText(context, row.first), ',',
                       typeSymbolText(context, row.second), ')');
    case TypeKind::Array:
      return joinTexts("array(", row.count, ',', typeSymbolText(context, row.first), ')');
    case TypeKind::Nullable: return wrap("null");
    case TypeKind::Outcome: return wrap("outcome");
    case TypeKind::Address: return wrap("address");
    case TypeKind::Channel: return wrap("channel");
    case TypeKind::Weak: return wrap("weak");
    case TypeKind::Pool: return wrap("pool");
    case TypeKind::Registration: return "holder";
    case TypeKind::Null: return "null";
    case TypeKind::Reference:
      if (isValueRecordReference(context, type)) {
        return joinTexts("ref(", describeDeclaration(context, row.declaration), ')');
      }
      return describeDeclaration(context, row.declaration);
    case TypeKind::Struct:
    case TypeKind::Interface:
    case TypeKind::Handle: return describeDeclaration(context, row.declaration);
    default: return std::string(builtinTypeWord(row.kind));
  }
}

std::string describeDeclaration(const CompilationContext& context, Id<Declaration> declaration) {
  const Declaration& row = context.declarations[declaration];
  if (context.eventMemberTypeId && row.valueType == context.eventMemberTypeId) return "code";
  auto memberText = [&](size_t i) {
    return typeSymbolText(context, context.members[row.members[i]].type);
  };
  if (row.kind == DeclarationKind::Tuple) {
    std::string text = "tuple(";
    for (size_t i = 0; i < row.members.size(); i++)
      text += joinTexts(i > 0 ? "," : "", memberText(i));
    return text + ')';
  }
  if (context.parallelObjectRecords.contains(declaration))
    return joinTexts("parallel(", memberText(0), ')');
  if (context.sharedCellRecords.contains(declaration))
    return joinTexts("shared(", memberText(0), ')');
  if (context.syntheticRecords.contains(declaration)) return joinTexts("box(", memberText(0), ')');
  return joinTexts(context.modules[row.module].symbolName, memberSeparator,
                   qualifiedName(context, declaration));
}

}  // namespace rung
