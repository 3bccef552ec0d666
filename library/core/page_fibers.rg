when comptime.is_web

# A page cannot change from one stack to another. A fiber that waits comes back through all its
# functions instead; each of them leaves its values in the fiber's save area, and later the fiber goes
# down the same way again. The page's script does that with the program itself: when `start` has come
# back early, it calls `resume` until the program is to go on, and then `start` once more.

UnwindState:
    running = 0
    unwinding = 1
    rewinding = 2

# Microseconds for which fibers run before the page gets its turn.
PageTurn:
    length = 2000

extend Runtime:
    # One block holds the stack, which grows down, and behind it the save area, which grows up.
    give_stack(fiber=int):
        low = self.rt_memory_alloc(PageStack.save_area * 2)
        Memory.store_64(fiber + Fiber.region_low, low)
        Memory.store_64(fiber + Fiber.region_high, low + PageStack.save_area)

    prepare_stack(fiber=int):
        high = Memory.load_i64(fiber + Fiber.region_high)
        Memory.store_64(fiber + Fiber.saved_stack, UnwindState.running)
        Memory.store_64(fiber + Fiber.save_top, high)
        Memory.store_64(fiber + Fiber.save_limit, high + PageStack.save_area)

    # Its callers come back as soon as it does, until the fiber goes on.
    rt_fiber_suspend():
        unwinding = Machine.thread_block() + ThreadBlock.unwind_state
        if Memory.load_i32(unwinding) == UnwindState.rewinding:
            Memory.store_32(unwinding, UnwindState.running)
            self.rt_elements_check()
            return
        fiber = self.current_fiber()
        if Memory.load_i64(fiber + Fiber.state) == FiberState.running:
            Memory.store_64(fiber + Fiber.state, FiberState.waiting)
        Memory.store_32(unwinding, UnwindState.unwinding)

    rt_fiber_main():
        fiber = self.current_fiber()
        function = Memory.load_i64(fiber + Fiber.function)
        argument = Memory.load_i64(fiber + Fiber.argument)
        when comptime.extra_pass_web:
            if function == ChannelJob.function:
                self.do_channel_job(argument)
            else:
                Machine.call_function_1(function, argument)
        else:
            Machine.call_function_1(function, argument)
        self.leave_owner(fiber)
        Memory.store_64(fiber + Fiber.state, FiberState.ended)

    # Runs all fibers that can go on. Comes back when the program itself is one of them.
    rt_web_resume():
        thread = Machine.thread_block()
        while true:
            self.take_finished_work()
            self.wake_sleepers()
            when comptime.extra_pass_web:
                self.wake_first_call()
            # The page gets its turn, too, when the program and its fibers never rest.
            is_over = self.monotonic_time() > Memory.load_i64(thread + ThreadBlock.page_turn_end)
            fiber = 0 if is_over else self.next_fiber(thread)
            if fiber == 0:
                self.flush_output()
                Page.wait(0.0 if is_over else float(self.time_to_sleep()) / 1000000.0)
                Memory.store_64(thread + ThreadBlock.page_turn_end, self.monotonic_time() + PageTurn.length)
            elif fiber == Memory.load_i64(thread + ThreadBlock.thread_fiber):
                Memory.store_64(fiber + Fiber.state, FiberState.running)
                Memory.store_64(thread + ThreadBlock.current_fiber, fiber)
                return
            else:
                self.run_fiber(thread, fiber)

    # While workers run a loop, its caller is the only one that may go on.
    next_fiber(thread=int) -> int:
        when comptime.extra_pass_web:
            loop = Memory.load_i64(thread + ThreadBlock.waiting_loop)
            if loop != 0:
                return Memory.load_i64(loop + SharedLoop.fiber) if Memory.load_i64(loop + SharedLoop.awake) != 0 else 0
        return self.take_ready()

    is_reachable(thread=int, fiber=int) -> bool:
        return true

    # Fibers that waited for the page, and whose work there is done. One that has to end meanwhile
    # stands among the others already.
    take_finished_work():
        fiber = Page.ready_fiber()
        while fiber != 0:
            if Memory.load_i64(fiber + Fiber.state) != FiberState.ready:
                self.make_ready(fiber)
            fiber = Page.ready_fiber()

    # The frames of a fiber that waits lie right below the top of its stack: before anything else is
    # called, this function stands on its own stack again.
    run_fiber(thread=int, fiber=int):
        stack = Machine.stack_pointer()
        limit = Memory.load_i64(thread + ThreadBlock.stack_limit)
        save_top = Memory.load_i64(thread + ThreadBlock.save_top)
        save_limit = Memory.load_i64(thread + ThreadBlock.save_limit)
        Memory.store_64(fiber + Fiber.state, FiberState.running)
        Memory.store_64(thread + ThreadBlock.current_fiber, fiber)
        Memory.store_64(thread + ThreadBlock.save_top, Memory.load_i64(fiber + Fiber.save_top))
        Memory.store_64(thread + ThreadBlock.save_limit, Memory.load_i64(fiber + Fiber.save_limit))
        Memory.store_32(thread + ThreadBlock.unwind_state, Memory.load_i64(fiber + Fiber.saved_stack))
        Memory.store_64(thread + ThreadBlock.stack_limit, Memory.load_i64(fiber + Fiber.region_low) + PageStack.reserve)
        Page.set_stack(Memory.load_i64(fiber + Fiber.region_high))
        Machine.call_function_1(Machine.fiber_entry_routine(), 0)
        Page.set_stack(stack)
        Memory.store_64(thread + ThreadBlock.stack_limit, limit)
        Memory.store_32(thread + ThreadBlock.unwind_state, UnwindState.running)
        Memory.store_64(fiber + Fiber.saved_stack, UnwindState.rewinding)
        Memory.store_64(fiber + Fiber.save_top, Memory.load_i64(thread + ThreadBlock.save_top))
        Memory.store_64(thread + ThreadBlock.save_top, save_top)
        Memory.store_64(thread + ThreadBlock.save_limit, save_limit)
        # What the page calls meanwhile belongs to no task.
        Memory.store_64(thread + ThreadBlock.current_fiber, Memory.load_i64(thread + ThreadBlock.thread_fiber))
        state = Memory.load_i64(fiber + Fiber.state)
        if state == FiberState.ended:
            Memory.store_64(fiber + Fiber.next, Memory.load_i64(thread + ThreadBlock.spare_fibers))
            Memory.store_64(thread + ThreadBlock.spare_fibers, fiber)
        elif state == FiberState.running:
            Memory.store_64(fiber + Fiber.state, FiberState.waiting)
