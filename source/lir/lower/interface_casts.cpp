/*
 * Emits the low-level code that casts an interface value to another interface, a reference type or
 * a struct, and builds the data that such casts compare at run time. The tests are on addresses:
 * the descriptor in word 0 of a dispatch table tells the exact type, and an identity global tells
 * the interface. A descriptor has to exist before attachInterfaceList can link it to its pairs of
 * identity and dispatch table. Symbols and implementation rows are remembered in the shared
 * CodegenState, so a repeated request for an identity gets the same address. Some queries about
 * libraries, types and included declarations complete it.
 */
#include "lir/lower/interface_casts.h"

#include <algorithm>

#include "lir/lower/helper_functions.h"
#include "lir/lower/record_descriptors.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_helpers.h"
#include "lir/lower/value_primitives.h"
#include "lir/runtime_layout.h"
#include "lir/symbol_names.h"
#include "model/declaration_queries.h"
#include "model/type_queries.h"

namespace rung {
namespace {

constexpr LirValueType pointer = LirValueType::Pointer;
// Takes the place of the result type in the hash when a function returns nothing, so that such a
// slot still adds a text at that position.
constexpr std::string_view noResultText = "-";

/// Read-only text data with a zero byte at its end.
Id<LirSymbol> newNameText(CodegenState& state, Text owner, std::string_view text) {
  Bytes bytes(text.begin(), text.end());
  // The zero byte is part of the data: "Cat" becomes four bytes.
  bytes.push_back(0);
  Id<LirGlobal> global =
      lirNewGlobal(state.module, Text(joinTexts(owner, nameSuffix)), std::move(bytes), 0, 1, true);
  return state.module.globals[global].symbol;
}

/// Holds units of separate builds to the same functions in the same order.
uint64_t interfaceHash(const CodegenState& state, const IrInterface& interface) {
  const CompilationContext& context = state.context;
  // Each step continues from the hash so far, so the order of slots and parameters counts as well
  // as their texts. Parameter names are left out, so renaming a parameter keeps the hash.
  uint64_t hash = hashFnv1a(hashOffsetBasis, typeSymbolText(context, interface.type));
  for (Id<Function> slot : interface.slots) {
    const Function& function = context.functions[slot];
    hash = hashFnv1a(hash, function.name);
    for (Id<Parameter> parameter : function.parameters) {
      hash = hashFnv1a(hash, typeSymbolText(context, context.parameters[parameter].type));
    }
    hash = hashFnv1a(hash, function.resultType ? typeSymbolText(context, function.resultType)
                                               : std::string(noResultText));
  }
  return hash;
}

/// How the type fills the interface. It may be that the program never makes this conversion.
Id<IrImplementation> findImplementation(CodegenState& state, Id<IrInterface> interface,
                                        Id<Type> type) {
  IrProgram& program = state.program;
  std::pair<Id<IrInterface>, Id<Type>> key{interface, type};
  // Rows may have been added since the last call, so the index catches up before it is searched.
  // With 5 rows indexed and 8 present, just the 3 new ones are visited.
  for (Id<IrImplementation> id : program.implementations.idsFrom(state.knownImplementations)) {
    const IrImplementation& row = program.implementations[id];
    state.implementations.add({row.interface, row.type}, id);
  }
  state.knownImplementations = program.implementations.size();
  if (const Id<IrImplementation>* known = state.implementations.find(key)) return *known;
  IrImplementation made{.interface = interface, .type = type};
  Id<Declaration> declaration = state.context.types[type].declaration;
  for (Id<Function> slot : program.interfaces[interface].slots) {
    // Slots are filled in the order of the interface, because a call picks its function by slot
    // number. A slot without a method, or whose method has no lowered function, still gets an
    // empty entry, which keeps the later ones in place.
    Id<Function> method =
        findMethodByName(state.context, declaration, state.context.functions[slot].name);
    made.functions.push_back(method ? program.functionBySource.valueOr(method, {})
                                    : Id<IrFunction>{});
  }
  // The new row is not indexed here. The count in knownImplementations was taken before this
  // addition, so the next call picks the row up.
  return program.implementations.add(std::move(made));
}

void castToInterface(CodegenState& state, const IrNode& node, Id<LirNode> object,
                     Id<LirNode> table) {
  LowIrModule& module = state.module;
  Id<LirNode> slot = localSlot(state, node.destination);
  Id<LirNode> null = lirIntConst(module, pointer, 0);
  // The lookup is emitted ahead of the null test and so runs for a null value too; the first
  // select then discards what it found.
  Id<LirNode> found =
      lookupInterfaceTable(state, state.program.interfaceByType.valueOr(node.type, {}), table);
  Id<LirNode> hasObject = lirIntCompare(module, LirCompareCode::NotEqual, object, null);
  // The two selects keep the words of the result null together. A null object forces a null table;
  // an object whose type lacks the interface has a null table found, and the second select then
  // clears the object word. Only when both are present does the original object pass through.
  Id<LirNode> newTable = lirSelect(module, hasObject, found, null, pointer);
  Id<LirNode> hasTable = lirIntCompare(module, LirCompareCode::NotEqual, newTable, null);
  Id<LirNode> newObjectWord = lirSelect(module, hasTable, object, null, pointer);
  lirStore(module, pointer, newObjectWord, slot);
  lirStore(module, pointer, newTable, lirAddOffset(module, slot, InterfaceValueLayout::table));
  // The destination becomes one more holder of the object, so the count goes up. After a failed
  // cast the argument is null.
  callRuntimeFunction(state, RuntimeFunction::Retain, {newObjectWord});
}

/// The record whose objects hold values of the type.
Id<IrRecord> recordBehind(CodegenState& state, Id<Type> type) {
  // The record of a struct is looked up first under the reference type made for it, and under the
  // struct type itself only if that gives nothing. Other types go straight to their own entry.
  if (typeKindOf(state.context, type) == TypeKind::Struct) {
    Id<Type> reference = internDeclaredType(state.context, type);
    if (Id<IrRecord> record = state.program.recordByType.valueOr(reference, {})) return record;
  }
  return state.program.recordByType.valueOr(type, {});
}

}  // namespace

void lowerInterfaceCast(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  Id<LirNode> source = operandSlot(state, node, 0);
  Id<LirNode> object = lirLoad(module, pointer, source);
  Id<LirNode> table =
      lirLoad(module, pointer, lirAddOffset(module, source, InterfaceValueLayout::table));
  TypeKind kind = typeKindOf(state.context, node.type);
  // A cast to an interface asks what the type implements and needs a lookup. The casts below ask
  // for one exact type, for which comparing descriptors is enough.
  if (kind == TypeKind::Interface) return castToInterface(state, node, object, table);

  Id<Type> resultType = localType(state, node.destination);
  Id<LirNode> slot = localSlot(state, node.destination);
  Id<LirBlock> match = lirNewBlock(module);
  Id<LirBlock> miss = lirNewBlock(module);
  Id<LirBlock> join = lirNewBlock(module);
  Id<LirBlock> compare = lirNewBlock(module);
  Id<LirNode> null = lirIntConst(module, pointer, 0);
  // The null test has its own branch because the next block reads through the table word, which is
  // null in an empty interface value.
  lirCondBranch(module, lirIntCompare(module, LirCompareCode::NotEqual, object, null), compare,
                miss);

  module.currentBlock = compare;
  Id<LirNode> descriptor = lirLoad(module, pointer, table);
  // One equal address is the whole test. An object of another type fails even if its fields are
  // laid out alike.
  Id<LirNode> expected = recordTypeDescriptorAddress(state, recordBehind(state, node.type));
  lirCondBranch(module, lirIntCompare(module, LirCompareCode::Equal, descriptor, expected), match,
                miss);

  module.currentBlock = match;
  if (kind == TypeKind::Reference) {
    lirStore(module, pointer, object, slot);
    callRuntimeFunction(state, RuntimeFunction::Retain, {object});
  } else {
    // A struct lies in the object after its header. It is copied into the payload part of the
    // nullable result, so later changes to the result do not reach the object.
    copyValue(state, nullablePayloadAddress(state, resultType, slot),
              lirAddOffset(module, object, ObjectLayout::fields), node.type);
    // A nullable of a managed type has no separate flag to set. For others the first byte of the
    // slot says that a value is present.
    if (!isNullableOfManaged(state, resultType)) {
      lirStore(module, LirValueType::Int8, boolConst(state, true), slot);
    }
    // Retaining works on the nullable type as a whole, so payload and flag must both be written
    // before it.
    retainValueAt(state, resultType, slot);
  }
  lirBranch(module, join);

  module.currentBlock = miss;
  // Both ways to fail, a null object and a different type, end here. The whole slot is cleared,
  // flag and payload included, so no old bytes remain in the result.
  storeZero(state, slot, resultType);
  lirBranch(module, join);
  // Code for the following nodes is appended to the current block, so it must be the one where
  // both paths meet.
  module.currentBlock = join;
}

Id<LirNode> lookupInterfaceTable(CodegenState& state, Id<IrInterface> interface,
                                 Id<LirNode> table) {
  // Any has no functions: every table serves it.
  if (isSpecialNamedType(state.context, state.program.interfaces[interface].type)) return table;
  // The runtime is given the address of the identity global, not its content, as the key of the
  // interface.
  Id<LirNode> identity = lirGlobalAddress(state.module, interfaceIdentityGlobal(state, interface));
  return callRuntimeFunction(state, RuntimeFunction::InterfaceTable, {table, identity});
}

Id<LirSymbol> interfaceIdentityGlobal(CodegenState& state, Id<IrInterface> id) {
  const IrInterface& interface = state.program.interfaces[id];
  Text name(joinTexts(interfacePrefix, typeSymbolText(state.context, interface.type)));
  // The name is built from the type's symbol text and serves as the key, so asking again returns
  // the first symbol. A second global would have another address and no longer match the first.
  if (const Id<LirSymbol>* known = state.namedSymbols.find(name)) return *known;
  Id<LirGlobal> identity = lirNewGlobal(state.module, name, Bytes(8), 0, 8, true);
  Id<LirSymbol> symbol = state.module.globals[identity].symbol;
  state.namedSymbols[name] = symbol;
  // Just interfaces declared in a library get a recorded hash, under the same name as the symbol.
  if (isLibraryDeclaration(state.context, interface.declaration)) {
    recordTypeHash(state, name, interfaceHash(state, interface));
  }
  Text displayed = state.context.declarations[interface.declaration].name;
  // The eight bytes made above hold one pointer, filled by this relocation with the address of the
  // displayed name.
  lirAddGlobalRelocation(state.module, identity, 0, newNameText(state, name, displayed));
  return symbol;
}

Id<LirSymbol> newRecordDescriptor(CodegenState& state, Text name, Text text,
                                  Id<LirFunction> destroy, Id<LirFunction> finalizer,
                                  int64_t allocationSize) {
  LowIrModule& module = state.module;
  Bytes bytes{};
  // All fields start as zero. The object size is written as a number, while the pointers are added
  // as relocations, since addresses are not known yet. An absent destroy function or finalizer
  // therefore leaves a null word.
  bytes.resize(size_t(RecordDescriptorLayout::size));
  writeRecord(bytes, size_t(RecordDescriptorLayout::objectSize), allocationSize);
  Id<LirGlobal> descriptor = lirNewGlobal(module, name, std::move(bytes), 0, 8, true);
  Id<LirSymbol> symbol = module.globals[descriptor].symbol;
  // Each call makes a new global and puts it under this name, so a caller that wants to share a
  // descriptor has to search namedSymbols first.
  state.namedSymbols[name] = symbol;
  lirAddGlobalRelocation(module, descriptor, RecordDescriptorLayout::name,
                         newNameText(state, name, text));
  if (destroy) {
    lirAddGlobalRelocation(module, descriptor, RecordDescriptorLayout::destroy,
                           module.functions[destroy].symbol);
  }
  if (finalizer) {
    lirAddGlobalRelocation(module, descriptor, RecordDescriptorLayout::finalizer,
                           module.functions[finalizer].symbol);
  }
  return symbol;
}

void attachInterfaceList(CodegenState& state, Id<LirSymbol> descriptor, Id<IrRecord> record) {
  LowIrModule& module = state.module;
  const IrRecord& row = state.program.records[record];
  if (row.recordClass == IrRecordClass::Other) return;
  std::vector<Id<IrInterface>> implemented;
  for (Id<IrInterface> interface : state.program.interfaces.ids()) {
    Id<Declaration> declaration = state.program.interfaces[interface].declaration;
    // The interfaces are taken in program order, which fixes the order of the pairs. Inclusion is
    // asked of the declarations, so no cast in the program is needed for an interface to be
    // listed.
    if (declarationIncludes(state.context, row.declaration, declaration)) {
      implemented.push_back(interface);
    }
  }
  if (implemented.empty()) return;

  // The row of the symbol is used as the number of a global, so the descriptor must be a symbol of
  // global data and not of a function.
  Id<LirGlobal> described{module.symbols[descriptor].row};
  int64_t size =
      InterfaceListLayout::first + InterfaceListLayout::pairSize * int64_t(implemented.size());
  Bytes bytes{};
  bytes.resize(size_t(size));
  // The count comes first and the pairs follow at a fixed distance. For two interfaces the size is
  // first + 2 * pairSize, and the second pair begins at first + pairSize.
  writeRecord(bytes, 0, int64_t(implemented.size()));
  Text name(joinTexts(module.globals[described].name, interfacesSuffix));
  Id<LirGlobal> list = lirNewGlobal(module, name, std::move(bytes), 0, 8, true);
  for (size_t i = 0; i < implemented.size(); i++) {
    int64_t pair = InterfaceListLayout::first + InterfaceListLayout::pairSize * int64_t(i);
    lirAddGlobalRelocation(module, list, pair, interfaceIdentityGlobal(state, implemented[i]));
    // The second word of a pair is the dispatch table. findImplementation makes the row if there
    // is none yet, so types that are never converted in the program can still be cast at run time.
    lirAddGlobalRelocation(
        module, list, pair + InterfaceListLayout::table,
        dispatchTable(state, findImplementation(state, implemented[i], row.type)));
  }
  lirAddGlobalRelocation(module, described, RecordDescriptorLayout::interfaces,
                         module.globals[list].symbol);
}

bool isPlatformLibrary(const CodegenState& state, Id<ForeignLibrary> id) {
  const ForeignLibrary& library = state.program.libraries[id];
  std::string name = library.library.string();
  // Only the letters A to Z are lowered, independent of the locale, so "KERNEL32.dll" matches and
  // the macOS paths below are written in lower case.
  std::transform(name.begin(), name.end(), name.begin(),
                 [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 'a' - 'A') : c; });
  // Other libraries of the system are opened when the program starts.
  bool isRequired = library.libraryClass == ForeignLibraryClass::System && !library.isOptional &&
                    library.resolver.empty();
  switch (state.context.target.platform) {
    case Platform::Windows: return name == "kernel32" || name == "kernel32.dll";
    case Platform::MacOs:
      return name.starts_with("/usr/lib/") || name.starts_with("/system/library/");
    case Platform::Android: return isRequired && name.ends_with(".so");
    case Platform::Linux:
    case Platform::Web: break;
  }
  // On Linux and the web a version must follow the extension: "libm.so.6" passes and "libm.so"
  // does not. Android asks for the reverse, a name that ends in ".so".
  return isRequired && name.find(".so.") != std::string::npos;
}

bool isInterfaceValueType(const CodegenState& state, Id<Type> type) {
  // Looks inside one level of Nullable and no deeper.
  const Type& row = state.context.types[type];
  return row.kind == TypeKind::Interface ||
         (row.kind == TypeKind::Nullable &&
          typeKindOf(state.context, row.first) == TypeKind::Interface);
}

void collectIncludedDeclarationTexts(const CompilationContext& context, Id<Declaration> declaration,
                                     std::vector<std::string>& texts) {
  for (Id<Declaration> included : context.declarations[declaration].interfaces) {
    std::string text = describeDeclaration(context, included);
    // The text is added before the recursion, which ends cycles and drops repeats. If A includes B
    // and C, and both include D, the result for A is B, D, C: D is met again under C and skipped.
    // Texts already in the list on entry are skipped in the same way, together with what they
    // include.
    if (std::find(texts.begin(), texts.end(), text) != texts.end()) continue;
    texts.push_back(std::move(text));
    collectIncludedDeclarationTexts(context, included, texts);
  }
}

}  // namespace rung
