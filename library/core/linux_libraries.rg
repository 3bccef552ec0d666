when comptime.is_linux and not comptime.virtual_machine

# Shared libraries, through the loader of the C library. Ordinary programs have neither: only one
# that names a library reaches this code.

foreign Loader("?libc.so.6"):
    open(path=word, mode=i32) -> word = "dlopen"
    find(library=word, name=word) -> word = "dlsym"

extend Runtime:
    rt_library_open(declaration=int, library=int, file=int, optional=bool) -> int:
        return self.open_library(library if file == 0 else file)

    open_library(path=int) -> int:
        bind_now = 2
        return Loader.open(path, i32(bind_now))

    outside_environment() -> int:
        return self.load_pointer(Loader.find(0, self.rt_string_data("environ")))

    rt_library_symbol(handle=int, declaration=int, function=int, decorated=int, optional=bool) -> int:
        return 0 if handle == 0 else Loader.find(handle, function)
