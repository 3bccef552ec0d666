when (comptime.is_linux or comptime.is_android) and not comptime.virtual_machine

extend Runtime:
    # A kernel result below 0 as a reason of the services.
    failure_reason(result=int) -> int:
        match -result:
            case 2, 20:
                return Reason.missing
            case 17, 21:
                return Reason.exists
            case 1, 13, 16, 26, 30:
                return Reason.refused
            case 39:
                return Reason.not_empty
            case 7, 22, 36, 84:
                return Reason.invalid_name
            case 27, 28:
                return Reason.no_space
            case 23, 24:
                return Reason.too_many_files
            case 8:
                return Reason.no_program
            case 122:
                return self.failure_reason(-28)  # what calls itself is not copied into each function that fails
            case _:
                return Reason.other

    service_result(result=int) -> int:
        return result if result >= 0 else self.failure_reason(result)

    open_path(path=string, flags=int, mode=int) -> int:
        all_flags = flags | OpenFlag.large_file | 0x80000
        return Kernel.call_4(KernelCall.open, KernelFolder.working, self.rt_string_data(path), all_flags, mode)

    # Fills in what the kernel knows of a file; links are followed unless flags say otherwise.
    when comptime.is_linux:
        read_status(path=string, flags=int, status=int) -> int:
            return Kernel.call_5(KernelCall.file_status, KernelFolder.working, self.rt_string_data(path), flags, 0xfff, status)

        rename_entry(path=string, target=string, replace=bool) -> int:
            flags = 0 if replace else 1
            return Kernel.call_5(KernelCall.rename, KernelFolder.working, self.rt_string_data(path), KernelFolder.working, self.rt_string_data(target), flags)
    else:
        # The record is put into the order that the newer call has.
        read_status(path=string, flags=int, status=int) -> int:
            result = Kernel.call_4(AppCall.file_status, KernelFolder.working, self.rt_string_data(path), status, flags)
            mode = Memory.load_u16(status + AppStatus.mode)
            Memory.store_64(status + 112, Memory.load_i64(status + 88))
            Memory.store_64(status + 120, Memory.load_i64(status + 96))
            Memory.store_64(status + 40, Memory.load_i64(status + 48))
            Memory.store_16(status + 28, mode)
            return result

        # The call always replaces, so the target is looked for first.
        rename_entry(path=string, target=string, replace=bool) -> int:
            if not replace:
                status = self.rt_memory_alloc(256)
                found = self.read_status(target, 0x100, status)
                self.rt_memory_free(status)
                if found == 0:
                    return -17
            return Kernel.call_4(AppCall.rename, KernelFolder.working, self.rt_string_data(path), KernelFolder.working, self.rt_string_data(target))

    poll_requests(requests=int, count=int, time=int):
        Kernel.call_5(KernelCall.poll, requests, count, time, 0, 0)

extend Runtime:
    socket_result(result=int) -> int:
        if result >= 0:
            return result
        match -result:
            case 11, 115:
                return SocketState.must_wait
            case 111:
                return SocketState.refused
            case 101, 113:
                return SocketState.unreachable
            case 23, 24:
                return SocketState.too_many
            case _:
                return SocketState.failed

    new_socket() -> int:
        return self.socket_result(Kernel.call_3(KernelCall.socket, 2, 0x80801, 0))

    # The address may be one that was in use a moment ago.
    bind_socket(socket=int, record=int) -> bool:
        option = self.rt_memory_alloc(8)
        Memory.store_64(option, 1)
        Kernel.call_5(KernelCall.set_socket_option, socket, 1, 2, option, 4)
        self.rt_memory_free(option)
        return Kernel.call_3(KernelCall.bind, socket, record, 16) == 0

    begin_listening(socket=int) -> bool:
        return Kernel.call_2(KernelCall.listen, socket, 128) == 0

    begin_connection(socket=int, address=int, port=int) -> int:
        record = self.socket_address(address, port)
        result = Kernel.call_3(KernelCall.connect, socket, record, 16)
        self.rt_memory_free(record)
        return self.socket_result(result)

    connection_state(socket=int) -> int:
        option = self.rt_memory_alloc(16)
        Memory.store_64(option, 0)
        Memory.store_64(option + 8, 4)
        result = Kernel.call_5(KernelCall.socket_option, socket, 1, 4, option, option + 8)
        if result == 0:
            result = -Memory.load_u32(option)
        self.rt_memory_free(option)
        return self.socket_result(result)

    # A caller who has given up meanwhile is none.
    accept_connection(socket=int) -> int:
        result = Kernel.call_4(KernelCall.accept, socket, 0, 0, 0x80800)
        return SocketState.must_wait if result == -103 else self.socket_result(result)

    receive_bytes(socket=int, address=int, limit=int) -> int:
        return self.socket_result(Kernel.call_6(KernelCall.receive, socket, address, limit, 0, 0, 0))

    # A peer that has gone gives a result, not the end of the program.
    send_bytes(socket=int, address=int, count=int) -> int:
        return self.socket_result(Kernel.call_6(KernelCall.send, socket, address, count, 0x4000, 0, 0))

    close_socket(socket=int):
        Kernel.call_1(KernelCall.close, socket)

    # While signals are held, those for this thread wait. Gives what was held before.
    hold_signals(signals=int) -> int:
        sets = self.rt_memory_alloc(16)
        Memory.store_64(sets, signals)
        Kernel.call_4(KernelCall.signal_mask, 0, sets, sets + 8, 8)
        before = Memory.load_i64(sets + 8)
        self.rt_memory_free(sets)
        return before

    set_held_signals(signals=int):
        set = self.rt_memory_alloc(8)
        Memory.store_64(set, signals)
        Kernel.call_4(KernelCall.signal_mask, 2, set, 0, 8)
        self.rt_memory_free(set)

    # Takes one that waits.
    drop_signals(signals=int):
        set = self.rt_memory_alloc(24)
        Memory.store_64(set, signals)
        self.clear_words(set + 8, set + 24)
        Kernel.call_4(KernelCall.take_signal, set, 0, set + 8, 8)
        self.rt_memory_free(set)

extend RuntimeServices:
    open_file(path=string, mode=int) -> int:
        flags = 0
        if mode == 1:
            flags = 0x241
        elif mode == 2:
            flags = 0x441
        handle = Runtime.service_result(Runtime.open_path(path, flags, 0x1b6))
        when comptime.is_android:
            if handle == Reason.missing and mode == 0:
                return self.open_asset(path)
        return handle

    file_close(handle=int) -> int:
        when comptime.is_android:
            if handle >= AssetHandle.first:
                return self.close_asset(handle)
        return Runtime.service_result(Kernel.call_1(KernelCall.close, handle))

    read_bytes(handle=int, address=int, limit=int) -> int:
        when comptime.is_android:
            if handle >= AssetHandle.first:
                return self.read_asset(handle, address, limit)
        size = Kernel.call_3(KernelCall.read, handle, address, limit)
        while size == -4 or size == -11:
            if size == -11:
                self.wait_for_input(handle)
            size = Kernel.call_3(KernelCall.read, handle, address, limit)
        return Runtime.service_result(size)

    # Only a file takes back what was read from it. On 32 bits the new place may be no number of the kernel's.
    unread_input(size=int) -> bool:
        place = Kernel.call_3(KernelCall.seek, 0, -size, 1)
        return place >= 0 or place == -75

    # Another program that has the same handle may have told it not to wait.
    wait_for_input(handle=int):
        request = Runtime.rt_memory_alloc(8)
        Runtime.set_request(request, 0, handle, 0)
        Runtime.poll_requests(request, 1, 0)
        Runtime.rt_memory_free(request)

    # 0 when all was written, or why not. A pipe that nobody reads any more ends a program that prints, but
    # not one that writes files.
    write_file(handle=int, address=int, size=int) -> int:
        if handle < 3:
            return Runtime.service_result(Runtime.write_all(handle, address, size))
        before = Runtime.hold_signals(Signal.broken_pipe)
        result = Runtime.write_all(handle, address, size)
        if result == -32:
            Runtime.drop_signals(Signal.broken_pipe & ~before)
        Runtime.set_held_signals(before)
        return Runtime.service_result(result)

    file_create(path=string) -> int:
        if not self.is_path(path):
            return Reason.invalid_name
        handle = Runtime.open_path(path, 0xc1, 0x1b6)
        return self.file_close(handle) if handle >= 0 else Runtime.failure_reason(handle)

    file_create_with(path=string, mode=int) -> int:
        return Runtime.service_result(Runtime.open_path(path, 0xc1, mode))

    file_delete(path=string) -> int:
        return self.remove_entry(path, 0)

    directory_remove(path=string) -> int:
        return self.remove_entry(path, 0x200)

    remove_entry(path=string, flags=int) -> int:
        if not self.is_path(path):
            return Reason.invalid_name
        result = Kernel.call_3(KernelCall.unlink, KernelFolder.working, Runtime.rt_string_data(path), flags)
        return Runtime.service_result(result)

    path_information(path=string, what=int) -> int:
        if not self.is_path(path):
            return Reason.invalid_name
        status = Runtime.rt_memory_alloc(256)
        result = Runtime.service_result(Runtime.read_status(path, 0, status))
        if result == 0:
            is_directory = Memory.load_u16(status + 28) & 0xf000 == 0x4000
            if what == 0:
                result = 2 if is_directory else 1
            elif what == 1:
                result = 0 if is_directory else Memory.load_i64(status + 40)
            else:
                milliseconds = Memory.load_i64(status + 112) * 1000 + Memory.load_u32(status + 120) / 1000000
                result = max(milliseconds, 0)
        Runtime.rt_memory_free(status)
        when comptime.is_android:
            if result == Reason.missing:
                return self.asset_information(path, what)
        return result

    # Some volumes cannot themselves see to it that the target is new.
    rename_path(path=string, target=string, replace=bool) -> int:
        result = Runtime.rename_entry(path, target, replace)
        if result == -22 and not replace:
            return Reason.exists if self.tree_kind(target) >= 0 else self.rename_path(path, target, true)
        return result if result == Reason.other_volume else Runtime.service_result(result)

    directory_create(path=string) -> int:
        return self.directory_create_with(path, 0x1ff) if self.is_path(path) else Reason.invalid_name

    directory_create_with(path=string, mode=int) -> int:
        return Runtime.service_result(Kernel.call_3(KernelCall.make_directory, KernelFolder.working, Runtime.rt_string_data(path), mode))

    # The same people may use the target, whose owner has these rights at least, and it was written last when
    # the other one was. The time of its last use stays.
    copy_marks(path=string, target=string, least=0):
        status = Runtime.rt_memory_alloc(256)
        if Runtime.read_status(path, 0x100, status) == 0:
            rights = Memory.load_u16(status + 28) & 0x1ff | least
            Kernel.call_3(KernelCall.set_rights, KernelFolder.working, Runtime.rt_string_data(target), rights)
            Memory.store_64(status, 0)
            Memory.store_64(status + 8, 0x3ffffffe)
            Memory.store_64(status + 16, Memory.load_i64(status + 112))
            Memory.store_64(status + 24, Memory.load_u32(status + 120))
            Kernel.call_4(KernelCall.set_times, KernelFolder.working, Runtime.rt_string_data(target), status, 0x100)
        Runtime.rt_memory_free(status)

    # One of PathKind, or why there is none.
    tree_kind(path=string) -> int:
        status = Runtime.rt_memory_alloc(256)
        result = Runtime.service_result(Runtime.read_status(path, 0x100, status))
        mode = Memory.load_u16(status + 28)
        Runtime.rt_memory_free(status)
        return self.kind_of_mode(mode) if result == 0 else result

    copy_link(path=string, target=string) -> int:
        buffer = Runtime.rt_memory_alloc(4097)
        result = Kernel.call_4(KernelCall.read_link, KernelFolder.working, Runtime.rt_string_data(path), buffer, 4096)
        if result >= 0:
            Memory.store_8(buffer + result, 0)
            result = Kernel.call_3(KernelCall.make_link, buffer, KernelFolder.working, Runtime.rt_string_data(target))
        Runtime.rt_memory_free(buffer)
        return Runtime.service_result(result)

    # Adds the names in a directory, byte for byte, in the order of the system.
    read_names(path=string, names=[string]) -> int:
        handle = Runtime.open_path(path, OpenFlag.directory_only, 0)
        if handle < 0:
            result = Runtime.failure_reason(handle)
            when comptime.is_android:
                if result == Reason.missing:
                    return self.read_asset_names(path, names)
            return result
        buffer = Runtime.rt_memory_alloc(0x8000)
        size = Kernel.call_3(KernelCall.read_directory, handle, buffer, 0x8000)
        while size > 0:
            at = buffer
            while at < buffer + size:
                name = Runtime.raw_text(at + 19)
                if name != "." and name != "..":
                    names.push(name)
                at += Memory.load_u16(at + 16)
            size = Kernel.call_3(KernelCall.read_directory, handle, buffer, 0x8000)
        Runtime.rt_memory_free(buffer)
        self.file_close(handle)
        return Runtime.service_result(size)

    current_directory() -> null(string):
        buffer = Runtime.rt_memory_alloc(4096)
        result = null(string)
        if Kernel.call_2(KernelCall.current_directory, buffer, 4096) > 0:
            result = Runtime.rt_string_from_c(buffer, true)
        Runtime.rt_memory_free(buffer)
        return result

    program_path() -> null(string):
        buffer = Runtime.rt_memory_alloc(4097)
        result = null(string)
        size = Kernel.call_4(KernelCall.read_link, KernelFolder.working, Runtime.rt_string_data("/proc/self/exe"), buffer, 4096)
        if size > 0:
            Memory.store_8(buffer + size, 0)
            result = Runtime.rt_string_from_c(buffer, true)
        Runtime.rt_memory_free(buffer)
        return result

    # A library has no arguments of its own; the C library knows the environment.
    is_in_library() -> bool:
        return Memory.load_i64(Runtime.main_block() + ThreadBlock.argument_pointer) == 0

    # Address of the first environment entry: it stands behind the arguments and a zero.
    environment() -> int:
        start = Memory.load_i64(Runtime.main_block() + ThreadBlock.argument_pointer)
        return start + (Runtime.load_pointer(start) + 2) * Runtime.pointer_size()

    environment_variable(name=string) -> null(string):
        if not self.is_variable_name(name):
            return null
        if self.is_in_library():
            value = Runtime.outside_variable(name)
            return Runtime.rt_string_from_c(value, true) if value != 0 else null
        size = Runtime.rt_string_byte_length(name)
        at = self.environment()
        entry = Runtime.load_pointer(at)
        while entry != 0:
            if Runtime.starts_with_name(entry, name, size):
                return Runtime.rt_string_from_c(entry + size + 1, true)
            at += Runtime.pointer_size()
            entry = Runtime.load_pointer(at)
        return null

    random_bytes(bytes=[u8]) -> bool:
        at = Machine.list_data(bytes)
        end = at + length(bytes)
        while at < end:
            got = Kernel.call_3(KernelCall.random, at, end - at, 0)
            if got > 0:
                at += got
            elif got != -4:
                return false
        return true

extend Runtime:
    starts_with_name(entry=int, name=string, size=int) -> bool:
        if self.c_length(entry) <= size or Memory.load_u8(entry + size) != int(char("=")):
            return false
        return self.same_bytes(entry, self.rt_string_data(name), size)
