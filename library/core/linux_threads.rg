when comptime.extra_pass and (comptime.is_linux or comptime.is_android)

# A program without a C library starts a thread with the end of its stack and its block, which stands
# there. Where there is one, the threads are its own: functions of other libraries rely on that.
when comptime.is_linux:
    foreign ThreadStart("intrinsic"):
        bare_routine() -> int = "thread_start_routine"
        library_routine() -> int = "thread_trampoline"

    foreign ThreadLibrary("?libc.so.6"):
        start(thread=word, attributes=word, function=word, argument=word) -> i32 = "pthread_create"
        new_key(place=word, end=word) -> i32 = "pthread_key_create"
        set_value(key=u32, value=word) -> i32 = "pthread_setspecific"

    extend Runtime:
        has_c_library() -> bool:
            return Memory.load_i64(self.main_block() + ThreadBlock.foreign_threads) != 0

        own_stack_size() -> int:
            return 0 if self.has_c_library() else 0x100000

        # False when the system allows no further thread.
        start_thread(block=int) -> bool:
            if self.has_c_library():
                return ThreadLibrary.start(block + ThreadBlock.program_thread, 0, ThreadStart.library_routine(), block) == 0
            return Machine.call_function_2(ThreadStart.bare_routine(), block, block) > 0

        # The stacks of the C library have at least this size.
        enter_thread(block=int):
            if self.has_c_library():
                high = Machine.stack_pointer()
                self.use_stack(block, high - 0x100000, high, high)

        # On x64 the block stands where every thread finds its own.
        needs_thread_key() -> bool:
            return comptime.architecture == "arm64" and self.has_c_library()

        new_thread_key(place=int):
            ThreadLibrary.new_key(place, 0)

        set_thread_value(key=int, value=int):
            ThreadLibrary.set_value(u32(key), value)
else:
    foreign ThreadStart("intrinsic"):
        routine() -> int = "thread_trampoline"

    extend Runtime:
        start_thread(block=int) -> bool:
            return Bionic.start_thread(block + ThreadBlock.program_thread, 0, ThreadStart.routine(), block) == 0

        needs_thread_key() -> bool:
            return true

        new_thread_key(place=int):
            Bionic.new_key(place, 0)

        set_thread_value(key=int, value=int):
            Bionic.set_value(i32(key), value)

extend Runtime:
    prepare_sleep():
        pass

    # Sleeps while the lower half of the word has the value, at most for the time of a record. Here and
    # in what ends a sleep nothing takes memory: threads from outside, which have none, come here, too.
    sleep_on(place=int, value=int, time=int):
        Kernel.call_4(KernelCall.futex, place, Futex.sleep, value, time)

    wake_sleeper_on(place=int):
        Kernel.call_3(KernelCall.futex, place, Futex.wake, 1)

    # The alarm ends the wait of a thread that waits for sockets. It is a handle that can be read once
    # somebody has written a number to it.
    open_alarm(thread=int):
        if Memory.load_i64(thread + ThreadBlock.alarm) == 0:
            alarm = Kernel.call_2(KernelCall.make_event, 0, 0x80800)
            if alarm > 0:
                Memory.store_64(thread + ThreadBlock.alarm_number, 1)
                Memory.store_64(thread + ThreadBlock.alarm, alarm)

    ring_alarm(thread=int):
        Kernel.call_3(KernelCall.write, Memory.load_i64(thread + ThreadBlock.alarm), thread + ThreadBlock.alarm_number, 8)

    silence_alarm(alarm=int):
        number = self.rt_memory_alloc(8)
        Kernel.call_3(KernelCall.read, alarm, number, 8)
        self.rt_memory_free(number)

    processor_count() -> int:
        mask = self.rt_memory_alloc(128)
        Memory.fill_memory(mask, 0, 128)
        size = Kernel.call_3(KernelCall.processor_mask, 0, 128, mask)
        count = 0
        for i in range(max(size, 0)):
            byte = Memory.load_u8(mask + i)
            while byte != 0:
                count += byte & 1
                byte = byte >> 1
        self.rt_memory_free(mask)
        return max(count, 1)
