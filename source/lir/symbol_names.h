#pragma once

#include <string_view>

// Names of the symbols that lowering, back ends and linker generate. What two units can both make
// begins with `rt_`, because the linker accepts a second definition only of such names. The link
// names of the program's own functions begin with `app_`.

namespace rung {

constexpr std::string_view runtimePrefix = "rt_";
constexpr std::string_view programPrefix = "app_";

// Functions of the library's record `Runtime`; the failures among them.
constexpr std::string_view runtimeFunctionPrefix = "rt_Runtime_";
constexpr std::string_view runtimeFailurePrefix = "rt_Runtime_rt_fail";

// Tables and blocks.
constexpr std::string_view threadBlockName = "rt_block";
constexpr std::string_view locationTableName = "rt_location_table";
constexpr std::string_view nameTableName = "rt_names";
constexpr std::string_view dataImageName = "rt_image";
constexpr std::string_view layoutHashName = "rt_layout_hash";
constexpr std::string_view fileNamesName = "rt_file_names";
constexpr std::string_view fileNamePrefix = "rt_file_name_";
constexpr std::string_view locationWordsName = "rt_location_words";
constexpr std::string_view constantDataPrefix = "rt_constants_";  // then a hash of the bytes
constexpr std::string_view choiceTablePrefix = "rt_choices_";      // the same
constexpr std::string_view importSlotsName = "rt_import_slots";
constexpr std::string_view importPrefix = "__imp_";

/// Before the names of C that static libraries define, and those that the linker adds for them.
constexpr std::string_view cNamePrefix = "c:";
constexpr std::string_view sectionStartPrefix = "section:";

/// Before the name of a library: import from it only if the program is linked dynamically anyway.
constexpr std::string_view libraryMarker = "?";

// Entry and initialisers.
constexpr std::string_view programEntryName = "rt_entry";
constexpr std::string_view workerEntryName = "rt_worker_entry";
constexpr std::string_view stackFaultHandlerName = "rt_stack_fault_handler";
constexpr std::string_view exitHandlerName = "rt_exit_handler";
constexpr std::string_view initializerName = "rt_init";
constexpr std::string_view unitInitializerPrefix = "unit_init_";
constexpr std::string_view androidTableName = "rt_android_table";
constexpr std::string_view androidStubPrefix = "rt_android_stub_";
constexpr std::string_view androidLoadName = "rt_android_thread";
constexpr std::string_view androidRegistrationName = "ANativeActivity_onCreate";

// Descriptors and dispatch. Most prefixes are followed by the symbol text of a type.
constexpr std::string_view typeDescriptorPrefix = "rt_type.";
constexpr std::string_view recordDescriptorPrefix = "rt_record.";
constexpr std::string_view builtinDescriptorPrefix = "rt_builtin.";
constexpr std::string_view interfacePrefix = "rt_interface.";
constexpr std::string_view layoutPrefix = "rt_layout.";  // then the name without `rt_`
constexpr std::string_view nameSuffix = ".name";
constexpr std::string_view interfacesSuffix = ".interfaces";
constexpr std::string_view dispatchTablePrefix = "rt_table.";
constexpr std::string_view adapterPrefix = "rt_adapter.";
constexpr std::string_view destroyPrefix = "rt_destroy.";

// Helpers in the slots of a type descriptor, and those of aggregates.
constexpr std::string_view slotRetainPrefix = "rt_slot_retain.";
constexpr std::string_view slotReleasePrefix = "rt_slot_release.";
constexpr std::string_view equalsPrefix = "rt_equals.";
constexpr std::string_view elementEqualsPrefix = "rt_element_equals.";
constexpr std::string_view hashPrefix = "rt_hash.";
constexpr std::string_view comparePrefix = "rt_compare.";
constexpr std::string_view beforePrefix = "rt_before.";
constexpr std::string_view elementOrderPrefix = "rt_element_order.";
constexpr std::string_view textPrefix = "rt_text.";
constexpr std::string_view elementTextPrefix = "rt_element_text.";
constexpr std::string_view writePrefix = "rt_write.";
constexpr std::string_view readPrefix = "rt_read.";
constexpr std::string_view retainPrefix = "rt_retain.";
constexpr std::string_view releasePrefix = "rt_release.";
constexpr std::string_view replacePrefix = "rt_replace.";
constexpr std::string_view clonePrefix = "rt_clone.";
constexpr std::string_view detachPrefix = "rt_detach.";
constexpr std::string_view marshalPrefix = "rt_marshal.";

// Loops over elements that compare as they are.
constexpr std::string_view searchPrefix = "rt_search.";
constexpr std::string_view maximumPrefix = "rt_maximum.";
constexpr std::string_view minimumPrefix = "rt_minimum.";

// Tasks, loops, callbacks.
constexpr std::string_view taskPrefix = "rt_task.";
constexpr std::string_view transferPrefix = "rt_loop.";
constexpr std::string_view callbackRegistryPrefix = "rt_callbacks.";
constexpr std::string_view callbackSlotsPrefix = "rt_callback_slots.";
constexpr std::string_view callbackPrefix = "rt_callback.";
constexpr std::string_view callbackInnerPrefix = "rt_callback_inner.";
constexpr std::string_view outsideCallPrefix = "rt_outside.";  // then a number
constexpr std::string_view outsideRestName = "rt_outside_rest";

// Structs on their way to C and back, with texts of bytes and of 16-bit units.
constexpr std::string_view lendPrefix = "rt_lend.";
constexpr std::string_view lendWidePrefix = "rt_lend_wide.";
constexpr std::string_view takePrefix = "rt_take.";
constexpr std::string_view takeWidePrefix = "rt_take_wide.";

// The save records of suspended web functions.
constexpr std::string_view unwindPushName = "rt_unwind_push";
constexpr std::string_view unwindPopName = "rt_unwind_pop";
constexpr std::string_view unwindPeekName = "rt_unwind_peek";

// Storage of scratch locals, one global for each size, and of receivers without fields.
constexpr std::string_view scratchPrefix = "rt_scratch_";
constexpr std::string_view sharedReceiverName = "rt_receiver";

// Globals of one unit.
constexpr std::string_view cStringPrefix = "rt_literal_c_";
constexpr std::string_view literalBytesPrefix = "rt_literal_bytes_";
constexpr std::string_view literalPrefix = "rt_literal_";

// Exports of the web target.
constexpr std::string_view webExportPrefix = "rt_export_";

// Routines whose code the back ends write.
constexpr std::string_view stackGrowthName = "rt_stack_grow";
constexpr std::string_view stackGrowthReturnName = "rt_stack_grow_return";
constexpr std::string_view toSystemStackName = "rt_to_system_stack";
constexpr std::string_view fromSystemStackName = "rt_from_system_stack";
constexpr std::string_view fiberSwitchName = "rt_fiber_switch";
constexpr std::string_view fiberEntryName = "rt_fiber_enter";
constexpr std::string_view cloneStartName = "rt_clone_start";
constexpr std::string_view threadStartName = "rt_thread_start";
constexpr std::string_view growthThunkPrefix = "rt_grow_";  // then bytes of frame and arguments
constexpr std::string_view copyForwardName = "rt_copy_forward";
constexpr std::string_view copyOverlapName = "rt_copy_overlap";
constexpr std::string_view copyFillName = "rt_copy_fill";
constexpr std::string_view divideUnsignedName = "rt_divide_u64";
constexpr std::string_view divideSignedName = "rt_divide_i64";

}  // namespace rung
