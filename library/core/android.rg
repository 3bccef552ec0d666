when comptime.is_android

# Programs of an app. The system calls the registration function on a thread of its own, which makes a
# second one for the program.

foreign Bionic("libc.so"):
    start_thread(thread=word, attributes=word, start=word, argument=word) -> i32 = "pthread_create"
    new_key(place=word, end=word) -> i32 = "pthread_key_create"
    set_value(key=i32, value=word) -> i32 = "pthread_setspecific"
    exit(code=i32) = "exit"
    this_thread() -> word = "pthread_self"
    new_attributes(place=word) -> i32 = "pthread_attr_init"
    set_stack_size(attributes=word, size=word) -> i32 = "pthread_attr_setstacksize"
    read_attributes(thread=word, attributes=word) -> i32 = "pthread_getattr_np"
    read_stack(attributes=word, low=word, size=word) -> i32 = "pthread_attr_getstack"
    end_attributes(place=word) -> i32 = "pthread_attr_destroy"
    variable(name=word) -> word = "getenv"
    replace_program(path=word, arguments=word) -> i32 = "execv"
    error_place() -> word = "__errno"

foreign SystemLog("liblog.so"):
    write(priority=i32, tag=word, text=word) -> i32 = "__android_log_write"

foreign Linker("libdl.so"):
    open(path=word, mode=i32) -> word = "dlopen"
    find(library=word, name=word) -> word = "dlsym"
    fault() -> null(string) = "dlerror"

foreign Assets("libandroid.so"):
    open(manager=word, name=word, mode=i32) -> word = "AAssetManager_open"
    read(asset=word, place=word, limit=word) -> i32 = "AAsset_read"
    size(asset=word) -> i64 = "AAsset_getLength64"
    close(asset=word) = "AAsset_close"
    open_folder(manager=word, name=word) -> word = "AAssetManager_openDir"
    next_name(folder=word) -> word = "AAssetDir_getNextFileName"
    close_folder(folder=word) = "AAssetDir_close"

# What the system tells an activity, by number.
ActivityEvent:
    count = 16
    destroyed = 5

extend Runtime:
    # Memory is not yet there: the place for messages serves until then.
    set_stack_bounds(block=int, arguments=int):
        place = block + ThreadBlock.last_message
        Bionic.read_attributes(Bionic.this_thread(), place + 16)
        Bionic.read_stack(place + 16, place, place + 8)
        Bionic.end_attributes(place + 16)
        low = self.load_pointer(place)
        self.use_stack(block, low, low + self.load_pointer(place + 8), Machine.stack_pointer())

    program_arguments(text_description=int, arguments=int) -> int:
        return self.new_list(text_description)

    end_process(code=int):
        self.write_log(1, self.rt_string_data("\n"), 1 if self.has_open_line(1) else 0)
        self.write_log(2, self.rt_string_data("\n"), 1 if self.has_open_line(2) else 0)
        self.rt_turn_leave()  # what the C library does at the end may call back
        Bionic.exit(i32(code))

    # Nobody reads the standard streams of an app. Each line becomes an entry of the system's log.
    flush_each_line() -> bool:
        return true

    # The text builder with what has no end of line yet.
    open_line(handle=int) -> int:
        return self.main_block() + ThreadBlock.open_lines + (handle - 1) * 24

    has_open_line(handle=int) -> bool:
        return Memory.load_i64(self.open_line(handle) + TextBuilder.length) > 0

    write_log(handle=int, address=int, size=int):
        line = self.open_line(handle)
        at = address
        end = address + size
        while at < end:
            count = 0
            while at + count < end and Memory.load_u8(at + count) != 10:
                count += 1
            self.append_bytes(line, at, count)
            at += count
            if at < end:
                self.write_entries(handle, line)
                at += 1

    # The log cuts entries of more than about 4000 bytes; here they end between characters.
    write_entries(handle=int, line=int):
        self.append_letter(line, char("\0"))
        start = Memory.load_i64(line)
        rest = Memory.load_i64(line + TextBuilder.length) - 1
        while rest > 4000:
            size = 4000
            while size > 3990 and Memory.load_u8(start + size) & 0xc0 == 0x80:
                size -= 1
            next = Memory.load_u8(start + size)
            Memory.store_8(start + size, 0)
            self.write_entry(handle, start)
            Memory.store_8(start + size, next)
            start += size
            rest -= size
        self.write_entry(handle, start)
        Memory.store_64(line + TextBuilder.length, 0)

    write_entry(handle=int, text=int):
        SystemLog.write(4 if handle == 1 else 6, self.rt_string_data("rung"), text)

    # The callbacks stand at the first word of the activity; `bridge` has ours, and behind them the
    # function that runs the program.
    rt_android_create(activity=int, state=int, size=int, bridge=int):
        callbacks = self.load_pointer(activity)
        for i in range(ActivityEvent.count):
            self.store_pointer(callbacks + i * self.pointer_size(), Memory.load_i64(bridge + i * 8))
        # Files without a folder belong to those of the app.
        Kernel.call_1(AppCall.change_directory, self.load_pointer(activity + 4 * self.pointer_size()))
        Memory.store_64(self.main_block() + ThreadBlock.asset_manager, self.load_pointer(activity + 8 * self.pointer_size()))
        block = Machine.thread_block()
        attributes = block + ThreadBlock.last_message
        start = Memory.load_i64(bridge + ActivityEvent.count * 8)
        Bionic.new_attributes(attributes)
        Bionic.set_stack_size(attributes, 0x4000000)
        # From here on all memory belongs to the program's thread.
        Bionic.start_thread(block + ThreadBlock.program_thread, attributes, start, 0)

    rt_android_load():
        Memory.store_64(Machine.thread_block() + ThreadBlock.foreign_threads, 1)

    # Runs on a thread of the system while the program works with its memory: nothing here may use that,
    # nor outside code. Without its activity the program has nobody to show anything to.
    rt_android_event(event=int, first=int, second=int) -> int:
        if event == ActivityEvent.destroyed:
            Kernel.call_1(KernelCall.exit_group, 0)
        return 0

    open_library(path=string) -> int:
        bind_now = 2
        return Linker.open(self.rt_string_data(path), i32(bind_now))

    loader_fault() -> string:
        return Linker.fault().or_default("")

    own_library_path() -> null(string):
        return null

    outside_variable(name=string) -> int:
        return Bionic.variable(self.rt_string_data(name))

    outside_replace_program(path=int, arguments=int) -> int:
        Bionic.replace_program(path, arguments)
        return -Memory.load_u32(Bionic.error_place())

    rt_library_symbol(handle=int, declaration=int, function=int, decorated=int, optional=bool) -> int:
        return 0 if handle == 0 else Linker.find(handle, function)

# The files of the package. A path that begins with "assets" leads to them when the app's own folder has
# nothing there. They cannot be changed.
AssetHandle:
    first = 0x80000000  # those of the kernel are smaller; ours are addresses of a word with the asset

extend RuntimeServices:
    asset_manager() -> int:
        return Memory.load_i64(Runtime.main_block() + ThreadBlock.asset_manager)

    # Where the name in the package begins; 0 when the path leads elsewhere.
    asset_name(path=string) -> int:
        if path == "assets":
            return Runtime.rt_string_data(path) + 6
        return Runtime.rt_string_data(path) + 7 if path.starts_with("assets/") else 0

    # 0 when there is none.
    find_asset(path=string) -> int:
        name = self.asset_name(path)
        streaming = 2
        return Assets.open(self.asset_manager(), name, i32(streaming)) if name != 0 else 0

    open_asset(path=string) -> int:
        asset = self.find_asset(path)
        if asset == 0:
            return Reason.missing
        handle = Runtime.rt_memory_alloc(8)
        Memory.store_64(handle, asset)
        return handle

    read_asset(handle=int, address=int, limit=int) -> int:
        size = int(Assets.read(Memory.load_i64(handle), address, min(limit, 0x40000000)))
        return size if size >= 0 else Reason.other

    close_asset(handle=int) -> int:
        Assets.close(Memory.load_i64(handle))
        Runtime.rt_memory_free(handle)
        return 0

    # As `path_information`. The package does not say when its files were changed.
    asset_information(path=string, what=int) -> int:
        asset = self.find_asset(path)
        if asset == 0:
            names = [string]
            result = self.read_asset_names(path, names)
            return result if result != 0 or what != 0 else 2
        size = Assets.size(asset)
        Assets.close(asset)
        match what:
            case 0:
                return 1
            case 1:
                return size
            case _:
                return 0

    # The system tells only the files of a folder. One of them names the folders in it, a line each.
    read_asset_names(path=string, names=[string]) -> int:
        name = self.asset_name(path)
        folder = Assets.open_folder(self.asset_manager(), name) if name != 0 else 0
        if folder == 0:
            return Reason.missing
        entry = Assets.next_name(folder)
        while entry != 0:
            file = Runtime.raw_text(entry)
            if file == ".folders":
                self.read_folder_names(f"{path}/{file}", names)
            else:
                names.push(file)
            entry = Assets.next_name(folder)
        Assets.close_folder(folder)
        return 0 if length(names) > 0 else Reason.missing

    read_folder_names(path=string, names=[string]):
        asset = self.find_asset(path)
        size = Assets.size(asset)
        text = Runtime.rt_memory_alloc(size + 1)
        count = 0
        part = 1
        while part > 0 and count < size:
            part = int(Assets.read(asset, text + count, size - count))
            count += max(part, 0)
        Assets.close(asset)
        Memory.store_8(text + count, 0)
        for name in Runtime.raw_text(text).split("\n"):
            if name != "":
                names.push(name)
        Runtime.rt_memory_free(text)
