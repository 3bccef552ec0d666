when comptime.extra_pass

# Outside code may call back on any thread. The callback runs there, but as the thread that registered
# it: with the memory of that one, whose own tasks stand still meanwhile. The right to run as a thread
# is its turn. The thread gives it up while it is in outside code or sleeps, and now and then when others
# wait for it. Meanwhile it has a stand-in for its block, since others may use the block itself.

foreign Context("intrinsic"):
    set(block=int) = "set_runtime_block"

CallbackFrame:
    guest = 24
    closure = 32
    parameters = 64

# Who runs as another thread has a fiber record of its own and remembers the words about stacks.
Guest:
    fiber_before = 64
    words_of_thread = 192
    words_of_home = 248
    size = 304
    word_count = 7

# What signals called while their thread was computing. It may have been in the middle of anything, so these
# calls wait until it gives up its turn. As in the system, a signal that waits already is not noted twice.
# Signals get numbers and give nothing back.
LateCalls:
    waiting = 0  # 1 when there are any
    is_running = 8
    guest = 16
    running = 320
    first = 448
    call_size = 128  # frames, whose first word is free for the function
    size = 4544

extend Runtime:
    # For a thread that registers callbacks.
    prepare_turns(thread=int):
        if Memory.load_i64(thread + ThreadBlock.stand_in) == 0:
            block = self.rt_memory_alloc(4096)
            Memory.fill_memory(block, 0, 4096)
            late = self.rt_memory_alloc(LateCalls.size)
            Memory.fill_memory(late, 0, LateCalls.size)
            Memory.store_64(thread + ThreadBlock.late_calls, late)
            Memory.store_64(block + ThreadBlock.runs_as, thread)
            Memory.store_64(block + ThreadBlock.main_block, self.main_block())
            Memory.store_64(block + ThreadBlock.foreign_threads, 1)
            Memory.store_64(block + ThreadBlock.principal, thread)
            Memory.store_64(thread + ThreadBlock.turn, 1)
            Memory.store_64(thread + ThreadBlock.stand_in, block)
            self.name_thread(block)

    copy_stack_words(target=int, source=int):
        for i in range(Guest.word_count):
            Memory.store_64(target + i * 8, Memory.load_i64(source + i * 8))

    # Before the thread goes into outside code or sleeps. The result says how to come back: for guests it is
    # their record, else an odd number that shows whether guests were here since.
    rt_turn_leave() -> int:
        thread = Machine.thread_block()
        block = Memory.load_i64(thread + ThreadBlock.stand_in)
        if block == 0:
            return 0
        fiber = self.current_fiber()
        if Memory.load_i64(fiber + Fiber.home) != 0:
            Memory.store_64(fiber + Fiber.next, Memory.load_i64(thread + ThreadBlock.guests_outside))
            Memory.store_64(thread + ThreadBlock.guests_outside, fiber)
            self.leave_as_guest(fiber)
            return fiber
        self.copy_stack_words(block + ThreadBlock.stack_limit, thread + ThreadBlock.stack_limit)
        Context.set(block)
        way = Memory.load_i64(thread + ThreadBlock.guest_count) * 2 + 1
        self.give_turn(thread, block)
        return way

    rt_turn_return(way=int):
        if way & 1 != 0:
            block = Machine.thread_block()
            thread = Memory.load_i64(block + ThreadBlock.principal)
            Memory.store_64(block + ThreadBlock.runs_as, thread)
            self.take_turn(thread)
            Memory.store_64(block + ThreadBlock.stack_limit, 0)
            Context.set(thread)
            if Memory.load_i64(thread + ThreadBlock.guest_count) * 2 + 1 != way:
                self.rt_elements_check()
        elif way != 0:
            self.enter_as_guest(way)
            place = Machine.thread_block() + ThreadBlock.guests_outside
            while Memory.load_i64(place) != way:
                place = Memory.load_i64(place) + Fiber.next
            Memory.store_64(place, Memory.load_i64(way + Fiber.next))

    # Who waits holds the gate, so that a thread which leaves and comes back at once does not get ahead.
    take_turn(thread=int):
        if Memory.load_i64(thread + ThreadBlock.turn_gate) == 0 and Atomic.compare_swap(thread + ThreadBlock.turn, 0, 1) == 0:
            return
        self.lock(thread + ThreadBlock.turn_gate)
        self.lock(thread + ThreadBlock.turn)
        self.unlock(thread + ThreadBlock.turn_gate)

    # The thread is in outside code from here on.
    give_turn(thread=int, home=int):
        self.unlock(thread + ThreadBlock.turn)
        Memory.store_64(home + ThreadBlock.runs_as, 0)
        if self.has_late_calls(thread):
            if home == Memory.load_i64(thread + ThreadBlock.stand_in):
                self.run_late_calls(thread)
            else:
                self.end_doze(thread)

    has_late_calls(thread=int) -> bool:
        late = Memory.load_i64(thread + ThreadBlock.late_calls)
        return late != 0 and Memory.load_i64(late + LateCalls.waiting) != 0

    # For threads that never sleep.
    offer_turn():
        thread = Machine.thread_block()
        if Memory.load_i64(thread + ThreadBlock.turn_gate) != 0 or self.has_late_calls(thread):
            self.rt_turn_return(self.rt_turn_leave())

    # Further signals may come at any point.
    call_late(late=int, entry=int, frame=int, function=int):
        place = late + LateCalls.first
        while place < late + LateCalls.size:
            number = Memory.load_u32(place + CallbackFrame.parameters)
            if Memory.load_i64(place + CallbackFrame.closure) == entry and number == Memory.load_u32(frame + CallbackFrame.parameters):
                self.rt_release(entry)
                return
            place += LateCalls.call_size
        place = late + LateCalls.first
        while place < late + LateCalls.size:
            if Atomic.compare_swap(place + CallbackFrame.closure, 0, entry) == 0:
                size = LateCalls.call_size - CallbackFrame.parameters
                Memory.copy_memory(place + CallbackFrame.parameters, frame + CallbackFrame.parameters, size)
                Memory.store_64(place, function)
                Memory.store_64(late + LateCalls.waiting, 1)
                return
            place += LateCalls.call_size
        self.rt_release(entry)

    run_late_calls(thread=int):
        late = Memory.load_i64(thread + ThreadBlock.late_calls)
        if Memory.load_i64(late + LateCalls.is_running) != 0:
            return
        Memory.store_64(late + LateCalls.is_running, 1)
        Atomic.add(thread + ThreadBlock.guest_count, 1)
        while Memory.load_i64(late + LateCalls.waiting) != 0:
            Memory.store_64(late + LateCalls.waiting, 0)
            for place in range(late + LateCalls.first, late + LateCalls.size, LateCalls.call_size):
                if Memory.load_i64(place) != 0:
                    self.run_late_call(late, place)
        Memory.store_64(late + LateCalls.is_running, 0)
        if Memory.load_i64(thread + ThreadBlock.ready_first) != 0:
            self.end_doze(thread)

    # The place is free for the next signal before the call begins.
    run_late_call(late=int, place=int):
        frame = late + LateCalls.running
        Memory.copy_memory(frame, place, LateCalls.call_size)
        Memory.store_64(place, 0)
        Memory.store_64(place + CallbackFrame.closure, 0)
        Memory.store_64(frame + CallbackFrame.guest, late + LateCalls.guest)
        self.rt_callback_run(Memory.load_i64(frame + CallbackFrame.closure), frame, Memory.load_i64(frame))

    rt_callback_run(entry=int, frame=int, function=int):
        home = Machine.thread_block()
        thread = Memory.load_i64(entry + Callback.thread)
        if home == thread or Memory.load_i64(home + ThreadBlock.runs_as) == thread:
            self.call_late(Memory.load_i64(thread + ThreadBlock.late_calls), entry, frame, function)
            return
        if Memory.load_i64(home + ThreadBlock.principal) == thread:
            Memory.store_64(home + ThreadBlock.runs_as, thread)
            self.take_turn(thread)
            if Memory.load_i64(thread + ThreadBlock.segment) == 0:
                self.run_at_home(home, thread, frame, function)
                return
            self.unlock(thread + ThreadBlock.turn)
        guest = Memory.load_i64(frame + CallbackFrame.guest)
        self.clear_words(guest, guest + Fiber.size)
        Memory.store_64(guest + Fiber.state, FiberState.running)
        Memory.store_64(guest + Fiber.thread, thread)
        Memory.store_64(guest + Fiber.home, home)
        Memory.store_64(home + ThreadBlock.foreign_threads, 1)
        self.enter_as_guest(guest)
        Machine.call_function_1(function, frame)
        self.leave_as_guest(guest)

    # The usual case: outside code was called on the system's stack and calls back at once, so that the
    # words about stacks fit as they are. Other tasks may have changed those of the stand-in meanwhile.
    run_at_home(home=int, thread=int, frame=int, function=int):
        limit = Memory.load_i64(home + ThreadBlock.stack_limit)
        Memory.store_64(home + ThreadBlock.stack_limit, 0)
        Context.set(thread)
        Machine.call_function_1(function, frame)
        Memory.store_64(home + ThreadBlock.stack_limit, limit)
        if Memory.load_i64(home + ThreadBlock.segment) != 0:
            self.copy_stack_words(home + ThreadBlock.stack_limit, thread + ThreadBlock.stack_limit)
        Context.set(home)
        self.give_turn(thread, home)

    # A thread that comes back to itself goes on with the task that called outside code.
    enter_as_guest(guest=int):
        thread = Memory.load_i64(guest + Fiber.thread)
        home = Memory.load_i64(guest + Fiber.home)
        Memory.store_64(home + ThreadBlock.runs_as, thread)
        self.take_turn(thread)
        self.copy_stack_words(guest + Guest.words_of_thread, thread + ThreadBlock.stack_limit)
        self.copy_stack_words(guest + Guest.words_of_home, home + ThreadBlock.stack_limit)
        self.copy_stack_words(thread + ThreadBlock.stack_limit, home + ThreadBlock.stack_limit)
        Memory.store_64(home + ThreadBlock.stack_limit, 0)
        Memory.store_64(guest + Guest.fiber_before, Memory.load_i64(thread + ThreadBlock.current_fiber))
        if Memory.load_i64(home + ThreadBlock.principal) != thread:
            Memory.store_64(thread + ThreadBlock.current_fiber, guest)
            Memory.store_64(thread + ThreadBlock.guest_count, Memory.load_i64(thread + ThreadBlock.guest_count) + 1)
        Context.set(thread)
        self.rt_elements_check()

    leave_as_guest(guest=int):
        thread = Memory.load_i64(guest + Fiber.thread)
        home = Memory.load_i64(guest + Fiber.home)
        self.copy_stack_words(thread + ThreadBlock.stack_limit, guest + Guest.words_of_thread)
        self.copy_stack_words(home + ThreadBlock.stack_limit, guest + Guest.words_of_home)
        Memory.store_64(thread + ThreadBlock.current_fiber, Memory.load_i64(guest + Guest.fiber_before))
        has_work = Memory.load_i64(thread + ThreadBlock.ready_first) != 0
        Context.set(home)
        self.give_turn(thread, home)
        if has_work:
            self.end_doze(thread)

    # Before the buffer of a list moves or ends; see `refuse_change`.
    rt_keep_for_outside(list=int):
        thread = Machine.thread_block()
        if Memory.load_i64(thread + ThreadBlock.stand_in) == 0:
            return
        guest = self.rt_current_guest()
        if guest != 0:
            self.refuse_change(Memory.load_i64(guest + Guest.fiber_before), list)
        outside = Memory.load_i64(thread + ThreadBlock.guests_outside)
        while outside != 0:
            self.refuse_change(outside, list)
            outside = Memory.load_i64(outside + Fiber.next)

    # The running fiber when it is a guest, else 0. Guests do not take part in the tasks of the thread:
    # each waits by itself, until a word is no longer 0.
    rt_current_guest() -> int:
        fiber = self.current_fiber()
        return fiber if Memory.load_i64(fiber + Fiber.home) != 0 else 0

    # Waits at most so many microseconds, or without end when the number is negative.
    wait_as_guest(guest=int, word=int, microseconds=int):
        time = self.time_record(microseconds)
        self.leave_as_guest(guest)
        if time != 0:
            self.sleep_on(word, 0, time)
        else:
            while Memory.load_i64(word) == 0:
                self.sleep_on(word, 0, 0)
        self.enter_as_guest(guest)
        self.drop_time(time)

    sleep_as_guest(guest=int, end=int):
        rest = end - self.monotonic_time()
        while rest > 0:
            self.wait_as_guest(guest, guest + Fiber.waits_for, rest)
            rest = end - self.monotonic_time()

    # The word may be gone as soon as it has changed.
    wake_guest(word=int):
        Atomic.compare_swap(word, 0, 1)
        self.wake_sleeper_on(word)

    wait_for_socket_as_guest(guest=int, socket=int, writing=bool):
        request = self.rt_memory_alloc(16)
        self.set_request(request, 0, socket, 1 if writing else 0)
        self.leave_as_guest(guest)
        self.poll_requests(request, 1, 0)
        self.enter_as_guest(guest)
        self.rt_memory_free(request)
