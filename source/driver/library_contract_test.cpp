/*
 * Tests that the built-in library and the compiler agree on what they share. A small program is
 * loaded and checked for a given target, which brings the core modules into a context; the tests
 * then walk their declarations and compare them with the compiler's tables. Compared are the
 * signatures of runtime functions, layout constants, the records in the script of web pages, the
 * names of intrinsics and host functions, and the services that may wait. Code that exists for
 * some targets alone is covered by going through a list of configurations and gathering names over
 * all of them.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "analysis/call_graph.h"
#include "check/checker_state.h"
#include "lir/runtime_functions.h"
#include "lir/runtime_layout.h"
#include "loader/program_loading.h"
#include "model/intrinsics.h"
#include "model/language_words.h"
#include "model/type_queries.h"
#include "platform/platform.h"
#include "vm/host_functions.h"
#include "web/page_files.h"

// The built-in library and the compiler are written against each other. Here the library is loaded
// as every program loads it, and compared with the compiler's tables.
namespace rung {
namespace {

struct Configuration {
  const char* name;
  TargetRecord target;
};

/// All that brings code of its own into the library.
std::vector<Configuration> allConfigurations() {
  std::vector<Configuration> all;
  // The reference leads into the vector and is good only until the next push_back may move the
  // elements. Each flag is therefore set in the same statement as its add.
  auto add = [&](const char* name, Platform platform, Architecture architecture) -> TargetRecord& {
    all.push_back({name, {.platform = platform, .architecture = architecture}});
    return all.back().target;
  };
  // The virtual machine has to stay first, since SharesLayouts takes element 0.
  add("virtual machine", Platform::Linux, Architecture::X64).useVirtualMachine = true;
  add("Linux", Platform::Linux, Architecture::X64);
  add("32-bit Linux", Platform::Linux, Architecture::X86);
  add("Linux with threads", Platform::Linux, Architecture::Arm64).usesThreads = true;
  add("Android", Platform::Android, Architecture::Arm64);
  add("Android with threads", Platform::Android, Architecture::Arm64).usesThreads = true;
  add("Windows", Platform::Windows, Architecture::X86);
  add("Windows with threads", Platform::Windows, Architecture::X64).usesThreads = true;
  add("macOS", Platform::MacOs, Architecture::X64);
  add("macOS with threads", Platform::MacOs, Architecture::Arm64).usesThreads = true;
  add("web", Platform::Web, Architecture::Wasm32);
  // Threads on the web are marked by usesWorkers, not usesThreads; the test of signatures depends
  // on this flag.
  add("web with threads", Platform::Web, Architecture::Wasm32).usesWorkers = true;
  return all;
}

/// The library as one configuration sees it, checked.
struct LoadedLibrary {
  // The diagnostics must stand before the context, because members are initialised in order and
  // the context is built from them.
  DiagnosticStore diagnostics;
  CompilationContext context{diagnostics};

  explicit LoadedLibrary(const TargetRecord& target, bool hasBodies = true) {
    // Each library gets a directory of its own, so that tests running side by side do not
    // overwrite each other's main file.
    std::string folder =
        platform::createPrivateDirectory(platform::temporaryDirectory(), "contract-test-");
    std::string path = folder + "/main.rg";
    // A program that does nothing is enough to bring in the library. The stream is a temporary, so
    // the file is closed and complete at the end of this statement, before the loader reads it.
    std::ofstream(path) << "Main:\n    init(args=[string]):\n        pass\n";
    // The target has to be set before loading and checking, which work on this context.
    context.target.platform = target.platform;
    context.target.architecture = target.architecture;
    context.target.useVirtualMachine = target.useVirtualMachine;
    context.target.usesThreads = target.usesThreads;
    context.target.usesWorkers = target.usesWorkers;
    LoaderState loader{.context = context, .codeGenerationMode = hasBodies};
    // Checking makes sense only for a program that was loaded. When loading fails, its errors are
    // still reported below.
    if (loadProgram(loader, path)) {
      CheckerState checker(context);
      checkProgram(checker);
    }
    platform::deleteTree(folder);
    for (const Diagnostic& diagnostic : diagnostics.diagnostics) {
      // ADD_FAILURE lets the constructor go on and shows every error; the fatal assertions of
      // GoogleTest cannot be used in a constructor. Warnings do not fail the test.
      if (diagnostic.kind == DiagnosticKind::Error) ADD_FAILURE() << diagnostic.message;
    }
  }

  /// Calls `visit` with the record, the name and the value of each constant of the core modules.
  template <typename Visit>
  void visitConstants(Visit visit) const {
    visitCore([&](const Declaration& declaration) {
      for (Id<Member> id : declaration.members) {
        const Member& member = context.members[id];
        // Members without a constant, such as ordinary fields, have no value to compare.
        if (!member.constant) continue;
        visit(declaration.name, member.name, context.nodeInfo.constants[member.constant].value);
      }
    });
  }
  /// Calls `visit` with every declaration of the core modules.
  template <typename Visit>
  void visitCore(Visit visit) const {
    for (const Declaration& declaration : context.declarations) {
      // The test's own main module and other modules outside the core are left out, so that what
      // they declare is not taken for part of the library.
      if (isCoreModule(context, declaration.module)) visit(declaration);
    }
  }
};

const std::vector<Configuration>& configurations() {
  // The list is built at the first call and then shared by the tests.
  static const std::vector<Configuration> all = allConfigurations();
  return all;
}

/// Whether a library function may declare a value of this kind with the type.
bool matches(const CompilationContext& context, RuntimeValue value, Id<Type> type) {
  // One kind of runtime value can stand for several types of the language, so this is a list of
  // accepted types and not an equality. Int32, for example, accepts a character as well as signed
  // and unsigned 32-bit integers.
  const Type& row = context.types[type];
  switch (value) {
    case RuntimeValue::None: return row.kind == TypeKind::Nothing;
    case RuntimeValue::Int32:
      return row.kind == TypeKind::Char || row.kind == TypeKind::I32 || row.kind == TypeKind::U32;
    case RuntimeValue::Int8: return row.kind == TypeKind::Bool || row.kind == TypeKind::U8;
    case RuntimeValue::Float64: return row.kind == TypeKind::F64;
    case RuntimeValue::Float32: return row.kind == TypeKind::F32;
    case RuntimeValue::String:
      // Text may be declared as a string, as a nullable string or as a bare 64-bit address. For
      // the nullable form the type inside it is looked at, so a nullable of another type does not
      // match.
      return row.kind == TypeKind::String || row.kind == TypeKind::I64 ||
             (row.kind == TypeKind::Nullable && typeKindOf(context, row.first) == TypeKind::String);
    case RuntimeValue::Int64:
    case RuntimeValue::Address:
    case RuntimeValue::Descriptor:
    case RuntimeValue::Location:
    // Addresses and object references are declared as 64-bit integers, also for 32-bit targets.
    case RuntimeValue::Object: return row.kind == TypeKind::I64;
  }
  return false;
}

std::string describeFunction(const CompilationContext& context, const Function& function) {
  std::string text = function.name.string() + "(";
  for (Id<Parameter> parameter : function.parameters) {
    // The opening bracket is still the last character before the first parameter, so the comma is
    // left out there. Two parameters give "name(A, B) -> C".
    if (text.back() != '(') text += ", ";
    text += typeName(context, context.parameters[parameter].type);
  }
  return text + ") -> " + typeName(context, function.resultType);
}

void expectSignature(const CompilationContext& context, const Function& function,
                     const RuntimeSignature& signature, int extraParameters) {
  // Extra parameters must come last and their types are not compared. A signature with three
  // parameters and two extra ones needs a function with five, of which the first three are
  // matched.
  size_t count = signature.parameterCount;
  bool isSame = function.parameters.size() == count + size_t(extraParameters) &&
                matches(context, signature.result, function.resultType);
  // The loop is entered only when the counts agree, which keeps the index inside the function's
  // parameters.
  for (size_t i = 0; isSame && i < count; i++) {
    Id<Type> type = context.parameters[function.parameters[i]].type;
    isSame = matches(context, signature.parameters[i], type);
  }
  EXPECT_TRUE(isSame) << describeFunction(context, function);
}

/// A constant of the library: `Record.field`.
struct SharedConstant {
  // The record and field are the names on the library's side, and the value is the compiler's.
  const char* record;
  const char* field;
  int64_t value;
};

// A layout constant used on both sides belongs here: the left names are looked up in the loaded
// library, the right values come from the compiler's own definitions. Renaming one in the library
// without changing its row makes SharesLayouts fail, as does moving a field on one side alone.
constexpr SharedConstant sharedConstants[] = {
    {"Object", "generation", Object::generation},
    {"Object", "references", Object::references},
    {"Object", "description", Object::description},
    {"Object", "first_field", Object::firstField},
    {"TextObject", "size", TextObject::size},
    {"TextObject", "count", TextObject::count},
    {"TextObject", "hash", TextObject::hash},
    {"TextObject", "data", TextObject::data},
    {"TextObject", "frozen", TextObject::frozen},
    {"TextObject", "inline_text", TextObject::inlineText},
    {"ListObject", "element", ListObject::element},
    {"ListObject", "count", ListObject::count},
    {"ListObject", "capacity", ListObject::capacity},
    {"ListObject", "data", ListObject::data},
    {"ListObject", "size", ListObject::size},
    {"FlatRows", "shift", FlatRows::shift},
    {"FlatRows", "width", FlatRows::width},
    {"FlatRows", "elements", FlatRows::elements},
    {"MapObject", "key", MapObject::key},
    {"MapObject", "value", MapObject::value},
    {"MapObject", "count", MapObject::count},
    {"MapObject", "bound", MapObject::bound},
    {"MapObject", "first", MapObject::first},
    {"MapObject", "shift", MapObject::shift},
    {"MapObject", "size", MapObject::size},
    {"ChannelObject", "element", ChannelObject::element},
    {"ChannelObject", "count", ChannelObject::count},
    {"PoolObject", "count", PoolObject::count},
    {"TypeDescription", "size", TypeDescription::size},
    {"TypeDescription", "retain", TypeDescription::retain},
    {"TypeDescription", "release", TypeDescription::release},
    {"TypeDescription", "equals", TypeDescription::equals},
    {"TypeDescription", "hash", TypeDescription::hash},
    {"TypeDescription", "compare", TypeDescription::compare},
    {"TypeDescription", "text", TypeDescription::text},
    {"TypeDescription", "key_kind", TypeDescription::keyKind},
    {"TypeDescription", "row_kind", TypeDescription::rowKind},
    {"TypeDescription", "order_text", TypeDescription::orderText},
    {"TypeDescription", "counted_words", TypeDescription::countedWords},
    {"TypeDescription", "write", TypeDescription::write},
    {"TypeDescription", "read", TypeDescription::read},
    {"RowKind", "other", int64_t(RowKind::Other)},
    {"RowKind", "plain", int64_t(RowKind::Plain)},
    {"RowKind", "floats", int64_t(RowKind::Floats)},
    {"RowKind", "short_floats", int64_t(RowKind::ShortFloats)},
    {"FormatPart", "text", int64_t(FormatPart::Text)},
    {"FormatPart", "signed", int64_t(FormatPart::Signed)},
    {"FormatPart", "unsigned", int64_t(FormatPart::Unsigned)},
    {"RecordDescription", "name", RecordDescription::name},
    {"RecordDescription", "end_function", RecordDescription::endFunction},
    {"RecordDescription", "finaliser", RecordDescription::finaliser},
    {"RecordDescription", "size", RecordDescription::size},
    {"RecordDescription", "interfaces", RecordDescription::interfaces},
    {"BuiltinObject", "text", int64_t(BuiltinObject::String)},
    {"BuiltinObject", "list", int64_t(BuiltinObject::List)},
    {"BuiltinObject", "map", int64_t(BuiltinObject::Map)},
    {"BuiltinObject", "registration", int64_t(BuiltinObject::Registration)},
    {"BuiltinObject", "channel", int64_t(BuiltinObject::Channel)},
    {"BuiltinObject", "pool", int64_t(BuiltinObject::Pool)},
    {"ThreadBlock", "stack_limit", ThreadBlock::stackLimit},
    {"ThreadBlock", "segment", ThreadBlock::segment},
    {"ThreadBlock", "segment_end", ThreadBlock::segmentEnd},
    {"ThreadBlock", "system_stack_top", ThreadBlock::systemStackTop},
    {"ThreadBlock", "main_stack_low", ThreadBlock::mainStackLow},
    {"ThreadBlock", "main_stack_high", ThreadBlock::mainStackHigh},
    {"ThreadBlock", "system_stack_limit", ThreadBlock::systemStackLimit},
    {"ThreadBlock", "grow_return", ThreadBlock::growReturn},
    {"ThreadBlock", "grow", ThreadBlock::grow},
    {"ThreadBlock", "unwind_state", ThreadBlock::unwindState},
    {"ThreadBlock", "save_top", ThreadBlock::saveTop},
    {"ThreadBlock", "save_limit", ThreadBlock::saveLimit},
    {"ThreadBlock", "poll_countdown", ThreadBlock::pollCountdown},
    {"ThreadBlock", "rest_function", ThreadBlock::restFunction},
    {"ThreadBlock", "main_block", ThreadBlock::mainBlock},
    {"ThreadBlock", "own_address", ThreadBlock::ownAddress},
    {"ThreadBlock", "thread_place", ThreadBlock::threadPlace},
    {"ThreadBlock", "foreign_threads", ThreadBlock::foreignThreads},
    {"ThreadBlock", "thread_key", ThreadBlock::threadKey},
    {"ThreadBlock", "temporary", ThreadBlock::temporary},
    {"ThreadBlock", "main_hook", ThreadBlock::mainHook},
    {"Visit", "size", LibraryVisitLayout::size},
    {"Inflater", "mask_factor", DataImageLayout::maskFactor},
    {"Inflater", "margin", DataImageLayout::margin},
    {"Inflater", "size", DataImageLayout::workSpace},
    {"Fiber", "saved_stack", Fiber::savedStack},
    {"Fiber", "saved_limit", Fiber::savedLimit},
    {"Fiber", "saved_segment", Fiber::savedSegment},
    {"Fiber", "saved_segment_end", Fiber::savedSegmentEnd},
    {"Fiber", "size", Fiber::size},
    {"StackSegment", "previous", StackSegment::previous},
    {"StackSegment", "next", StackSegment::next},
    {"StackSegment", "size", StackSegment::size},
    {"StackSegment", "saved_frame", StackSegment::savedFrame},
    {"StackSegment", "saved_limit", StackSegment::savedLimit},
    {"StackSegment", "saved_end", StackSegment::savedEnd},
    {"StackSegment", "caller", StackSegment::caller},
};

}  // namespace

TEST(LibraryContract, HasEveryRuntimeFunction) {
  // This set outlives the loop, because a function may be declared for some configurations alone.
  // It is enough that one of them has it.
  Set<Text> found;
  for (const Configuration& configuration : configurations()) {
    // Puts the name of the configuration into each failure inside the loop; the same function may
    // be right for one target and wrong for another.
    SCOPED_TRACE(configuration.name);
    LoadedLibrary library(configuration.target);
    Map<Text, const RuntimeSignature*> signatures;
    for (int i = 0; i <= int(RuntimeFunction::Last); i++) {
      const RuntimeSignature& signature = runtimeSignature(RuntimeFunction(i));
      // Indexing the signatures by name makes each lookup below direct. The map holds pointers,
      // which the comparison with TaskCall relies on further down.
      signatures.add(Text(signature.name), &signature);
    }
    library.visitCore([&](const Declaration& declaration) {
      if (declaration.name != runtimeRecord) return;
      for (Id<Function> id : declaration.functions) {
        const Function& function = library.context.functions[id];
        // The record may also have helpers; the prefix marks the functions that the compiler must
        // know.
        if (!function.name.view().starts_with("rt_")) continue;
        const RuntimeSignature* signature = signatures.valueOr(function.name, nullptr);
        if (signature == nullptr) {
          ADD_FAILURE() << "the compiler does not know " << function.name.view();
          // This direction finds functions that the compiler lacks, and the loop goes on so that
          // one run shows them all. The loop at the end of the test finds those that the library
          // lacks.
          continue;
        }
        // With workers, the task call takes further parameters behind the usual ones. Comparing
        // addresses works because both pointers come from runtimeSignature for the same function.
        bool isWebTaskCall = configuration.target.usesWorkers &&
                             signature == &runtimeSignature(RuntimeFunction::TaskCall);
        expectSignature(library.context, function, *signature,
                        isWebTaskCall ? webTaskCallParameters : 0);
        found.add(function.name);
      }
    });
  }
  // Last is itself a valid function, so the bound is inclusive.
  for (int i = 0; i <= int(RuntimeFunction::Last); i++) {
    std::string_view name = runtimeSignature(RuntimeFunction(i)).name;
    EXPECT_TRUE(found.contains(Text(name))) << "the library has no function " << name;
  }
}

TEST(LibraryContract, SharesLayouts) {
  // One configuration is enough here, so each constant in the table has to be visible to the
  // virtual machine.
  LoadedLibrary library(configurations()[0].target);
  Map<std::string, int64_t> values;
  // Each word of the thread block has one owner. Adding an offset that is already in the set
  // fails, which catches two fields put at the same place even when the table above agrees with
  // both.
  Set<int64_t> threadWords;
  library.visitConstants([&](Text record, Text field, int64_t value) {
    values.add(joinTexts(record, '.', field), value);
    if (record == "ThreadBlock") {
      EXPECT_TRUE(threadWords.add(value)) << field.view() << " shares its word";
    }
  });
  for (const SharedConstant& constant : sharedConstants) {
    std::string name = joinTexts(constant.record, '.', constant.field);
    const int64_t* value = values.find(name);
    // The test has to stop here when the name is missing, as the next line reads through the
    // pointer.
    ASSERT_NE(value, nullptr) << name;
    EXPECT_EQ(*value, constant.value) << name;
  }
}

TEST(LibraryContract, SharesLayoutsWithTheScriptOfPages) {
  // The script of a page is compared with the library for the web with workers, since that is the
  // configuration it shares memory layouts with.
  LoadedLibrary library(
      {.platform = Platform::Web, .architecture = Architecture::Wasm32, .usesWorkers = true});
  Map<std::string, int64_t> values;
  library.visitConstants([&](Text record, Text field, int64_t value) {
    values.add(joinTexts(record, '.', field), value);
  });
  // A script that cannot be read becomes an empty text, and the first search below then fails the
  // test with the record's name.
  std::string script = readVfsFile(library.context.vfs, runtimeScriptPath).value_or("");
  for (std::string_view record : {"ThreadBlock", "TextObject", "ListObject", "Callback"}) {
    // const Record = {field: value, other: value};
    size_t start = script.find(joinTexts("const ", record, " = {"));
    ASSERT_NE(start, std::string::npos) << record;
    // From here on, start is the first character behind the opening brace. The text up to the next
    // closing brace is taken, so these records must not contain nested braces.
    start = script.find('{', start) + 1;
    std::string_view words =
        std::string_view(script).substr(start, script.find('}', start) - start);
    for (std::string_view word : splitText(words, ',')) {
      // In "{count: 8, data: 16}" the second word is " data: 16". Without its space, the colon is
      // at 4, which gives the name "data" and the rest ": 16".
      word.remove_prefix(word.find_first_not_of(' '));
      size_t colon = word.find(':');
      std::string name = joinTexts(record, '.', word.substr(0, colon));
      const int64_t* value = values.find(name);
      ASSERT_NE(value, nullptr) << name;
      // The rest is compared as text, with the colon and exactly one space, so the script has to
      // keep to this spelling. The script may name fewer fields than the library, but those it
      // names must agree.
      EXPECT_EQ(joinTexts(": ", *value), word.substr(colon)) << name;
    }
  }
  // The hooks are words of the thread block with a record of their own in the library, so they are
  // compared by hand.
  EXPECT_EQ(values["Hook.job"], ThreadBlock::transferHook1);
  EXPECT_EQ(values["Hook.answer"], ThreadBlock::transferHook2);
  EXPECT_EQ(values["Hook.notice"], ThreadBlock::transferHook3);
  for (std::string_view hook : {"job", "answer"}) {
    // The closing semicolon belongs to the search: without it, a value of 8 would also be found in
    // a line that says 80.
    std::string text = joinTexts("const ", hook, "_hook = ", values[joinTexts("Hook.", hook)], ";");
    EXPECT_NE(script.find(text), std::string::npos) << "the script has no " << text;
  }
}

TEST(LibraryContract, DeclaresIntrinsicsAndHostFunctions) {
  // Gathered over all configurations, since a foreign block may exist for one platform alone.
  Set<Text> declared;
  for (const Configuration& configuration : configurations()) {
    LoadedLibrary library(configuration.target);
    library.visitCore([&](const Declaration& declaration) {
      if (declaration.kind != DeclarationKind::ForeignBlock) return;
      for (Id<Function> id : declaration.functions) {
        // The name used outside counts here, because the compiler's tables go by it and not by the
        // name the library gives the function.
        Text name = library.context.functions[id].externalName;
        // The tag of the block says which table must know the name. Blocks with other tags are not
        // looked up, but their names are still gathered.
        if (declaration.options.tag == intrinsicTag) {
          EXPECT_TRUE(findIntrinsic(name)) << name.view();
        } else if (declaration.options.tag == virtualMachineTag) {
          EXPECT_NE(findHostFunction(name), HostFunction::Unbound) << name.view();
        }
        declared.add(name);
      }
    });
  }
  // The other intrinsics are for programs, too. No code of the library needs a fence so far, nor a
  // thread that the system's C library makes.
  declared.add(Text("memory_fence"));
  declared.add(Text("thread_trampoline"));
  // The check the other way round: an intrinsic reserved for the library that no configuration
  // declares is reported, unless it was added by hand above.
  for (int i = 0; i <= int(Intrinsic::Last); i++) {
    const IntrinsicRow& row = intrinsicRow(Intrinsic(i));
    if (row.reserved) {
      EXPECT_TRUE(declared.contains(Text(row.name))) << row.name;
    }
  }
}

TEST(LibraryContract, CheckingKnowsTheServicesThatWait) {
  auto waitingServices = [](std::string_view owner, bool hasBodies) {
    // With bodies the library is loaded as for code generation, without them as for checking
    // alone. The second way has less to go by, so the two results are compared.
    LoadedLibrary library({.platform = Platform::Linux, .architecture = Architecture::X64},
                          hasBodies);
    // This has to run before maySuspend is read below.
    checkWaiting(library.context);
    std::vector<std::string> names;
    library.visitCore([&](const Declaration& declaration) {
      if (declaration.name != owner) return;
      for (Id<Function> id : declaration.functions) {
        const Function& function = library.context.functions[id];
        if (function.maySuspend) names.push_back(function.name.string());
      }
    });
    // The two records may declare their functions in a different order, so the names are sorted
    // before they are compared.
    std::ranges::sort(names);
    return names;
  };
  std::vector<std::string> names = waitingServices("RuntimeServices", true);
  // Two empty lists would be equal, too. This keeps the test from passing when the record is
  // renamed or no service is marked any more.
  EXPECT_FALSE(names.empty());
  // A service that may wait in RuntimeServices needs its counterpart of the same name in
  // WaitingServices, and one that no longer waits has to leave it.
  EXPECT_EQ(names, waitingServices("WaitingServices", false));
}

}  // namespace rung
