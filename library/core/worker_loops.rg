when comptime.extra_pass_web

# Loops whose passes the workers share. Each worker gets the variables of the loop once, then pieces of
# the work: at first large ones, at the end small ones.

SharedLoop:
    worker = 0
    frame = 8
    count = 16
    next = 24
    unfinished = 32
    transfer = 40
    fiber = 48
    helpers = 56  # a bit for each worker that takes part
    awake = 64    # 1 when the caller has something to do
    in_copy = 72  # 1 when the variables cannot travel: each worker gets a copy of the page's memory
    size = 80

    # Nanoseconds below which one worker does all that is left.
    worth_sharing = 800000

    # Where a memory ends whose copy takes no time to speak of, and the largest one that is copied.
    small_memory = 0x200000
    largest_memory = 0x1000000

# What the function that moves the variables of a loop is asked to do. In its place stands 0 when the caller
# must not wait, and 1 when the loop has to stay here.
Transfer:
    stays_here = 1

    write_variables = 0
    read_variables = 1
    write_results = 2
    read_results = 3
    free_variables = 4
    write_elements = 5
    read_elements = 6
    needs_memory = 7

extend Runtime:
    transfer_loop(function=int, frame=int, stream=int, step=int, first=int, end=int) -> int:
        request = Machine.thread_block() + ThreadBlock.transfer_request
        Memory.store_64(request, step)
        Memory.store_64(request + 8, first)
        Memory.store_64(request + 16, end)
        return Machine.call_function_3(function, frame, stream, request)

    rt_loop_run(worker=int, frame=int, count=int, transfer=int):
        if transfer > Transfer.stays_here and count > 0 and self.has_helpers() and self.is_worth_sending(worker, frame, count, transfer):
            self.share_passes(worker, frame, count, transfer)
        else:
            start = self.monotonic_time() if transfer > Transfer.stays_here and count > 0 else 0
            for i in range(count):
                Machine.call_function_2(worker, frame, i)
                if transfer != 0 and self.monotonic_time() > Memory.load_i64(Machine.thread_block() + ThreadBlock.page_turn_end):
                    self.let_page_go_on()
            if start != 0:
                Memory.store_64(self.time_of(worker), (self.monotonic_time() - start) * 1000 / count + 1)
        self.rt_memory_free(frame)

    needs_copy(frame=int, transfer=int) -> bool:
        return self.transfer_loop(transfer, frame, 0, Transfer.needs_memory, 0, 0) != 0

    # Whether the passes take longer than a copy of the memory, as far as the latest ones tell. A small one takes
    # no time to speak of, a larger one 8 nanoseconds for a byte or less.
    outlast_copy(worker=int, count=int) -> bool:
        end = Page.grow_memory(0)
        return end <= SharedLoop.small_memory or Memory.load_i64(self.time_of(worker)) * count > end * 8

    # A loop that took less than the copy stays here.
    is_worth_sending(worker=int, frame=int, count=int, transfer=int) -> bool:
        if not self.needs_copy(frame, transfer):
            return true
        is_new = Memory.load_i64(self.time_of(worker)) == 0
        return Page.grow_memory(0) <= SharedLoop.largest_memory and (is_new or self.outlast_copy(worker, count))

    # Between passes that nobody else can do. The other tasks of the program stand still here, too.
    let_page_go_on():
        loop = self.rt_memory_alloc(SharedLoop.size)
        Memory.store_64(loop + SharedLoop.fiber, self.current_fiber())
        Memory.store_64(loop + SharedLoop.awake, 1)
        Memory.store_64(Machine.thread_block() + ThreadBlock.waiting_loop, loop)
        self.rt_fiber_suspend()
        Memory.store_64(Machine.thread_block() + ThreadBlock.waiting_loop, 0)
        self.rt_memory_free(loop)

    # The other tasks of the program stand still until the end: they could change what the passes read.
    share_passes(worker=int, frame=int, count=int, transfer=int):
        loop = self.rt_memory_alloc(SharedLoop.size)
        self.clear_words(loop, loop + SharedLoop.size)
        Memory.store_64(loop, worker)
        Memory.store_64(loop + SharedLoop.frame, frame)
        Memory.store_64(loop + SharedLoop.count, count)
        Memory.store_64(loop + SharedLoop.unfinished, count)
        Memory.store_64(loop + SharedLoop.transfer, transfer)
        Memory.store_64(loop + SharedLoop.fiber, self.current_fiber())
        Memory.store_64(loop + SharedLoop.in_copy, 1 if self.needs_copy(frame, transfer) else 0)
        Memory.store_64(Machine.thread_block() + ThreadBlock.waiting_loop, loop)
        while Memory.load_i64(loop + SharedLoop.unfinished) > 0:
            Memory.store_64(loop + SharedLoop.awake, 1 if self.call_helpers(loop) else 0)
            self.rt_fiber_suspend()
        Memory.store_64(Machine.thread_block() + ThreadBlock.waiting_loop, 0)
        for thread in range(64):
            if Memory.load_i64(loop + SharedLoop.in_copy) == 0 and Memory.load_i64(loop + SharedLoop.helpers) >> thread & 1 == 1:
                self.notify(thread, MessageKind.end_loop, loop, 0)
        self.rt_memory_free(loop)

    # All free workers come, but for a loop that seems short only one: its first answer tells whether the
    # others are needed. Nobody could free a worker meanwhile, so without a free one another one begins.
    # Of those that get a copy of the memory only one comes at a time, as long as that is worth it, and the page
    # may have its turn before the next one. The result tells whether there may be one.
    call_helpers(loop=int) -> bool:
        known = Memory.load_i64(loop + SharedLoop.helpers)
        in_copy = Memory.load_i64(loop + SharedLoop.in_copy) == 1
        if in_copy and known != 0 and not self.outlast_copy(Memory.load_i64(loop), self.passes_left(loop)):
            return false
        is_short = self.seems_short(loop)
        added = [int]
        number = Workers.free_worker(0)
        if number == 0 and known == 0:
            number = Workers.worker_count() + 1
        while number != 0 and length(added) < self.passes_left(loop):
            if known >> number & 1 == 0:
                added.push(number)
            number = 0 if is_short or (in_copy and length(added) > 0) else Workers.free_worker(number)
        for thread in added:
            self.send_variables(loop, thread)
        # Each worker has two pieces, so that it need not wait for the next one.
        for _ in range(1 if is_short else 2):
            for thread in added:
                self.send_passes(loop, thread)
        return in_copy and not is_short and length(added) > 0

    passes_left(loop=int) -> int:
        return Memory.load_i64(loop + SharedLoop.count) - Memory.load_i64(loop + SharedLoop.next)

    # Where the nanoseconds of one of the latest passes stand; 0 before the first ones.
    time_of(function=int) -> int:
        table = Machine.thread_block() + ThreadBlock.work_times
        if Memory.load_i64(table) == 0:
            times = self.rt_memory_alloc(8192)
            Memory.fill_memory(times, 0, 8192)
            Memory.store_64(table, times)
        return Memory.load_i64(table) + (function & 1023) * 8

    # As far as the latest passes tell.
    seems_short(loop=int) -> bool:
        time = Memory.load_i64(self.time_of(Memory.load_i64(loop)))
        return time != 0 and time * self.passes_left(loop) < SharedLoop.worth_sharing

    send_variables(loop=int, thread=int):
        transfer = Memory.load_i64(loop + SharedLoop.transfer)
        count = Memory.load_i64(loop + SharedLoop.count)
        Memory.store_64(loop + SharedLoop.helpers, Memory.load_i64(loop + SharedLoop.helpers) | 1 << thread)
        if Memory.load_i64(loop + SharedLoop.in_copy) == 1:
            self.flush_output()
            Workers.send_memory(thread)
            return
        writer = self.begin_message(MessageKind.begin_loop, loop, thread)
        self.set_in_message(writer, Message.function, Memory.load_i64(loop))
        self.set_in_message(writer, Message.transfer, transfer)
        self.set_in_message(writer, Message.end, count)
        self.transfer_loop(transfer, Memory.load_i64(loop + SharedLoop.frame), writer, Transfer.write_variables, 0, count)
        self.send_message(writer, thread, Hook.notice)

    send_passes(loop=int, thread=int):
        first = Memory.load_i64(loop + SharedLoop.next)
        left = self.passes_left(loop)
        if left <= 0:
            return
        is_rest = first > 0 and self.seems_short(loop)
        end = first + (left if is_rest else max(left / (2 * Workers.worker_count()), 1))
        Memory.store_64(loop + SharedLoop.next, end)
        in_copy = Memory.load_i64(loop + SharedLoop.in_copy) == 1
        writer = self.begin_message(MessageKind.copied_passes if in_copy else MessageKind.passes, loop, thread)
        self.set_in_message(writer, Message.first, first)
        self.set_in_message(writer, Message.end, end)
        self.transfer_loop(Memory.load_i64(loop + SharedLoop.transfer), Memory.load_i64(loop + SharedLoop.frame), writer, Transfer.write_elements, first, end)
        self.send_message(writer, thread, -Hook.job if in_copy else Hook.job)

    take_pass_results(message=int):
        loop = Memory.load_i64(message + Message.ticket)
        first = Memory.load_i64(message + Message.first)
        end = Memory.load_i64(message + Message.end)
        self.transfer_loop(Memory.load_i64(loop + SharedLoop.transfer), Memory.load_i64(loop + SharedLoop.frame), message + Message.reader, Transfer.read_results, first, end)
        Memory.store_64(self.time_of(Memory.load_i64(loop)), Memory.load_i64(message + Message.place) * 1000 / (end - first) + 1)
        unfinished = Memory.load_i64(loop + SharedLoop.unfinished) - (end - first)
        Memory.store_64(loop + SharedLoop.unfinished, unfinished)
        self.send_passes(loop, Memory.load_i64(message + Message.sender))
        helpers = Memory.load_i64(loop + SharedLoop.helpers)
        if unfinished == 0 or (helpers & helpers - 1 == 0 and self.passes_left(loop) > 0):
            Memory.store_64(loop + SharedLoop.awake, 1)

# In the workers.
extend Runtime:
    # The message stays as the record of the loop.
    begin_shared_loop(message=int):
        loops = Machine.thread_block() + ThreadBlock.begun_loops
        transfer = Memory.load_i64(message + Message.transfer)
        frame = self.transfer_loop(transfer, 0, message + Message.reader, Transfer.read_variables, 0, Memory.load_i64(message + Message.end))
        Memory.store_64(message + Message.place, frame)
        Memory.store_64(message, Memory.load_i64(loops))
        Memory.store_64(loops, message)

    # The place that leads to the loop whose ticket the message has.
    find_shared_loop(message=int) -> int:
        place = Machine.thread_block() + ThreadBlock.begun_loops
        ticket = Memory.load_i64(message + Message.ticket)
        while Memory.load_i64(Memory.load_i64(place) + Message.ticket) != ticket:
            place = Memory.load_i64(place)
        return place

    end_shared_loop(message=int):
        place = self.find_shared_loop(message)
        loop = Memory.load_i64(place)
        Memory.store_64(place, Memory.load_i64(loop))
        self.transfer_loop(Memory.load_i64(loop + Message.transfer), Memory.load_i64(loop + Message.place), 0, Transfer.free_variables, 0, 0)
        self.rt_memory_free(loop)

    queue_passes(message=int):
        thread = Machine.thread_block()
        self.add_to_queue(thread + ThreadBlock.first_passes, message, Message.next)
        self.wake_waiting(Memory.load_i64(thread + ThreadBlock.thread_fiber))

    # What a worker does as long as the page lives. Passes need the deepest stack that there is.
    rt_web_worker_run():
        thread = Machine.thread_block()
        while true:
            message = self.take_from_queue(thread + ThreadBlock.first_passes, Message.next)
            if message == 0:
                self.rt_fiber_suspend()
            else:
                self.run_passes(message)

    run_passes(message=int):
        loop = Memory.load_i64(self.find_shared_loop(message))
        transfer = Memory.load_i64(loop + Message.transfer)
        frame = Memory.load_i64(loop + Message.place)
        first = Memory.load_i64(message + Message.first)
        end = Memory.load_i64(message + Message.end)
        self.transfer_loop(transfer, frame, message + Message.reader, Transfer.read_elements, first, end)
        self.answer_passes(message, Memory.load_i64(loop + Message.function), frame, transfer)

    # In a copy of the page's memory the record of the loop stands where it does there.
    run_copied_passes(message=int):
        loop = Memory.load_i64(message + Message.ticket)
        self.answer_passes(message, Memory.load_i64(loop), Memory.load_i64(loop + SharedLoop.frame), Memory.load_i64(loop + SharedLoop.transfer))

    answer_passes(message=int, worker=int, frame=int, transfer=int):
        sender = Memory.load_i64(message + Message.sender)
        first = Memory.load_i64(message + Message.first)
        end = Memory.load_i64(message + Message.end)
        start = self.monotonic_time()
        for i in range(first, end):
            Machine.call_function_2(worker, frame, i)
        writer = self.begin_message(MessageKind.passes, Memory.load_i64(message + Message.ticket), sender)
        self.set_in_message(writer, Message.place, self.monotonic_time() - start)
        self.set_in_message(writer, Message.first, first)
        self.set_in_message(writer, Message.end, end)
        self.transfer_loop(transfer, frame, writer, Transfer.write_results, first, end)
        self.send_message(writer, sender, Hook.answer)
        self.rt_memory_free(message)
