when comptime.extra_pass

# Parallel work on threads. Each processor gets a thread; each thread runs fibers as the first one
# does. A thread without work takes jobs from a common queue, then dozes until somebody leaves a
# message in its inbox or a job in the queue.

foreign Atomic("intrinsic"):
    add(address=int, value=int) -> int = "atomic_add"
    compare_swap(address=int, expected=int, new=int) -> int = "atomic_compare_swap"

# Messages are the records that they speak of, linked at this place.
Message:
    next = 40
    kind = 48
    call_home = 1
    call_done = 2
    loop_done = 3
    value_passed = 4

extend Runtime:
    main_block() -> int:
        block = Machine.runtime_block()
        first = Memory.load_i64(block + ThreadBlock.main_block)
        return first if first != 0 else block

    # A lock is 0 when free, 1 when held, 2 when others wait for it.
    lock(place=int):
        state = Atomic.compare_swap(place, 0, 1)
        while state != 0:
            if state == 2 or Atomic.compare_swap(place, 1, 2) != 0:
                self.sleep_on(place, 2, -1)
            state = Atomic.compare_swap(place, 0, 2)

    unlock(place=int):
        if Atomic.add(place, -1) != 1:
            Memory.store_64(place, 0)
            self.wake_sleeper_on(place)

    post(thread=int, message=int, kind=int):
        Memory.store_64(message + Message.kind, kind)
        inbox = thread + ThreadBlock.inbox
        first = Memory.load_i64(inbox)
        Memory.store_64(message + Message.next, first)
        while Atomic.compare_swap(inbox, first, message) != first:
            first = Memory.load_i64(inbox)
            Memory.store_64(message + Message.next, first)
        self.end_doze(thread)

    # Takes all messages, the oldest first. False when there are none.
    read_inbox() -> bool:
        inbox = Machine.runtime_block() + ThreadBlock.inbox
        message = Memory.load_i64(inbox)
        if message == 0:
            return false
        while Atomic.compare_swap(inbox, message, 0) != message:
            message = Memory.load_i64(inbox)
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

    # The fiber may have been woken for another reason meanwhile.
    wake_waiting(fiber=int):
        if Memory.load_i64(fiber + Fiber.state) == FiberState.waiting:
            self.make_ready(fiber)

    # A thread says that it dozes before it looks for work a last time; who brings work says that it
    # dozes no longer. Threads that wait without a clock have no hope but others: when that holds for
    # all, nothing will ever happen.
    doze(microseconds=int):
        block = Machine.runtime_block()
        first = self.main_block()
        state = 1
        if microseconds < 0:
            state = 2
            Atomic.add(first + ThreadBlock.hopeless_count, 1)
        Atomic.compare_swap(block + ThreadBlock.dozing, 0, state)
        if Memory.load_i64(block + ThreadBlock.inbox) != 0 or Memory.load_i64(first + ThreadBlock.first_job) != 0:
            self.end_doze(block)
            return
        if Memory.load_i64(first + ThreadBlock.hopeless_count) == Memory.load_i64(first + ThreadBlock.thread_count) + 1:
            self.rt_fail("every task is waiting", 0)
        self.sleep_on(block + ThreadBlock.dozing, state, microseconds)
        self.end_doze(block)

    end_doze(thread=int):
        place = thread + ThreadBlock.dozing
        state = Memory.load_i64(place)
        if state != 0 and Atomic.compare_swap(place, state, 0) == state:
            if state == 2:
                Atomic.add(self.main_block() + ThreadBlock.hopeless_count, -1)
            if thread != Machine.runtime_block():
                self.wake_sleeper_on(place)

# A job in the common queue: a function and its argument, as for a fiber.
Job:
    next = 0
    function = 8
    argument = 16
    size = 24

extend Runtime:
    add_job(function=int, argument=int):
        first = self.main_block()
        job = self.rt_memory_alloc(Job.size)
        Memory.store_64(job, 0)
        Memory.store_64(job + Job.function, function)
        Memory.store_64(job + Job.argument, argument)
        self.lock(first + ThreadBlock.jobs_lock)
        last = Memory.load_i64(first + ThreadBlock.last_job)
        Memory.store_64(last if last != 0 else first + ThreadBlock.first_job, job)
        Memory.store_64(first + ThreadBlock.last_job, job)
        self.unlock(first + ThreadBlock.jobs_lock)
        thread = first
        while thread != 0 and Memory.load_i64(thread + ThreadBlock.dozing) == 0:
            thread = Memory.load_i64(thread + ThreadBlock.next_thread)
        if thread != 0:
            self.end_doze(thread)

    # Makes a fiber of the first job. False when there is none.
    take_job() -> bool:
        first = self.main_block()
        if Memory.load_i64(first + ThreadBlock.first_job) == 0:
            return false
        self.lock(first + ThreadBlock.jobs_lock)
        job = Memory.load_i64(first + ThreadBlock.first_job)
        if job != 0:
            next = Memory.load_i64(job)
            Memory.store_64(first + ThreadBlock.first_job, next)
            if next == 0:
                Memory.store_64(first + ThreadBlock.last_job, 0)
        self.unlock(first + ThreadBlock.jobs_lock)
        if job == 0:
            return false
        self.make_ready(self.new_fiber(Memory.load_i64(job + Job.function), Memory.load_i64(job + Job.argument)))
        self.rt_memory_free(job)
        return true

    # Small numbers stand for work of the library itself.
    run_task(function=int, argument=int):
        if function == 1:
            self.share_loop(argument)
        elif function == 2:
            self.serve_home(argument)
        else:
            Machine.call_function_1(function, argument)

# A call that another thread runs. Behind the first 64 bytes lie arguments and result.
ParallelCall:
    done = 0
    fiber = 8
    thread = 16
    trampoline = 24
    home = 32
    size = 64

# Where a parallel object lives: a thread, and the calls that wait for their turn.
Home:
    thread = 0
    busy = 8
    first = 16
    last = 24
    size = 32

extend Runtime:
    rt_task_call(home=int, mode=int, trampoline=int, record=int):
        self.start_threads()
        block = Machine.runtime_block()
        Memory.store_64(record, 0)
        Memory.store_64(record + ParallelCall.fiber, self.current_fiber())
        Memory.store_64(record + ParallelCall.thread, block)
        Memory.store_64(record + ParallelCall.trampoline, trampoline)
        Memory.store_64(record + ParallelCall.home, home)
        if mode & 3 != 0 and home != 0:
            self.post(Memory.load_i64(home), record, Message.call_home)
        elif self.has_other_work(block):
            self.add_job(trampoline, record)
        else:
            Machine.call_function_1(trampoline, record)
        while Memory.load_i64(record) == 0:
            self.rt_fiber_suspend()

    # Could this thread do anything else while another one runs the call?
    has_other_work(block=int) -> bool:
        if Memory.load_i64(block + ThreadBlock.ready_first) != 0 or Memory.load_i64(block + ThreadBlock.inbox) != 0:
            return true
        return Memory.load_i64(block + ThreadBlock.sleeper_count) != 0 or Memory.load_i64(block + ThreadBlock.socket_waiters) != 0

    rt_task_call_done(record=int):
        thread = Memory.load_i64(record + ParallelCall.thread)
        if thread == Machine.runtime_block():
            fiber = Memory.load_i64(record + ParallelCall.fiber)
            Memory.store_64(record, 1)
            self.wake_waiting(fiber)
        else:
            self.post(thread, record, Message.call_done)

    # The threads take turns as homes of new objects.
    rt_task_new_identifier(outside=bool) -> int:
        self.start_threads()
        first = self.main_block()
        thread = Memory.load_i64(first + ThreadBlock.next_thread)
        if thread == 0:
            return 0
        for _ in range(Atomic.add(first + ThreadBlock.next_home, 1) % Memory.load_i64(first + ThreadBlock.thread_count)):
            thread = Memory.load_i64(thread + ThreadBlock.next_thread)
        home = self.rt_memory_alloc(Home.size)
        self.clear_words(home, home + Home.size)
        Memory.store_64(home, thread)
        return home

    # The last reference ends on the thread where the object lives.
    rt_task_release_object(object=int, home=int):
        if home == 0:
            self.rt_release(object)
        else:
            record = self.rt_memory_alloc(ParallelCall.size)
            Memory.store_64(record + ParallelCall.trampoline, 0)
            Memory.store_64(record + ParallelCall.fiber, object)
            Memory.store_64(record + ParallelCall.home, home)
            self.post(Memory.load_i64(home), record, Message.call_home)

    queue_home_call(record=int):
        home = Memory.load_i64(record + ParallelCall.home)
        Memory.store_64(record + Message.next, 0)
        last = Memory.load_i64(home + Home.last)
        Memory.store_64(last + Message.next if last != 0 else home + Home.first, record)
        Memory.store_64(home + Home.last, record)
        if Memory.load_i64(home + Home.busy) == 0:
            Memory.store_64(home + Home.busy, 1)
            self.make_ready(self.new_fiber(2, home))

    # Runs the calls of one object, one after the other, also when one of them waits.
    serve_home(home=int):
        alive = true
        record = Memory.load_i64(home + Home.first)
        while record != 0:
            next = Memory.load_i64(record + Message.next)
            Memory.store_64(home + Home.first, next)
            if next == 0:
                Memory.store_64(home + Home.last, 0)
            trampoline = Memory.load_i64(record + ParallelCall.trampoline)
            if trampoline != 0:
                Machine.call_function_1(trampoline, record)
            else:
                object = Memory.load_i64(record + ParallelCall.fiber)
                alive = Memory.load_i64(object) > 1
                self.rt_release(object)
                self.rt_memory_free(record)
            record = Memory.load_i64(home + Home.first)
        if alive:
            Memory.store_64(home + Home.busy, 0)
        else:
            self.rt_memory_free(home)

# A loop whose passes the threads share.
ParallelLoop:
    done = 0
    fiber = 8
    thread = 16
    worker = 24
    frame = 32
    count = 56
    next = 64
    unfinished = 72
    holders = 80
    step = 88
    size = 96

extend Runtime:
    rt_loop_run(worker=int, frame=int, count=int, transfer=int):
        if count > 1:
            self.start_threads()
            self.share_passes(worker, frame, count)
        elif count == 1:
            Machine.call_function_2(worker, frame, 0)
        self.rt_memory_free(frame)

    share_passes(worker=int, frame=int, count=int):
        helpers = min(Memory.load_i64(self.main_block() + ThreadBlock.thread_count), count - 1)
        loop = self.rt_memory_alloc(ParallelLoop.size)
        Memory.store_64(loop, 0)
        Memory.store_64(loop + ParallelLoop.fiber, self.current_fiber())
        Memory.store_64(loop + ParallelLoop.thread, Machine.runtime_block())
        Memory.store_64(loop + ParallelLoop.worker, worker)
        Memory.store_64(loop + ParallelLoop.frame, frame)
        Memory.store_64(loop + ParallelLoop.count, count)
        Memory.store_64(loop + ParallelLoop.next, 0)
        Memory.store_64(loop + ParallelLoop.unfinished, count)
        Memory.store_64(loop + ParallelLoop.holders, helpers + 2)
        Memory.store_64(loop + ParallelLoop.step, max(count / ((helpers + 1) * 8), 1))
        for _ in range(helpers):
            self.add_job(1, loop)
        self.share_loop(loop)
        while Memory.load_i64(loop) == 0:
            self.rt_fiber_suspend()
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
        thread = Memory.load_i64(loop + ParallelLoop.thread)
        if thread == Machine.runtime_block():
            Memory.store_64(loop, 1)
            self.wake_waiting(Memory.load_i64(loop + ParallelLoop.fiber))
        else:
            self.post(thread, loop, Message.loop_done)

    leave_loop(loop=int):
        if Atomic.add(loop + ParallelLoop.holders, -1) == 1:
            self.rt_memory_free(loop)

    # One thread for each processor but the first, made when the first parallel work comes.
    start_threads():
        first = self.main_block()
        if Memory.load_i64(first + ThreadBlock.next_thread) == 0 and Atomic.compare_swap(first + ThreadBlock.next_home, 0, 1) == 0:
            for _ in range(max(self.processor_count() - 1, 1)):
                thread = self.new_thread_block(first)
                Memory.store_64(thread + ThreadBlock.next_thread, Memory.load_i64(first + ThreadBlock.next_thread))
                Memory.store_64(first + ThreadBlock.next_thread, thread)
                Atomic.add(first + ThreadBlock.thread_count, 1)
                self.start_thread(thread)

    # The block lies at the upper end of the thread's stack.
    new_thread_block(first=int) -> int:
        size = 0x100000
        stack = self.allocate_pages(size + 4096)
        if stack == 0:
            self.fail_without_memory()
        block = stack + size
        Memory.store_64(block + ThreadBlock.main_block, first)
        Memory.store_64(block + ThreadBlock.own_address, block)
        Memory.store_64(block + ThreadBlock.grow, Memory.load_i64(first + ThreadBlock.grow))
        Memory.store_64(block + ThreadBlock.grow_return, Memory.load_i64(first + ThreadBlock.grow_return))
        Memory.store_64(block + ThreadBlock.foreign_threads, Memory.load_i64(first + ThreadBlock.foreign_threads))
        Memory.store_64(block + ThreadBlock.main_hook, Memory.load_i64(first + ThreadBlock.main_hook))
        Memory.store_64(block + ThreadBlock.main_stack_low, stack)
        Memory.store_64(block + ThreadBlock.main_stack_high, block)
        Memory.store_64(block + ThreadBlock.system_stack_limit, stack + 0x10000)
        Memory.store_64(block + ThreadBlock.system_stack_top, block - 0x1000)
        Memory.store_64(block + ThreadBlock.stack_limit, stack + 0x10000)
        return block

    rt_thread_main(block=int):
        Memory.store_64(block + ThreadBlock.first_frame, Machine.frame_pointer())
        self.start_scheduler()
        while true:
            self.rt_fiber_suspend()

    tell_served(note=int):
        fiber = Memory.load_i64(note + ChannelNote.fiber)
        thread = Memory.load_i64(fiber + Fiber.thread)
        if thread == Machine.runtime_block():
            Memory.store_64(note + ChannelNote.served, 1)
            self.wake_waiting(fiber)
        else:
            self.post(thread, note, Message.value_passed)

    # Lines of all threads come together in one text, each in one piece.
    end_line(output=int):
        self.join_output(output, self.lines_are_awaited())

    flush_output():
        self.join_output(self.output_builder(), true)

    join_output(output=int, write=bool):
        first = self.main_block()
        shared = first + ThreadBlock.shared_output
        self.lock(first + ThreadBlock.output_lock)
        self.append_bytes(shared, Memory.load_i64(output), Memory.load_i64(output + TextBuilder.length))
        Memory.store_64(output + TextBuilder.length, 0)
        size = Memory.load_i64(shared + TextBuilder.length)
        if size > 0x8000 or write and size > 0:
            Memory.store_64(shared + TextBuilder.length, 0)
            self.write_bytes(1, Memory.load_i64(shared), size)
        self.unlock(first + ThreadBlock.output_lock)
