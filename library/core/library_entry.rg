# Library builds: every exported function begins with `rt_library_enter` and ends with
# `rt_library_leave`. Threads of the host come in one after the other; the one that is inside may come
# in again through outside code.
#
# A library that declares callbacks has a second lock, the turn, which belongs to whoever computes. It is
# free while the library waits or is in outside code: then callbacks come in, on whatever thread.

# Each lock is free when it holds zeros.
when comptime.is_windows:
    foreign LibraryHost("kernel32"):
        this_thread() -> word = "GetCurrentThreadId"
        lock(place=word) = "AcquireSRWLockExclusive"
        unlock(place=word) = "ReleaseSRWLockExclusive"
        rest(signal=word, lock=word, milliseconds=u32, flags=u32) -> i32 = "SleepConditionVariableSRW"
        wake(signal=word) = "WakeConditionVariable"
elif comptime.is_linux and not comptime.virtual_machine:
    foreign LibraryHost("?libc.so.6"):
        this_thread() -> word = "pthread_self"
        lock(place=word) = "pthread_mutex_lock"
        unlock(place=word) = "pthread_mutex_unlock"

# Who comes in.
Visitor:
    only_exported = 0  # of a library without callbacks
    exported = 1
    called_back = 2

# What a thread leaves behind while it is in outside code, in a frame of its own stack. `entrance` is what it
# gives back at its end: the lock of the exports for 1, the fiber record of a guest, or nothing for 0, when it
# has come in again.
Visit:
    next = 0
    user = 8
    depth = 16
    entrance = 24
    current_fiber = 32
    lowest_fiber = 40
    system_stack_top = 48
    ended_fiber = 56
    is_awake = 64  # 0 while the thread waits until it can go on
    signal = 72
    until = 80  # when it looks after sleepers and sockets at the latest; 0 for sockets
    size = 88

# There are no libraries for other systems.
when comptime.virtual_machine or not comptime.is_windows and not comptime.is_linux:
    extend Runtime:
        rt_library_enter(visitor=int) -> bool:
            if self.current_fiber() != 0:
                return false
            self.start_scheduler()
            return true

        rt_library_leave(visitor=int):
            self.rt_elements_check()
            self.flush_output()

        rt_waits_outside(microseconds=int) -> bool:
            return false
else:
    foreign Outside("intrinsic"):
        call(function=int, argument=int) -> int = "call_platform_1"

    # Without the lock, a thread must use nothing that others use, the words about stacks included. So the
    # functions whose names begin with `rt_` call outside code right here, and clear the stack's limit before
    # they call any other function.
    extend Runtime:
        # True for the first caller, who runs the initialiser.
        rt_library_enter(visitor=int) -> bool:
            block = Machine.thread_block()
            thread = LibraryHost.this_thread()
            if Memory.load_i64(block + ThreadBlock.library_user) != thread:
                visit = 0
                if visitor != Visitor.only_exported:
                    LibraryHost.lock(block + ThreadBlock.library_turn)
                    visit = Memory.load_i64(block + ThreadBlock.library_visits)
                    while visit != 0 and Memory.load_i64(visit + Visit.user) != thread:
                        visit = Memory.load_i64(visit)
                if visit == 0 and visitor != Visitor.called_back:
                    if visitor == Visitor.exported:
                        LibraryHost.unlock(block + ThreadBlock.library_turn)
                    LibraryHost.lock(block + ThreadBlock.library_lock)
                    if visitor == Visitor.exported:
                        LibraryHost.lock(block + ThreadBlock.library_turn)
                Memory.store_64(block + ThreadBlock.stack_limit, 0)
                Memory.store_64(block + ThreadBlock.segment, 0)
                Memory.store_64(block + ThreadBlock.segment_end, 0)
                Memory.store_64(block + ThreadBlock.library_user, thread)
                Memory.store_64(block + ThreadBlock.library_depth, 0)
                if visit != 0:
                    self.come_in_again(block, visit)
                elif visitor == Visitor.called_back:
                    self.come_in_as_guest(block)
                else:
                    Memory.store_64(block + ThreadBlock.library_entrance, 1)
                    Memory.store_64(block + ThreadBlock.current_fiber, Memory.load_i64(block + ThreadBlock.thread_fiber))
            Memory.store_64(block + ThreadBlock.library_depth, Memory.load_i64(block + ThreadBlock.library_depth) + 1)
            if Memory.load_i64(block + ThreadBlock.thread_fiber) != 0:
                return false
            self.start_scheduler()
            return true

        come_in_again(block=int, visit=int):
            Memory.store_64(block + ThreadBlock.library_entrance, 0)
            self.take_fibers(block, visit)

        take_fibers(block=int, visit=int):
            Memory.store_64(block + ThreadBlock.current_fiber, Memory.load_i64(visit + Visit.current_fiber))
            Memory.store_64(block + ThreadBlock.lowest_fiber, Memory.load_i64(visit + Visit.lowest_fiber))
            Memory.store_64(block + ThreadBlock.system_stack_top, Memory.load_i64(visit + Visit.system_stack_top))

        # Fiber records of guests are never freed: those who once slept may still stand in the heap.
        come_in_as_guest(block=int):
            guest = Memory.load_i64(block + ThreadBlock.spare_guests)
            if guest != 0:
                Memory.store_64(block + ThreadBlock.spare_guests, Memory.load_i64(guest + Fiber.next))
            else:
                guest = self.rt_memory_alloc(Fiber.size)
                self.clear_words(guest, guest + Fiber.size)
                Memory.store_64(guest + Fiber.state, FiberState.running)
                Memory.store_64(guest + Fiber.thread, block)
            Memory.store_64(block + ThreadBlock.library_entrance, guest)
            Memory.store_64(block + ThreadBlock.current_fiber, guest)

        # The output of a callback waits for those who are still here.
        rt_library_leave(visitor=int):
            if visitor != Visitor.called_back:
                self.rt_elements_check()
            block = Machine.thread_block()
            if visitor != Visitor.called_back or Memory.load_i64(block + ThreadBlock.library_visits) == 0:
                self.flush_output()
            depth = Memory.load_i64(block + ThreadBlock.library_depth) - 1
            Memory.store_64(block + ThreadBlock.library_depth, depth)
            if depth == 0:
                self.hand_over_work(block)
                entrance = Memory.load_i64(block + ThreadBlock.library_entrance)
                Memory.store_64(block + ThreadBlock.lowest_fiber, 0)
                Memory.store_64(block + ThreadBlock.library_user, 0)
                if entrance > 1:
                    Memory.store_64(entrance + Fiber.next, Memory.load_i64(block + ThreadBlock.spare_guests))
                    Memory.store_64(block + ThreadBlock.spare_guests, entrance)
                elif entrance == 1:
                    LibraryHost.unlock(block + ThreadBlock.library_lock)
                if visitor != Visitor.only_exported:
                    LibraryHost.unlock(block + ThreadBlock.library_turn)

        # Before the thread runs outside code.
        rt_library_go_out(visit=int):
            block = Machine.thread_block()
            Memory.store_64(visit + Visit.is_awake, 1)
            self.hand_over_work(block)
            self.step_out(block, visit)
            LibraryHost.unlock(block + ThreadBlock.library_turn)

        rt_library_come_back(visit=int):
            block = Machine.thread_block()
            LibraryHost.lock(block + ThreadBlock.library_turn)
            Memory.store_64(block + ThreadBlock.stack_limit, 0)
            self.step_in(block, visit)
            self.rt_elements_check()

        # Waits until somebody has woken the thread, at most for the time of a record.
        rt_library_rest(visit=int, time=int):
            block = Machine.thread_block()
            turn = block + ThreadBlock.library_turn
            Memory.store_64(visit + Visit.is_awake, 0)
            Memory.store_64(visit + Visit.until, self.next_look(block))
            if Memory.load_i64(block + ThreadBlock.ready_first) != 0:
                self.wake_visits(block)
            self.step_out(block, visit)
            when comptime.is_windows:
                Memory.store_64(visit + Visit.signal, 0)
                milliseconds = self.milliseconds_of(time)
                LibraryHost.rest(visit + Visit.signal, turn, u32(milliseconds & 0xffffffff), 0)
            else:
                LibraryHost.unlock(turn)
                Kernel.call_4(KernelCall.futex, visit + Visit.is_awake, Futex.sleep, 0, time)
                LibraryHost.lock(turn)
            Memory.store_64(block + ThreadBlock.stack_limit, 0)
            self.step_in(block, visit)

        # The fiber stays with the thread, also when it becomes ready meanwhile: it has saved no state with which
        # others could go on.
        step_out(block=int, visit=int):
            Memory.store_64(self.current_fiber() + Fiber.saved_segment, 0)
            Memory.store_64(visit + Visit.user, Memory.load_i64(block + ThreadBlock.library_user))
            Memory.store_64(visit + Visit.depth, Memory.load_i64(block + ThreadBlock.library_depth))
            Memory.store_64(visit + Visit.entrance, Memory.load_i64(block + ThreadBlock.library_entrance))
            Memory.store_64(visit + Visit.current_fiber, Memory.load_i64(block + ThreadBlock.current_fiber))
            Memory.store_64(visit + Visit.lowest_fiber, Memory.load_i64(block + ThreadBlock.lowest_fiber))
            Memory.store_64(visit + Visit.system_stack_top, Memory.load_i64(block + ThreadBlock.system_stack_top))
            Memory.store_64(visit + Visit.ended_fiber, Memory.load_i64(block + ThreadBlock.ended_fiber))
            Memory.store_64(visit, Memory.load_i64(block + ThreadBlock.library_visits))
            Memory.store_64(block + ThreadBlock.library_visits, visit)
            Memory.store_64(block + ThreadBlock.lowest_fiber, 0)
            Memory.store_64(block + ThreadBlock.ended_fiber, 0)
            Memory.store_64(block + ThreadBlock.library_user, 0)

        step_in(block=int, visit=int):
            Memory.store_64(block + ThreadBlock.segment, 0)
            Memory.store_64(block + ThreadBlock.segment_end, 0)
            Memory.store_64(block + ThreadBlock.library_user, Memory.load_i64(visit + Visit.user))
            Memory.store_64(block + ThreadBlock.library_depth, Memory.load_i64(visit + Visit.depth))
            Memory.store_64(block + ThreadBlock.library_entrance, Memory.load_i64(visit + Visit.entrance))
            Memory.store_64(block + ThreadBlock.ended_fiber, Memory.load_i64(visit + Visit.ended_fiber))
            self.take_fibers(block, visit)
            place = block + ThreadBlock.library_visits
            while Memory.load_i64(place) != visit:
                place = Memory.load_i64(place)
            Memory.store_64(place, Memory.load_i64(visit))

        # For a thread that does not wait here any more: others go on with what is ready, and one of them looks
        # after sleepers and sockets.
        hand_over_work(block=int):
            if Memory.load_i64(block + ThreadBlock.ready_first) != 0:
                self.wake_visits(block)
            if Memory.load_i64(block + ThreadBlock.sleeper_count) != 0 or Memory.load_i64(block + ThreadBlock.socket_waiters) != 0:
                look = self.next_look(block)
                other = 0
                visit = Memory.load_i64(block + ThreadBlock.library_visits)
                while visit != 0:
                    if Memory.load_i64(visit + Visit.is_awake) == 0:
                        if Memory.load_i64(visit + Visit.until) <= look:
                            return
                        other = visit
                    visit = Memory.load_i64(visit)
                if other != 0:
                    self.wake_visit(other)

        next_look(block=int) -> int:
            if Memory.load_i64(block + ThreadBlock.socket_waiters) != 0:
                return 0
            first = self.first_sleeper(block)
            return Memory.load_i64(first) if first != 0 else 0x7fffffffffffffff

        # Some fiber is ready that does not run here: each thread that waits for its own one goes on, and one of
        # the others when there is a task that any thread can run.
        wake_visits(block=int):
            task = Memory.load_i64(block + ThreadBlock.ready_first)
            while task != 0 and Memory.load_i64(task + Fiber.saved_segment) == 0:
                task = Memory.load_i64(task + Fiber.next)
            visit = Memory.load_i64(block + ThreadBlock.library_visits)
            while visit != 0:
                if Memory.load_i64(visit + Visit.is_awake) == 0:
                    if self.is_ready(visit + Visit.current_fiber) or self.is_ready(visit + Visit.lowest_fiber):
                        self.wake_visit(visit)
                    elif task != 0:
                        self.wake_visit(visit)
                        task = 0
                visit = Memory.load_i64(visit)

        is_ready(place=int) -> bool:
            fiber = Memory.load_i64(place)
            return fiber != 0 and Memory.load_i64(fiber + Fiber.state) == FiberState.ready

        wake_visit(visit=int):
            Memory.store_64(visit + Visit.is_awake, 1)
            when comptime.is_windows:
                LibraryHost.wake(visit + Visit.signal)
            else:
                Kernel.call_3(KernelCall.futex, visit + Visit.is_awake, Futex.wake, 1)

        # While callbacks may come, who waits is in outside code. False when nobody else could come.
        rt_waits_outside(microseconds=int) -> bool:
            block = Machine.thread_block()
            rest = Memory.load_i64(block + ThreadBlock.rest_function)
            if rest == 0 or Memory.load_i64(block + ThreadBlock.callback_count) == 0 and Memory.load_i64(block + ThreadBlock.library_visits) == 0:
                return false
            if Memory.load_i64(block + ThreadBlock.socket_waiters) != 0:
                last = Memory.load_i64(block + ThreadBlock.ready_last)
                self.wait_for_sockets(0)
                if Memory.load_i64(block + ThreadBlock.ready_last) != last:
                    return true
            time = self.time_record(self.time_to_rest(block, microseconds))
            Outside.call(rest, time)
            self.drop_time(time)
            return true

        # Nobody tells about sockets.
        time_to_rest(block=int, microseconds=int) -> int:
            if Memory.load_i64(block + ThreadBlock.socket_waiters) == 0:
                return microseconds
            return min(microseconds, 1000) if microseconds >= 0 else 1000
