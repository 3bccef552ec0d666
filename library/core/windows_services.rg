when comptime.is_windows

# Files, directories and other programs of Windows.

foreign Files("kernel32", text="utf16"):
    open(path=string, access=u32, sharing=u32, security=word, disposition=u32, flags=u32, template=word) -> word = "CreateFileW"
    read(handle=word, address=word, size=u32, got=word, overlapped=word) -> i32 = "ReadFile"
    information(path=string, level=i32, result=word) -> i32 = "GetFileAttributesExW"
    seek(handle=word, distance=i32, upper_half=word, origin=u32) -> u32 = "SetFilePointer"
    handle_information(handle=word, result=word) -> i32 = "GetFileInformationByHandle"
    set_times(handle=word, created=word, used=word, written=word) -> i32 = "SetFileTime"
    console_mode(handle=word, result=word) -> i32 = "GetConsoleMode"
    read_console(handle=word, units=word, count=u32, got=word, control=word) -> i32 = "ReadConsoleW"
    delete(path=string) -> i32 = "DeleteFileW"
    set_attributes(path=string, attributes=u32) -> i32 = "SetFileAttributesW"
    move(path=string, target=string, flags=u32) -> i32 = "MoveFileExW"
    copy(path=string, target=string, progress=word, data=word, cancel=word, flags=u32) -> i32 = "CopyFileExW"
    create_directory(path=string, security=word) -> i32 = "CreateDirectoryW"
    remove_directory(path=string) -> i32 = "RemoveDirectoryW"
    find_first(pattern=string, entry=word) -> word = "FindFirstFileW"
    find_next(search=word, entry=word) -> i32 = "FindNextFileW"
    end_search(search=word) -> i32 = "FindClose"
    current_directory(size=u32, buffer=word) -> u32 = "GetCurrentDirectoryW"
    full_path(path=string, size=u32, buffer=word, name=word) -> u32 = "GetFullPathNameW"
    program_path(module=word, buffer=word, size=u32) -> u32 = "GetModuleFileNameW"
    variable(name=string, buffer=word, size=u32) -> u32 = "GetEnvironmentVariableW"
    start_program(path=word, line=string, process_security=word, thread_security=word, inherit=i32, flags=u32, environment=word, directory=word, start=word, result=word) -> i32 = "CreateProcessW"
    exit_code(process=word, result=word) -> i32 = "GetExitCodeProcess"
    ignore_interrupts(handler=word, ignore=i32) -> i32 = "SetConsoleCtrlHandler"

FileAttribute:
    read_only = 1
    directory = 0x10
    normal = 0x80
    link = 0x400

extend RuntimeServices:
    # Why the last call of the system failed.
    system_reason() -> int:
        match int(Kernel.last_error()):
            case 2, 3, 15, 53, 67, 267:
                return Reason.missing
            case 80, 183:
                return Reason.exists
            case 5, 19, 32, 33:
                return Reason.refused
            case 145:
                return Reason.not_empty
            case 123, 161, 206:
                return Reason.invalid_name
            case 39, 112, 1295:
                return Reason.no_space
            case 4:
                return Reason.too_many_files
            case 193, 216:
                return Reason.no_program
            case _:
                return Reason.other

    result_code(done=i32) -> int:
        return 0 if done != 0 else self.system_reason()

    # A path as the system takes it at any length: it refuses those that are longer than 247 or 259
    # characters, unless they are complete and have a mark in front. Behind such a mark it knows only "\".
    any_path(path=string) -> string:
        marked = path
        marked.replace("/", "\\")
        if marked.starts_with("\\\\?\\"):
            return marked
        limit = 248
        buffer = Runtime.rt_memory_alloc(limit * 2)
        size = int(Files.full_path(path, u32(limit), buffer, 0))
        result = path
        if size >= limit:
            Runtime.rt_memory_free(buffer)
            buffer = Runtime.rt_memory_alloc(size * 2)
            Files.full_path(path, u32(size), buffer, 0)
            full = Runtime.rt_string_from_c_wide(buffer, true).or_default(path)
            if not full.starts_with("\\\\"):
                result = "\\\\?\\" + full
            elif not full.starts_with("\\\\.\\"):
                result = "\\\\?\\UNC" + full.slice(1, length(full))
        Runtime.rt_memory_free(buffer)
        return result

    # The handle, or why there is none.
    new_handle(path=string, access=int, disposition=int) -> int:
        if not self.is_path(path):
            return Reason.invalid_name
        handle = Files.open(self.any_path(path), u32(access), 7, 0, u32(disposition), 0x80, 0)
        return handle if handle != -1 else self.system_reason()

    open_file(path=string, mode=int) -> int:
        if mode == 0:
            return self.new_handle(path, 0x80000000, 3)
        return self.new_handle(path, 0x40000000, 2) if mode == 1 else self.new_handle(path, 4, 4)

    file_close(handle=int) -> int:
        return self.result_code(Kernel.close(Runtime.system_handle(handle)))

    # A pipe whose other end is closed has ended.
    read_bytes(handle=int, address=int, limit=int) -> int:
        got = Runtime.rt_memory_alloc(8)
        if handle == 0 and limit >= 16 and Files.console_mode(Runtime.system_handle(0), got) != 0:
            Runtime.rt_memory_free(got)
            return self.read_console(address, limit)
        Memory.store_64(got, 0)
        size = 0
        if Files.read(Runtime.system_handle(handle), address, u32(min(limit, 0x40000000)), got, 0) != 0:
            size = Memory.load_u32(got)
        elif Kernel.last_error() != 109:
            size = self.system_reason()
        Runtime.rt_memory_free(got)
        return size

    # What is typed comes in units of UTF-16, each with at most three bytes in UTF-8. Ctrl-Z at the
    # beginning is the end.
    read_console(address=int, limit=int) -> int:
        count = limit / 3 - 1
        units = Runtime.rt_memory_alloc(count * 2 + 2)
        got = self.read_units(units, count)
        if got > 0 and Memory.load_u16(units + got * 2 - 2) & 0xfc00 == 0xd800:
            got += self.read_units(units + got * 2, 1)
        at = units
        end = units + got * 2
        target = address
        if got > 0 and Memory.load_u16(units) == 26:
            at = end
        while at < end:
            character = Runtime.character_of_units(at, end)
            target = Runtime.write_character(target, 0xfffd if Runtime.is_half_of_pair(character) else character)
            at += 2 if character < 0x10000 else 4
        Runtime.rt_memory_free(units)
        return target - address

    read_units(units=int, count=int) -> int:
        got = Runtime.rt_memory_alloc(8)
        Memory.store_64(got, 0)
        Files.read_console(Runtime.system_handle(0), units, u32(count), got, 0)
        result = Memory.load_u32(got)
        Runtime.rt_memory_free(got)
        return result

    # 0 when all was written, or why not.
    write_file(handle=int, address=int, size=int) -> int:
        return 0 if Runtime.write_bytes(handle, address, size) else self.system_reason()

    file_create(path=string) -> int:
        handle = self.new_handle(path, 0x40000000, 1)
        return self.file_close(handle) if handle >= 0 else handle

    file_delete(path=string) -> int:
        return self.remove_entry(path, false)

    directory_remove(path=string) -> int:
        return self.remove_entry(path, true)

    remove_entry(path=string, is_directory=bool) -> int:
        if not self.is_path(path):
            return Reason.invalid_name
        result = self.try_removal(path, is_directory)
        attributes = self.make_writable(path) if result == Reason.refused else 0
        if attributes != 0:
            result = self.try_removal(path, is_directory)
            self.restore_attributes(path, attributes, result)
        return result

    try_removal(path=string, is_directory=bool) -> int:
        name = self.any_path(path)
        return self.result_code(Files.remove_directory(name) if is_directory else Files.delete(name))

    # A mark as read-only keeps an entry from being deleted or replaced here, and nowhere else. Gives the
    # attributes from before, or 0 when there was no such mark.
    make_writable(path=string) -> int:
        attributes = self.attributes_of(path)
        if attributes < 0 or attributes & FileAttribute.read_only == 0:
            return 0
        Files.set_attributes(self.any_path(path), u32(attributes & ~FileAttribute.read_only | FileAttribute.normal))
        return attributes

    restore_attributes(path=string, attributes=int, result=int):
        if result != 0:
            Files.set_attributes(self.any_path(path), u32(attributes))

    directory_create(path=string) -> int:
        return self.result_code(Files.create_directory(self.any_path(path), 0)) if self.is_path(path) else Reason.invalid_name

    # A directory takes the place of an empty one, as elsewhere, and never that of a file.
    rename_path(path=string, target=string, replace=bool) -> int:
        is_directory = self.is_plain_directory(path)
        replaces_directory = replace and self.is_plain_directory(target)
        if replace and is_directory != replaces_directory and self.has_entry(path) and self.has_entry(target):
            return Reason.exists
        result = self.rename_entry(path, target, replace)
        if result != Reason.refused or not replace:
            return result
        if replaces_directory:
            result = self.directory_remove(target)
            if result == 0:
                result = self.rename_entry(path, target, false)
                if result != 0:
                    self.directory_create(target)
            return result
        attributes = self.make_writable(target)
        if attributes != 0:
            result = self.rename_entry(path, target, replace)
            self.restore_attributes(target, attributes, result)
        return result

    rename_entry(path=string, target=string, replace=bool) -> int:
        done = Files.move(self.any_path(path), self.any_path(target), u32(1 if replace else 0))
        return Reason.other_volume if done == 0 and Kernel.last_error() == 17 else self.result_code(done)

    is_plain_directory(path=string) -> bool:
        attributes = self.attributes_of(path)
        return attributes >= 0 and attributes & FileAttribute.directory != 0 and attributes & FileAttribute.link == 0

    # Links to files are copied as links. Those to directories cannot be.
    copy_tree(path=string, target=string) -> int:
        attributes = self.attributes_of(path)
        if attributes < 0:
            return attributes
        if attributes & FileAttribute.directory == 0:
            return self.result_code(Files.copy(self.any_path(path), self.any_path(target), 0, 0, 0, 0x801))
        if attributes & FileAttribute.link != 0:
            return Reason.other
        names = [string]
        result = self.directory_create(target)
        if result == 0:
            result = self.read_names(path, names)
        for name in names:
            if result == 0:
                plain = self.plain_name(name)
                result = self.copy_tree(f"{path}/{plain}", f"{target}/{plain}")
        self.copy_time(path, target)
        return result

    # The target was written last when the other one was. For files the system sees to that.
    copy_time(path=string, target=string):
        status = Runtime.rt_memory_alloc(40)
        directory = Files.open(self.any_path(target), u32(0x100), 7, 0, 3, u32(0x2000000), 0)
        if directory != -1:
            if Files.information(self.any_path(path), 0, status) != 0:
                Files.set_times(directory, 0, 0, status + 20)
            Kernel.close(directory)
        Runtime.rt_memory_free(status)

    has_entry(path=string) -> bool:
        return self.attributes_of(path) >= 0

    # Those of a link itself, or why there are none.
    attributes_of(path=string) -> int:
        status = Runtime.rt_memory_alloc(40)
        result = self.result_code(Files.information(self.any_path(path), 0, status))
        if result == 0:
            result = Memory.load_u32(status)
        Runtime.rt_memory_free(status)
        return result

    path_information(path=string, what=int) -> int:
        if not self.is_path(path):
            return Reason.invalid_name
        status = Runtime.rt_memory_alloc(56)
        result = self.result_code(Files.information(self.any_path(path), 0, status))
        if result == 0 and Memory.load_u32(status) & FileAttribute.link != 0:
            result = self.read_linked_status(path, status)
        if result == 0:
            is_directory = Memory.load_u32(status) & FileAttribute.directory != 0
            if what == 0:
                result = 2 if is_directory else 1
            elif what == 1:
                result = 0 if is_directory else Memory.load_u32(status + 28) << 32 | Memory.load_u32(status + 32)
            else:
                time = Memory.load_u32(status + 24) << 32 | Memory.load_u32(status + 20)
                result = max((time - 116444736000000000) / 10000, 0)
        Runtime.rt_memory_free(status)
        return result

    # What a link leads to. The system puts the size elsewhere here.
    read_linked_status(path=string, status=int) -> int:
        handle = Files.open(self.any_path(path), u32(0), 7, 0, 3, u32(0x2000000), 0)
        if handle == -1:
            return self.system_reason()
        result = self.result_code(Files.handle_information(handle, status))
        Memory.store_64(status + 28, Memory.load_i64(status + 32))
        Kernel.close(handle)
        return result

    # Adds the names in a directory, each with "/" behind it when it is one itself, and "?" when it
    # is a link.
    read_names(path=string, names=[string]) -> int:
        entry = Runtime.rt_memory_alloc(592)
        search = Files.find_first(self.any_path(f"{path}/*"), entry)
        if search == -1:
            Runtime.rt_memory_free(entry)
            return self.system_reason()
        has_entry = true
        while has_entry:
            attributes = Memory.load_u32(entry)
            name = Runtime.rt_string_from_c_wide(entry + 44, true).or_default("")
            if name != "." and name != "..":
                if attributes & FileAttribute.directory != 0:
                    name += "/"
                if attributes & FileAttribute.link != 0:
                    name += "?"
                names.push(name)
            has_entry = Files.find_next(search, entry) != 0
        Files.end_search(search)
        Runtime.rt_memory_free(entry)
        return 0

    directory_list(path=string) -> null(string):
        names = [string]
        if not self.is_path(path) or self.read_names(path, names) != 0:
            return null
        list = ""
        for name in names:
            list += name.slice(0, length(name) - 1) if name.ends_with("?") else name
            list += "\0"
        return list

    # Links are deleted, never followed. What somebody else has deleted meanwhile is no failure.
    delete_tree(path=string) -> int:
        attributes = self.attributes_of(path)
        if attributes < 0:
            return attributes
        if attributes & FileAttribute.directory == 0:
            return self.file_delete(path)
        result = 0
        if attributes & FileAttribute.link == 0:
            names = [string]
            result = self.read_names(path, names)
            for name in names:
                part = self.delete_tree(f"{path}/{self.plain_name(name)}")
                if part != 0 and part != Reason.missing:
                    result = part
        return result if result != 0 else self.directory_remove(path)

    plain_name(name=string) -> string:
        end = length(name)
        while end > 0 and (name[end - 1] == char("?") or name[end - 1] == char("/")):
            end -= 1
        return name.slice(0, end)

    current_directory() -> null(string):
        size = int(Files.current_directory(0, 0))
        buffer = Runtime.rt_memory_alloc(size * 2 + 2)
        result = null(string)
        got = int(Files.current_directory(u32(size), buffer))
        if got > 0 and got < size:
            result = Runtime.rt_string_from_c_wide(buffer, true)
        Runtime.rt_memory_free(buffer)
        return result

    program_path() -> null(string):
        return self.module_path(0)

    # Of the program's own file for 0.
    module_path(module=int) -> null(string):
        buffer = Runtime.rt_memory_alloc(0x10000)
        result = null(string)
        got = int(Files.program_path(module, buffer, 0x8000))
        if got > 0 and got < 0x8000:
            result = Runtime.rt_string_from_c_wide(buffer, true)
        Runtime.rt_memory_free(buffer)
        return result

    environment_variable(name=string) -> null(string):
        if not self.is_variable_name(name):
            return null
        size = int(Files.variable(name, 0, 0))
        if size == 0:
            return null
        buffer = Runtime.rt_memory_alloc(size * 2)
        Memory.store_16(buffer, 0)
        Files.variable(name, buffer, u32(size))
        result = Runtime.rt_string_from_c_wide(buffer, true)
        Runtime.rt_memory_free(buffer)
        return result

    random_bytes(bytes=[u8]) -> bool:
        if length(bytes) == 0:
            return true
        generate = Runtime.system_function("bcrypt.dll", "BCryptGenRandom")
        return generate != 0 and Runtime.short_result(Platform.call_4(generate, 0, Machine.list_data(bytes), length(bytes), 2)) == 0

    # Only a file takes back what was read from it.
    unread_input(size=int) -> bool:
        input = Runtime.system_handle(0)
        if Kernel.file_type(input) != 1:
            return false
        upper_half = Runtime.rt_memory_alloc(8)
        Memory.store_64(upper_half, -1)
        place = Files.seek(input, i32(-size), upper_half, 1)
        Runtime.rt_memory_free(upper_half)
        return place != 0xffffffff or Kernel.last_error() == 0

    # The system would hand a batch file to its shell, which reads the arguments anew.
    is_batch_file(program=string) -> bool:
        end = length(program)
        while end > 0 and (program[end - 1] == char(" ") or program[end - 1] == char(".")):
            end -= 1
        name = program.slice(0, end).lower()
        return name.ends_with(".bat") or name.ends_with(".cmd")

    process_run(words=string) -> int:
        self.leave_input()
        Runtime.flush_output()
        parts = words.split("\0")
        parts.pop()
        if parts[0] == "":
            return Reason.missing
        if self.is_batch_file(parts[0]):
            return Reason.no_program
        # The first word of the record is its size; behind it stands what the system tells back.
        size = 104 if Runtime.pointer_size() == 8 else 68
        start = Runtime.rt_memory_alloc(size + 24)
        Memory.fill_memory(start, 0, size + 24)
        Memory.store_32(start, size)
        result = 0
        if Files.start_program(0, Runtime.program_line(parts), 0, 0, 1, 0, 0, 0, start, start + size) != 0:
            process = Runtime.load_pointer(start + size)
            Files.ignore_interrupts(0, 1)  # Ctrl-C is for the program that runs
            Runtime.go_outside()
            Kernel.wait_for(process, 0xffffffff)
            Runtime.come_back()
            Files.ignore_interrupts(0, 0)
            Files.exit_code(process, start)
            result = Memory.load_u32(start)
            Kernel.close(process)
            Kernel.close(Runtime.load_pointer(start + size + Runtime.pointer_size()))
            if result == 0xc000013a:
                Runtime.end_process(result)  # it has ended the program, and is for this one as well
        else:
            result = self.system_reason()
        Runtime.rt_memory_free(start)
        return result
