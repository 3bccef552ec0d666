when comptime.is_linux and not comptime.virtual_machine

# Shared libraries, through the loader of the C library. Ordinary programs have neither: only one
# that names a library reaches this code.

foreign Loader("?libc.so.6"):
    open(path=word, mode=i32) -> word = "dlopen"
    find(library=word, name=word) -> word = "dlsym"
    fault() -> null(string) = "dlerror"

extend Runtime:
    open_library(path=string) -> int:
        bind_now = 2
        return Loader.open(self.rt_string_data(path), i32(bind_now))

    loader_fault() -> string:
        return Loader.fault().or_default("")

    outside_environment() -> int:
        return self.load_pointer(Loader.find(0, self.rt_string_data("environ")))

    rt_library_symbol(handle=int, declaration=int, function=int, decorated=int, optional=bool) -> int:
        return 0 if handle == 0 else Loader.find(handle, function)
