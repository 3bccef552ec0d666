when not comptime.is_web and not comptime.virtual_machine

# What is printed arrives also when outside code ends the process, on whatever thread. The system's library
# calls `rt_outside_exit` on the way.

when comptime.extra_pass:
    extend Runtime:
        # Complete lines are shared already. The rest is with the thread that called outside code, as which
        # others may run meanwhile.
        rt_outside_exit():
            first = self.main_block()
            # Windows has ended all other threads before, whatever they held.
            when comptime.is_windows:
                Memory.store_64(first + ThreadBlock.output_lock, 0)
            thread = Machine.thread_block()
            is_unknown = Memory.load_i64(thread + ThreadBlock.temporary) != 0
            owner = first if is_unknown else Memory.load_i64(thread + ThreadBlock.principal)
            if owner != 0 and self.enter_at_exit(owner):
                self.pass_on(owner + ThreadBlock.output, true)
                self.unlock(owner + ThreadBlock.turn)
            else:
                self.pass_on(self.output_builder(), true)

        # Whoever runs as the thread has a moment to let go. Some compute for long, or wait for the input.
        enter_at_exit(thread=int) -> bool:
            if Memory.load_i64(thread + ThreadBlock.stand_in) == 0:
                return false
            when comptime.is_windows:
                return self.try_lock(thread + ThreadBlock.turn)
            else:
                for _ in range(20):
                    if self.try_lock(thread + ThreadBlock.turn):
                        return true
                    self.sleep_thread(1000)
                return false
else:
    extend Runtime:
        rt_outside_exit():
            self.pass_on(self.output_builder(), true)
