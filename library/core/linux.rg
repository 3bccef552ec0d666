when (comptime.is_linux or comptime.is_android) and not comptime.virtual_machine

# The Linux kernel, without a C library.

foreign Kernel("intrinsic"):
    call_1(number=int, a=int) -> int = "system_call_1"
    call_2(number=int, a=int, b=int) -> int = "system_call_2"
    call_3(number=int, a=int, b=int, c=int) -> int = "system_call_3"
    call_4(number=int, a=int, b=int, c=int, d=int) -> int = "system_call_4"
    call_5(number=int, a=int, b=int, c=int, d=int, e=int) -> int = "system_call_5"
    call_6(number=int, a=int, b=int, c=int, d=int, e=int, f=int) -> int = "system_call_6"
    call_c(function=int, argument=int) -> int = "call_platform_1"

extend Runtime:
    allocate_pages(size=int) -> int:
        result = Kernel.call_6(KernelCall.map_memory, 0, self.large_steps(size), 3, 0x22, -1, 0)
        if result < 0 and result > -4096:
            return 0
        address = self.address_from_result(result)
        self.settle_pages(address, size)
        return address

    # Kernels place what fills large pages where these can begin.
    large_steps(size=int) -> int:
        return size + 4095 & -4096 if size < 0x200000 else size + 0x1fffff & -0x200000

    # What is kept of them: of a last step that is needed by less than half, only that. The first touch of a
    # large page takes memory for all of it.
    whole_pages(size=int) -> int:
        if size < 0x200000 or size & 0x1fffff >= 0x100000:
            return self.large_steps(size)
        return size + 0xffff & -0x10000  # pages have up to 64 KiB

    # Large pages make the first touch of large buffers cheaper, and every later one.
    settle_pages(start=int, size=int):
        if size < 0x200000:
            return
        kept = self.whole_pages(size)
        rest = self.large_steps(size) - kept
        if rest > 0:
            Kernel.call_2(KernelCall.unmap_memory, start + kept, rest)
        Kernel.call_3(KernelCall.advise_memory, start, kept, 14)

    # Has the memory behind pages made at once, which takes far less time than a fault for each page.
    # Older kernels refuse, and make it as it is touched.
    fill_pages(start=int, size=int):
        first = start & -4096
        Kernel.call_3(KernelCall.advise_memory, first, (start + size + 4095 & -4096) - first, 23)

    # Gives pages another size and address; 0 when the system cannot, or when small pages would become
    # part of a large buffer.
    resize_pages(start=int, size=int, new_size=int) -> int:
        if size < 0x200000 and new_size >= 0x200000:
            return 0
        result = Kernel.call_5(KernelCall.move_pages, start, self.whole_pages(size), self.large_steps(new_size), 1, 0)
        if result < 0 and result > -4096:
            return 0
        address = self.address_from_result(result)
        self.settle_pages(address, new_size)
        return address

    release_pages(start=int, size=int) -> bool:
        return Kernel.call_2(KernelCall.unmap_memory, start, self.whole_pages(size)) == 0

    write_bytes(handle=int, address=int, length=int) -> bool:
        failed = self.write_all(handle, address, length)
        if handle == 1 and failed == -32:
            self.end_without_reader()
        return failed == 0

    # 0, or the failure as the kernel gives it.
    write_all(handle=int, address=int, length=int) -> int:
        when comptime.is_android:
            if handle == 1 or handle == 2:
                self.write_log(handle, address, length)
                return 0
        at = address
        end = address + length
        while at < end:
            written = Kernel.call_3(KernelCall.write, handle, at, end - at)
            if written > 0:
                at += written
            elif written == -11:
                self.sleep_thread(1000)
            elif written != -4:
                return written
        return 0

    # For a thread that has no memory.
    end_at_once(message=string):
        Kernel.call_3(KernelCall.write, 2, self.rt_string_data(message), self.rt_string_byte_length(message))
        Kernel.call_1(KernelCall.exit_group, 101)

    monotonic_time() -> int:
        return self.read_clock(1)

    # Microseconds of a kernel clock.
    read_clock(number=int) -> int:
        time = self.rt_memory_alloc(16)
        Kernel.call_2(KernelCall.clock_time, number, time)
        result = Memory.load_i64(time) * 1000000 + Memory.load_i64(time + 8) / 1000
        self.rt_memory_free(time)
        return result

    sleep_thread(microseconds=int):
        time = self.time_record(microseconds)
        Kernel.call_4(KernelCall.clock_sleep, 1, 0, time, 0)
        self.rt_memory_free(time)

    # A person at a terminal sees each line at once. Devices of kind 1, such as the one that drops
    # everything, are none.
    when comptime.is_linux:
        flush_each_line() -> bool:
            status = self.rt_memory_alloc(256)
            result = Kernel.call_5(KernelCall.file_status, 1, self.rt_string_data(""), 0x1000, 1, status)
            is_device = Memory.load_u16(status + 28) & 0xf000 == 0x2000
            device_kind = Memory.load_u32(status + 128)
            self.rt_memory_free(status)
            return result == 0 and is_device and device_kind != 1
