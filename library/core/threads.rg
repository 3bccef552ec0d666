when comptime.extra_pass

# Parallel work on threads, each of which runs fibers as the first one does. Jobs wait in a common
# queue for a thread that has nothing else to do: a long one would hold up all other tasks there. So
# there are more threads than processors once tasks wait on them, but new ones come only while a
# processor is idle. A thread without work dozes until somebody leaves a message in its inbox or calls
# it to the queue.

foreign Atomic("intrinsic"):
    add(address=int, value=int) -> int = "atomic_add"
    compare_swap(address=int, expected=int, new=int) -> int = "atomic_compare_swap"

extend Runtime:
    main_block() -> int:
        block = Machine.thread_block()
        first = Memory.load_i64(block + ThreadBlock.main_block)
        return first if first != 0 else block

    # A callback finds the block of its thread under a key of the C library, where no register keeps it
    # across outside code. The word holds the number of the key and 1.
    prepare_thread(thread=int):
        if thread == self.main_block():
            self.prepare_sleep()
            if self.needs_thread_key():
                place = thread + ThreadBlock.thread_key
                self.new_thread_key(place)
                Memory.store_64(place, Memory.load_i64(place) + 1)
        self.name_thread(thread)

    name_thread(block=int):
        if self.needs_thread_key():
            self.set_thread_value(Memory.load_i64(self.main_block() + ThreadBlock.thread_key) - 1, block)

    # The table of threads, made when the first parallel work comes.
    prepare_threads():
        first = self.main_block()
        if Memory.load_i64(first + ThreadBlock.threads) == 0:
            processors = self.processor_count()
            limit = processors + 64
            threads = self.rt_memory_alloc(limit * 8)
            Memory.store_64(threads, first)
            Memory.store_64(first + ThreadBlock.processors, processors)
            Memory.store_64(first + ThreadBlock.thread_limit, limit)
            Memory.store_64(first + ThreadBlock.thread_count, 1)
            Memory.store_64(first + ThreadBlock.threads, threads)

    # The new thread, or 0 when there can be no more of them.
    add_thread() -> int:
        first = self.main_block()
        self.lock(first + ThreadBlock.threads_lock)
        count = Memory.load_i64(first + ThreadBlock.thread_count)
        thread = 0
        if count < Memory.load_i64(first + ThreadBlock.thread_limit):
            thread = self.new_thread_block(first, count)
            Memory.store_64(Memory.load_i64(first + ThreadBlock.threads) + count * 8, thread)
            Atomic.add(first + ThreadBlock.thread_count, 1)
            if not self.start_worker(thread):
                Atomic.add(first + ThreadBlock.thread_count, -1)
                Memory.store_64(first + ThreadBlock.thread_limit, count)
                thread = 0
        self.unlock(first + ThreadBlock.threads_lock)
        return thread

    # The first thread takes what the keyboard sends: it may be waiting for a program that this is for.
    start_worker(thread=int) -> bool:
        when comptime.is_unix:
            held = self.hold_signals(Signal.interrupt | Signal.quit)
            is_started = self.start_thread(thread)
            self.set_held_signals(held)
            return is_started
        else:
            return self.start_thread(thread)

    thread_at(index=int) -> int:
        return Memory.load_i64(Memory.load_i64(self.main_block() + ThreadBlock.threads) + index * 8)

    # Has the thread neither tasks nor parallel objects? The first one always has the program itself.
    is_free(thread=int) -> bool:
        return thread != self.main_block() and Memory.load_i64(thread + ThreadBlock.task_count) + Memory.load_i64(thread + ThreadBlock.home_count) == 0

    # Without further threads the others have to take jobs as well, the first one only when it is alone.
    takes_jobs(thread=int) -> bool:
        first = self.main_block()
        count = Memory.load_i64(first + ThreadBlock.thread_count)
        if count < Memory.load_i64(first + ThreadBlock.thread_limit):
            return self.is_free(thread)
        return thread != first or count == 1

    # The block lies behind the thread's stack, where the system makes none.
    new_thread_block(first=int, number=int) -> int:
        size = self.own_stack_size()
        stack = self.new_region(size + 4096)
        block = stack + size
        Memory.store_64(block + ThreadBlock.main_block, first)
        Memory.store_64(block + ThreadBlock.own_address, block)
        Memory.store_64(block + ThreadBlock.number, number)
        Memory.store_64(block + ThreadBlock.grow, Memory.load_i64(first + ThreadBlock.grow))
        Memory.store_64(block + ThreadBlock.grow_return, Memory.load_i64(first + ThreadBlock.grow_return))
        Memory.store_64(block + ThreadBlock.foreign_threads, Memory.load_i64(first + ThreadBlock.foreign_threads))
        Memory.store_64(block + ThreadBlock.main_hook, Memory.load_i64(first + ThreadBlock.main_hook))
        if size > 0:
            self.use_stack(block, stack, block, block - 0xe00)
        return block

    rt_thread_main(block=int):
        self.enter_thread(block)
        Memory.store_64(block + ThreadBlock.first_frame, Machine.frame_pointer())
        self.start_scheduler()
        while true:
            self.rt_fiber_suspend()

    # A lock is 0 when free, 1 when held, 2 when others wait for it.
    lock(place=int):
        state = Atomic.compare_swap(place, 0, 1)
        while state != 0:
            if state == 2 or Atomic.compare_swap(place, 1, 2) != 0:
                self.sleep_on(place, 2, 0)
            state = Atomic.compare_swap(place, 0, 2)

    try_lock(place=int) -> bool:
        return Atomic.compare_swap(place, 0, 1) == 0

    unlock(place=int):
        if Atomic.compare_swap(place, 1, 0) != 1:
            Atomic.compare_swap(place, 2, 0)
            self.wake_sleeper_on(place)

    # True for the first thread that gives the word a value.
    claim_word(place=int, value=int) -> bool:
        return Memory.load_i64(place) == 0 and Atomic.compare_swap(place, 0, value) == 0

    # Lists that several threads add to, and one takes as a whole. `link` is the word of the item
    # that leads to the one before it.
    push_shared(list=int, item=int, link=int):
        first = Memory.load_i64(list)
        Memory.store_64(link, first)
        while Atomic.compare_swap(list, first, item) != first:
            first = Memory.load_i64(list)
            Memory.store_64(link, first)

    take_all_shared(list=int) -> int:
        first = Memory.load_i64(list)
        while first != 0 and Atomic.compare_swap(list, first, 0) != first:
            first = Memory.load_i64(list)
        return first

# Messages are the records that they speak of, linked at this place.
Message:
    next = 40
    kind = 48
    call_home = 1
    call_done = 2
    value_passed = 3

extend Runtime:
    post(thread=int, message=int, kind=int):
        Memory.store_64(message + Message.kind, kind)
        self.push_shared(thread + ThreadBlock.inbox, message, message + Message.next)
        self.end_doze(thread)

    # Takes all messages, the oldest first. False when there are none.
    read_inbox() -> bool:
        message = self.take_all_shared(Machine.thread_block() + ThreadBlock.inbox)
        if message == 0:
            return false
        ordered = 0
        while message != 0:
            next = Memory.load_i64(message + Message.next)
            Memory.store_64(message + Message.next, ordered)
            ordered = message
            message = next
        while ordered != 0:
            next = Memory.load_i64(ordered + Message.next)
            self.receive_message(ordered)
            ordered = next
        return true

    receive_message(message=int):
        match Memory.load_i64(message + Message.kind):
            case Message.call_home:
                self.queue_home_call(message)
            case Message.value_passed:
                Memory.store_64(message + ChannelNote.served, 1)
                self.wake_waiting(Memory.load_i64(message + ChannelNote.fiber))
            case _:
                Memory.store_64(message, 1)
                self.wake_waiting(Memory.load_i64(message + ParallelCall.fiber))

    wait_for_service(note=int):
        guest = self.rt_current_guest()
        if guest != 0:
            self.wait_as_guest(guest, note + ChannelNote.served, -1)
        else:
            self.rt_fiber_suspend()

    tell_served(note=int):
        fiber = Memory.load_i64(note + ChannelNote.fiber)
        thread = Memory.load_i64(fiber + Fiber.thread)
        if Memory.load_i64(fiber + Fiber.home) != 0:
            self.wake_guest(note + ChannelNote.served)
        elif thread == Machine.thread_block():
            Memory.store_64(note + ChannelNote.served, 1)
            self.wake_waiting(fiber)
        else:
            self.post(thread, note, Message.value_passed)

# How a thread waits. One that waits without a clock has no hope but others.
Doze:
    awake = 0
    timed = 1
    hopeless = 2
    at_sockets = 3

    longest = 10000  # microseconds, when nobody may be able to end it

extend Runtime:
    # The thread says that it dozes before it looks for work a last time; who brings work says that
    # it dozes no longer. When all threads are without hope, nothing will ever happen.
    doze(microseconds=int):
        block = Machine.thread_block()
        state = Doze.hopeless if microseconds < 0 else Doze.timed
        awaits_sockets = self.rt_awaits_sockets()
        if awaits_sockets:
            state = Doze.at_sockets
            self.open_alarm(block)
        if self.begin_doze(block, state):
            if block == self.main_block():
                self.report_stuck()
                self.leave_doze(block)
                return
            self.end_doze(self.main_block())  # it finds the same
        if not self.has_work(block):
            longest = self.longest_doze(block, state, microseconds)
            if awaits_sockets:
                self.wait_for_sockets(longest)
            else:
                time = self.time_record(longest)
                way = self.rt_turn_leave()
                self.sleep_on(block + ThreadBlock.dozing, state, time)
                self.rt_turn_return(way)
                self.drop_time(time)
        self.leave_doze(block)

    # A job that has no thread is looked after now and then, and so is all that others bring when there was no
    # handle for the alarm.
    longest_doze(thread=int, state=int, microseconds=int) -> int:
        is_deaf = state == Doze.at_sockets and Memory.load_i64(thread + ThreadBlock.alarm) == 0
        if not is_deaf and Memory.load_i64(self.main_block() + ThreadBlock.first_job) == 0:
            return microseconds
        return min(microseconds, Doze.longest) if microseconds >= 0 else Doze.longest

    # True when no thread has any hope left.
    begin_doze(block=int, state=int) -> bool:
        first = self.main_block()
        self.lock(first + ThreadBlock.doze_lock)
        Memory.store_64(block + ThreadBlock.dozing, state)
        is_stuck = false
        if state == Doze.hopeless:
            count = Memory.load_i64(first + ThreadBlock.hopeless_count) + 1
            Memory.store_64(first + ThreadBlock.hopeless_count, count)
            is_stuck = count >= Memory.load_i64(first + ThreadBlock.thread_count) and not self.is_work_left(first)
        self.unlock(first + ThreadBlock.doze_lock)
        return is_stuck

    # Outside code may call back as long as it can.
    is_work_left(first=int) -> bool:
        if Memory.load_i64(first + ThreadBlock.callback_count) > 0:
            return true
        if Memory.load_i64(first + ThreadBlock.first_job) != 0:
            return true
        for i in range(Memory.load_i64(first + ThreadBlock.thread_count)):
            if Memory.load_i64(self.thread_at(i) + ThreadBlock.inbox) != 0:
                return true
        return false

    # A job that is not for this thread goes to another one.
    has_work(thread=int) -> bool:
        if Memory.load_i64(thread + ThreadBlock.inbox) != 0:
            return true
        if Memory.load_i64(self.main_block() + ThreadBlock.first_job) == 0:
            return false
        if self.takes_jobs(thread):
            return true
        self.call_worker()
        return false

    # What the thread was doing.
    leave_doze(thread=int) -> int:
        if Memory.load_i64(thread + ThreadBlock.dozing) == Doze.awake:
            return Doze.awake
        first = self.main_block()
        self.lock(first + ThreadBlock.doze_lock)
        state = Memory.load_i64(thread + ThreadBlock.dozing)
        Memory.store_64(thread + ThreadBlock.dozing, Doze.awake)
        if state == Doze.hopeless:
            Memory.store_64(first + ThreadBlock.hopeless_count, Memory.load_i64(first + ThreadBlock.hopeless_count) - 1)
        self.unlock(first + ThreadBlock.doze_lock)
        return state

    end_doze(thread=int):
        state = self.leave_doze(thread)
        if state == Doze.at_sockets:
            if Memory.load_i64(thread + ThreadBlock.alarm) != 0:
                self.ring_alarm(thread)
        elif state != Doze.awake:
            self.wake_sleeper_on(thread + ThreadBlock.dozing)

    # Changes when others have run as this thread.
    guest_count() -> int:
        return Memory.load_i64(Machine.thread_block() + ThreadBlock.guest_count)

    # Around what may wait in the system for long. The processor is free meanwhile.
    go_outside():
        Atomic.add(Machine.thread_block() + ThreadBlock.is_outside, 1)
        if Memory.load_i64(self.main_block() + ThreadBlock.first_job) != 0:
            self.call_worker()

    come_back():
        Atomic.add(Machine.thread_block() + ThreadBlock.is_outside, -1)

    # Before and behind a call that waits only when the file is a pipe or the like.
    count_file_call():
        calls = Machine.thread_block() + ThreadBlock.file_calls
        Memory.store_32(calls, Memory.load_u32(calls) + 1)
