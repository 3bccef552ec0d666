#pragma once

#include <string>
#include <string_view>

#include "ir/lowering_state.h"

namespace rung {

// The IR functions of the program's entities. Each is made when it is first asked for; its body
// comes later.

Id<IrFunction> irFunctionOf(LoweringState& state, Id<Function> function);
/// The same function as a task that belongs to its receiver.
Id<IrFunction> taskFunctionOf(LoweringState& state, Id<Function> function);
/// The body of a "start:" block.
Id<IrFunction> startBodyFunction(LoweringState& state, Id<NestedBody> body);
/// The body of an "on" block. Its first parameter is the object whose event is raised.
Id<IrFunction> handlerFunction(LoweringState& state, Id<NestedBody> body);
/// Takes the arguments of `init` and returns a value of the record, or a reference to an object of
/// a reference record.
Id<IrFunction> valueConstructor(LoweringState& state, Id<Declaration> declaration);
/// The same, and puts a value record into an object of its own.
Id<IrFunction> allocatingConstructor(LoweringState& state, Id<Declaration> declaration);
/// Makes an object in the pool that is the first parameter.
Id<IrFunction> poolConstructor(LoweringState& state, Id<Declaration> declaration);
/// The function that releases the fields of a record, and frees it. `type` is none for the record's
/// own type.
Id<IrFunction> newDestroyHelper(LoweringState& state, Id<Declaration> declaration, Id<Type> type);

/// Value records that are only read come by address.
Id<Type> irParameterType(LoweringState& state, Id<Parameter> parameter);
/// The functions of an interface and of those that it builds on; the first of each name counts.
void collectMethods(const LoweringState& state, Id<Declaration> declaration,
                    std::vector<Id<Function>>& methods);

std::string irFunctionDisplayName(const LoweringState& state, Id<Declaration> declaration);
/// An identifier. Texts that differ give names that differ.
std::string sanitizeIrName(std::string_view text);

// Events. Each has four hidden members: the object that attached a handler, the handler, the
// handler's captured values and the pool that holds them.

constexpr int eventReceiverMember = 0;
constexpr int eventFunctionMember = 1;
constexpr int eventEntryMember = 2;
constexpr int eventPoolMember = 3;

Id<Member> eventMember(const LoweringState& state, Id<Function> event, int which);
/// All handlers that the event can ever have are in this program.
bool knowsAllHandlers(const LoweringState& state, Id<Function> event);
/// No handler is ever attached.
bool hasNoHandlers(const LoweringState& state, Id<Function> event);
/// There is one "on" block for the event, which is called directly.
bool hasSingleHandler(const LoweringState& state, Id<Function> event);
/// The member that tells whether a handler is attached.
Id<Member> handlerTestMember(const LoweringState& state, Id<Function> event);

}  // namespace rung
