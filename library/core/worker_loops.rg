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
    helpers = 56  # how many workers
    size = 64

    # Microseconds of all passes from which on they go to the workers, and how long they run here
    # when they seemed to take less.
    worth_sharing = 800
    patience = 1000

# What the function that moves the variables of a loop is asked to do.
Transfer:
    write_variables = 0
    read_variables = 1
    write_results = 2
    read_results = 3
    free_variables = 4
    write_elements = 5
    read_elements = 6

extend Runtime:
    transfer_loop(function=int, frame=int, stream=int, step=int, first=int, end=int) -> int:
        request = Machine.runtime_block() + ThreadBlock.transfer_request
        Memory.store_64(request, step)
        Memory.store_64(request + 8, first)
        Memory.store_64(request + 16, end)
        return Machine.call_function_3(function, frame, stream, request)

    rt_loop_run(worker=int, frame=int, count=int, transfer=int):
        done = 0
        if transfer != 0 and count > 1 and Workers.free_worker(0) != 0:
            # Nanoseconds of one pass.
            time = Memory.load_i64(self.time_of(worker))
            if time != 0 and time * count < SharedLoop.worth_sharing * 1000:
                done = self.run_for_a_while(worker, frame, count)
            if done < count:
                self.share_passes(worker, frame, done, count, transfer)
                done = count
        for i in range(done, count):
            Machine.call_function_2(worker, frame, i)
        self.rt_memory_free(frame)

    # How many passes have run.
    run_for_a_while(worker=int, frame=int, count=int) -> int:
        start = self.monotonic_time()
        elapsed = 0
        done = 0
        while done < count and elapsed < SharedLoop.patience:
            for _ in range(min(count - done, 16)):
                Machine.call_function_2(worker, frame, done)
                done += 1
            elapsed = self.monotonic_time() - start
        Memory.store_64(self.time_of(worker), elapsed * 1000 / done + 1)
        return done

    # The other tasks of the program stand still until the end: they could change what the passes read.
    share_passes(worker=int, frame=int, first=int, count=int, transfer=int):
        loop = self.rt_memory_alloc(SharedLoop.size)
        Memory.store_64(loop, worker)
        Memory.store_64(loop + SharedLoop.frame, frame)
        Memory.store_64(loop + SharedLoop.count, count)
        Memory.store_64(loop + SharedLoop.next, first)
        Memory.store_64(loop + SharedLoop.unfinished, count - first)
        Memory.store_64(loop + SharedLoop.transfer, transfer)
        Memory.store_64(loop + SharedLoop.fiber, self.current_fiber())
        threads = [int]
        number = Workers.free_worker(0)
        while number != 0 and length(threads) < count - first:
            threads.push(number)
            number = Workers.free_worker(number)
        Memory.store_64(loop + SharedLoop.helpers, length(threads))
        for thread in threads:
            self.send_variables(loop, thread)
        for _ in range(2):
            for thread in threads:
                self.send_passes(loop, thread)
        Memory.store_64(Machine.runtime_block() + ThreadBlock.waiting_loop, loop)
        while Memory.load_i64(loop + SharedLoop.unfinished) > 0:
            self.rt_fiber_suspend()
        Memory.store_64(Machine.runtime_block() + ThreadBlock.waiting_loop, 0)
        for thread in threads:
            self.notify(thread, MessageKind.end_loop, loop, 0)
        self.rt_memory_free(loop)

    send_variables(loop=int, thread=int):
        transfer = Memory.load_i64(loop + SharedLoop.transfer)
        count = Memory.load_i64(loop + SharedLoop.count)
        writer = self.begin_message(MessageKind.begin_loop, loop, thread)
        self.set_in_message(writer, Message.function, Memory.load_i64(loop))
        self.set_in_message(writer, Message.transfer, transfer)
        self.set_in_message(writer, Message.end, count)
        self.transfer_loop(transfer, Memory.load_i64(loop + SharedLoop.frame), writer, Transfer.write_variables, 0, count)
        self.send_message(writer, thread, Hook.notice)

    # Each worker has two pieces, so that it need not wait for the next one.
    send_passes(loop=int, thread=int):
        first = Memory.load_i64(loop + SharedLoop.next)
        left = Memory.load_i64(loop + SharedLoop.count) - first
        if left <= 0:
            return
        end = first + max(left / (2 * Memory.load_i64(loop + SharedLoop.helpers)), 1)
        Memory.store_64(loop + SharedLoop.next, end)
        writer = self.begin_message(MessageKind.passes, loop, thread)
        self.set_in_message(writer, Message.first, first)
        self.set_in_message(writer, Message.end, end)
        self.transfer_loop(Memory.load_i64(loop + SharedLoop.transfer), Memory.load_i64(loop + SharedLoop.frame), writer, Transfer.write_elements, first, end)
        self.send_message(writer, thread, Hook.job)

    take_pass_results(message=int):
        loop = Memory.load_i64(message + Message.ticket)
        first = Memory.load_i64(message + Message.first)
        end = Memory.load_i64(message + Message.end)
        self.transfer_loop(Memory.load_i64(loop + SharedLoop.transfer), Memory.load_i64(loop + SharedLoop.frame), message + Message.reader, Transfer.read_results, first, end)
        Memory.store_64(self.time_of(Memory.load_i64(loop)), Memory.load_i64(message + Message.place) * 1000 / (end - first) + 1)
        unfinished = Memory.load_i64(loop + SharedLoop.unfinished) - (end - first)
        Memory.store_64(loop + SharedLoop.unfinished, unfinished)
        self.send_passes(loop, Memory.load_i64(message + Message.sender))

# In the workers.
extend Runtime:
    # The message stays as the record of the loop.
    begin_shared_loop(message=int):
        loops = Machine.runtime_block() + ThreadBlock.begun_loops
        transfer = Memory.load_i64(message + Message.transfer)
        frame = self.transfer_loop(transfer, 0, message + Message.reader, Transfer.read_variables, 0, Memory.load_i64(message + Message.end))
        Memory.store_64(message + Message.place, frame)
        Memory.store_64(message, Memory.load_i64(loops))
        Memory.store_64(loops, message)

    # The place that leads to the loop whose ticket the message has.
    find_shared_loop(message=int) -> int:
        place = Machine.runtime_block() + ThreadBlock.begun_loops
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
        thread = Machine.runtime_block()
        last = Memory.load_i64(thread + ThreadBlock.last_passes)
        Memory.store_64(last if last != 0 else thread + ThreadBlock.first_passes, message)
        Memory.store_64(thread + ThreadBlock.last_passes, message)
        self.wake_waiting(Memory.load_i64(thread + ThreadBlock.thread_fiber))

    # What a worker does as long as the page lives. Passes need the deepest stack that there is.
    rt_web_worker_run():
        thread = Machine.runtime_block()
        while true:
            message = Memory.load_i64(thread + ThreadBlock.first_passes)
            if message == 0:
                self.rt_fiber_suspend()
            else:
                next = Memory.load_i64(message)
                Memory.store_64(thread + ThreadBlock.first_passes, next)
                if next == 0:
                    Memory.store_64(thread + ThreadBlock.last_passes, 0)
                self.run_passes(message)

    run_passes(message=int):
        loop = Memory.load_i64(self.find_shared_loop(message))
        transfer = Memory.load_i64(loop + Message.transfer)
        frame = Memory.load_i64(loop + Message.place)
        worker = Memory.load_i64(loop + Message.function)
        sender = Memory.load_i64(message + Message.sender)
        first = Memory.load_i64(message + Message.first)
        end = Memory.load_i64(message + Message.end)
        self.transfer_loop(transfer, frame, message + Message.reader, Transfer.read_elements, first, end)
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
