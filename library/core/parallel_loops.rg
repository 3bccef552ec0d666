when comptime.extra_pass

# Loops whose passes the threads share.

ParallelLoop:
    done = 0
    thread = 8
    worker = 16
    frame = 24
    count = 32
    next = 40
    unfinished = 48
    holders = 56
    step = 64
    size = 72

extend Runtime:
    rt_loop_run(worker=int, frame=int, count=int, transfer=int):
        if count > 1:
            self.prepare_threads()
            self.share_passes(worker, frame, count)
        elif count == 1:
            Machine.call_function_2(worker, frame, 0)
        self.rt_memory_free(frame)

    # The passes go out in steps, so that threads which finish early take more of them. The other tasks
    # of this thread stand still until the end: they could change what the passes read.
    share_passes(worker=int, frame=int, count=int):
        helpers = min(max(Memory.load_i64(self.main_block() + ThreadBlock.processors), 2), count) - 1
        loop = self.rt_memory_alloc(ParallelLoop.size)
        Memory.store_64(loop, 0)
        Memory.store_64(loop + ParallelLoop.thread, Machine.thread_block())
        Memory.store_64(loop + ParallelLoop.worker, worker)
        Memory.store_64(loop + ParallelLoop.frame, frame)
        Memory.store_64(loop + ParallelLoop.count, count)
        Memory.store_64(loop + ParallelLoop.next, 0)
        Memory.store_64(loop + ParallelLoop.unfinished, count)
        Memory.store_64(loop + ParallelLoop.holders, helpers + 2)
        Memory.store_64(loop + ParallelLoop.step, max(count / ((helpers + 1) * 8), 1))
        self.add_job(Job.share_loop, loop, helpers)
        self.share_loop(loop)
        Atomic.add(loop + ParallelLoop.holders, -self.withdraw_job(loop))
        while Atomic.compare_swap(loop, 1, 1) == 0:
            self.sleep_on(loop, 0, 0)
        self.leave_loop(loop)

    # Takes passes until none is left. Who finishes the last one wakes the caller.
    share_loop(loop=int):
        worker = Memory.load_i64(loop + ParallelLoop.worker)
        frame = Memory.load_i64(loop + ParallelLoop.frame)
        count = Memory.load_i64(loop + ParallelLoop.count)
        step = Memory.load_i64(loop + ParallelLoop.step)
        start = Atomic.add(loop + ParallelLoop.next, step)
        while start < count:
            end = min(start + step, count)
            for i in range(start, end):
                Machine.call_function_2(worker, frame, i)
            if Atomic.add(loop + ParallelLoop.unfinished, start - end) == end - start:
                self.finish_loop(loop)
            start = Atomic.add(loop + ParallelLoop.next, step)
        self.leave_loop(loop)

    finish_loop(loop=int):
        Atomic.compare_swap(loop, 0, 1)
        if Memory.load_i64(loop + ParallelLoop.thread) != Machine.thread_block():
            self.wake_sleeper_on(loop)

    leave_loop(loop=int):
        if Atomic.add(loop + ParallelLoop.holders, -1) == 1:
            self.rt_memory_free(loop)
