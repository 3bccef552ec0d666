when comptime.extra_pass and comptime.is_windows

foreign Threads("kernel32"):
    start(security=word, stack=word, function=word, argument=word, flags=u32, number=word) -> word = "CreateThread"
    processors(group=u32) -> u32 = "GetActiveProcessorCount"

foreign ThreadStart("intrinsic"):
    routine() -> int = "thread_trampoline"

extend Runtime:
    # False when the system allows no further thread.
    start_thread(block=int) -> bool:
        thread = Threads.start(0, 0, ThreadStart.routine(), block, 0, 0)
        return thread != 0 and Kernel.close(thread) != 0

    # The block stands where every thread finds its own.
    needs_thread_key() -> bool:
        return false

    new_thread_key(place=int):
        pass

    set_thread_value(key=int, value=int):
        pass

    # The system compares the word with a number in memory.
    prepare_sleep():
        first = self.main_block()
        for i in range(4):
            Memory.store_64(first + ThreadBlock.small_numbers + i * 8, i)
        functions = first + ThreadBlock.sleep_functions
        Memory.store_64(functions, self.system_function("kernelbase.dll", "WaitOnAddress"))
        Memory.store_64(functions + 8, self.system_function("kernelbase.dll", "WakeByAddressSingle"))

    # Sleeps while the lower half of the word has the value, a number below 4, at most for the given time.
    # Here and in what ends a sleep nothing takes memory: threads from outside, which have none, come
    # here, too.
    sleep_on(place=int, value=int, time=int):
        first = self.main_block()
        wait = Memory.load_i64(first + ThreadBlock.sleep_functions)
        expected = first + ThreadBlock.small_numbers + value * 8
        Platform.call_4(wait, place, expected, 4, self.milliseconds_of(time) & 0xffffffff)

    wake_sleeper_on(place=int):
        Platform.call_1(Memory.load_i64(self.main_block() + ThreadBlock.sleep_functions + 8), place)

    # The alarm ends the wait of a thread that waits for sockets: a socket that sends to itself.
    open_alarm(thread=int):
        if Memory.load_i64(thread + ThreadBlock.alarm) == 0:
            function = self.socket_function(SocketLibrary.socket)
            alarm = self.with_short_calls(Platform.call_3(function, 2, 2, 0)) if function != 0 else -1
            if alarm < 0:
                return
            size = self.rt_memory_alloc(8)
            Memory.store_64(size, 16)
            address = self.socket_address(0x7f000001, 0)
            Platform.call_3(self.socket_function(SocketLibrary.bind), alarm, address, 16)
            Platform.call_3(self.socket_function(SocketLibrary.own_address), alarm, address, size)
            Platform.call_3(self.socket_function(SocketLibrary.connect), alarm, address, 16)
            self.rt_memory_free(address)
            self.rt_memory_free(size)
            Memory.store_64(thread + ThreadBlock.alarm, alarm)

    ring_alarm(thread=int):
        self.send_bytes(Memory.load_i64(thread + ThreadBlock.alarm), thread, 1)

    silence_alarm(alarm=int):
        place = self.rt_memory_alloc(8)
        self.receive_bytes(alarm, place, 8)
        self.rt_memory_free(place)

    processor_count() -> int:
        return max(int(Threads.processors(0xffff)), 1)
