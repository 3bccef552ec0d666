when comptime.is_unix and not comptime.virtual_machine

# Services that Linux and macOS share.

# What a path itself names, whether or not that leads to something else.
PathKind:
    directory = 0
    file = 1
    link = 2
    other = 3

# Sets of signals have a bit for each.
Signal:
    interrupt = 2
    quit = 4
    broken_pipe = 0x1000

extend RuntimeServices:
    # What the keyboard sends while another program runs is for that one, so it waits here. Gives what was
    # held before.
    hold_keyboard() -> int:
        return Runtime.hold_signals(Signal.interrupt | Signal.quit)

    # What a program holds that this thread starts. Only threads that are not the first hold these two.
    held_by_program(held=int) -> int:
        when comptime.extra_pass:
            if Machine.thread_block() != Runtime.main_block():
                return held & ~(Signal.interrupt | Signal.quit)
        return held

    # When it has ended the program, it now ends this one as well: else nobody could stop a loop that runs
    # one program after the other. A program that has dealt with it ends with another code.
    release_keyboard(held=int, code=int):
        if code >= 0 and code != 130 and code != 131:
            Runtime.drop_signals(Signal.interrupt & ~held)
            Runtime.drop_signals(Signal.quit & ~held)
        Runtime.set_held_signals(held)

    # From the kind and the rights of an entry as the system puts them together.
    kind_of_mode(mode=int) -> int:
        match mode & 0xf000:
            case 0x4000:
                return PathKind.directory
            case 0x8000:
                return PathKind.file
            case 0xa000:
                return PathKind.link
            case _:
                return PathKind.other

    has_entry(path=string) -> bool:
        return self.tree_kind(path) >= 0

    # A directory is copied with all that is in it, a link as a link. Whoever copies a directory can always
    # change it.
    copy_tree(path=string, target=string) -> int:
        result = Reason.other
        kind = self.tree_kind(path)
        match kind:
            case PathKind.directory:
                result = self.copy_directory(path, target)
            case PathKind.file:
                result = self.copy_file(path, target)
            case PathKind.link:
                return self.copy_link(path, target)
        if result == 0:
            self.copy_marks(path, target, 0x1c0 if kind == PathKind.directory else 0)
        return result if kind >= 0 else kind

    copy_directory(path=string, target=string) -> int:
        names = [string]
        result = self.directory_create_with(target, 0x1c0)
        if result == 0:
            result = self.read_names(path, names)
        for name in names:
            if result == 0:
                result = self.copy_tree(f"{path}/{name}", f"{target}/{name}")
        return result

    copy_file(path=string, target=string) -> int:
        source = self.file_open(path, 0)
        if source < 0:
            return source
        copy = self.file_create_with(target, 0x180)
        if copy < 0:
            self.file_close(source)
            return copy
        bytes = [u8]
        size = self.file_read(source, bytes, 0x10000)
        while size > 0:
            written = self.file_write(copy, bytes, 0, size)
            bytes.clear()
            size = self.file_read(source, bytes, 0x10000) if written >= 0 else written
        self.file_close(source)
        closed = self.file_close(copy)
        return size if size != 0 else closed

    delete_tree(path=string) -> int:
        return self.delete_part(path, path)

    # Links are deleted, never followed. What somebody else has deleted meanwhile is no failure. The system
    # knows no path of more than 4095 bytes, so what lies deep is first moved to the top.
    delete_part(path=string, top=string) -> int:
        kind = self.tree_kind(path)
        if kind != PathKind.directory:
            return self.file_delete(path) if kind > 0 else kind
        names = [string]
        result = self.read_names(path, names)
        for name in names:
            entry = f"{path}/{name}"
            if Runtime.rt_string_byte_length(entry) > 3000:
                near = f"{top}/{Runtime.monotonic_time()}"
                entry = near if self.rename_path(entry, near, false) == 0 else entry
            part = self.delete_part(entry, top)
            if part != 0 and part != Reason.missing:
                result = part
        return result if result != 0 else self.directory_remove(path)

    directory_list(path=string) -> null(string):
        names = [string]
        if not self.is_path(path) or self.read_names(path, names) != 0:
            return null
        list = ""
        for name in names:
            list += Runtime.clean_text(name)
            list += "/\0" if self.path_information(f"{path}/{name}", 0) == 2 else "\0"
        return list

    # The array that the system wants; the words live as long as the list.
    word_addresses(words=[string]) -> int:
        size = Runtime.pointer_size()
        array = Runtime.rt_memory_alloc((length(words) + 1) * size)
        for i, word in words.indexed():
            Runtime.store_pointer(array + i * size, Runtime.rt_string_data(word))
        Runtime.store_pointer(array + length(words) * size, 0)
        return array

    # What the system tells of an ended process: the exit code, or 128 and the number of the signal that
    # ended it.
    exit_code_of(status=int) -> int:
        return status >> 8 & 255 if status & 127 == 0 else 128 + (status & 127)

extend Runtime:
    wall_time() -> float:
        return float(self.read_clock(0)) / 1000000.0

    # Requests are the system's own records: socket, wanted events, events.
    set_request(requests=int, index=int, socket=int, writing=int):
        Memory.store_32(requests + index * 8, socket)
        Memory.store_32(requests + index * 8 + 4, 4 if writing != 0 else 1)

    request_is_ready(requests=int, index=int) -> bool:
        return Memory.load_u16(requests + index * 8 + 6) != 0

    # Seconds and nanoseconds, as the system wants them; 0 stands for a time without end.
    time_record(microseconds=int) -> int:
        if microseconds < 0:
            return 0
        time = self.rt_memory_alloc(16)
        Memory.store_64(time, microseconds / 1000000)
        Memory.store_64(time + 8, microseconds % 1000000 * 1000)
        return time

    drop_time(time=int):
        self.rt_memory_free(time)

    # A name as the system gives it, which need not be UTF-8.
    raw_text(start=int) -> string:
        return Machine.text_at(self.text_from_bytes(start, self.c_length(start)))

    clean_text(text=string) -> string:
        return Machine.text_at(self.text_from_outside(self.rt_string_data(text), self.rt_string_byte_length(text)))
