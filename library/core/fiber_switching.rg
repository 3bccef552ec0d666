when not comptime.is_web

# How a fiber waits and another one goes on, where a thread can change its stack.

extend Runtime:
    # The one place where a fiber waits. It goes on when another one, a clock or the system has made
    # it ready.
    rt_fiber_suspend():
        fiber = self.current_fiber()
        when comptime.extra_pass:
            if self.rt_current_guest() != 0:
                self.rt_turn_return(self.rt_turn_leave())
                return
        if Memory.load_i64(fiber + Fiber.state) == FiberState.running:
            Memory.store_64(fiber + Fiber.state, FiberState.waiting)
        self.count_switch()
        next = self.take_ready()
        while next == 0:
            self.wait_for_work()
            next = self.take_ready()
        self.resume_fiber(fiber, next)
        if Memory.load_i64(Machine.thread_block() + ThreadBlock.is_stuck) != 0:
            self.fail_stuck()
        if Memory.load_i64(fiber + Fiber.held_elements) != 0:
            self.rt_elements_check()

    # Tasks that keep each other busy leave a moment for all others.
    count_switch():
        place = Machine.thread_block() + ThreadBlock.switches
        switches = Memory.load_i64(place) + 1
        Memory.store_64(place, switches)
        if switches & 63 == 0:
            self.look_around()

    resume_fiber(fiber=int, next=int):
        thread = Machine.thread_block()
        Memory.store_64(next + Fiber.state, FiberState.running)
        if next != fiber:
            Memory.store_64(thread + ThreadBlock.current_fiber, next)
            self.switch_stacks(fiber, next)
            self.reclaim_ended_fiber()

    # Runs on the stack of the fiber that goes on, when nobody stands on the old one any more.
    reclaim_ended_fiber():
        thread = Machine.thread_block()
        ended = Memory.load_i64(thread + ThreadBlock.ended_fiber)
        if ended != 0:
            Memory.store_64(thread + ThreadBlock.ended_fiber, 0)
            self.end_stack(ended)
            Memory.store_64(ended + Fiber.next, Memory.load_i64(thread + ThreadBlock.spare_fibers))
            Memory.store_64(thread + ThreadBlock.spare_fibers, ended)

    rt_fiber_main():
        self.reclaim_ended_fiber()
        fiber = self.current_fiber()
        self.run_task(Memory.load_i64(fiber + Fiber.function), Memory.load_i64(fiber + Fiber.argument))
        self.leave_owner(fiber)
        thread = Machine.thread_block()
        Memory.store_64(thread + ThreadBlock.task_count, Memory.load_i64(thread + ThreadBlock.task_count) - 1)
        Memory.store_64(fiber + Fiber.state, FiberState.ended)
        Memory.store_64(thread + ThreadBlock.ended_fiber, fiber)
        self.rt_fiber_suspend()

    # Every task waits, and for ever. The program's own one says so, from where it waits, unless it stands
    # below others on the system's stack.
    report_stuck():
        thread = Machine.thread_block()
        fiber = Memory.load_i64(thread + ThreadBlock.thread_fiber)
        if not self.is_reachable(thread, fiber):
            self.fail_stuck()
        Memory.store_64(thread + ThreadBlock.is_stuck, 1)
        self.make_ready(fiber)

    fail_stuck():
        self.rt_fail("every task is waiting", 0)

    # Nobody can go on: takes work from other threads, or waits for the first sleeper. When nothing
    # can come any more, the program stands still for good.
    wait_for_work():
        if self.read_inbox() or self.take_job():
            return
        self.flush_output()
        self.doze(self.time_to_sleep())
        self.wake_sleepers()
