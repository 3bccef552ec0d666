when comptime.is_android

# Programs of an app. The system calls the registration function on a thread of its own, which makes a
# second one for the program.

foreign Bionic("libc.so"):
    start_thread(thread=word, attributes=word, start=word, argument=word) -> i32 = "pthread_create"
    new_key(place=word, end=word) -> i32 = "pthread_key_create"
    set_value(key=i32, value=word) -> i32 = "pthread_setspecific"
    exit(code=i32) = "exit"

foreign Linker("libdl.so"):
    open(path=word, mode=i32) -> word = "dlopen"
    find(library=word, name=word) -> word = "dlsym"

# What the system tells an activity, by number.
ActivityEvent:
    count = 16
    destroyed = 5

extend Runtime:
    # The program's thread has at least this much stack.
    set_stack_bounds(block=int, arguments=int):
        high = Machine.stack_pointer()
        self.use_stack(block, high - 0xe0000, high, high)

    program_arguments(text_description=int, arguments=int) -> int:
        return self.rt_list_new(text_description)

    end_process(code=int):
        Bionic.exit(i32(code))

    # The callbacks stand at the first word of the activity; `bridge` has ours, and behind them the
    # function that runs the program.
    rt_android_create(activity=int, state=int, size=int, bridge=int):
        callbacks = self.load_pointer(activity)
        for i in range(ActivityEvent.count):
            self.store_pointer(callbacks + i * self.pointer_size(), Memory.load_i64(bridge + i * 8))
        thread = Machine.runtime_block() + ThreadBlock.program_thread
        start = Memory.load_i64(bridge + ActivityEvent.count * 8)
        Bionic.start_thread(thread, 0, start, 0)

    rt_android_load():
        Memory.store_64(Machine.runtime_block() + ThreadBlock.foreign_threads, 1)

    # Without its activity the program has nobody to show anything to.
    rt_android_event(event=int, first=int, second=int) -> int:
        if event == ActivityEvent.destroyed:
            Bionic.exit(0)
        return 0

    rt_library_open(declaration=int, library=int, file=int, optional=bool) -> int:
        bind_now = 2
        return Linker.open(library if file == 0 else file, i32(bind_now))

    # The handle for everything that is loaded depends on the size of addresses.
    outside_environment() -> int:
        everything = 0 if self.pointer_size() == 8 else 0xffffffff
        return self.load_pointer(Linker.find(everything, self.rt_string_data("environ")))

    rt_library_symbol(handle=int, declaration=int, function=int, decorated=int, optional=bool) -> int:
        return 0 if handle == 0 else Linker.find(handle, function)
