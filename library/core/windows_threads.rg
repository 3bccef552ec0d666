when comptime.extra_pass and comptime.is_windows

foreign Threads("kernel32"):
    start(security=word, stack=word, function=word, argument=word, flags=u32, number=word) -> word = "CreateThread"
    processors(group=u32) -> u32 = "GetActiveProcessorCount"

foreign ThreadStart("intrinsic"):
    routine() -> int = "thread_trampoline"

extend Runtime:
    start_thread(block=int):
        Kernel.close(Threads.start(0, 0, ThreadStart.routine(), block, 0, 0))

    # Sleeps while the lower half of the word has the value, at most so many microseconds.
    sleep_on(place=int, value=int, microseconds=int):
        wait = self.system_function("kernelbase.dll", "WaitOnAddress")
        expected = self.rt_memory_alloc(8)
        Memory.store_64(expected, value)
        milliseconds = 0xffffffff if microseconds < 0 else min((microseconds + 999) / 1000, 0x7fffffff)
        Platform.call_4(wait, place, expected, 4, milliseconds)
        self.rt_memory_free(expected)

    wake_sleeper_on(place=int):
        Platform.call_1(self.system_function("kernelbase.dll", "WakeByAddressSingle"), place)

    processor_count() -> int:
        return max(int(Threads.processors(0xffff)), 1)
