when comptime.extra_pass and comptime.is_macos

foreign Threads("/usr/lib/libSystem.B.dylib"):
    start(thread=word, attributes=word, function=word, argument=word) -> i32 = "pthread_create"
    new_key(place=word, end=word) -> i32 = "pthread_key_create"
    set_value(key=word, value=word) -> i32 = "pthread_setspecific"
    new_lock(place=word, attributes=word) -> i32 = "pthread_mutex_init"
    lock(place=word) -> i32 = "pthread_mutex_lock"
    unlock(place=word) -> i32 = "pthread_mutex_unlock"
    new_signal(place=word, attributes=word) -> i32 = "pthread_cond_init"
    wait(signal=word, lock=word) -> i32 = "pthread_cond_wait"
    wait_for(signal=word, lock=word, time=word) -> i32 = "pthread_cond_timedwait_relative_np"
    wake_all(signal=word) -> i32 = "pthread_cond_broadcast"
    system_number(name=i32) -> word = "sysconf"
    new_pair(family=i32, kind=i32, protocol=i32, sockets=word) -> i32 = "socketpair"

foreign ThreadStart("intrinsic"):
    routine() -> int = "thread_trampoline"

# One signal for all threads: who wakes looks whether it was meant.
ThreadSignal:
    lock = 0
    signal = 64
    size = 128

extend Runtime:
    # False when the system allows no further thread.
    start_thread(block=int) -> bool:
        return Threads.start(block + ThreadBlock.program_thread, 0, ThreadStart.routine(), block) == 0

    needs_thread_key() -> bool:
        return true

    new_thread_key(place=int):
        Threads.new_key(place, 0)

    set_thread_value(key=int, value=int):
        Threads.set_value(key, value)

    prepare_sleep():
        made = self.rt_memory_alloc(ThreadSignal.size)
        Memory.fill_memory(made, 0, ThreadSignal.size)
        Threads.new_lock(made, 0)
        Threads.new_signal(made + ThreadSignal.signal, 0)
        Memory.store_64(self.main_block() + ThreadBlock.thread_signal, made)

    thread_signal() -> int:
        return Memory.load_i64(self.main_block() + ThreadBlock.thread_signal)

    # Sleeps while the lower half of the word has the value, at most for the time of a record. Here and
    # in what ends a sleep nothing takes memory: threads from outside, which have none, come here, too.
    sleep_on(place=int, value=int, time=int):
        common = self.thread_signal()
        signal = common + ThreadSignal.signal
        Threads.lock(common)
        if Memory.load_u32(place) == value:
            if time == 0:
                Threads.wait(signal, common)
            else:
                Threads.wait_for(signal, common, time)
        Threads.unlock(common)

    wake_sleeper_on(place=int):
        common = self.thread_signal()
        Threads.lock(common)
        Threads.wake_all(common + ThreadSignal.signal)
        Threads.unlock(common)

    # The alarm ends the wait of a thread that waits for sockets: one of a pair, with the other one in
    # the upper half of the word.
    open_alarm(thread=int):
        if Memory.load_i64(thread + ThreadBlock.alarm) == 0:
            pair = self.rt_memory_alloc(8)
            if Threads.new_pair(1, 2, 0, pair) == 0:
                Memory.store_64(thread + ThreadBlock.alarm, Memory.load_i64(pair))
            self.rt_memory_free(pair)

    ring_alarm(thread=int):
        self.send_bytes(Memory.load_i64(thread + ThreadBlock.alarm) >> 32, thread, 1)

    silence_alarm(alarm=int):
        place = self.rt_memory_alloc(8)
        self.receive_bytes(alarm & 0xffffffff, place, 8)
        self.rt_memory_free(place)

    processor_count() -> int:
        return max(Threads.system_number(58), 1)
