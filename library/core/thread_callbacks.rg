when comptime.extra_pass

# Callbacks that outside code makes on a thread of its own. They run where they were registered, while
# the other thread waits.

CallbackFrame:
    done = 0
    function = 8

extend Runtime:
    # A thread from outside has no memory of its own: what it gives back belongs to others.
    rt_callback_on_own_thread(entry=int) -> bool:
        thread = Machine.runtime_block()
        if Memory.load_i64(thread + ThreadBlock.temporary) != 0:
            Memory.store_64(thread + ThreadBlock.number, -1)
        return Memory.load_i64(entry + Callback.thread) == thread

    rt_callback_forward(entry=int, frame=int, function=int):
        Memory.store_64(frame, 0)
        Memory.store_64(frame + CallbackFrame.function, function)
        self.post(Memory.load_i64(entry + Callback.thread), frame, Message.call_back)
        while Atomic.compare_swap(frame, 1, 1) == 0:
            self.sleep_on(frame, 0, -1)

    # The frame is gone as soon as the other thread goes on.
    run_callback(frame=int):
        Machine.call_function_1(Memory.load_i64(frame + CallbackFrame.function), frame)
        Atomic.compare_swap(frame, 0, 1)
        self.wake_sleeper_on(frame)
