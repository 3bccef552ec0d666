/*
 * Lowers a call of a C function: turns the arguments into what C expects, sorts them into
 * registers and stack, finds the callee, emits the call and brings the results back.
 * `lowerForeignCall` drives this, and one `ForeignCall` carries the state from step to step. The
 * result is classified before the arguments are lowered, because a hidden result pointer goes
 * first. The callee is looked up after them, since table calls and decorated names depend on the
 * final argument values. `finishCall` then reads back what C may have changed, ends the scope of
 * temporary buffers and fills the destination.
 */
#include "lir/lower/foreign_calls.h"

#include <algorithm>

#include "lir/lower/branching.h"
#include "lir/lower/foreign_arguments.h"
#include "lir/lower/foreign_layout.h"
#include "lir/lower/foreign_signatures.h"
#include "lir/lower/library_loading.h"
#include "lir/lower/library_turns.h"
#include "lir/lower/named_globals.h"
#include "lir/lower/number_conversions.h"
#include "lir/lower/reference_counts.h"
#include "lir/lower/runtime_calls.h"
#include "lir/lower/type_descriptors.h"
#include "lir/lower/type_layout.h"
#include "lir/lower/value_access.h"
#include "lir/lower/value_types.h"
#include "lir/symbol_names.h"
#include "model/language_words.h"
#include "model/type_queries.h"
#include "support/arithmetic.h"

namespace rung {
namespace {

using enum LirValueType;

// In lower case, because it is compared with a name from `lowerCaseName`.
constexpr std::string_view libraryFileSuffix = ".dll";

/// What the function stores for the caller: a value or a list of them.
struct ForeignOutput {
  // Matched with the members of the result record in `storeResultRecord`.
  Text name{};
  Id<Type> type{};
  // Holds the value in the program's own form. C writes here directly, or into a lent copy that
  // `finishCall` converts back to this slot.
  Id<LirNode> slot{};
};

/// A value that C may change, but has in a form of its own.
struct LentValue {
  // Of the value in the program; for a list it is the list type, not that of the elements.
  Id<Type> type{};
  ForeignValue value{};
  bool isCopy = false;  // its place ends with the call
};

// What the steps of one call share. It is filled in the order in which `lowerForeignCall` runs
// them, and it refers to rows of the program, so it must not outlive them.
struct ForeignCall {
  CodegenState& state;
  const IrNode& node;
  const DeclaredFunction& function;
  const ForeignLibrary& library;
  ForeignScope scope{};
  // Set when a parameter needs the scope. Otherwise `ForeignBegin` and `ForeignEnd` are not
  // emitted, and the token and the location stay empty.
  bool hasScope = false;
  bool isNarrow = false;         // pointers of the target have 4 bytes
  bool calledByLibrary = false;  // declared in the core library
  // In the order of C. When there is a hidden result pointer it is the first entry, ahead of what
  // the caller gave.
  std::vector<LoweredArgument> arguments{};
  std::vector<ForeignOutput> outputs{};
  std::vector<LentValue> lentValues{};
  // `classifyForeignResult` fills in how the result comes back, and `placeArguments` adds which
  // values go to the stack.
  LirSignature signature{};
  // Not always the type of the node's destination, which may be a record or the registration of
  // callbacks.
  Id<Type> resultType{};       // of the C function
  // Empty for scalars and for functions without a result, so it also tells the two ways of storing
  // a result apart.
  Id<LirNode> resultBuffer{};  // of an aggregate result
};

// Cuts an 8-byte integer or pointer down to the 4 bytes of a word on 32-bit targets. On 64-bit
// targets nothing changes. A `Float64` has 8 bytes as well but is no word, so it passes as it is.
Id<LirNode> truncateWord(ForeignCall& call, Id<LirNode> value) {
  LowIrModule& module = call.state.module;
  LirValueType type = module.nodes[value].type;
  if (!call.isNarrow || sizeOf(type) != 8 || isFloat(type)) return value;
  return lirNewNode(module, LirOpKind::Truncate, Int32, value);
}

/// Whether a value of the type leaves something behind that lives until the call is over.
bool needsScope(CodegenState& state, Id<Type> type) {
  // Arrays are judged by their elements, however deeply nested. A list whose elements C can read
  // as they are is lent in place and leaves nothing behind.
  const Type& row = state.context.types[type];
  if (row.kind == TypeKind::Array) return needsScope(state, row.first);
  if (row.kind == TypeKind::List) return needsForeignLayout(state, row.first);
  // A pointer word differs from its C form just in width. As an argument it is truncated, which
  // needs no temporary buffer.
  return needsForeignLayout(state, type) && !isPointerWordType(state, type);
}

// --- Arguments ---

Id<LirNode> newForeignCopy(ForeignCall& call, Id<Type> type, Id<LirNode> value) {
  // `value` is an address, not the value itself. The slot is cleared first, so that bytes the
  // conversion does not write, such as padding, are zero when C reads them.
  CodegenState& state = call.state;
  int64_t size = foreignSizeOf(state, type);
  Id<LirNode> slot = lirNewStackSlot(state.module, size, 16);
  lirFill(state.module, slot, size, 0);
  convertToForeignLayout(state, type, value, slot, call.scope);
  return slot;
}

/// The address under which C reads and changes the value at a place; of a list, that of the
/// elements.
Id<LirNode> lendValue(ForeignCall& call, Id<Type> type, Id<LirNode> place) {
  CodegenState& state = call.state;
  LowIrModule& module = state.module;
  bool isList = typeKindOf(state.context, type) == TypeKind::List;
  // For a list the form of the elements decides, since C gets a pointer to them.
  if (!needsForeignLayout(state, isList ? typeElementOf(state.context, type) : type)) {
    // C works on the program's own memory here, so its changes are in place at once and no lent
    // value is recorded. The place of a list holds a pointer to the list, which is loaded before
    // its data is found.
    return isList ? loadListData(state, lirLoad(module, Pointer, place)) : place;
  }
  Id<LirNode> copy = newForeignCopy(call, type, place);
  int64_t size = foreignSizeOf(state, type);
  // A second copy from before the call. With it `takeForeignValue` can tell what C changed from
  // what it left alone.
  Id<LirNode> given = lirNewStackSlot(module, size, 16);
  lirCopy(module, given, copy, size);
  call.lentValues.push_back(
      {type, {.source = copy, .place = place, .given = given, .utf16 = call.scope.utf16}});
  // The converted form of a list is a pointer to its converted elements. C wants that pointer, not
  // the address of the slot that holds it.
  return isList ? loadTargetPointer(state, copy) : copy;
}

/// A struct that C gets by value. What C can change of it are the elements of lists, which belong
/// to the program, too.
Id<LirNode> lendCopy(ForeignCall& call, Id<Type> type, Id<LirNode> value) {
  CodegenState& state = call.state;
  if (!needsForeignLayout(state, type)) return value;
  if (!structHoldsCallback(state.context, state.context.types[type].declaration, false)) {
    return newForeignCopy(call, type, value);
  }
  // A copy of the program's own takes the changes, so that reading them back does not write to the
  // caller's struct. It holds references of its own, which `finishCall` releases because `isCopy`
  // is set.
  Id<LirNode> copy = newValueSlot(state, type);
  copyValue(state, copy, value, type);
  retainValueAt(state, type, copy);
  Id<LirNode> address = lendValue(call, type, copy);
  // The last entry is the one that `lendValue` has just added: the type was found above to need a
  // foreign layout, and a struct is not a list, so it cannot have returned early.
  call.lentValues.back().isCopy = true;
  return address;
}

/// `operand` is -1 when the caller gives no value.
void addOutput(ForeignCall& call, const Parameter& parameter, int operand) {
  CodegenState& state = call.state;
  LowIrModule& module = state.module;
  Id<Type> type = parameter.type;
  ForeignOutput output{parameter.name, type, newValueSlot(state, type)};
  // The operand is a number of elements here, not a value. A new list of that size gives C the
  // room to write into, and the list becomes the output.
  if (parameter.isElementCount) {
    Id<LirNode> descriptor = getTypeDescriptor(state, typeElementOf(state.context, type));
    lirStore(module, Pointer,
             callRuntimeFunction(state, RuntimeFunction::ListNewSized,
                                 {descriptor, operandAsInt(state, call.node, operand)}),
             output.slot);
  } else if (operand >= 0) {
    copyValue(state, output.slot, operandSlot(state, call.node, operand), type);
  } else {
    // C may read the place before it writes, or not write at all; the output is then zero instead
    // of whatever was on the stack.
    storeZero(state, output.slot, type);
  }
  call.outputs.push_back(output);
  // The slot was recorded as an output above, while C gets the address of the slot or of a
  // converted copy. `finishCall` therefore takes lent values back before it looks at the outputs.
  call.arguments.push_back({{truncateWord(call, lendValue(call, type, output.slot))}});
}

// Tries the special forms first and ends with plain scalars. The order matters: texts, lists,
// callbacks and structs each need their own conversion and must not reach the general cases below
// them.
LoweredArgument lowerPlainArgument(ForeignCall& call, const Parameter& parameter, int operand) {
  CodegenState& state = call.state;
  auto word = [&](Id<LirNode> value) { return LoweredArgument{{truncateWord(call, value)}}; };
  // The operand's value is itself the address of what the pointer refers to, so it serves as the
  // place to lend.
  if (parameter.isPointer) {
    return word(lendValue(call, parameter.type, operandValue(state, call.node, operand)));
  }
  Id<Type> type = operandType(state, call.node, operand);
  Id<LirNode> slot = operandSlot(state, call.node, operand);
  TypeKind kind = typeKindOf(state.context, type);
  if (isStringLikeType(state, type)) {
    return word(cStringArgument(state, operandValue(state, call.node, operand), call.scope));
  }
  // Lists of `int` may be given for those of words.
  if (kind == TypeKind::List) return word(lendValue(call, parameter.type, slot));
  if (callbackOf(state, type)) {
    return word(callbackArgument(state, type, slot, call.scope));
  }
  if (kind == TypeKind::Struct) {
    return splitAggregateArgument(state, type, lendCopy(call, type, slot));
  }
  // Other values that are handled by address go as the address of a copy, so that writes by C do
  // not reach the program's value.
  if (valueClass(state, type) == ValueClass::Address) {
    Id<LirNode> copy = newValueSlot(state, type);
    copyValue(state, copy, slot, type);
    return word(copy);
  }
  Id<LirNode> value = argumentValue(state, slot, type);
  if (isPointerWordType(state, type)) return word(value);
  // Compilers rely on narrow integers being extended, whatever the conventions say.
  LirValueType valueType = lirTypeOf(state, type);
  if (valueType != Int8 && valueType != Int16) return {{value}};
  bool isSigned = isSignedIntegerType(state.context, type);
  // A signed 8-bit -1 becomes the 32-bit -1, an unsigned 255 stays 255. The unextended value is
  // kept as well, because `placeArguments` puts that one on the stack where stack arguments are
  // packed.
  return {.values = {extendInteger(state, value, Int32, isSigned)}, .narrow = value};
}

// `operand` counts just the parameters for which callers write something. With parameters a, b and
// c, where b is an output without a given value, a gets operand 0, b gets -1 and c gets 1.
void addArguments(ForeignCall& call) {
  const CompilationContext& context = call.state.context;
  int operand = 0;
  for (Id<Parameter> id : context.functions[call.function.function].parameters) {
    const Parameter& parameter = context.parameters[id];
    int given = isGivenByCallers(context, id) ? operand++ : -1;
    if (parameter.isOutput) {
      addOutput(call, parameter, given);
    } else {
      call.arguments.push_back(lowerPlainArgument(call, parameter, given));
    }
  }
}

/// Chooses which arguments go to the stack: a flag for each of their values.
std::vector<uint8_t> placeArguments(ForeignCall& call) {
  ArgumentRegisters registers(targetAbi(call.state));
  // Without a rule to decide by, the signature carries no flags at all.
  if (!registers.decide) return {};
  std::vector<uint8_t> flags;
  // The place for the result has a register of its own on Arm64.
  bool skipsFirst = call.signature.resultClass == LirResultClass::HiddenRegister;
  for (LoweredArgument& argument : call.arguments) {
    auto floats =
        int(std::count_if(argument.values.begin(), argument.values.end(), [&](Id<LirNode> value) {
          return isFloat(call.state.module.nodes[value].type);
        }));
    // The hidden result pointer is the first argument, so the exchange exempts that one and counts
    // from the second on. Without it, the pointer would use up an ordinary integer register and
    // shift the later arguments.
    int integers = std::exchange(skipsFirst, false) ? 0 : int(argument.values.size()) - floats;
    // An argument already bound for memory does not reach `take`, so it uses up no registers.
    bool inMemory = argument.inMemory || !registers.take(integers, floats);
    if (inMemory && packsStackArguments(call.state)) {
      // Packed stack arguments take just their own size, so an 8-bit value must go there as 8 bits
      // and not in its extended form.
      if (argument.narrow) argument.values = {argument.narrow};
    } else if (inMemory && argument.memory) {
      argument.values = loadStackWords(call.state, argument);
    }
    // Comes after the values may have been replaced, since their number can change. The flags must
    // match the final values one to one: a struct that goes to the stack as two words adds 1, 1.
    flags.insert(flags.end(), argument.values.size(), inMemory ? 1 : 0);
  }
  return flags;
}

// --- The callee ---

void failWithoutFunction(ForeignCall& call) {
  // Reports the library and the external name of the function at the place of the call. Both
  // callers put `lirUnreachable` behind it.
  CodegenState& state = call.state;
  Id<LirNode> libraryName = cStringGlobal(state, call.library.library);
  callRuntimeFunction(state, RuntimeFunction::FailLibraryFunction,
                      {libraryName, cStringGlobal(state, call.function.externalName)},
                      call.node.location);
}

/// The address of a function that was looked up when the program started.
Id<LirNode> loadImportedFunction(ForeignCall& call) {
  CodegenState& state = call.state;
  LowIrModule& module = state.module;
  // Notes that this library is used, as the slots read below belong to what is looked up at the
  // start of the program.
  state.loadedLibraries.add(call.function.library);
  int64_t slot = functionSlot(state, {call.node.target});
  Id<LirNode> callee = lirLoad(module, Pointer, importSlotAddress(state, slot));
  branchOn(module, isNull(state, callee), [&] {
    // The handle of the library has a slot under the library's index. It tells the two failures
    // apart: no handle means that the library is missing, a handle without the function that just
    // this name is.
    Id<LirNode> handle =
        lirLoad(module, Pointer, importSlotAddress(state, call.function.library.index));
    branchOn(
        module, isNull(state, handle),
        [&] { failWithoutLibrary(state, call.library, call.node.location); },
        [&] { failWithoutFunction(call); });
    // Neither failure comes back, so the code after the branch can rely on an address that is not
    // null.
    lirUnreachable(module);
  });
  return callee;
}

/// The address of a function that the loader of Linux looks for. The program starts without it,
/// too.
Id<LirNode> loadLinkedFunction(ForeignCall& call, Id<LirSymbol> symbol) {
  CodegenState& state = call.state;
  LowIrModule& module = state.module;
  // A weak symbol that the loader cannot find has a null address, where a strong one would keep
  // the program from starting. This is what makes the test below meaningful.
  module.externals[Id<LirExternal>{module.symbols[symbol].row}].weak = true;
  Id<LirNode> callee = loadPointer(state, lirGlobalAddress(module, symbol));
  branchOn(module, isNull(state, callee), [&] {
    failWithoutFunction(call);
    lirUnreachable(module);
  });
  return callee;
}

/// An entry of the function table to which the first argument points.
Id<LirNode> loadTableFunction(ForeignCall& call, Id<LirNode> object) {
  LowIrModule& module = call.state.module;
  // The argument was cut to 4 bytes for C, but addresses in loads are of type `Pointer`.
  if (call.isNarrow) object = lirNewNode(module, LirOpKind::ZeroExtend, Pointer, object);
  Id<LirNode> table = loadTargetPointer(call.state, object);
  // Slots count pointers of the target: slot 3 is at offset 24 with 8-byte pointers and at offset
  // 12 with 4-byte ones.
  return loadTargetPointer(
      call.state, lirAddOffset(module, table, call.function.tableSlot * pointerSize(call.state)));
}

/// Whether the package also declares a function of this name in another library: the loader of
/// Linux would take one for both.
bool hasNamesake(const ForeignCall& call) {
  const CompilationContext& context = call.state.context;
  Platform platform = context.target.platform;
  // On other platforms, and for the core library, the search through the declarations is skipped.
  if (call.calledByLibrary || (platform != Platform::Linux && platform != Platform::Android)) {
    return false;
  }
  auto packageOf = [&context](const Declaration& block) {
    return context.modules[block.module].searchRoot;
  };
  const Declaration& own = context.declarations[context.functions[call.function.function].owner];
  // Counts blocks of the same package with another tag that declare the same external name. When
  // there is one, `findCallee` does not leave the name to the loader but goes by the library of
  // the call.
  return std::ranges::any_of(context.declarations, [&](const Declaration& block) {
    return block.kind == DeclarationKind::ForeignBlock && block.options.tag != own.options.tag &&
           packageOf(block) == packageOf(own) &&
           std::ranges::any_of(block.functions, [&](Id<Function> id) {
             return context.functions[id].externalName == call.function.externalName;
           });
  });
}

/// The file name under which the image imports a library of the platform.
Text importedLibraryName(const ForeignCall& call) {
  if (call.state.context.target.platform != Platform::Windows) return call.library.library;
  std::string name = lowerCaseName(call.library);
  // A name that already ends in the suffix does not get a second one.
  if (!name.ends_with(libraryFileSuffix)) name += libraryFileSuffix;
  return Text(name);
}

/// All of them at the first call: they may need each other.
void nameStaticLibraries(CodegenState& state) {
  std::vector<Text>& files = state.module.libraries;
  // A filled list marks the work as done. That holds because the call that leads here has a static
  // library itself, so the first pass adds at least one file.
  if (!files.empty()) return;
  for (const ForeignLibrary& library : state.program.libraries) {
    // Several libraries may share a file, which is named once, at the position of its first
    // declaration.
    bool isNew = std::find(files.begin(), files.end(), library.file) == files.end();
    if (library.libraryClass == ForeignLibraryClass::StaticFile && isNew) {
      files.push_back(library.file);
    }
  }
}

/// Finds the function that the call is for.
void findCallee(ForeignCall& call, OutsideCall& outside) {
  CodegenState& state = call.state;
  LowIrModule& module = state.module;
  if (call.function.tableSlot >= 0) {
    // The object is the first argument that C knows of. A hidden result pointer stands before it,
    // which moves the object from index 0 to index 1.
    bool hasHiddenResult = call.signature.resultClass != LirResultClass::Registers;
    outside.address = loadTableFunction(call, outside.arguments[hasHiddenResult ? 1 : 0]);
    return;
  }
  // Depends on the sizes of the arguments and on the convention, so both must be final by now.
  std::string name =
      decoratedName(state, call.function.externalName, outside.arguments, outside.convention);
  if (isPlatformLibrary(state, call.function.library) && !hasNamesake(call)) {
    bool isMarked = call.library.library.view().starts_with(libraryMarker);
    if (!isMarked && !call.calledByLibrary) state.linkedLibraryUsed = true;
    outside.symbol =
        lirDeclareExternal(module, importedLibraryName(call), call.function.externalName);
    // On Linux the call goes through a checked address, so a missing function is reported when it
    // is called and not when the program starts.
    if (!isMarked && state.context.target.platform == Platform::Linux) {
      outside.address = loadLinkedFunction(call, outside.symbol);
    } else if (targetAbi(state) == TargetAbi::X86Windows) {
      // The symbol is declared under the plain external name. 32-bit Windows links by the
      // decorated one with the import prefix, so that is set separately.
      lirSetLinkName(module, outside.symbol, Text(joinTexts(importPrefix, name)));
    }
  } else if (call.library.libraryClass == ForeignLibraryClass::StaticFile) {
    state.linkedLibraryUsed = true;
    nameStaticLibraries(state);
    Text symbolName(joinTexts(cNamePrefix, name));
    // An earlier call of the same function may have added the symbol, which is then used again.
    outside.symbol = lirFindSymbol(module, symbolName);
    if (!outside.symbol) {
      outside.symbol = lirAddSymbol(module, symbolName, LirSymbolKind::Library, -1);
    }
  } else {
    outside.address = loadImportedFunction(call);
  }
}

// --- Results ---

bool isAggregateResult(const CodegenState& state, Id<Type> type) {
  // No single machine type fits such a value, so it needs a buffer. Texts are left out: they come
  // back as a pointer and are converted later.
  return !isNoValue(state, type) && !isStringLikeType(state, type) &&
         lirTypeOf(state, type) == None;
}

LirValueType plainResultType(const ForeignCall& call) {
  CodegenState& state = call.state;
  Id<Type> type = call.resultType;
  if (isNoValue(state, type)) return None;
  if (call.resultBuffer) {
    // A small struct that comes back in one register and has no listed pieces is treated as an
    // integer of its size, `Int64` for 8 bytes. In the other cases the result reaches the buffer
    // without being a value of the call, hence `None`.
    bool isWhole = call.signature.resultClass == LirResultClass::Registers &&
                   call.signature.pieceTypes.empty();
    if (!isWhole) return None;
    return integerOfSize(foreignSizeOf(state, type));
  }
  LirValueType valueType = lirTypeOf(state, type);
  // An `Int64` result of the core library also stands for a word of C, so it has 4 bytes on narrow
  // targets, just as its arguments do.
  bool isWord = isPointerWordType(state, type) || valueType == Pointer ||
                (call.calledByLibrary && valueType == Int64);
  return call.isNarrow && isWord ? Int32 : valueType;
}

/// A scalar result as a value of its type; a new string for a C string.
Id<LirNode> finishScalarResult(ForeignCall& call, Id<LirNode> value) {
  CodegenState& state = call.state;
  LowIrModule& module = state.module;
  LirValueType valueType = lirTypeOf(state, call.resultType);
  // Undoes the narrowing from `plainResultType`. The signedness of the type decides: the 32-bit -1
  // of a signed word stays -1 in 64 bits, while an unsigned one becomes 4294967295.
  if (call.isNarrow && module.nodes[value].type == Int32 && sizeOf(valueType) == 8) {
    bool isSigned = isSignedIntegerType(state.context, call.resultType);
    value = extendInteger(state, value, valueType, isSigned);
  }
  if (typeKindOf(state.context, call.resultType) == TypeKind::Bool) return isTrueInC(state, value);
  if (!isStringLikeType(state, call.resultType)) return value;
  return textFromC(state, call.resultType, value, call.scope.utf16);
}

void storeResult(ForeignCall& call, Id<LirNode> value, Id<LirNode> destination) {
  CodegenState& state = call.state;
  // A scalar is stored as it is. An aggregate is still in the form of C and is converted; it has
  // no `given`, since C made all of it.
  if (!call.resultBuffer) {
    lirStore(state.module, lirTypeOf(state, call.resultType), value, destination);
  } else {
    takeForeignValue(state, call.resultType, {.source = call.resultBuffer, .place = destination});
  }
}

/// Fills the record that holds the result, the registration and the outputs under their names.
void storeResultRecord(ForeignCall& call, Id<LirNode> value, Id<LirNode> destination) {
  CodegenState& state = call.state;
  LowIrModule& module = state.module;
  const CompilationContext& context = state.context;
  Id<Type> type = destinationType(state, call.node);
  // Members that match nothing below keep this zero.
  storeZero(state, destination, type);
  size_t i = 0;
  for (Id<Member> id : context.declarations[context.types[type].declaration].members) {
    const Member& member = context.members[id];
    // Advances with each member, also with those that are skipped afterwards, because the field is
    // found by its position.
    Id<LirNode> field = fieldAddress(state, type, destination, i++);
    if (call.function.keepsCallbacks && member.name == registrationMemberName) {
      // Hands the registration over to the record. `finishCall` does not release it when the
      // result is wanted and callbacks are kept.
      lirStore(module, Pointer, lirLoad(module, Pointer, call.scope.holder), field);
      continue;
    }
    auto output = std::find_if(call.outputs.begin(), call.outputs.end(),
                               [&](const ForeignOutput& o) { return o.name == member.name; });
    if (output != call.outputs.end()) {
      // Moves the output: the slot is not released in this case, so no reference is added for the
      // record either.
      copyValue(state, field, output->slot, output->type);
    } else if (member.name == resultMemberName && !isNoValue(state, call.resultType)) {
      storeResult(call, value, field);
    }
  }
}

// Runs after C has returned, in an order that matters: the scalar result and the lent values are
// read while the temporary buffers still exist, then the scope ends, and last the outputs and the
// destination are settled.
void finishCall(ForeignCall& call, Id<LirNode> value) {
  CodegenState& state = call.state;
  LowIrModule& module = state.module;
  // A struct returned whole arrives as an integer and has to be in the buffer for `storeResult`.
  // With `None` the buffer has been filled already.
  if (call.resultBuffer && module.nodes[value].type != None) {
    lirStore(module, module.nodes[value].type, value, call.resultBuffer);
  }
  bool isWanted = bool(call.node.destination);
  bool isScalar = !call.resultBuffer && !isNoValue(state, call.resultType);
  // Before the buffers are freed: the result may point into one of them.
  if (isScalar && isWanted) value = finishScalarResult(call, value);
  // Lent copies may point into buffers of the scope, so they are taken back before `ForeignEnd`.
  // This also brings the output slots up to date.
  for (const LentValue& lent : call.lentValues) {
    takeForeignValue(state, lent.type, lent.value);
    if (lent.isCopy) releaseValueAt(state, lent.type, lent.value.place);
  }
  if (call.hasScope) {
    callRuntimeFunction(state, RuntimeFunction::ForeignEnd, {call.scope.token});
    // The registration outlives the call just when the function keeps callbacks and the caller
    // takes the result. Otherwise nobody would hold it, and it is released here.
    if (!isWanted || !call.function.keepsCallbacks) {
      callRuntimeFunction(state, RuntimeFunction::Release,
                          {lirLoad(module, Pointer, call.scope.holder)});
    }
  }
  for (const ForeignOutput& output : call.outputs) {
    if (isWanted) {
      settleTruth(state, output.slot, output.type);
    } else {
      // Nobody receives the outputs of a call whose result is dropped, so what they hold is
      // released.
      releaseValueAt(state, output.type, output.slot);
    }
  }
  if (!isWanted) return;
  Id<LirNode> destination = destinationSlot(state, call.node);
  // Comes first, because a record takes up the registration and the plain result as well.
  if (call.function.resultRecord) return storeResultRecord(call, value, destination);
  if (call.function.keepsCallbacks) {
    return lirStore(module, Pointer, lirLoad(module, Pointer, call.scope.holder), destination);
  }
  if (!isNoValue(state, call.resultType)) storeResult(call, value, destination);
}

// Gathers what is known before any code is emitted. The scope depends on the types of the
// parameters alone, outputs included, and not on the result.
ForeignCall newForeignCall(CodegenState& state, const IrNode& node) {
  const CompilationContext& context = state.context;
  const DeclaredFunction& function =
      state.program.declaredFunctions[Id<DeclaredFunction>{node.target}];
  ForeignCall call{state, node, function, state.program.libraries[function.library]};
  call.isNarrow = targetPointerBits(context.target) == 32;
  const Function& row = context.functions[function.function];
  call.calledByLibrary = isCoreModule(context, context.declarations[row.owner].module);
  call.resultType = function.foreignResultType;
  call.scope.utf16 = function.utf16Texts;
  for (Id<Parameter> parameter : row.parameters) {
    if (needsScope(state, context.parameters[parameter].type)) call.hasScope = true;
  }
  return call;
}

}  // namespace

// Just emits the report; the block must be ended by the caller, as `loadImportedFunction` does
// with `lirUnreachable`.
void failWithoutLibrary(CodegenState& state, const ForeignLibrary& library,
                        SourceLocation location) {
  callRuntimeFunction(state, RuntimeFunction::FailLibrary,
                      {cStringGlobal(state, library.library), libraryFileText(state, library)},
                      location);
}

std::string decoratedName(const CodegenState& state, std::string_view name, LirValues arguments,
                          LirCallConvention convention) {
  if (targetAbi(state) != TargetAbi::X86Windows) return std::string(name);
  if (convention != LirCallConvention::PlatformCalleePops) return joinTexts("_", name);
  // Each argument takes at least 4 bytes of stack: an `Int32`, a `Float64` and a pointer make 4 +
  // 8 + 4, so `f` becomes `_f@16`. A word that was not truncated first would count as 8 and give a
  // wrong name.
  int64_t size = 0;
  for (Id<LirNode> argument : arguments) {
    LirValueType type = state.module.nodes[argument].type;
    size += type == Float64 || type == Int64 ? 8 : 4;
  }
  return joinTexts("_", name, "@", size);
}

void lowerForeignCall(CodegenState& state, const IrNode& node) {
  LowIrModule& module = state.module;
  ForeignCall call = newForeignCall(state, node);
  // Made and cleared even without a scope, because `finishCall` reads it whenever the function
  // keeps callbacks.
  call.scope.holder = lirNewStackSlot(module, 8, 8);
  lirStore(module, Pointer, nullPointer(state), call.scope.holder);
  if (call.hasScope) {
    // The conversions of the arguments use the token, so the scope has to begin before
    // `addArguments`.
    call.scope.token = callRuntimeFunction(state, RuntimeFunction::ForeignBegin, {});
    call.scope.location = locationValue(state, node.location);
  }
  if (isAggregateResult(state, call.resultType)) {
    classifyForeignResult(state, call.resultType, call.signature);
    // Rounded up to 16 bytes and never smaller: 12 bytes give 16, and 20 give 32.
    int64_t size = std::max<int64_t>(alignUp(foreignSizeOf(state, call.resultType), 16), 16);
    call.resultBuffer = lirNewStackSlot(module, size, 16);
    if (call.signature.resultClass != LirResultClass::Registers) {
      // Must be the first argument; `placeArguments` and `findCallee` both count on that position.
      call.arguments.push_back({{call.resultBuffer}});
    }
  }
  addArguments(call);
  call.signature.inMemory = placeArguments(call);

  OutsideCall outside{
      .result = plainResultType(call), .signature = call.signature, .location = node.location};
  if (!call.signature.pieceTypes.empty()) outside.resultBuffer = call.resultBuffer;
  for (const LoweredArgument& argument : call.arguments) {
    for (Id<LirNode> value : argument.values) {
      // The core library writes `int` for what C calls `long`.
      bool isLong = call.calledByLibrary && module.nodes[value].type == Int64;
      outside.arguments.push_back(isLong ? truncateWord(call, value) : value);
    }
  }

  bool isSystemConvention =
      state.context.target.platform == Platform::Windows &&
      (isPlatformLibrary(state, call.function.library) || call.function.systemConvention);
  // Set before `findCallee`, since the decorated name depends on it.
  if (isSystemConvention) outside.convention = LirCallConvention::PlatformCalleePops;
  findCallee(call, outside);
  // Meanwhile callbacks from other threads may run as this one.
  bool leavesTurn = module.usesThreads && state.hasCallbacks && !call.calledByLibrary;
  Id<LirNode> turn;
  // Follows the conversions and the search for the callee, which are still work of the program.
  // The turn is taken back before `finishCall` touches the program's values again.
  if (leavesTurn) turn = callRuntimeFunction(state, RuntimeFunction::TurnLeave, {});
  Id<LirNode> value = sharesTurn(state) && !call.calledByLibrary
                          ? emitOutsideCallWithoutTurn(state, outside)
                          : emitOutsideCall(state, outside);
  if (leavesTurn) callRuntimeFunction(state, RuntimeFunction::TurnReturn, {turn});
  finishCall(call, value);
}

}  // namespace rung
