when comptime.is_macos

# macOS: how a program starts and ends, its memory, output and clocks, all through the system's C
# library. Functions with a variable list of arguments are not called: on some processors they take
# those in another way.

foreign System("/usr/lib/libSystem.B.dylib"):
    argument_count() -> word = "_NSGetArgc"
    arguments() -> word = "_NSGetArgv"
    exit(code=i32)
    exit_at_once(code=i32) = "_exit"
    error_place() -> word = "__error"
    map_memory(address=word, size=word, protection=i32, flags=i32, file=i32, offset=i64) -> word = "mmap"
    unmap_memory(address=word, size=word) -> i32 = "munmap"
    open(path=word, flags=i32) -> i32
    close(file=i32) -> i32
    write(file=i32, address=word, size=word) -> word
    is_terminal(file=i32) -> i32 = "isatty"
    clock(number=i32, result=word) -> i32 = "clock_gettime"
    sleep(time=word, rest=word) -> i32 = "nanosleep"
    this_thread() -> word = "pthread_self"
    stack_end(thread=word) -> word = "pthread_get_stackaddr_np"
    stack_size(thread=word) -> word = "pthread_get_stacksize_np"
    open_library(path=word, mode=i32) -> word = "dlopen"
    find_function(library=word, name=word) -> word = "dlsym"
    loader_fault() -> null(string) = "dlerror"
    at_exit(function=word, argument=word, library=word) -> i32 = "__cxa_atexit"

extend Runtime:
    set_stack_bounds(block=int, arguments=int):
        thread = System.this_thread()
        high = System.stack_end(thread)
        low = high - System.stack_size(thread)
        self.use_stack(block, low, high, Machine.stack_pointer())

    # The first file that the program opens would otherwise take the number of an output that is closed,
    # and get what is printed. Programs that this one starts have the same handles.
    fill_standard_handles():
        handle = i32(0)
        while handle >= 0 and handle < 3:
            handle = System.open(self.rt_string_data("/dev/null"), 0)
        System.close(handle)

    program_arguments(text_description=int, arguments=int) -> int:
        self.fill_standard_handles()
        list = self.new_list(text_description)
        words = Memory.load_i64(System.arguments())
        for i in range(1, Memory.load_i32(System.argument_count())):
            start = Memory.load_i64(words + i * 8)
            self.rt_list_push8(list, self.text_from_outside(start, self.c_length(start)))
        return list

    end_process(code=int):
        self.rt_turn_leave()  # what the C library does at the end may call back
        System.exit(i32(code))

    rt_watch_exit(function=int):
        System.at_exit(function, 0, 0)

    allocate_pages(size=int) -> int:
        address = System.map_memory(0, size, 3, 0x1002, -1, 0)
        return 0 if address == -1 else address

    resize_pages(start=int, size=int, new_size=int) -> int:
        return 0

    release_pages(start=int, size=int) -> bool:
        return System.unmap_memory(start, size) == 0

    error_number() -> int:
        return Memory.load_i32(System.error_place())

    write_bytes(handle=int, address=int, length=int) -> bool:
        at = address
        end = address + length
        while at < end:
            written = System.write(i32(handle), at, min(end - at, 0x40000000))
            if written > 0:
                at += written
            elif written == 0 or self.error_number() == 35:
                self.sleep_thread(1000)
            elif self.error_number() != 4:
                if handle == 1 and self.error_number() == 32:
                    self.end_without_reader()
                return false
        return true

    # For a thread that has no memory.
    end_at_once(message=string):
        System.write(2, self.rt_string_data(message), self.rt_string_byte_length(message))
        System.exit_at_once(101)

    monotonic_time() -> int:
        return self.read_clock(6)

    # Microseconds of a clock of the system.
    read_clock(number=int) -> int:
        time = self.rt_memory_alloc(16)
        System.clock(i32(number), time)
        result = Memory.load_i64(time) * 1000000 + Memory.load_i64(time + 8) / 1000
        self.rt_memory_free(time)
        return result

    sleep_thread(microseconds=int):
        time = self.time_record(microseconds)
        System.sleep(time, 0)
        self.rt_memory_free(time)

    flush_each_line() -> bool:
        return System.is_terminal(1) == 1

    open_library(path=string) -> int:
        return System.open_library(self.rt_string_data(path), 2)

    loader_fault() -> string:
        return System.loader_fault().or_default("")

    own_library_path() -> null(string):
        return null

    rt_library_symbol(handle=int, declaration=int, function=int, decorated=int, optional=bool) -> int:
        return 0 if handle == 0 else System.find_function(handle, function)
