# Where the stacks of fibers lie and how one thread goes from one to another.

when comptime.virtual_machine:
    extend Runtime:
        give_stack(fiber=int):
            size = 0x4000
            low = self.rt_memory_alloc(size)
            Memory.store_64(fiber + Fiber.region_low, low)
            Memory.store_64(fiber + Fiber.region_high, low + size)

        prepare_stack(fiber=int):
            low = Memory.load_i64(fiber + Fiber.region_low)
            high = Memory.load_i64(fiber + Fiber.region_high)
            if Host.spawn_thread(fiber, low, high, Machine.fiber_entry_routine()) == 0:
                self.fail_without_memory()

        end_stack(fiber=int):
            Host.end_thread(fiber)

        switch_stacks(fiber=int, next=int):
            Host.switch_thread(fiber, next)

        is_reachable(thread=int, fiber=int) -> bool:
            return true
elif not comptime.is_web:
    extend Runtime:
        give_stack(fiber=int):
            size = 0x4000
            segment = self.rt_memory_alloc(size)
            self.clear_words(segment, segment + StackSegment.header_size)
            Memory.store_64(segment + StackSegment.size, size)
            Memory.store_64(fiber + Fiber.first_segment, segment)

        # The first switch to the fiber finds a frame as if the fiber had left it, which returns into
        # the entry routine.
        prepare_stack(fiber=int):
            segment = Memory.load_i64(fiber + Fiber.first_segment)
            end = segment + Memory.load_i64(segment + StackSegment.size) & -16
            frame = end - FirstFrame.size
            self.clear_words(frame, end)
            self.store_pointer(frame + FirstFrame.return_address, Machine.fiber_entry_routine())
            Memory.store_64(fiber + Fiber.saved_stack, frame)
            Memory.store_64(fiber + Fiber.saved_limit, segment + StackLimit.offset)
            Memory.store_64(fiber + Fiber.saved_segment, segment)
            Memory.store_64(fiber + Fiber.saved_segment_end, end)

        end_stack(fiber=int):
            pass

        # The stack that the system gave the thread, used down to `pointer`. Its last 64 KiB are kept for
        # the report of an overflow. Until the limit is set, last of all, every check passes.
        use_stack(block=int, low=int, high=int, pointer=int):
            Memory.store_64(block + ThreadBlock.main_stack_low, low)
            Memory.store_64(block + ThreadBlock.main_stack_high, high)
            Memory.store_64(block + ThreadBlock.system_stack_limit, low + 0x10000)
            Memory.store_64(block + ThreadBlock.system_stack_top, pointer - 512 & -16)
            Memory.store_64(block + ThreadBlock.stack_limit, low + 0x10000)

        # Who leaves the system stack keeps the frames there: the free part begins below them.
        switch_stacks(fiber=int, next=int):
            thread = Machine.thread_block()
            if Memory.load_i64(thread + ThreadBlock.segment) != 0:
                Machine.switch_fiber(fiber, next)
                return
            top = Memory.load_i64(thread + ThreadBlock.system_stack_top)
            Memory.store_64(thread + ThreadBlock.system_stack_top, (Machine.stack_pointer() - 512) & -16)
            Memory.store_64(fiber + Fiber.fiber_above, Memory.load_i64(thread + ThreadBlock.lowest_fiber))
            Memory.store_64(thread + ThreadBlock.lowest_fiber, fiber)
            Machine.switch_fiber(fiber, next)
            Memory.store_64(thread + ThreadBlock.lowest_fiber, Memory.load_i64(fiber + Fiber.fiber_above))
            Memory.store_64(thread + ThreadBlock.system_stack_top, top)

        # Fibers that wait on the system stack, inside callbacks of outside code or as the program itself,
        # stand there one below the other. Only the lowest one has room to go on.
        is_reachable(thread=int, fiber=int) -> bool:
            if fiber == Memory.load_i64(thread + ThreadBlock.current_fiber):
                return true
            if Memory.load_i64(fiber + Fiber.saved_segment) != 0:
                return true
            return Memory.load_i64(thread + ThreadBlock.segment) != 0 and fiber == Memory.load_i64(thread + ThreadBlock.lowest_fiber)

extend Runtime:
    # A larger piece of stack for a function whose frame does not fit. Tasks may call 32 times as deep as most
    # systems let the program itself.
    rt_stack_new_segment(needed=int, limit=int, segment=int, end=int) -> int:
        thread = Machine.thread_block()
        size = max(needed + 848 + 15 & -16, 0x10000)
        depth = size + (Memory.load_i64(segment + StackSegment.depth) if segment != 0 else 0)
        if depth > 0x10000000:
            self.rt_fail_stack()
        start = self.rt_memory_alloc(size)
        Memory.store_64(start + StackSegment.depth, depth)
        Memory.store_64(start, segment)
        next = Memory.load_i64(segment + StackSegment.next) if segment != 0 else 0
        Memory.store_64(start + StackSegment.next, next)
        Memory.store_64(start + StackSegment.size, size)
        Memory.store_64(start + StackSegment.saved_limit, limit)
        Memory.store_64(start + StackSegment.saved_end, end)
        Memory.store_64(start + StackSegment.caller, 0)
        # One that was too small serves behind this one.
        if next != 0:
            Memory.store_64(next, start)
        if segment != 0:
            Memory.store_64(segment + StackSegment.next, start)
        Memory.store_64(thread + ThreadBlock.stack_limit, start + StackLimit.offset)
        Memory.store_64(thread + ThreadBlock.segment, start)
        Memory.store_64(thread + ThreadBlock.segment_end, start + size)
        return start + size

when comptime.architecture == "x64":
    FirstFrame:
        size = 240
        return_address = 232
elif comptime.architecture == "arm64":
    FirstFrame:
        size = 160
        return_address = 88
elif not comptime.is_web:
    FirstFrame:
        size = 36
        return_address = 16
