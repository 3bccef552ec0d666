when comptime.extra_pass and not comptime.is_linux

# Threads whose stacks the system makes.

extend Runtime:
    own_stack_size() -> int:
        return 0

    enter_thread(block=int):
        self.set_stack_bounds(block, 0)
        when comptime.is_windows:
            self.watch_exit_of_thread()
