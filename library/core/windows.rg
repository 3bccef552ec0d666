when comptime.is_windows

# Windows: how a program starts and ends, its memory, output and clocks. Functions of the kernel
# library are imported by the program; those of other libraries are looked up at their first use.

foreign Kernel("kernel32", text="utf16"):
    command_line() -> string = "GetCommandLineW"
    exit(code=u32) = "ExitProcess"
    end_process(process=word, code=u32) -> i32 = "TerminateProcess"
    last_error() -> u32 = "GetLastError"
    input_page() -> u32 = "GetConsoleCP"
    output_page() -> u32 = "GetConsoleOutputCP"
    set_input_page(number=u32) -> i32 = "SetConsoleCP"
    set_output_page(number=u32) -> i32 = "SetConsoleOutputCP"
    standard_handle(number=i32) -> word = "GetStdHandle"
    file_type(handle=word) -> u32 = "GetFileType"
    write(handle=word, address=word, size=u32, written=word, overlapped=word) -> i32 = "WriteFile"
    system_time(result=word) = "GetSystemTimeAsFileTime"
    counter(result=word) -> i32 = "QueryPerformanceCounter"
    counter_frequency(result=word) -> i32 = "QueryPerformanceFrequency"
    new_timer(security=word, name=word, flags=u32, access=u32) -> word = "CreateWaitableTimerExW"
    set_timer(timer=word, time=word, period=i32, function=word, argument=word, wake=i32) -> i32 = "SetWaitableTimer"
    wait_for(handle=word, milliseconds=u32) -> u32 = "WaitForSingleObject"
    close(handle=word) -> i32 = "CloseHandle"
    set_handle_information(handle=word, mask=u32, flags=u32) -> i32 = "SetHandleInformation"
    sleep(milliseconds=u32) = "Sleep"
    allocate(address=word, size=word, kind=u32, protection=u32) -> word = "VirtualAlloc"
    free(address=word, size=word, kind=u32) -> i32 = "VirtualFree"
    stack_limits(low=word, high=word) = "GetCurrentThreadStackLimits"
    open_library(path=string) -> word = "LoadLibraryW"
    open_system_library(path=string, file=word, flags=u32) -> word = "LoadLibraryExW"
    find_function(library=word, name=word) -> word = "GetProcAddress"
    new_local(end=word) -> u32 = "FlsAlloc"
    set_local(number=u32, value=word) -> i32 = "FlsSetValue"
    find_module(flags=u32, address=word, result=word) -> i32 = "GetModuleHandleExW"

# Functions that are no imports.
foreign Platform("intrinsic"):
    call_0(function=int) -> int = "call_platform_0"
    call_1(function=int, a=int) -> int = "call_platform_1"
    call_2(function=int, a=int, b=int) -> int = "call_platform_2"
    call_3(function=int, a=int, b=int, c=int) -> int = "call_platform_3"
    call_4(function=int, a=int, b=int, c=int, d=int) -> int = "call_platform_4"
    call_5(function=int, a=int, b=int, c=int, d=int, e=int) -> int = "call_platform_5"

extend Runtime:
    set_stack_bounds(block=int, arguments=int):
        limits = block + ThreadBlock.spare_builder
        Kernel.stack_limits(limits, limits + 8)
        low = self.load_pointer(limits)
        high = self.load_pointer(limits + 8)
        Memory.store_64(limits, 0)
        Memory.store_64(limits + 8, 0)
        self.use_stack(block, low, high, Machine.stack_pointer())

    # Texts go to the console as UTF-8. It gets its own code pages back at the end.
    program_arguments(text_description=int, arguments=int) -> int:
        pages = self.main_block() + ThreadBlock.code_pages
        Memory.store_32(pages, int(Kernel.input_page()))
        Memory.store_32(pages + 4, int(Kernel.output_page()))
        Kernel.set_input_page(65001)
        Kernel.set_output_page(65001)
        list = self.new_list(text_description)
        reader = CommandLineReader()
        for letter in Kernel.command_line():
            reader.take(letter)
        reader.end_word()
        for i in range(1, length(reader.words)):
            address = Machine.text_address(reader.words[i])
            self.rt_retain(address)
            self.rt_list_push8(list, address)
        return list

    end_process(code=int):
        pages = self.main_block() + ThreadBlock.code_pages
        if Memory.load_i64(pages) != 0:
            Kernel.set_input_page(u32(Memory.load_u32(pages)))
            Kernel.set_output_page(u32(Memory.load_u32(pages + 4)))
        self.rt_turn_leave()  # libraries may call back when they end
        Kernel.exit(u32(code & 0xffffffff))

    # The system tells the thread that ends the process about the end of its own values.
    rt_watch_exit(function=int):
        Memory.store_64(Machine.thread_block() + ThreadBlock.exit_value, int(Kernel.new_local(function)) + 1)
        self.watch_exit_of_thread()

    watch_exit_of_thread():
        number = Memory.load_i64(self.main_block() + ThreadBlock.exit_value)
        if number != 0:
            Kernel.set_local(u32(number - 1), 1)

    allocate_pages(size=int) -> int:
        return Kernel.allocate(0, size, 0x3000, 4)

    resize_pages(start=int, size=int, new_size=int) -> int:
        return 0

    release_pages(start=int, size=int) -> bool:
        return Kernel.free(start, 0, 0x8000) != 0

    # The standard streams have the numbers 0 to 2 here.
    system_handle(handle=int) -> int:
        return Kernel.standard_handle(i32(-10 - handle)) if handle >= 0 and handle <= 2 else handle

    write_bytes(handle=int, address=int, length=int) -> bool:
        target = self.system_handle(handle)
        written = self.rt_memory_alloc(8)
        at = address
        end = address + length
        works = true
        while works and at < end:
            works = Kernel.write(target, at, u32(min(end - at, 0x100000)), written, 0) != 0 and Memory.load_u32(written) > 0
            at += Memory.load_u32(written)
        works = works or handle == 1 and self.is_output_unwanted()
        self.rt_memory_free(written)
        return works

    # Programs without a console are normal here, and nobody misses what they print.
    is_output_unwanted() -> bool:
        match int(Kernel.last_error()):
            case 6:
                return true
            case 109, 232, 233:
                self.end_without_reader()
        return false

    # For a thread that has no memory. The calls stay on its own stack.
    end_at_once(message=string):
        thread = Machine.thread_block()
        Memory.store_64(thread + ThreadBlock.segment, 0)
        size = u32(self.rt_string_byte_length(message))
        Kernel.write(self.system_handle(2), self.rt_string_data(message), size, thread + ThreadBlock.last_message, 0)
        Kernel.end_process(-1, 101)

    monotonic_time() -> int:
        place = self.rt_memory_alloc(16)
        Kernel.counter(place)
        Kernel.counter_frequency(place + 8)
        count = Memory.load_i64(place)
        frequency = Memory.load_i64(place + 8)
        self.rt_memory_free(place)
        return count / frequency * 1000000 + count % frequency * 1000000 / frequency

    # The system counts units of 100 nanoseconds since the year 1601.
    wall_time() -> float:
        place = self.rt_memory_alloc(8)
        Kernel.system_time(place)
        time = Memory.load_i64(place)
        self.rt_memory_free(place)
        return float(time - 116444736000000000) / 10000000.0

    # An exact timer, where the system has them.
    sleep_thread(microseconds=int):
        timer = Kernel.new_timer(0, 0, 2, 0x1f0003)
        if timer == 0:
            Kernel.sleep(u32((microseconds + 999) / 1000))
            return
        time = self.rt_memory_alloc(8)
        Memory.store_64(time, microseconds * -10)
        if Kernel.set_timer(timer, time, 0, 0, 0, 0) != 0:
            Kernel.wait_for(timer, 0xffffffff)
        self.rt_memory_free(time)
        Kernel.close(timer)

    # Times for waits are numbers here: microseconds and 1, or 0 for no end.
    time_record(microseconds=int) -> int:
        return max(microseconds + 1, 0)

    drop_time(time=int):
        pass

    milliseconds_of(time=int) -> int:
        return -1 if time == 0 else min((time + 998) / 1000, 0x7fffffff)

    flush_each_line() -> bool:
        return Kernel.file_type(self.system_handle(1)) == 2

    # 0 when the system lacks the function. A library of the same name beside the program is not meant.
    system_function(library=string, name=string) -> int:
        system_folder = u32(0x800)
        return Kernel.find_function(Kernel.open_system_library(library, 0, system_folder), self.rt_string_data(name))

    # The lower half of a result of 32 bits.
    short_result(result=int) -> int:
        return (result & 0xffffffff ^ 0x80000000) - 0x80000000

    open_library(path=string) -> int:
        return Kernel.open_library(path)

    # The file whose data the block belongs to.
    own_library_path() -> null(string):
        by_address = u32(6)  # and without a count of its users
        module = self.rt_memory_alloc(8)
        path = null(string)
        if Kernel.find_module(by_address, Machine.thread_block(), module) != 0:
            path = RuntimeServices.module_path(self.load_pointer(module))
        self.rt_memory_free(module)
        return path

    loader_fault() -> string:
        match int(Kernel.last_error()):
            case 126:
                return "it, or a library that it needs, is missing"
            case 193:
                return "it is not made for this processor"
            case _:
                return ""

    # On x86 the library may know the function under its decorated name only.
    rt_library_symbol(handle=int, declaration=int, function=int, decorated=int, optional=bool) -> int:
        if handle == 0:
            return 0
        address = Kernel.find_function(handle, function)
        if address == 0 and decorated != 0:
            address = Kernel.find_function(handle, decorated)
        return address
