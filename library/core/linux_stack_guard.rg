when comptime.is_linux and not comptime.virtual_machine

# Programs that do not check their stack learn of an overflow from the kernel: the page below the stack
# cannot be touched, and the signal for that comes on a stack of its own.

SegmentFault:
    signal = 11
    stack_size = 0x10000
    on_stack = 0x8000000
    with_information = 4
    not_blocked = 0x40000000
    has_return = 0x4000000

extend Runtime:
    # The handler never returns, so the kernel needs no code to return to.
    rt_stack_guard(handler=int):
        word = self.pointer_size()
        record = self.rt_memory_alloc(word * 3 + 8)
        self.store_pointer(record, self.allocate_pages(SegmentFault.stack_size))
        self.store_pointer(record + word, 0)
        self.store_pointer(record + word * 2, SegmentFault.stack_size)
        Kernel.call_2(KernelCall.signal_stack, record, 0)
        self.set_fault_action(record, handler)
        self.rt_memory_free(record)

    set_fault_action(record=int, handler=int):
        word = self.pointer_size()
        flags = SegmentFault.on_stack | SegmentFault.with_information | SegmentFault.not_blocked | SegmentFault.has_return
        self.store_pointer(record, handler)
        self.store_pointer(record + word, flags if handler != 0 else 0)
        self.store_pointer(record + word * 2, handler)
        Memory.store_64(record + word * 3, 0)
        Kernel.call_4(KernelCall.signal_action, SegmentFault.signal, record, 0, 8)

    # Nothing but the stack lies in the 128 MiB below its end. Any other bad address ends the program
    # as if nobody had asked for the signal.
    rt_stack_fault(report=int):
        address = self.load_pointer(report + (16 if self.pointer_size() == 8 else 12))
        high = Memory.load_i64(Machine.thread_block() + ThreadBlock.main_stack_high)
        if address < high and address > high - 0x8000000:
            self.rt_fail_stack()
        record = self.rt_memory_alloc(64)
        self.set_fault_action(record, 0)
        Kernel.call_2(KernelCall.kill, Kernel.call_1(KernelCall.process_number, 0), SegmentFault.signal)
