# Tasks that wait for a socket. When no task can go on, the thread asks the system about all of them.
# Whose socket is ready stands in a second list until its turn comes: others may close the socket
# meanwhile, and the next one gets its number.

SocketNote:
    next = 0
    place = 8  # of the word that leads here
    fiber = 16
    socket = 24
    writing = 32
    is_closed = 40
    size = 48

# How long a task whose socket calls never have to wait may keep the others waiting, in microseconds, and
# for how many calls the clock is read once.
SocketTurn:
    length = 2000
    calls = 8
    is_over = -1  # in place of the calls: the next one begins with a wait
    longest_pause = 50000

extend Runtime:
    # After a call that has got something. A task that waited here could end with it, so the others run when the
    # next call begins. Who is slow between the calls has the clock read for each one.
    count_socket_call():
        place = Machine.thread_block() + ThreadBlock.socket_calls
        if self.is_turn_over():
            return
        calls = Memory.load_i64(place) + 1
        if calls >= SocketTurn.calls:
            now = self.monotonic_time()
            calls = 0
            if now - Memory.load_i64(Machine.thread_block() + ThreadBlock.socket_turn) >= SocketTurn.length:
                calls = SocketTurn.is_over
        Memory.store_64(place, calls)

    is_turn_over() -> bool:
        return Memory.load_i64(Machine.thread_block() + ThreadBlock.socket_calls) == SocketTurn.is_over

    begin_turn():
        thread = Machine.thread_block()
        Memory.store_64(thread + ThreadBlock.socket_calls, SocketTurn.calls - 1)
        Memory.store_64(thread + ThreadBlock.socket_turn, self.monotonic_time())
        self.let_others_run(true)

    # After a call that has sent something: those of several tasks keep their order.
    share_time():
        self.count_socket_call()
        if self.is_turn_over():
            self.begin_turn()

    # False when the task must end, which then leaves to others what has come, and when somebody closes
    # the socket.
    begin_socket_call(socket=int) -> bool:
        if not self.is_turn_over():
            return not self.rt_task_exiting()
        note = self.rt_socket_note(socket, false)
        self.join_sockets(Machine.thread_block() + ThreadBlock.ready_at_sockets, note)
        self.begin_turn()
        return self.end_socket_wait(note)

    # After a call that failed or found the end, and whose task may well call again at once: all others run
    # first. Their sockets are asked from the second such call in a row on, for closing one is no reason.
    share_time_at_end():
        thread = Machine.thread_block()
        goes_on = Memory.load_i64(thread + ThreadBlock.socket_calls) == SocketTurn.calls
        Memory.store_64(thread + ThreadBlock.socket_calls, SocketTurn.calls)
        if goes_on or Memory.load_i64(thread + ThreadBlock.ready_first) != 0:
            self.let_others_run(goes_on)

    # The reason for the program.
    socket_failure(state=int) -> int:
        self.share_time_at_end()
        match state:
            case SocketState.refused:
                return Reason.refused
            case SocketState.unreachable:
                return Reason.missing
            case SocketState.too_many:
                self.rt_sleep(0.01)  # for others to close some
                return Reason.too_many_files
            case _:
                return Reason.other

    # False in the same cases.
    wait_for_socket(socket=int, writing=bool) -> bool:
        if self.rt_task_exiting():
            return false
        thread = Machine.thread_block()
        note = self.rt_socket_note(socket, writing)
        when comptime.extra_pass:
            guest = self.rt_current_guest()
            if guest != 0:
                self.join_sockets(thread + ThreadBlock.ready_at_sockets, note)
                self.wait_for_socket_as_guest(guest, socket, writing)
                return self.end_socket_wait(note)
        self.join_sockets(thread + ThreadBlock.socket_waiters, note)
        self.rt_fiber_suspend()
        return self.end_socket_wait(note)

    rt_awaits_sockets() -> bool:
        return Memory.load_i64(Machine.thread_block() + ThreadBlock.socket_waiters) != 0

    rt_socket_note(socket=int, writing=bool) -> int:
        note = self.rt_memory_alloc(SocketNote.size)
        Memory.store_64(note + SocketNote.fiber, self.current_fiber())
        Memory.store_64(note + SocketNote.socket, socket)
        Memory.store_64(note + SocketNote.writing, 1 if writing else 0)
        Memory.store_64(note + SocketNote.is_closed, 0)
        return note

    end_socket_wait(note=int) -> bool:
        self.leave_sockets(note)
        is_closed = Memory.load_i64(note + SocketNote.is_closed) != 0
        self.rt_memory_free(note)
        return not is_closed and not self.rt_task_exiting()

    join_sockets(list=int, note=int):
        next = Memory.load_i64(list)
        Memory.store_64(note, next)
        Memory.store_64(note + SocketNote.place, list)
        if next != 0:
            Memory.store_64(next + SocketNote.place, note)
        Memory.store_64(list, note)

    leave_sockets(note=int):
        next = Memory.load_i64(note)
        place = Memory.load_i64(note + SocketNote.place)
        Memory.store_64(place, next)
        if next != 0:
            Memory.store_64(next + SocketNote.place, place)

    # For a socket that is about to be closed.
    end_waits_for(socket=int):
        thread = Machine.thread_block()
        note = Memory.load_i64(thread + ThreadBlock.socket_waiters)
        while note != 0:
            next = Memory.load_i64(note)
            if Memory.load_i64(note + SocketNote.socket) == socket:
                self.wake_at_socket(thread, note)
            note = next
        note = Memory.load_i64(thread + ThreadBlock.ready_at_sockets)
        while note != 0:
            if Memory.load_i64(note + SocketNote.socket) == socket:
                Memory.store_64(note + SocketNote.is_closed, 1)
            note = Memory.load_i64(note)
        self.end_writers(socket)

    wake_at_socket(thread=int, note=int):
        self.leave_sockets(note)
        self.join_sockets(thread + ThreadBlock.ready_at_sockets, note)
        self.wake_waiting(Memory.load_i64(note + SocketNote.fiber))

    # For tasks that can go on. Asking about thousands of sockets takes long, so only a tenth of the time goes
    # there, but nobody waits for an answer longer than the longest pause.
    look_at_sockets():
        next = Machine.thread_block() + ThreadBlock.next_socket_look
        start = self.monotonic_time()
        if start >= Memory.load_i64(next):
            self.wait_for_sockets(0)
            end = self.monotonic_time()
            Memory.store_64(next, end + min((end - start) * 9, SocketTurn.longest_pause))

    # Waits at most so many microseconds, or without end when the number is negative. Other threads
    # end the wait with the alarm.
    wait_for_sockets(microseconds=int):
        thread = Machine.thread_block()
        alarm = Memory.load_i64(thread + ThreadBlock.alarm)
        count = self.count_socket_notes(thread)
        requests = self.rt_memory_alloc((count + 1) * 16)
        note = Memory.load_i64(thread + ThreadBlock.socket_waiters)
        for i in range(count):
            writing = Memory.load_i64(note + SocketNote.writing)
            self.set_request(requests, i, Memory.load_i64(note + SocketNote.socket), writing)
            note = Memory.load_i64(note)
        if alarm != 0:
            self.set_request(requests, count, alarm, 0)
        time = self.time_record(microseconds)
        guests = self.guest_count()
        way = self.rt_turn_leave()
        self.poll_requests(requests, count + (1 if alarm != 0 else 0), time)
        self.rt_turn_return(way)
        self.drop_time(time)
        # A guest may have changed the notes. What is ready stays so until the next look.
        if guests == self.guest_count():
            self.wake_socket_waiters(thread, requests, count)
        if alarm != 0 and self.request_is_ready(requests, count):
            self.silence_alarm(alarm)
        self.rt_memory_free(requests)

    count_socket_notes(thread=int) -> int:
        count = 0
        note = Memory.load_i64(thread + ThreadBlock.socket_waiters)
        while note != 0:
            count += 1
            note = Memory.load_i64(note)
        return count

    wake_socket_waiters(thread=int, requests=int, count=int):
        note = Memory.load_i64(thread + ThreadBlock.socket_waiters)
        for i in range(count):
            next = Memory.load_i64(note)
            if self.request_is_ready(requests, i):
                self.wake_at_socket(thread, note)
            note = next

# What one call sends stays together. When not all of it goes out at once, the call becomes a writer; those
# that come meanwhile stand behind it. Fiber and `served` stand where a `ChannelNote` has them.
SocketWriter:
    next = 0
    fiber = 8
    socket = 16  # -1 when it is closed
    served = 24
    size = 32

    lists = 64

extend Runtime:
    # The place that leads to the first writer of a list, which the socket shares with others.
    writers_at(socket=int) -> int:
        place = Machine.thread_block() + ThreadBlock.socket_writers
        if Memory.load_i64(place) == 0:
            table = self.rt_memory_alloc(SocketWriter.lists * 8)
            Memory.fill_memory(table, 0, SocketWriter.lists * 8)
            Memory.store_64(place, table)
        return Memory.load_i64(place) + (self.mix(socket) & (SocketWriter.lists - 1) * 8)

    # Whose turn it is, or 0.
    first_writer(socket=int) -> int:
        writer = Memory.load_i64(self.writers_at(socket))
        while writer != 0 and Memory.load_i64(writer + SocketWriter.socket) != socket:
            writer = Memory.load_i64(writer)
        return writer

    join_writers(socket=int) -> int:
        writer = self.rt_memory_alloc(SocketWriter.size)
        Memory.store_64(writer, 0)
        Memory.store_64(writer + SocketWriter.fiber, self.current_fiber())
        Memory.store_64(writer + SocketWriter.socket, socket)
        Memory.store_64(writer + SocketWriter.served, 0)
        place = self.writers_at(socket)
        while Memory.load_i64(place) != 0:
            place = Memory.load_i64(place)
        Memory.store_64(place, writer)
        return writer

    # Waits until it is the writer's turn. False, and the writer is gone, when the task must end before or the
    # socket is closed.
    wait_for_writers(writer=int) -> bool:
        if not self.rt_task_exiting():
            self.wait_for_service(writer)
        if self.rt_task_exiting() or Memory.load_i64(writer + SocketWriter.socket) < 0:
            self.leave_writers(writer)
            return false
        return true

    # The next one for the same socket goes on.
    leave_writers(writer=int):
        socket = Memory.load_i64(writer + SocketWriter.socket)
        if socket >= 0:
            was_first = self.first_writer(socket) == writer
            self.unlink_writer(writer)
            next = self.first_writer(socket)
            if was_first and next != 0:
                self.tell_served(next)
        self.rt_memory_free(writer)

    unlink_writer(writer=int):
        place = self.writers_at(Memory.load_i64(writer + SocketWriter.socket))
        while Memory.load_i64(place) != writer:
            place = Memory.load_i64(place)
        Memory.store_64(place, Memory.load_i64(writer))

    # The socket is about to be closed.
    end_writers(socket=int):
        writer = self.first_writer(socket)
        while writer != 0:
            self.unlink_writer(writer)
            Memory.store_64(writer + SocketWriter.socket, -1)
            self.tell_served(writer)
            writer = self.first_writer(socket)
