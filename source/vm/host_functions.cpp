/*
 * Translates between the numbers of the host functions and the names under which programs import
 * them, using one table for both directions. The loader looks up each `vm` import by name here, so
 * a changed name makes images that use the old one fail to load.
 */
#include "vm/host_functions.h"

#include "support/kind_table.h"

namespace rung {
namespace {

using enum HostFunction;

// `Unbound` has an empty name, and the search below leaves it out.
constexpr KindTable<HostFunction, std::string_view> names({
    {Unbound, ""},
    {Write, "vm_write"},
    {Read, "vm_read"},
    {OutputIsTerminal, "vm_output_is_terminal"},
    {Exit, "vm_exit"},
    {Allocate, "vm_allocate"},
    {Free, "vm_free"},
    {Resize, "vm_resize"},
    {SpawnThread, "vm_spawn_thread"},
    {SwitchThread, "vm_switch_thread"},
    {EndThread, "vm_end_thread"},
    {EnvironmentVariable, "vm_environment_variable"},
    {RunCommand, "vm_run_command"},
    {OpenFile, "vm_open_file"},
    {CloseFile, "vm_close_file"},
    {FileSize, "vm_file_size"},
    {IsFile, "vm_is_file"},
    {DeleteFile, "vm_delete_file"},
    {CreateDirectory, "vm_create_directory"},
    {RemoveDirectory, "vm_remove_directory"},
    {ListDirectory, "vm_list_directory"},
    {FileInformation, "vm_file_information"},
    {CreateFile, "vm_create_file"},
    {Move, "vm_move"},
    {CurrentDirectory, "vm_current_directory"},
    {ExecutablePath, "vm_executable_path"},
    {DeleteTree, "vm_delete_tree"},
    {WallClock, "vm_wall_clock"},
    {MonotonicClock, "vm_monotonic_clock"},
    {Sleep, "vm_sleep"},
    {ArgumentCount, "vm_argument_count"},
    {Argument, "vm_argument"},
    {TakeText, "vm_take_text"},
    {Listen, "vm_listen"},
    {NewSocket, "vm_new_socket"},
    {Connect, "vm_connect"},
    {ConnectionEstablished, "vm_connection_established"},
    {Accept, "vm_accept"},
    {Receive, "vm_receive"},
    {Send, "vm_send"},
    {CloseSocket, "vm_close_socket"},
    {WaitForSockets, "vm_wait_for_sockets"},
    {UnreadInput, "vm_unread_input"},
});

}  // namespace

std::string_view hostFunctionName(HostFunction function) { return names[function]; }

// Goes through the numbers from 1 to `Last`, so a service added behind `Last` stays unfound until
// `Last` is moved. An empty name matches no service and ends as `Unbound`, which the loader
// reports as an error for the `vm` library.
HostFunction findHostFunction(std::string_view name) {
  for (int i = 1; i <= int(Last); i++) {
    if (names[HostFunction(i)] == name) return HostFunction(i);
  }
  return HostFunction::Unbound;
}

}  // namespace rung
