# Tasks are fibers of their thread: each has a stack of its own and runs until it waits. Those that
# can go on stand in one queue; those that sleep stand in a heap, the earliest first.

Fiber:
    saved_stack = 0
    state = 8
    next = 16
    function = 24
    argument = 32
    owner = 40
    exiting = 48
    first_segment = 64
    waits_for = 72
    region_low = 88
    region_high = 96
    save_top = 104
    save_limit = 112
    saved_limit = 120
    saved_segment = 128
    saved_segment_end = 136
    next_owned = 144
    previous_owned = 152
    thread = 160
    home = 168  # only of a guest: the block that its system thread has elsewhere
    fiber_above = 176  # that waits on the system's stack, too
    held_elements = 184  # the first `HeldElements`
    size = 192

FiberState:
    ready = 0
    running = 1
    waiting = 2
    ended = 3

extend Runtime:
    start_scheduler():
        thread = Machine.thread_block()
        fiber = self.rt_memory_alloc(Fiber.size)
        self.clear_words(fiber, fiber + Fiber.size)
        Memory.store_64(fiber + Fiber.state, FiberState.running)
        Memory.store_64(fiber + Fiber.thread, thread)
        Memory.store_64(thread + ThreadBlock.thread_fiber, fiber)
        Memory.store_64(thread + ThreadBlock.current_fiber, fiber)
        Memory.store_64(thread + ThreadBlock.poll_countdown, 10000)
        when comptime.extra_pass:
            self.prepare_thread(thread)

    current_fiber() -> int:
        return Memory.load_i64(Machine.thread_block() + ThreadBlock.current_fiber)

    rt_task_start(trampoline=int, block=int, location=int):
        self.make_ready(self.new_fiber(trampoline, block))

    rt_task_start_owned(trampoline=int, block=int, owner=int, location=int):
        fiber = self.new_fiber(trampoline, block)
        self.join_owner(fiber, owner)
        self.make_ready(fiber)

    # A fiber that has ended lends its record and its stack to the next one.
    new_fiber(function=int, argument=int) -> int:
        thread = Machine.thread_block()
        spare = thread + ThreadBlock.spare_fibers
        fiber = Memory.load_i64(spare)
        if fiber != 0:
            Memory.store_64(spare, Memory.load_i64(fiber + Fiber.next))
        else:
            fiber = self.rt_memory_alloc(Fiber.size)
            self.clear_words(fiber, fiber + Fiber.size)
            self.give_stack(fiber)
        Memory.store_64(fiber + Fiber.function, function)
        Memory.store_64(fiber + Fiber.argument, argument)
        Memory.store_64(fiber + Fiber.owner, 0)
        Memory.store_64(fiber + Fiber.exiting, 0)
        Memory.store_64(fiber + Fiber.thread, thread)
        Memory.store_64(thread + ThreadBlock.task_count, Memory.load_i64(thread + ThreadBlock.task_count) + 1)
        self.prepare_stack(fiber)
        return fiber

    make_ready(fiber=int):
        Memory.store_64(fiber + Fiber.state, FiberState.ready)
        self.add_to_queue(Machine.thread_block() + ThreadBlock.ready_first, fiber, Fiber.next)

    # The fiber may have been woken for another reason meanwhile.
    wake_waiting(fiber=int):
        if Memory.load_i64(fiber + Fiber.state) == FiberState.waiting:
            self.make_ready(fiber)

    # The first fiber that can go on now, or 0.
    take_ready() -> int:
        thread = Machine.thread_block()
        before = 0
        fiber = Memory.load_i64(thread + ThreadBlock.ready_first)
        while fiber != 0 and not self.is_reachable(thread, fiber):
            before = fiber
            fiber = Memory.load_i64(fiber + Fiber.next)
        if fiber != 0:
            self.remove_from_queue(thread + ThreadBlock.ready_first, before, fiber, Fiber.next)
        return fiber

    # Microseconds until the first sleeper wakes; -1 when nobody sleeps.
    time_to_sleep() -> int:
        first = self.first_sleeper(Machine.thread_block())
        return max(Memory.load_i64(first) - self.monotonic_time(), 0) if first != 0 else -1

    rt_task_yield():
        self.let_others_run(Memory.load_i64(Machine.thread_block() + ThreadBlock.ready_first) == 0)

    # `looks`: also those whom a socket or another thread has something for.
    let_others_run(looks=bool):
        fiber = self.current_fiber()
        if Memory.load_i64(fiber + Fiber.exiting) != 0:
            return
        when comptime.extra_pass:
            if self.rt_current_guest() != 0:
                self.rt_turn_return(self.rt_turn_leave())
                return
        if looks:
            self.look_around()
        else:
            self.wake_sleepers()
        self.make_ready(fiber)
        self.rt_fiber_suspend()

    # Makes those ready for whom a clock, a socket or another thread has something.
    look_around():
        self.wake_sleepers()
        self.read_inbox()
        when comptime.extra_pass:
            self.offer_turn()
            if Memory.load_i64(self.main_block() + ThreadBlock.first_job) != 0:
                self.call_worker()
        if self.rt_awaits_sockets():
            self.look_at_sockets()

    rt_task_poll():
        Memory.store_64(Machine.thread_block() + ThreadBlock.poll_countdown, 10000)
        self.rt_task_yield()

    rt_task_exiting() -> bool:
        return Memory.load_i64(self.current_fiber() + Fiber.exiting) != 0

    rt_sleep(seconds=float):
        if not (seconds > 0.0):
            self.rt_task_yield()
        elif not self.rt_task_exiting():
            fiber = self.current_fiber()
            end = self.monotonic_time() + int(min(seconds * 1000000.0, 9e15))
            when comptime.extra_pass:
                if self.rt_current_guest() != 0:
                    self.sleep_as_guest(fiber, end)
                    return
            self.add_sleeper(fiber, end)
            self.rt_fiber_suspend()

# The tasks of an object are found through a table of lists; the object's address gives the list.
OwnerTable:
    size = 8192

extend Runtime:
    tasks_of(owner=int) -> int:
        place = Machine.thread_block() + ThreadBlock.owned_tasks
        if Memory.load_i64(place) == 0:
            table = self.rt_memory_alloc(OwnerTable.size)
            Memory.fill_memory(table, 0, OwnerTable.size)
            Memory.store_64(place, table)
        return Memory.load_i64(place) + (self.mix(owner) & OwnerTable.size - 8)

    join_owner(fiber=int, owner=int):
        list = self.tasks_of(owner)
        first = Memory.load_i64(list)
        Memory.store_64(fiber + Fiber.owner, owner)
        Memory.store_64(fiber + Fiber.next_owned, first)
        Memory.store_64(fiber + Fiber.previous_owned, 0)
        if first != 0:
            Memory.store_64(first + Fiber.previous_owned, fiber)
        Memory.store_64(list, fiber)

    leave_owner(fiber=int):
        owner = Memory.load_i64(fiber + Fiber.owner)
        if owner != 0:
            next = Memory.load_i64(fiber + Fiber.next_owned)
            previous = Memory.load_i64(fiber + Fiber.previous_owned)
            Memory.store_64(previous + Fiber.next_owned if previous != 0 else self.tasks_of(owner), next)
            if next != 0:
                Memory.store_64(next + Fiber.previous_owned, previous)
            Memory.store_64(fiber + Fiber.owner, 0)

    # The object is gone: its tasks go on only to tidy up.
    rt_task_cancel(owner=int):
        fiber = Memory.load_i64(self.tasks_of(owner))
        while fiber != 0:
            next = Memory.load_i64(fiber + Fiber.next_owned)
            if Memory.load_i64(fiber + Fiber.owner) == owner:
                self.leave_owner(fiber)
                Memory.store_64(fiber + Fiber.exiting, 1)
                if Memory.load_i64(fiber + Fiber.state) == FiberState.waiting:
                    if Memory.load_i64(fiber + Fiber.waits_for) != 0:
                        self.end_sleep(fiber)
                    self.make_ready(fiber)
                else:
                    Memory.store_64(Machine.thread_block() + ThreadBlock.woken_to_end, 1)
            fiber = next
