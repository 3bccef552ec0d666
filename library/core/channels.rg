# A channel is a ring of values, with queues of those who wait to send or to receive. Who waits
# leaves a note with the address of its value; whoever serves it copies the value and wakes it. The
# notes of a queue form a ring, in which the channel knows the last.

ChannelNote:
    next = 0
    fiber = 8
    value = 16
    served = 24
    taken = 32
    size = 56

extend Runtime:
    rt_channel_new(element=int, capacity=int) -> int:
        channel = self.take_block(ChannelObject.size)
        self.clear_words(channel, channel + ChannelObject.size)
        Memory.store_64(channel, 1)
        Memory.store_64(channel + Object.description, Machine.static_name_address(BuiltinObject.channel))
        Memory.store_64(channel + ChannelObject.element, element)
        if capacity > 0:
            size = Memory.load_i64(element + TypeDescription.size)
            if capacity > 0x1000000000 or capacity * size > 0x3000000000:
                self.fail_without_memory()
            Memory.store_64(channel + ChannelObject.capacity, capacity)
            Memory.store_64(channel + ChannelObject.buffer, self.rt_memory_alloc(capacity * size))
        return channel

    # For a channel that goes to another thread. `separate` makes a value independent of all others; it
    # is called for what waits in the channel already, and from now on before a value is sent.
    rt_channel_share(channel=int, separate=int):
        when comptime.extra_pass_web:
            if channel != 0 and self.is_stand_in(channel):
                return
        if channel == 0 or not self.claim_word(channel + ChannelObject.separate, separate):
            return
        for i in range(Memory.load_i64(channel + ChannelObject.count)):
            Machine.call_function_1(separate, self.ring_value(channel, i))
        last = Memory.load_i64(channel + ChannelObject.senders)
        if last != 0:
            note = Memory.load_i64(last)
            while note != last:
                Machine.call_function_1(separate, Memory.load_i64(note + ChannelNote.value))
                note = Memory.load_i64(note)
            Machine.call_function_1(separate, Memory.load_i64(last + ChannelNote.value))

    rt_channel_destroy(channel=int):
        when comptime.extra_pass_web:
            if self.is_stand_in(channel):
                self.end_stand_in(channel)
                return
        element = Memory.load_i64(channel + ChannelObject.element)
        value = self.rt_memory_alloc(Memory.load_i64(element + TypeDescription.size))
        while self.rt_channel_try_receive(channel, value):
            self.release_value(element, value)
        self.rt_memory_free(value)
        self.rt_memory_free(Memory.load_i64(channel + ChannelObject.buffer))
        self.rt_object_free(channel)

    # Address of the ring's value behind the given number of others.
    ring_value(channel=int, index=int) -> int:
        place = Memory.load_i64(channel + ChannelObject.first) + index
        capacity = Memory.load_i64(channel + ChannelObject.capacity)
        if place >= capacity:
            place -= capacity
        return Memory.load_i64(channel + ChannelObject.buffer) + place * self.channel_value_size(channel)

    channel_value_size(channel=int) -> int:
        return Memory.load_i64(Memory.load_i64(channel + ChannelObject.element) + TypeDescription.size)

    rt_channel_send(channel=int, value=int, location=int):
        when comptime.extra_pass_web:
            if self.is_stand_in(channel):
                self.send_from_afar(channel, value)
                return
        element = Memory.load_i64(channel + ChannelObject.element)
        if self.rt_task_exiting():
            self.release_value(element, value)
            return
        separate = Memory.load_i64(channel + ChannelObject.separate)
        if separate != 0:
            Machine.call_function_1(separate, value)
        queue = channel + ChannelObject.senders
        note = 0
        self.lock(self.main_block() + ThreadBlock.channel_lock)
        if not self.hand_over(channel, value):
            note = self.join_queue(queue, value)
        self.unlock(self.main_block() + ThreadBlock.channel_lock)
        if note != 0 and not self.wait_in_queue(channel, queue, note):
            self.release_value(element, value)

    # False when nobody waits for the value and the ring is full.
    hand_over(channel=int, value=int) -> bool:
        size = self.channel_value_size(channel)
        count = Memory.load_i64(channel + ChannelObject.count)
        if Memory.load_i64(channel + ChannelObject.receivers) != 0:
            self.serve(channel + ChannelObject.receivers, value, size, true)
        elif count < Memory.load_i64(channel + ChannelObject.capacity):
            Memory.copy_memory(self.ring_value(channel, count), value, size)
            Memory.store_64(channel + ChannelObject.count, count + 1)
        else:
            return false
        return true

    rt_channel_try_receive(channel=int, result=int) -> bool:
        when comptime.extra_pass_web:
            if self.is_stand_in(channel):
                return self.look_from_afar(channel, result)
        self.lock(self.main_block() + ThreadBlock.channel_lock)
        received = self.take_over(channel, result)
        self.unlock(self.main_block() + ThreadBlock.channel_lock)
        return received

    # False when there is no value. A value that leaves the ring makes room for that of a sender.
    take_over(channel=int, result=int) -> bool:
        size = self.channel_value_size(channel)
        count = Memory.load_i64(channel + ChannelObject.count)
        senders = channel + ChannelObject.senders
        if count == 0:
            if Memory.load_i64(senders) == 0:
                return false
            self.count_returned(channel, -1)
            self.serve(senders, result, size, false)
            return true
        self.count_returned(channel, -1)
        Memory.copy_memory(result, self.ring_value(channel, 0), size)
        first = Memory.load_i64(channel + ChannelObject.first) + 1
        if first == Memory.load_i64(channel + ChannelObject.capacity):
            first = 0
        Memory.store_64(channel + ChannelObject.first, first)
        if Memory.load_i64(senders) != 0:
            self.serve(senders, self.ring_value(channel, count - 1), size, false)
        else:
            Memory.store_64(channel + ChannelObject.count, count - 1)
        return true

    rt_channel_receive(channel=int, result=int, location=int):
        when comptime.extra_pass_web:
            if self.is_stand_in(channel):
                self.receive_from_afar(channel, result)
                return
        if self.expects_returns():
            self.rt_retain(channel)
            self.rt_task_yield()
            self.receive_value(channel, result)
            self.rt_release(channel)
        else:
            self.receive_value(channel, result)

    receive_value(channel=int, result=int):
        received = false
        size = self.channel_value_size(channel)  # the channel may be gone when the wait is over
        if not self.rt_task_exiting():
            queue = channel + ChannelObject.receivers
            note = 0
            self.lock(self.main_block() + ThreadBlock.channel_lock)
            received = self.take_over(channel, result)
            if not received:
                note = self.join_queue(queue, result)
            self.unlock(self.main_block() + ThreadBlock.channel_lock)
            received = received or self.wait_in_queue(channel, queue, note)
        if not received:
            Memory.fill_memory(result, 0, size)

    # Tasks that end may still hold a value, which comes before all others. True once when there are any.
    expects_returns() -> bool:
        place = Machine.thread_block() + ThreadBlock.woken_to_end
        if Memory.load_i64(place) == 0 or self.rt_task_exiting():
            return false
        Memory.store_64(place, 0)
        return true

    # A value for a task that must end goes to the next one who waits, else back to the head of the
    # channel, behind those that came back before.
    give_back(channel=int, value=int):
        size = self.channel_value_size(channel)
        self.lock(self.main_block() + ThreadBlock.channel_lock)
        if Memory.load_i64(channel + ChannelObject.receivers) != 0:
            self.serve(channel + ChannelObject.receivers, value, size, true)
        else:
            self.make_room_in_front(channel, value, size)
            returned = Memory.load_i64(channel + ChannelObject.returned)
            for i in range(returned):
                Memory.copy_memory(self.waiting_value(channel, i), self.waiting_value(channel, i + 1), size)
            Memory.copy_memory(self.waiting_value(channel, returned), value, size)
            self.count_returned(channel, 1)
        self.unlock(self.main_block() + ThreadBlock.channel_lock)

    count_returned(channel=int, change=int):
        place = channel + ChannelObject.returned
        Memory.store_64(place, max(Memory.load_i64(place) + change, 0))

    # Address of the value behind the given number of others, in the ring or with a sender.
    waiting_value(channel=int, index=int) -> int:
        count = Memory.load_i64(channel + ChannelObject.count)
        if index < count:
            return self.ring_value(channel, index)
        note = Memory.load_i64(Memory.load_i64(channel + ChannelObject.senders))
        for _ in range(index - count):
            note = Memory.load_i64(note)
        return Memory.load_i64(note + ChannelNote.value)

    # A full ring gives up its last value, which then waits in front of those of the senders, in a note
    # without a task.
    make_room_in_front(channel=int, value=int, size=int):
        senders = channel + ChannelObject.senders
        capacity = Memory.load_i64(channel + ChannelObject.capacity)
        count = Memory.load_i64(channel + ChannelObject.count)
        if capacity == 0:
            self.leave_in_front(senders, value, size)
            return
        if count == capacity:
            count -= 1
            self.leave_in_front(senders, self.ring_value(channel, count), size)
        first = Memory.load_i64(channel + ChannelObject.first)
        Memory.store_64(channel + ChannelObject.first, first - 1 if first > 0 else capacity - 1)
        Memory.store_64(channel + ChannelObject.count, count + 1)

    leave_in_front(queue=int, value=int, size=int):
        note = self.rt_memory_alloc(ChannelNote.size + size)
        last = Memory.load_i64(queue)
        Memory.store_64(note, Memory.load_i64(last) if last != 0 else note)
        Memory.store_64(last if last != 0 else queue, note)
        Memory.store_64(note + ChannelNote.fiber, 0)
        Memory.store_64(note + ChannelNote.value, note + ChannelNote.size)
        Memory.copy_memory(note + ChannelNote.size, value, size)

    # Hands a value to the first in the queue, or takes its value.
    serve(queue=int, value=int, size=int, give=bool):
        last = Memory.load_i64(queue)
        note = Memory.load_i64(last)
        place = Memory.load_i64(note + ChannelNote.value)
        if give:
            Memory.copy_memory(place, value, size)
        else:
            Memory.copy_memory(value, place, size)
        self.remove_note(queue, last, note)
        if Memory.load_i64(note + ChannelNote.fiber) == 0:
            self.rt_memory_free(note)
        else:
            Memory.store_64(note + ChannelNote.taken, 1)
            self.tell_served(note)

    # Leaves a note at the end of the queue.
    join_queue(queue=int, value=int) -> int:
        note = self.rt_memory_alloc(ChannelNote.size)
        self.clear_words(note, note + ChannelNote.size)
        Memory.store_64(note + ChannelNote.fiber, self.current_fiber())
        Memory.store_64(note + ChannelNote.value, value)
        last = Memory.load_i64(queue)
        Memory.store_64(note, Memory.load_i64(last) if last != 0 else note)
        if last != 0:
            Memory.store_64(last, note)
        Memory.store_64(queue, note)
        return note

    # False when the task must end before anybody took the note, or before it could receive. A note that
    # was taken is waited for in any case: its value is on the way.
    wait_in_queue(channel=int, queue=int, note=int) -> bool:
        self.rt_retain(channel)
        self.wait_for_service(note)
        if Memory.load_i64(note + ChannelNote.served) == 0:
            self.lock(self.main_block() + ThreadBlock.channel_lock)
            if Memory.load_i64(note + ChannelNote.taken) == 0:
                self.leave_queue(queue, note)
            self.unlock(self.main_block() + ThreadBlock.channel_lock)
        served = Memory.load_i64(note + ChannelNote.taken) == 1
        while served and Memory.load_i64(note + ChannelNote.served) == 0:
            self.rt_fiber_suspend()
        if served and queue == channel + ChannelObject.receivers and self.rt_task_exiting():
            self.give_back(channel, Memory.load_i64(note + ChannelNote.value))
            served = false
        self.rt_memory_free(note)
        self.rt_release(channel)
        return served

    leave_queue(queue=int, note=int):
        before = note
        while Memory.load_i64(before) != note:
            before = Memory.load_i64(before)
        self.remove_note(queue, before, note)

    # `before` stands before the note in the ring.
    remove_note(queue=int, before=int, note=int):
        Memory.store_64(before, Memory.load_i64(note))
        if Memory.load_i64(queue) == note:
            Memory.store_64(queue, 0 if before == note else before)
