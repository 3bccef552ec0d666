#include "vm/host_functions.h"

namespace rung {
namespace {

constexpr std::string_view names[] = {
    "",
    "vm_write",
    "vm_read",
    "vm_output_is_terminal",
    "vm_exit",
    "vm_allocate",
    "vm_free",
    "vm_resize",
    "vm_spawn_thread",
    "vm_switch_thread",
    "vm_end_thread",
    "vm_environment_variable",
    "vm_run_command",
    "vm_open_file",
    "vm_close_file",
    "vm_file_size",
    "vm_is_file",
    "vm_delete_file",
    "vm_create_directory",
    "vm_remove_directory",
    "vm_list_directory",
    "vm_file_information",
    "vm_create_file",
    "vm_move",
    "vm_current_directory",
    "vm_executable_path",
    "vm_delete_tree",
    "vm_wall_clock",
    "vm_monotonic_clock",
    "vm_sleep",
    "vm_argument_count",
    "vm_argument",
    "vm_take_text",
    "vm_listen",
    "vm_new_socket",
    "vm_connect",
    "vm_connection_established",
    "vm_accept",
    "vm_receive",
    "vm_send",
    "vm_close_socket",
    "vm_wait_for_sockets",
    "vm_unread_input",
};
static_assert(std::size(names) == hostFunctionCount + 1);

}  // namespace

std::string_view hostFunctionName(HostFunction function) { return names[size_t(function)]; }

HostFunction findHostFunction(std::string_view name) {
  for (int i = 1; i <= hostFunctionCount; i++) {
    if (names[i] == name) return HostFunction(i);
  }
  return HostFunction::Unbound;
}

}  // namespace rung
