when comptime.is_macos

# Files, directories and other programs of macOS.

foreign Files("/usr/lib/libSystem.B.dylib"):
    open(path=string, flags=i32) -> i32
    create(path=string, mode=u32) -> i32 = "creat"
    open_stream(path=string, mode=string) -> word = "fopen"
    stream_file(stream=word) -> i32 = "fileno"
    close_stream(stream=word) -> i32 = "fclose"
    copy_handle(file=i32) -> i32 = "dup"
    close(file=i32) -> i32
    read(file=i32, address=word, size=word) -> word
    seek(file=i32, distance=i64, origin=i32) -> i64 = "lseek"
    delete(path=string) -> i32 = "unlink"
    move(path=string, target=string) -> i32 = "rename"
    move_new(path=string, target=string, flags=u32) -> i32 = "renamex_np"
    read_link(path=string, buffer=word, size=word) -> word = "readlink"
    make_link(text=word, path=string) -> i32 = "symlink"
    create_directory(path=string, mode=u32) -> i32 = "mkdir"
    remove_directory(path=string) -> i32 = "rmdir"
    set_rights(path=string, rights=u32) -> i32 = "chmod"
    set_times(path=string, times=word) -> i32 = "utimes"
    close_directory(directory=word) -> i32 = "closedir"
    current_directory(buffer=word, size=word) -> word = "getcwd"
    program_path(buffer=word, size=word) -> i32 = "_NSGetExecutablePath"
    variable(name=string) -> null(string) = "getenv"
    random(address=word, size=word) = "arc4random_buf"
    environment() -> word = "_NSGetEnviron"
    start_program(process=word, program=string, actions=word, attributes=word, arguments=word, environment=word) -> i32 = "posix_spawnp"
    new_actions(place=word) -> i32 = "posix_spawn_file_actions_init"
    end_actions(place=word) -> i32 = "posix_spawn_file_actions_destroy"
    pass_on(actions=word, file=i32) -> i32 = "posix_spawn_file_actions_addinherit_np"
    new_attributes(place=word) -> i32 = "posix_spawnattr_init"
    end_attributes(place=word) -> i32 = "posix_spawnattr_destroy"
    set_flags(attributes=word, flags=i32) -> i32 = "posix_spawnattr_setflags"
    set_signal_mask(attributes=word, signals=word) -> i32 = "posix_spawnattr_setsigmask"
    wait_for(process=i32, status=word, options=i32) -> i32 = "waitpid"
    signal_action(number=i32, action=word, before=word) -> i32 = "sigaction"
    signal_mask(change=i32, signals=word, before=word) -> i32 = "pthread_sigmask"
    waiting_signals(signals=word) -> i32 = "sigpending"
    take_signal(signals=word, number=word) -> i32 = "sigwait"

# The names of these functions say which form of the records they fill in.
when comptime.architecture == "x64":
    foreign Records("/usr/lib/libSystem.B.dylib"):
        status(path=string, result=word) -> i32 = "stat$INODE64"
        link_status(path=string, result=word) -> i32 = "lstat$INODE64"
        open_directory(path=string) -> word = "opendir$INODE64"
        next_entry(directory=word) -> word = "readdir$INODE64"
else:
    foreign Records("/usr/lib/libSystem.B.dylib"):
        status(path=string, result=word) -> i32 = "stat"
        link_status(path=string, result=word) -> i32 = "lstat"
        open_directory(path=string) -> word = "opendir"
        next_entry(directory=word) -> word = "readdir"

extend Runtime:
    # While signals are held, those for this thread wait. Gives what was held before.
    hold_signals(signals=int) -> int:
        return self.change_signals(1, signals)

    set_held_signals(signals=int):
        self.change_signals(3, signals)

    change_signals(change=int, signals=int) -> int:
        sets = self.rt_memory_alloc(8)
        Memory.store_64(sets, signals)
        Files.signal_mask(i32(change), sets, sets + 4)
        before = Memory.load_u32(sets + 4)
        self.rt_memory_free(sets)
        return before

    # Takes one that waits.
    drop_signals(signals=int):
        set = self.rt_memory_alloc(8)
        Memory.store_64(set, 0)
        Files.waiting_signals(set)
        waiting = Memory.load_u32(set) & signals
        Memory.store_32(set, waiting)
        if waiting != 0:
            Files.take_signal(set, set + 4)
        self.rt_memory_free(set)

extend RuntimeServices:
    # Why the last call of the system failed.
    system_reason() -> int:
        return self.failure_reason(Runtime.error_number())

    failure_reason(error=int) -> int:
        match error:
            case 2, 20:
                return Reason.missing
            case 17, 21:
                return Reason.exists
            case 1, 13, 16, 26, 30:
                return Reason.refused
            case 66:
                return Reason.not_empty
            case 7, 22, 63, 92:
                return Reason.invalid_name
            case 27, 28, 69:
                return Reason.no_space
            case 23, 24:
                return Reason.too_many_files
            case 8, 85, 86:
                return Reason.no_program
            case _:
                return Reason.other

    result_code(result=i32) -> int:
        return int(result) if result >= 0 else self.system_reason()

    open_file(path=string, mode=int) -> int:
        if mode == 0:
            return self.result_code(Files.open(path, 0x1000000))
        handle = self.result_code(Files.create(path, 0x1b6)) if mode == 1 else self.open_as(path, "a")
        if handle >= 0:
            Runtime.control_handle(handle, 73, 1)  # a pipe that nobody reads any more ends no program
        return handle

    # A file opened as a stream of the C library would open it, which keeps what is there.
    open_as(path=string, mode=string) -> int:
        stream = Files.open_stream(path, mode)
        if stream == 0:
            return self.system_reason()
        result = self.result_code(Files.copy_handle(Files.stream_file(stream)))
        Files.close_stream(stream)
        return result

    file_close(handle=int) -> int:
        return self.result_code(Files.close(i32(handle)))

    read_bytes(handle=int, address=int, limit=int) -> int:
        count = min(limit, 0x40000000)
        size = Files.read(i32(handle), address, count)
        while size < 0 and (Runtime.error_number() == 4 or Runtime.error_number() == 35):
            # Another program that has the same handle may have told it not to wait.
            if Runtime.error_number() == 35:
                Runtime.sleep_thread(1000)
            size = Files.read(i32(handle), address, count)
        return size if size >= 0 else self.system_reason()

    # 0 when all was written, or why not.
    write_file(handle=int, address=int, size=int) -> int:
        return 0 if Runtime.write_bytes(handle, address, size) else self.system_reason()

    file_create(path=string) -> int:
        if not self.is_path(path):
            return Reason.invalid_name
        handle = self.open_as(path, "wx")
        return self.file_close(handle) if handle >= 0 else handle

    file_create_with(path=string, mode=int) -> int:
        return self.result_code(Files.create(path, u32(mode)))

    file_delete(path=string) -> int:
        return self.result_code(Files.delete(path)) if self.is_path(path) else Reason.invalid_name

    directory_create(path=string) -> int:
        return self.directory_create_with(path, 0x1ff) if self.is_path(path) else Reason.invalid_name

    directory_create_with(path=string, mode=int) -> int:
        return self.result_code(Files.create_directory(path, u32(mode)))

    # The same people may use the target, whose owner has these rights at least, and it was used and written
    # last when the other one was.
    copy_marks(path=string, target=string, least=0):
        status = Runtime.rt_memory_alloc(144)
        if Records.link_status(path, status) == 0:
            Files.set_rights(target, u32(Memory.load_u16(status + 4) & 0x1ff | least))
            for time in [status + 32, status + 48]:
                Memory.store_64(time + 8, Memory.load_i64(time + 8) / 1000)
            Files.set_times(target, status + 32)
        Runtime.rt_memory_free(status)

    directory_remove(path=string) -> int:
        return self.result_code(Files.remove_directory(path)) if self.is_path(path) else Reason.invalid_name

    rename_path(path=string, target=string, replace=bool) -> int:
        done = Files.move(path, target) if replace else Files.move_new(path, target, 4)
        return Reason.other_volume if done != 0 and Runtime.error_number() == 18 else self.result_code(done)

    path_information(path=string, what=int) -> int:
        if not self.is_path(path):
            return Reason.invalid_name
        status = Runtime.rt_memory_alloc(144)
        result = self.result_code(Records.status(path, status))
        if result == 0:
            is_directory = Memory.load_u16(status + 4) & 0xf000 == 0x4000
            if what == 0:
                result = 2 if is_directory else 1
            elif what == 1:
                result = 0 if is_directory else Memory.load_i64(status + 96)
            else:
                result = max(Memory.load_i64(status + 48) * 1000 + Memory.load_i64(status + 56) / 1000000, 0)
        Runtime.rt_memory_free(status)
        return result

    # One of PathKind, or why there is none.
    tree_kind(path=string) -> int:
        status = Runtime.rt_memory_alloc(144)
        result = self.result_code(Records.link_status(path, status))
        mode = Memory.load_u16(status + 4)
        Runtime.rt_memory_free(status)
        return self.kind_of_mode(mode) if result == 0 else result

    copy_link(path=string, target=string) -> int:
        buffer = Runtime.rt_memory_alloc(4097)
        size = Files.read_link(path, buffer, 4096)
        result = i32(-1)
        if size >= 0:
            Memory.store_8(buffer + size, 0)
            result = Files.make_link(buffer, target)
        Runtime.rt_memory_free(buffer)
        return self.result_code(result)

    # Adds the names in a directory, byte for byte, in the order of the system.
    read_names(path=string, names=[string]) -> int:
        directory = Records.open_directory(path)
        if directory == 0:
            return self.system_reason()
        entry = Records.next_entry(directory)
        while entry != 0:
            name = Runtime.raw_text(entry + 21)
            if name != "." and name != "..":
                names.push(name)
            entry = Records.next_entry(directory)
        Files.close_directory(directory)
        return 0

    current_directory() -> null(string):
        buffer = Runtime.rt_memory_alloc(4096)
        result = null(string)
        if Files.current_directory(buffer, 4096) != 0:
            result = Runtime.rt_string_from_c(buffer, true)
        Runtime.rt_memory_free(buffer)
        return result

    program_path() -> null(string):
        size = Runtime.rt_memory_alloc(8)
        buffer = Runtime.rt_memory_alloc(4096)
        Memory.store_64(size, 4096)
        result = null(string)
        if Files.program_path(buffer, size) == 0:
            result = Runtime.rt_string_from_c(buffer, true)
        Runtime.rt_memory_free(buffer)
        Runtime.rt_memory_free(size)
        return result

    environment_variable(name=string) -> null(string):
        return Files.variable(name) if self.is_variable_name(name) else null

    random_bytes(bytes=[u8]) -> bool:
        Files.random(Machine.list_data(bytes), length(bytes))
        return true

    # Only a file takes back what was read from it.
    unread_input(size=int) -> bool:
        return Files.seek(0, -size, 1) >= 0

    # Whoever started this program may ignore the end of others. Then the system keeps no exit codes, here
    # neither.
    ask_for_exit_codes():
        action = Runtime.rt_memory_alloc(16)
        Files.signal_action(20, 0, action)
        if Memory.load_i64(action) == 1:
            Memory.store_64(action, 0)
            Files.signal_action(20, action, 0)
        Runtime.rt_memory_free(action)

    process_run(words=string) -> int:
        self.leave_input()
        Runtime.flush_output()
        parts = words.split("\0")
        parts.pop()
        if length(parts) == 0 or length(parts[0]) == 0:
            return Reason.missing
        arguments = self.word_addresses(parts)
        # The program gets the standard streams, and nothing else that is open here.
        place = Runtime.rt_memory_alloc(32)
        actions = place + 8
        attributes = place + 16
        self.ask_for_exit_codes()
        held = self.hold_keyboard()
        Memory.store_64(place + 24, self.held_by_program(held))
        Files.new_actions(actions)
        Files.new_attributes(attributes)
        Files.set_signal_mask(attributes, place + 24)
        Files.set_flags(attributes, 0x4008)
        for i in range(3):
            Files.pass_on(actions, i32(i))
        started = Files.start_program(place, parts[0], actions, attributes, arguments, Memory.load_i64(Files.environment()))
        Files.end_actions(actions)
        Files.end_attributes(attributes)
        result = self.failure_reason(int(started))
        if started == 0:
            process = i32(Memory.load_i32(place))
            Runtime.go_outside()
            ended = Files.wait_for(process, place, 0)
            while ended < 0 and Runtime.error_number() == 4:
                ended = Files.wait_for(process, place, 0)
            Runtime.come_back()
            result = self.exit_code_of(Memory.load_u32(place)) if ended >= 0 else Reason.other
        self.release_keyboard(held, result)
        Runtime.rt_memory_free(place)
        Runtime.rt_memory_free(arguments)
        return result
