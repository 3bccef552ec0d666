when comptime.extra_pass_web

# Parallel work of a page. Each worker of the page has a memory of its own and runs the same program.
# All that goes from one to another travels in messages. Functions and descriptions of types have the
# same numbers everywhere; the address of an object counts only where the object lives.

foreign Workers("host", object="$host.workers"):
    thread() -> int
    worker_count() -> int
    free_worker(after=int) -> int
    send_memory(thread=int)
    send(thread=int, hook=int, address=int, length=int)

# The head of a message; its values stand behind it.
Message:
    next = 0
    kind = 8
    sender = 16
    ticket = 24    # a record of the sender, which the answer brings back
    place = 32     # a home, a channel, the variables of a loop
    function = 40
    transfer = 48  # moves the values
    first = 56
    end = 64
    reader = 72
    values = 88

MessageKind:
    # Jobs. The answer has the kind of its job.
    call = 1
    passes = 2
    send = 3
    receive = 4
    look = 5
    copied_passes = 13

    # Notices.
    begin_loop = 6
    end_loop = 7
    hold = 8
    release = 9
    cancel = 10
    put_back = 11
    end_cell = 12

# The words of the block with the functions that take messages. A negative one stands for that of the page's
# block, in the copy of its memory that a worker has.
Hook:
    job = 944
    answer = 952
    notice = 968

extend Runtime:
    # A writer for the values of the message.
    begin_message(kind=int, ticket=int, receiver=int) -> int:
        Memory.store_64(Machine.thread_block() + ThreadBlock.receiver, receiver)
        writer = self.open_builder()
        head = self.extend_builder(writer, Message.values)
        self.clear_words(head, head + Message.values)
        Memory.store_64(head + Message.kind, kind)
        Memory.store_64(head + Message.sender, Workers.thread())
        Memory.store_64(head + Message.ticket, ticket)
        return writer

    set_in_message(writer=int, word=int, value=int):
        Memory.store_64(Memory.load_i64(writer) + word, value)

    # What this thread has printed before stands before what the receiver prints.
    send_message(writer=int, thread=int, hook=int):
        self.flush_output()
        Workers.send(thread, hook, Memory.load_i64(writer), Memory.load_i64(writer + TextBuilder.length))
        self.close_builder(writer)

    notify(thread=int, kind=int, ticket=int, place=int):
        writer = self.begin_message(kind, ticket, thread)
        self.set_in_message(writer, Message.place, place)
        self.send_message(writer, thread, Hook.notice)

    open_message(message=int, size=int) -> int:
        Memory.store_64(message + Message.reader, message + Message.values)
        Memory.store_64(message + Message.reader + 8, message + size)
        Memory.store_64(message + Message.next, 0)
        Memory.store_64(Machine.thread_block() + ThreadBlock.sender, Memory.load_i64(message + Message.sender))
        return Memory.load_i64(message + Message.kind)

    # None of the three may wait.
    rt_transfer_hook_1(message=int, size=int):
        match self.open_message(message, size):
            case MessageKind.call:
                self.take_call(message)
            case MessageKind.passes:
                self.queue_passes(message)
            case MessageKind.copied_passes:
                self.run_copied_passes(message)
            case _:
                self.start_channel_job(message)

    rt_transfer_hook_2(message=int, size=int):
        match self.open_message(message, size):
            case MessageKind.call:
                self.take_call_result(message)
            case MessageKind.passes:
                self.take_pass_results(message)
            case _:
                self.take_channel_answer(message)
        self.rt_memory_free(message)

    rt_transfer_hook_3(message=int, size=int):
        kind = self.open_message(message, size)
        ticket = Memory.load_i64(message + Message.ticket)
        match kind:
            case MessageKind.begin_loop:
                self.begin_shared_loop(message)
                return
            case MessageKind.put_back:
                self.take_back(message)
            case MessageKind.release:
                if Memory.load_i64(message + Message.place) != 0:
                    self.queue_at_home(message)
                    return
                self.rt_release(ticket)
            case MessageKind.end_loop:
                self.end_shared_loop(message)
            case MessageKind.hold:
                self.rt_retain(ticket)
            case MessageKind.cancel:
                self.cancel_channel_job(message)
            case MessageKind.end_cell:
                self.forget_cell(ticket, Memory.load_i64(message + Message.place))
        self.rt_memory_free(message)

    # Work never runs on the page's own thread when others can do it: nobody knows before how long it
    # takes, and nothing can interrupt it there.
    has_helpers() -> bool:
        return Workers.thread() == 0 and Workers.worker_count() > 0

# Calls. The record behind the first 64 bytes holds arguments and result.
RemoteCall:
    done = 0   # where it runs for another thread: the message
    fiber = 8
    next = 16  # of those that wait for a free worker

extend Runtime:
    # `home` names the thread of a parallel object; calls without one go to a free worker.
    rt_task_call(home=int, mode=int, trampoline=int, record=int, stream=int, size=int):
        Memory.store_64(record, 0)
        if home == 0 and not self.has_helpers():
            Machine.call_function_1(trampoline, record)
            return
        Memory.store_64(record + RemoteCall.fiber, self.current_fiber())
        thread = home & 255 if home != 0 else self.wait_for_worker(record)
        writer = self.begin_message(MessageKind.call, record, thread)
        self.set_in_message(writer, Message.place, home)
        self.set_in_message(writer, Message.function, trampoline)
        self.set_in_message(writer, Message.transfer, stream)
        self.set_in_message(writer, Message.first, size)
        Machine.call_function_3(stream, record, writer, Marshal.write_arguments)
        self.send_message(writer, thread, Hook.job)
        while Memory.load_i64(record) == 0:
            self.rt_fiber_suspend()

    # The calls get the workers in their order.
    wait_for_worker(record=int) -> int:
        thread = Machine.thread_block()
        self.add_to_queue(thread + ThreadBlock.first_job, record, RemoteCall.next)
        while Memory.load_i64(thread + ThreadBlock.first_job) != record or Workers.free_worker(0) == 0:
            self.rt_fiber_suspend()
        self.take_from_queue(thread + ThreadBlock.first_job, RemoteCall.next)
        return Workers.free_worker(0)

    wake_first_call():
        record = Memory.load_i64(Machine.thread_block() + ThreadBlock.first_job)
        if record != 0 and Workers.free_worker(0) != 0:
            self.wake_waiting(Memory.load_i64(record + RemoteCall.fiber))

    take_call(message=int):
        if Memory.load_i64(message + Message.place) != 0:
            self.queue_at_home(message)
        else:
            self.begin_call(message)

    begin_call(message=int):
        record = self.rt_memory_alloc(Memory.load_i64(message + Message.first))
        Memory.store_64(record, message)
        stream = Memory.load_i64(message + Message.transfer)
        Machine.call_function_3(stream, record, message + Message.reader, Marshal.read_arguments)
        self.make_ready(self.new_fiber(Memory.load_i64(message + Message.function), record))

    # A call that ran for its own thread needs no answer.
    rt_task_call_done(record=int):
        message = Memory.load_i64(record)
        if message == 0:
            return
        sender = Memory.load_i64(message + Message.sender)
        stream = Memory.load_i64(message + Message.transfer)
        home = Memory.load_i64(message + Message.place)
        writer = self.begin_message(MessageKind.call, Memory.load_i64(message + Message.ticket), sender)
        self.set_in_message(writer, Message.transfer, stream)
        Machine.call_function_3(stream, record, writer, Marshal.write_result)
        Machine.call_function_3(stream, record, 0, Marshal.free_arguments)
        self.send_message(writer, sender, Hook.answer)
        self.rt_memory_free(record)
        self.rt_memory_free(message)
        if home != 0:
            self.serve_home(self.find_home(home))

    take_call_result(message=int):
        record = Memory.load_i64(message + Message.ticket)
        stream = Memory.load_i64(message + Message.transfer)
        Machine.call_function_3(stream, record, message + Message.reader, Marshal.read_result)
        Memory.store_64(record, 1)
        self.wake_waiting(Memory.load_i64(record + RemoteCall.fiber))

# What the function that moves arguments and results is asked to do.
Marshal:
    write_arguments = 0
    read_arguments = 1
    write_result = 2
    read_result = 3
    free_arguments = 4

# Where a parallel object lives, with the calls that wait for their turn. Its number says which thread
# that is: a count, the thread that made the object, the thread that has it.
Home:
    next = 0
    number = 8
    busy = 16
    first = 24  # of a queue
    size = 40

    lists = 256

extend Runtime:
    # The workers take turns, the last one first: calls begin with the first one. Busy ones are left out
    # as long as others are free.
    rt_task_new_identifier(outside=bool) -> int:
        place = Machine.thread_block() + ThreadBlock.home_count
        count = Memory.load_i64(place) + 1
        Memory.store_64(place, count)
        own = Workers.thread()
        workers = Workers.worker_count()
        thread = own
        for turn in range(count - 1 + own, count - 1 + own + workers):
            thread = workers - turn % workers
            if Workers.free_worker(thread - 1) == thread:
                break
        return count << 16 | own << 8 | thread

    # The home finds out when the last reference ends, since calls and releases stand in one queue.
    rt_task_release_object(object=int, home=int):
        if home < 0:
            self.end_cell(object, home)
        elif object != 0:
            self.notify(home & 255, MessageKind.release, object, home)

    # The place that leads to the first home of a list.
    homes_like(number=int) -> int:
        place = Machine.thread_block() + ThreadBlock.homes
        if Memory.load_i64(place) == 0:
            table = self.rt_memory_alloc(Home.lists * 8)
            Memory.fill_memory(table, 0, Home.lists * 8)
            Memory.store_64(place, table)
        return Memory.load_i64(place) + (number >> 16 & Home.lists - 1) * 8

    find_home(number=int) -> int:
        home = Memory.load_i64(self.homes_like(number))
        while home != 0 and Memory.load_i64(home + Home.number) != number:
            home = Memory.load_i64(home)
        return home

    queue_at_home(message=int):
        number = Memory.load_i64(message + Message.place)
        home = self.find_home(number)
        if home == 0:
            list = self.homes_like(number)
            home = self.rt_memory_alloc(Home.size)
            self.clear_words(home, home + Home.size)
            Memory.store_64(home, Memory.load_i64(list))
            Memory.store_64(home + Home.number, number)
            Memory.store_64(list, home)
        self.add_to_queue(home + Home.first, message, Message.next)
        if Memory.load_i64(home + Home.busy) == 0:
            self.serve_home(home)

    # Begins the next call.
    serve_home(home=int):
        Memory.store_64(home + Home.busy, 1)
        message = self.take_from_queue(home + Home.first, Message.next)
        while message != 0:
            if Memory.load_i64(message + Message.kind) == MessageKind.call:
                self.begin_call(message)
                return
            object = Memory.load_i64(message + Message.ticket)
            is_last = Memory.load_i64(object) == 1
            self.rt_release(object)
            self.rt_memory_free(message)
            if is_last:
                self.remove_home(home)
                return
            message = self.take_from_queue(home + Home.first, Message.next)
        Memory.store_64(home + Home.busy, 0)

    remove_home(home=int):
        place = self.homes_like(Memory.load_i64(home + Home.number))
        while Memory.load_i64(place) != home:
            place = Memory.load_i64(place)
        Memory.store_64(place, Memory.load_i64(home))
        self.rt_memory_free(home)
