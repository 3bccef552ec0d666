when comptime.extra_pass

# Parallel calls, and objects that live on another thread.

# A job in the common queue: a function and its argument, as for a fiber.
Job:
    next = 0
    function = 8
    argument = 16
    threads = 24  # that may still take it
    size = 32

    patience = 20000  # microseconds

    # Work of the library itself.
    share_loop = 1
    serve_home = 2
    library_call = 3

extend Runtime:
    # A job for one thread or, with the same function and argument, for several.
    add_job(function=int, argument=int, threads=int):
        first = self.main_block()
        job = self.rt_memory_alloc(Job.size)
        Memory.store_64(job + Job.function, function)
        Memory.store_64(job + Job.argument, argument)
        Memory.store_64(job + Job.threads, threads)
        self.lock(first + ThreadBlock.jobs_lock)
        self.add_to_queue(first + ThreadBlock.first_job, job, Job.next)
        self.unlock(first + ThreadBlock.jobs_lock)
        for _ in range(threads):
            self.call_worker()

    # Sees to it that a thread comes for a job, unless other jobs keep all processors busy: then those that
    # work there look into the queue when they have done.
    call_worker():
        first = self.main_block()
        count = Memory.load_i64(first + ThreadBlock.thread_count)
        busy = 0
        idle = 0
        for i in range(count):
            thread = self.thread_at(i)
            if Memory.load_i64(thread + ThreadBlock.dozing) == Doze.awake:
                busy += 1 if self.is_busy_with_jobs(thread) else 0
            elif idle == 0 and self.takes_jobs(thread):
                idle = thread
        if busy < Memory.load_i64(first + ThreadBlock.processors) or self.is_job_late(first, busy):
            if idle != 0:
                self.end_doze(idle)
            elif self.add_thread() == 0:
                self.call_any_worker(count)

    # For one that is awake. The running one asks because it is about to wait.
    is_busy_with_jobs(thread=int) -> bool:
        return thread != Machine.thread_block() and self.is_worker(thread) and Memory.load_i64(thread + ThreadBlock.is_outside) == 0

    # Not the program's own thread, and none where parallel objects live.
    is_worker(thread=int) -> bool:
        return thread != self.main_block() and Memory.load_i64(thread + ThreadBlock.home_count) == 0

    # Jobs that seem busy may wait after all: for another job, by letting others run, or for a file that is a
    # pipe. When nobody has taken a job for a while, it gets a thread in spite of them.
    is_job_late(first=int, busy=int) -> bool:
        late = Memory.load_i64(first + ThreadBlock.job_is_late)
        now = self.monotonic_time()
        if now < late:
            return false
        Memory.store_64(first + ThreadBlock.job_is_late, now + Job.patience)
        waiting = self.count_long_file_calls()
        return late != 0 and (self.is_worker(Machine.thread_block()) or busy - waiting < Memory.load_i64(first + ThreadBlock.processors))

    # Those that go on since the last count.
    count_long_file_calls() -> int:
        found = 0
        for i in range(Memory.load_i64(self.main_block() + ThreadBlock.thread_count)):
            place = self.thread_at(i) + ThreadBlock.file_calls
            calls = Memory.load_u32(place)
            if calls & 1 != 0 and calls == Memory.load_u32(place + 4):
                found += 1
            Memory.store_32(place + 4, calls)
        return found

    call_any_worker(count=int):
        for i in range(count):
            thread = self.thread_at(i)
            if self.takes_jobs(thread) and Memory.load_i64(thread + ThreadBlock.dozing) != Doze.awake:
                self.end_doze(thread)
                return

    # Makes a fiber of the first job. False when there is none for this thread.
    take_job() -> bool:
        first = self.main_block()
        if Memory.load_i64(first + ThreadBlock.first_job) == 0 or not self.takes_jobs(Machine.thread_block()):
            return false
        self.lock(first + ThreadBlock.jobs_lock)
        job = Memory.load_i64(first + ThreadBlock.first_job)
        if job == 0:
            self.unlock(first + ThreadBlock.jobs_lock)
            return false
        function = Memory.load_i64(job + Job.function)
        argument = Memory.load_i64(job + Job.argument)
        threads = Memory.load_i64(job + Job.threads) - 1
        Memory.store_64(first + ThreadBlock.job_is_late, 0)
        Memory.store_64(job + Job.threads, threads)
        if threads == 0:
            self.end_job(first, 0, job)
        self.unlock(first + ThreadBlock.jobs_lock)
        self.make_ready(self.new_fiber(function, argument))
        return true

    # `before` stands before the job in the queue, or is 0.
    end_job(first=int, before=int, job=int):
        self.remove_from_queue(first + ThreadBlock.first_job, before, job, Job.next)
        self.rt_memory_free(job)

    # For how many threads the job was still there.
    withdraw_job(argument=int) -> int:
        first = self.main_block()
        threads = 0
        self.lock(first + ThreadBlock.jobs_lock)
        before = 0
        job = Memory.load_i64(first + ThreadBlock.first_job)
        while job != 0 and Memory.load_i64(job + Job.argument) != argument:
            before = job
            job = Memory.load_i64(job)
        if job != 0:
            threads = Memory.load_i64(job + Job.threads)
            self.end_job(first, before, job)
        self.unlock(first + ThreadBlock.jobs_lock)
        return threads

    run_task(function=int, argument=int):
        if function == Job.share_loop:
            self.share_loop(argument)
        elif function == Job.serve_home:
            self.serve_home(argument)
        elif function == Job.library_call:
            Machine.call_function_1(Memory.load_i64(argument + ParallelCall.trampoline), argument)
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

    # Bits of the mode: the call goes to the home of its object.
    goes_home = 3
    is_of_library = 8

# Where a parallel object lives: a thread, and the calls that wait for their turn.
Home:
    thread = 0
    busy = 8
    first = 16  # of a queue
    releases = 32  # that are on their way
    size = 40

extend Runtime:
    # A thread that has nothing else to do runs the call itself.
    rt_task_call(home=int, mode=int, trampoline=int, record=int):
        self.prepare_threads()
        Memory.store_64(record, 0)
        Memory.store_64(record + ParallelCall.fiber, self.current_fiber())
        Memory.store_64(record + ParallelCall.thread, Machine.thread_block())
        Memory.store_64(record + ParallelCall.trampoline, trampoline)
        Memory.store_64(record + ParallelCall.home, home)
        if mode & ParallelCall.goes_home != 0 and home != 0:
            self.post(Memory.load_i64(home), record, Message.call_home)
        elif self.has_other_work() or Memory.load_i64(self.current_fiber() + Fiber.owner) != 0:
            # It goes on when the task has to end.
            self.add_job(Job.library_call if mode & ParallelCall.is_of_library != 0 else trampoline, record, 1)
        else:
            Machine.call_function_1(trampoline, record)
        guest = self.rt_current_guest()
        if guest != 0:
            self.wait_as_guest(guest, record, -1)
        while Memory.load_i64(record) == 0:
            self.rt_fiber_suspend()

    # Is this a call of the library whose task has ended? Then nobody gets the result.
    is_call_given_up() -> bool:
        fiber = self.current_fiber()
        if Memory.load_i64(fiber + Fiber.function) != Job.library_call:
            return false
        caller = Memory.load_i64(Memory.load_i64(fiber + Fiber.argument) + ParallelCall.fiber)
        return Memory.load_i64(caller + Fiber.exiting) != 0

    # Could this thread have something to do while the running task waits? The program itself is a task
    # that nobody counts, and a call of a parallel object comes with its home.
    has_other_work() -> bool:
        thread = Machine.thread_block()
        if Memory.load_i64(thread + ThreadBlock.stand_in) != 0 and self.rt_current_guest() == 0:
            return true
        others = Memory.load_i64(thread + ThreadBlock.task_count) + Memory.load_i64(thread + ThreadBlock.home_count)
        if Memory.load_i64(self.current_fiber() + Fiber.function) == Job.serve_home:
            others -= 1
        return others > (0 if thread == self.main_block() else 1)

    rt_task_call_done(record=int):
        thread = Memory.load_i64(record + ParallelCall.thread)
        fiber = Memory.load_i64(record + ParallelCall.fiber)
        if Memory.load_i64(fiber + Fiber.home) != 0:
            self.wake_guest(record)
        elif thread == Machine.thread_block():
            Memory.store_64(record, 1)
            self.wake_waiting(fiber)
        else:
            self.post(thread, record, Message.call_done)

    rt_task_new_identifier(outside=bool) -> int:
        self.prepare_threads()
        home = self.rt_memory_alloc(Home.size)
        self.clear_words(home, home + Home.size)
        thread = self.choose_home()
        Atomic.add(thread + ThreadBlock.home_count, 1)
        Memory.store_64(home, thread)
        return home

    # Each object has a thread of its own while there are enough. Then those with the fewest take more,
    # the first one only when it is alone.
    choose_home() -> int:
        first = self.main_block()
        count = Memory.load_i64(first + ThreadBlock.thread_count)
        best = first
        fewest = 0x7fffffff
        for i in range(1, count):
            thread = self.thread_at(i)
            if self.is_free(thread):
                return thread
            homes = Memory.load_i64(thread + ThreadBlock.home_count)
            if homes < fewest:
                best = thread
                fewest = homes
        added = self.add_thread()
        return added if added != 0 else best

    # The last reference ends on the thread where the object lives. The program waits for that one.
    rt_task_release_object(object=int, home=int):
        if home == 0:
            self.rt_release(object)
        else:
            is_last = Atomic.add(home + Home.releases, 1) + 1 >= Memory.load_i64(object)
            if is_last:
                Atomic.add(Memory.load_i64(home) + ThreadBlock.last_releases, 1)
                Atomic.add(self.main_block() + ThreadBlock.endings, Endings.one)
            record = self.rt_memory_alloc(ParallelCall.size)
            Memory.store_64(record, 1 if is_last else 0)
            Memory.store_64(record + ParallelCall.trampoline, 0)
            Memory.store_64(record + ParallelCall.fiber, object)
            Memory.store_64(record + ParallelCall.home, home)
            self.post(Memory.load_i64(home), record, Message.call_home)

    queue_home_call(record=int):
        home = Memory.load_i64(record + ParallelCall.home)
        self.add_to_queue(home + Home.first, record, Message.next)
        if Memory.load_i64(home + Home.busy) == 0:
            Memory.store_64(home + Home.busy, 1)
            self.make_ready(self.new_fiber(Job.serve_home, home))

    # Runs the calls of one object, one after the other, also when one of them waits.
    serve_home(home=int):
        alive = true
        record = self.take_from_queue(home + Home.first, Message.next)
        while record != 0:
            trampoline = Memory.load_i64(record + ParallelCall.trampoline)
            if trampoline != 0:
                Machine.call_function_1(trampoline, record)
            else:
                object = Memory.load_i64(record + ParallelCall.fiber)
                alive = Memory.load_i64(object) > 1
                self.rt_release(object)
                Atomic.add(home + Home.releases, -1)
                if Memory.load_i64(record) != 0:
                    Atomic.add(Machine.thread_block() + ThreadBlock.last_releases, -1)
                    self.count_ending()
                self.rt_memory_free(record)
            record = self.take_from_queue(home + Home.first, Message.next)
        if alive:
            Memory.store_64(home + Home.busy, 0)
        else:
            Atomic.add(Memory.load_i64(home) + ThreadBlock.home_count, -1)
            self.rt_memory_free(home)

# Parallel objects that have lost their last reference and are about to end. The upper half of the
# word counts them; the lower half is 1 while the program waits for them before it ends itself.
Endings:
    one = 0x100000000

    # Microseconds.
    patience = 1000000
    short_patience = 20000

extend Runtime:
    count_ending():
        endings = self.main_block() + ThreadBlock.endings
        if Atomic.add(endings, -Endings.one) == Endings.one + 1:
            Memory.store_64(endings, 0)
            self.wake_sleeper_on(endings)

    # The tasks of this thread go on meanwhile only where objects live here, too.
    rt_task_await_endings():
        endings = self.main_block() + ThreadBlock.endings
        if Atomic.add(endings, 1) == 0:
            return
        self.flush_output()
        switches = -1
        start = 0
        while Memory.load_u32(endings) == 1:
            now = self.monotonic_time()
            count = self.switches_before_endings()
            if count != switches:
                switches = count
                start = now
            elif not self.will_objects_end(now - start):
                return
            if Memory.load_i64(Machine.thread_block() + ThreadBlock.home_count) > 0:
                self.rt_sleep(0.001)
            else:
                time = self.time_record(10000)
                way = self.rt_turn_leave()
                self.sleep_on(endings, 1, time)
                self.rt_turn_return(way)
                self.drop_time(time)

    # Changes as long as the tasks of threads with such objects take turns.
    switches_before_endings() -> int:
        sum = 0
        for i in range(Memory.load_i64(self.main_block() + ThreadBlock.thread_count)):
            thread = self.thread_at(i)
            if Memory.load_i64(thread + ThreadBlock.last_releases) != 0:
                sum += Memory.load_i64(thread + ThreadBlock.switches) + 1
        return sum

    # Does a thread still come to such objects, when no task there has waited for so many microseconds?
    will_objects_end(microseconds=int) -> bool:
        for i in range(Memory.load_i64(self.main_block() + ThreadBlock.thread_count)):
            thread = self.thread_at(i)
            if Memory.load_i64(thread + ThreadBlock.last_releases) != 0 and microseconds < self.patience_with(thread):
                return true
        return false

    # What objects do takes as long as it takes, and a thread between two tasks comes at once. The program does
    # not wait for another task that reads the input or runs a program, and only a second for one that computes.
    patience_with(thread=int) -> int:
        fiber = Memory.load_i64(thread + ThreadBlock.current_fiber)
        is_task = fiber != 0 and Memory.load_i64(fiber + Fiber.state) == FiberState.running
        if not is_task or Memory.load_i64(fiber + Fiber.function) == Job.serve_home:
            return 0x7fffffffffffffff
        is_outside = Memory.load_i64(thread + ThreadBlock.is_outside) != 0 or Memory.load_u32(thread + ThreadBlock.file_calls) & 1 != 0
        return Endings.short_patience if is_outside else Endings.patience
