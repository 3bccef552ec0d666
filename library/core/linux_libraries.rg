when comptime.is_linux and not comptime.virtual_machine

# Shared libraries, through the loader of the C library. Ordinary programs have neither: only one
# that names a library reaches this code.

foreign Loader("?libc.so.6"):
    open(path=word, mode=i32) -> word = "dlopen"
    find(library=word, name=word) -> word = "dlsym"
    fault() -> null(string) = "dlerror"
    describe(address=word, record=word) -> i32 = "dladdr"
    at_exit(function=word, argument=word, library=word) -> i32 = "__cxa_atexit"
    variable(name=word) -> word = "getenv"
    replace_program(path=word, arguments=word) -> i32 = "execv"
    error_place() -> word = "__errno_location"

extend Runtime:
    rt_watch_exit(function=int):
        Loader.at_exit(function, 0, 0)

    open_library(path=string) -> int:
        bind_now = 2
        return Loader.open(self.rt_string_data(path), i32(bind_now))

    loader_fault() -> string:
        return Loader.fault().or_default("")

    # The file whose data the block belongs to, by the name under which it was loaded.
    own_library_path() -> null(string):
        record = self.rt_memory_alloc(32)
        path = null(string)
        if Loader.describe(Machine.thread_block(), record) != 0:
            path = self.rt_string_from_c(self.load_pointer(record), true)
        self.rt_memory_free(record)
        return path

    outside_variable(name=string) -> int:
        return Loader.variable(self.rt_string_data(name))

    # Comes back only with the reason why the program could not be started.
    outside_replace_program(path=int, arguments=int) -> int:
        Loader.replace_program(path, arguments)
        return -Memory.load_u32(Loader.error_place())

    rt_library_symbol(handle=int, declaration=int, function=int, decorated=int, optional=bool) -> int:
        return 0 if handle == 0 else Loader.find(handle, function)
