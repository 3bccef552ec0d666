when comptime.extra_pass_web

# A channel stays in the memory where it was made. In every other thread that knows it stands one
# channel in its place, whose capacity is below 0: it asks the channel's thread to send or to receive,
# where a fiber does so in turn with all others.

StandIn:
    next = 40     # of all of this thread
    channel = 48  # address and thread of the channel: address << 8 | thread
    kept = 56     # a value that came after nobody waited for it any more, or 0
    asked = 64    # the question whether there is a value, while it has no answer

# What a task or a stand-in waits for.
ChannelQuestion:
    state = 0
    fiber = 8
    stand_in = 16  # 0 when it has ended
    result = 24    # where the value goes
    size = 32

    # Values of the state, which begins with 0.
    answered = 1
    received = 2

extend Runtime:
    is_stand_in(channel=int) -> bool:
        return Memory.load_i64(channel + ChannelObject.capacity) < 0

    # Who receives the word holds the channel once.
    rt_stream_write_channel(writer=int, channel=int):
        if channel == 0:
            self.rt_stream_write_word(writer, 0)
        elif self.is_stand_in(channel):
            word = Memory.load_i64(channel + StandIn.channel)
            receiver = Memory.load_i64(Machine.thread_block() + ThreadBlock.receiver)
            self.notify(word & 255, MessageKind.hold, word >> 8, 0)
            Memory.store_64(Machine.thread_block() + ThreadBlock.receiver, receiver)
            self.rt_stream_write_word(writer, word)
        else:
            self.rt_retain(channel)
            self.rt_stream_write_word(writer, channel << 8 | Workers.thread())

    rt_stream_read_channel(stream=int, element=int) -> int:
        word = self.rt_stream_read_word(stream)
        if word == 0 or word & 255 == Workers.thread():
            return word >> 8
        first = Machine.thread_block() + ThreadBlock.stand_ins
        known = Memory.load_i64(first)
        while known != 0:
            if Memory.load_i64(known + StandIn.channel) == word:
                self.rt_retain(known)
                self.notify(word & 255, MessageKind.release, word >> 8, 0)
                return known
            known = Memory.load_i64(known + StandIn.next)
        channel = self.rt_channel_new(element, 0)
        Memory.store_64(channel + ChannelObject.capacity, -1)
        Memory.store_64(channel + StandIn.channel, word)
        Memory.store_64(channel + StandIn.next, Memory.load_i64(first))
        Memory.store_64(first, channel)
        return channel

    # A value that nobody took goes back to the head of the channel.
    end_stand_in(channel=int):
        word = Memory.load_i64(channel + StandIn.channel)
        place = Machine.thread_block() + ThreadBlock.stand_ins
        while Memory.load_i64(place) != channel:
            place = Memory.load_i64(place) + StandIn.next
        Memory.store_64(place, Memory.load_i64(channel + StandIn.next))
        question = Memory.load_i64(channel + StandIn.asked)
        if question != 0:
            Memory.store_64(question + ChannelQuestion.stand_in, 0)
        kept = Memory.load_i64(channel + StandIn.kept)
        if kept != 0:
            self.send_back(word, Memory.load_i64(channel + ChannelObject.element), kept)
        self.notify(word & 255, MessageKind.release, word >> 8, 0)
        self.rt_object_free(channel)

    send_back(word=int, element=int, value=int):
        writer = self.begin_message(MessageKind.put_back, 0, word & 255)
        self.set_in_message(writer, Message.place, word >> 8)
        self.write_values(writer, element, value, 1)
        self.release_value(element, value)
        self.rt_memory_free(value)
        self.send_message(writer, word & 255, Hook.notice)

    new_question(channel=int, result=int) -> int:
        question = self.rt_memory_alloc(ChannelQuestion.size)
        Memory.store_64(question, 0)
        Memory.store_64(question + ChannelQuestion.fiber, self.current_fiber())
        Memory.store_64(question + ChannelQuestion.stand_in, channel)
        Memory.store_64(question + ChannelQuestion.result, result)
        return question

    # Waits for the answer also when the task must end: a value may be on its way, which then goes back.
    wait_for_answer(channel=int, question=int):
        self.rt_retain(channel)
        word = Memory.load_i64(channel + StandIn.channel)
        is_told = false
        while Memory.load_i64(question) == 0:
            self.rt_fiber_suspend()
            if self.rt_task_exiting() and Memory.load_i64(question) == 0 and not is_told:
                self.notify(word & 255, MessageKind.cancel, question, 0)
                is_told = true
        if Memory.load_i64(question) == ChannelQuestion.received and self.rt_task_exiting():
            size = self.channel_value_size(channel)
            value = self.rt_memory_alloc(size)
            Memory.copy_memory(value, Memory.load_i64(question + ChannelQuestion.result), size)
            Memory.fill_memory(Memory.load_i64(question + ChannelQuestion.result), 0, size)
            self.send_back(word, Memory.load_i64(channel + ChannelObject.element), value)
        self.rt_memory_free(question)
        self.rt_release(channel)

    send_from_afar(channel=int, value=int):
        element = Memory.load_i64(channel + ChannelObject.element)
        if not self.rt_task_exiting():
            word = Memory.load_i64(channel + StandIn.channel)
            question = self.new_question(channel, 0)
            writer = self.begin_message(MessageKind.send, question, word & 255)
            self.set_in_message(writer, Message.place, word >> 8)
            self.write_values(writer, element, value, 1)
            self.send_message(writer, word & 255, Hook.job)
            self.release_value(element, value)
            self.wait_for_answer(channel, question)
        else:
            self.release_value(element, value)

    receive_from_afar(channel=int, result=int):
        size = self.channel_value_size(channel)
        while Memory.load_i64(channel + StandIn.asked) != 0 and not self.rt_task_exiting():
            self.rt_task_yield()
        if not self.rt_task_exiting() and self.take_kept(channel, result):
            return
        Memory.fill_memory(result, 0, size)
        if not self.rt_task_exiting():
            word = Memory.load_i64(channel + StandIn.channel)
            question = self.new_question(channel, result)
            writer = self.begin_message(MessageKind.receive, question, word & 255)
            self.set_in_message(writer, Message.place, word >> 8)
            self.send_message(writer, word & 255, Hook.job)
            self.wait_for_answer(channel, question)

    take_kept(channel=int, result=int) -> bool:
        kept = Memory.load_i64(channel + StandIn.kept)
        if kept == 0:
            return false
        Memory.copy_memory(result, kept, self.channel_value_size(channel))
        Memory.store_64(channel + StandIn.kept, 0)
        self.rt_memory_free(kept)
        return true

    # Must not wait: asks, and finds the value when it is called again.
    look_from_afar(channel=int, result=int) -> bool:
        if self.take_kept(channel, result):
            return true
        if Memory.load_i64(channel + StandIn.asked) == 0:
            word = Memory.load_i64(channel + StandIn.channel)
            question = self.new_question(channel, 0)
            Memory.store_64(channel + StandIn.asked, question)
            writer = self.begin_message(MessageKind.look, question, word & 255)
            self.set_in_message(writer, Message.place, word >> 8)
            self.send_message(writer, word & 255, Hook.job)
        return false

    take_channel_answer(message=int):
        question = Memory.load_i64(message + Message.ticket)
        channel = Memory.load_i64(question + ChannelQuestion.stand_in)
        if channel != 0:
            Memory.store_64(channel + ChannelObject.count, Memory.load_i64(message + Message.end))
        if Memory.load_i64(message + Message.kind) == MessageKind.look:
            self.take_look(message, question, channel)
            return
        state = ChannelQuestion.answered
        if Memory.load_i64(message + Message.first) != 0:
            element = Memory.load_i64(channel + ChannelObject.element)
            self.read_values(message + Message.reader, element, Memory.load_i64(question + ChannelQuestion.result), 1)
            state = ChannelQuestion.received
        Memory.store_64(question, state)
        self.wake_waiting(Memory.load_i64(question + ChannelQuestion.fiber))

    take_look(message=int, question=int, channel=int):
        element = Memory.load_i64(message + Message.function)
        value = 0
        if Memory.load_i64(message + Message.first) != 0:
            value = self.rt_memory_alloc(Memory.load_i64(element + TypeDescription.size))
            self.read_values(message + Message.reader, element, value, 1)
        if channel != 0:
            Memory.store_64(channel + StandIn.asked, 0)
            Memory.store_64(channel + StandIn.kept, value)
        elif value != 0:
            self.send_back(Memory.load_i64(message + Message.place) << 8 | Memory.load_i64(message + Message.sender), element, value)
        self.rt_memory_free(question)

# In the thread of the channel. The message stays as the record of the job; its word `function` has the
# fiber that does it.
extend Runtime:
    start_channel_job(message=int):
        thread = Machine.thread_block()
        channel = Memory.load_i64(message + Message.place)
        self.rt_retain(channel)
        if Memory.load_i64(message + Message.kind) == MessageKind.look:
            self.answer_look(message, channel)
            return
        Memory.store_64(message, Memory.load_i64(thread + ThreadBlock.channel_jobs))
        Memory.store_64(thread + ThreadBlock.channel_jobs, message)
        fiber = self.new_fiber(ChannelJob.function, message)
        Memory.store_64(message + Message.function, fiber)
        self.make_ready(fiber)

    answer_look(message=int, channel=int):
        element = Memory.load_i64(channel + ChannelObject.element)
        value = self.rt_memory_alloc(self.channel_value_size(channel))
        found = self.rt_channel_try_receive(channel, value)
        writer = self.begin_answer(message, channel)
        self.set_in_message(writer, Message.function, element)
        self.set_in_message(writer, Message.place, channel)
        if found:
            self.add_answer(writer, element, value)
        self.rt_memory_free(value)
        self.finish_channel_job(message, channel, writer)

    add_answer(writer=int, element=int, value=int):
        self.set_in_message(writer, Message.first, 1)
        self.write_values(writer, element, value, 1)
        self.release_value(element, value)

    begin_answer(message=int, channel=int) -> int:
        kind = Memory.load_i64(message + Message.kind)
        writer = self.begin_message(kind, Memory.load_i64(message + Message.ticket), Memory.load_i64(message + Message.sender))
        self.set_in_message(writer, Message.end, Memory.load_i64(channel + ChannelObject.count))
        return writer

    finish_channel_job(message=int, channel=int, writer=int):
        self.send_message(writer, Memory.load_i64(message + Message.sender), Hook.answer)
        self.rt_memory_free(message)
        self.rt_release(channel)

    # What the fiber of a job runs.
    do_channel_job(message=int):
        kind = Memory.load_i64(message + Message.kind)
        channel = Memory.load_i64(message + Message.place)
        element = Memory.load_i64(channel + ChannelObject.element)
        value = self.rt_memory_alloc(self.channel_value_size(channel))
        if kind == MessageKind.receive:
            self.rt_channel_receive(channel, value, 0)
        else:
            self.read_values(message + Message.reader, element, value, 1)
            self.rt_channel_send(channel, value, 0)
        self.forget_channel_job(message)
        writer = self.begin_answer(message, channel)
        if kind == MessageKind.receive and not self.rt_task_exiting():
            self.add_answer(writer, element, value)
        self.finish_channel_job(message, channel, writer)
        self.rt_memory_free(value)

    take_back(message=int):
        channel = Memory.load_i64(message + Message.place)
        value = self.rt_memory_alloc(self.channel_value_size(channel))
        self.read_values(message + Message.reader, Memory.load_i64(channel + ChannelObject.element), value, 1)
        self.give_back(channel, value)
        self.rt_memory_free(value)

    forget_channel_job(message=int):
        place = Machine.thread_block() + ThreadBlock.channel_jobs
        while Memory.load_i64(place) != message:
            place = Memory.load_i64(place)
        Memory.store_64(place, Memory.load_i64(message))

    # The task that asked must end.
    cancel_channel_job(notice=int):
        job = Memory.load_i64(Machine.thread_block() + ThreadBlock.channel_jobs)
        while job != 0:
            is_same = Memory.load_i64(job + Message.ticket) == Memory.load_i64(notice + Message.ticket)
            if is_same and Memory.load_i64(job + Message.sender) == Memory.load_i64(notice + Message.sender):
                fiber = Memory.load_i64(job + Message.function)
                Memory.store_64(fiber + Fiber.exiting, 1)
                self.wake_waiting(fiber)
                return
            job = Memory.load_i64(job)

# The number that stands for `do_channel_job` where a fiber has its function.
ChannelJob:
    function = -1
