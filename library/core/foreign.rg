# What calls of foreign functions need: buffers that end with the call, texts in the form of C, and
# callbacks.

extend Runtime:
    # Buffers lie behind a word that links those of one call; the token is the first link.
    rt_foreign_begin() -> int:
        scope = self.rt_memory_alloc(8)
        Memory.store_64(scope, 0)
        return scope

    rt_foreign_keep(scope=int, buffer=int):
        if buffer != 0:
            Memory.store_64(buffer - 8, Memory.load_i64(scope))
            Memory.store_64(scope, buffer)

    rt_foreign_end(scope=int):
        buffer = Memory.load_i64(scope)
        while buffer != 0:
            next = Memory.load_i64(buffer - 8)
            self.rt_foreign_free(buffer)
            buffer = next
        self.rt_memory_free(scope)

    rt_foreign_buffer(size=int) -> int:
        if size > 0x1000000000:
            self.fail_without_memory()
        buffer = self.rt_memory_alloc(size + 16) + 8
        Memory.fill_memory(buffer, 0, size + 8)
        return buffer

    rt_foreign_free(buffer=int):
        if buffer != 0:
            self.rt_memory_free(buffer - 8)

    rt_c_string(text=null(string)) -> int:
        if value := text:
            return self.rt_c_copy(self.rt_string_data(value), self.rt_string_byte_length(value))
        return 0

    rt_c_string_wide(text=null(string)) -> int:
        if value := text:
            buffer = self.rt_foreign_buffer(self.rt_string_byte_length(value) * 2)
            at = buffer
            for character in value:
                at = self.write_units(at, int(character))
            return buffer
        return 0

    rt_c_copy(start=int, size=int) -> int:
        buffer = self.rt_foreign_buffer(size)
        Memory.copy_memory(buffer, start, size)
        return buffer

    rt_string_from_c(start=int, plain=bool) -> null(string):
        if start == 0:
            return self.text_for_nothing(plain)
        return Machine.text_at(self.text_from_outside(start, self.c_length(start)))

    rt_string_from_c_wide(start=int, plain=bool) -> null(string):
        if start == 0:
            return self.text_for_nothing(plain)
        end = start
        while Memory.load_u16(end) != 0:
            end += 2
        builder = self.open_builder()
        at = start
        while at < end:
            character = self.character_of_units(at, end)
            self.append_character(builder, 0xfffd if self.is_half_of_pair(character) else character)
            at += 2 if character < 0x10000 else 4
        return self.take_text(builder)

    # A null pointer is the empty text where a text must be.
    text_for_nothing(plain=bool) -> null(string):
        if plain:
            return ""
        return null

# A callback is an object of a foreign callback type that outside code may call. It lives as long as
# the registration that it belongs to. Both are objects of one kind; a registration has no receiver.
Callback:
    receiver = 16
    table = 24
    registry = 32
    slot = 40
    next = 48
    thread = 56
    size = 64
    slots = 32

extend Runtime:
    rt_callback_register(registry=int, receiver=int, table=int, holder=int, location=int) -> int:
        description = Machine.static_name_address(BuiltinObject.registration)
        registration = Memory.load_i64(holder)
        if registration == 0:
            registration = self.rt_object_alloc(Callback.size, description)
            Memory.store_64(holder, registration)
        entry = self.rt_object_alloc(Callback.size, description)
        self.rt_retain(receiver)
        Memory.store_64(entry + Callback.receiver, receiver)
        Memory.store_64(entry + Callback.table, table)
        Memory.store_64(entry + Callback.registry, registry)
        Memory.store_64(entry + Callback.thread, Machine.thread_block())
        when comptime.extra_pass:
            self.prepare_turns(Machine.thread_block())
        Memory.store_64(entry + Callback.next, Memory.load_i64(registration + Callback.next))
        Memory.store_64(registration + Callback.next, entry)
        return self.enter_callback(registry, entry, location)

    when not comptime.is_web:
        # Outside code may call from any thread while others come and go.
        lock_callbacks():
            Memory.store_64(Machine.thread_block() + ThreadBlock.is_at_callbacks, 1)
            self.lock(self.main_block() + ThreadBlock.callback_lock)

        unlock_callbacks():
            self.unlock(self.main_block() + ThreadBlock.callback_lock)
            Memory.store_64(Machine.thread_block() + ThreadBlock.is_at_callbacks, 0)

        enter_callback(registry=int, entry=int, location=int) -> int:
            first = self.main_block()
            self.lock_callbacks()
            slot = 0
            while slot < Callback.slots and Memory.load_i64(registry + slot * 8) != 0:
                slot += 1
            if slot == Callback.slots:
                self.unlock_callbacks()  # the end of the program may call back
                self.rt_fail(f"there are more than {Callback.slots} callbacks of one type", location)
            Memory.store_64(registry + slot * 8, entry)
            Memory.store_64(entry + Callback.slot, slot)
            Memory.store_64(first + ThreadBlock.callback_count, Memory.load_i64(first + ThreadBlock.callback_count) + 1)
            self.unlock_callbacks()
            return slot

        leave_callback(entry=int):
            first = self.main_block()
            self.lock_callbacks()
            Memory.store_64(Memory.load_i64(entry + Callback.registry) + Memory.load_i64(entry + Callback.slot) * 8, 0)
            Memory.store_64(first + ThreadBlock.callback_count, Memory.load_i64(first + ThreadBlock.callback_count) - 1)
            self.unlock_callbacks()

        rt_callback_find(registry=int, slot=int) -> int:
            when not comptime.extra_pass and not comptime.virtual_machine:
                self.refuse_other_threads()
            # A signal may have interrupted the thread here, which would wait for itself.
            has_lock = self.is_at_callbacks()
            if not has_lock:
                self.lock_callbacks()
            entry = Memory.load_i64(registry + slot * 8)
            self.rt_retain(entry)
            if not has_lock:
                self.unlock_callbacks()
            return entry

        is_at_callbacks() -> bool:
            block = Machine.thread_block()
            thread = Memory.load_i64(block + ThreadBlock.runs_as)
            if thread != 0 and Memory.load_i64(thread + ThreadBlock.is_at_callbacks) != 0:
                return true
            return Memory.load_i64(block + ThreadBlock.is_at_callbacks) != 0

    # With one block for all, another thread would destroy what the program's own has there. A library
    # knows no stack: its host may call from any thread.
    when not comptime.extra_pass and not comptime.is_web and not comptime.virtual_machine:
        refuse_other_threads():
            thread = Machine.thread_block()
            high = Memory.load_i64(thread + ThreadBlock.main_stack_high)
            pointer = Machine.stack_pointer()
            if high != 0 and (pointer < Memory.load_i64(thread + ThreadBlock.main_stack_low) or pointer >= high):
                self.rt_outside_exit()
                self.end_at_once("failure: outside code called back from a thread of its own, which cannot work here\n")

    rt_registration_destroy(registration=int):
        receiver = Memory.load_i64(registration + Callback.receiver)
        if receiver != 0:
            self.rt_release(receiver)
            self.rt_elements_check()
        else:
            entry = Memory.load_i64(registration + Callback.next)
            while entry != 0:
                next = Memory.load_i64(entry + Callback.next)
                self.leave_callback(entry)
                self.rt_release(entry)
                entry = next
        self.rt_object_free(registration)

# A list or map on whose element a function works while others may run: tasks, callbacks, whoever calls a
# library. The three words from its count on change when one of them adds an element or removes one: the
# function would go on with what stands there no more. The fiber that called it compares whenever it goes on.
HeldElements:
    next = 0
    container = 8
    words = 16
    location = 40

extend Runtime:
    rt_elements_hold(held=int, container=int, location=int) -> int:
        first = Memory.load_i64(Machine.thread_block() + ThreadBlock.current_fiber) + Fiber.held_elements
        Memory.store_64(held + HeldElements.next, Memory.load_i64(first))
        Memory.store_64(held + HeldElements.container, container)
        Memory.store_64(held + HeldElements.words, Memory.load_i64(container))
        Memory.store_64(held + HeldElements.words + 8, Memory.load_i64(container + 8))
        Memory.store_64(held + HeldElements.words + 16, Memory.load_i64(container + 16))
        Memory.store_64(held + HeldElements.location, location)
        Memory.store_64(first, held)
        return held

    # Ends all that was held since, too.
    rt_elements_release(held=int):
        fiber = Memory.load_i64(Machine.thread_block() + ThreadBlock.current_fiber)
        Memory.store_64(fiber + Fiber.held_elements, Memory.load_i64(held + HeldElements.next))

    # Whatever lets others run ends with this: a wait, a call of outside code, a callback.
    rt_elements_check():
        fiber = self.current_fiber()
        held = Memory.load_i64(fiber + Fiber.held_elements)
        if held == 0:
            return
        when not comptime.is_web:
            if Memory.load_i64(fiber + Fiber.state) != FiberState.running:
                return  # its thread only looks for others who can go on
        while held != 0:
            container = Memory.load_i64(held + HeldElements.container)
            for i in range(0, 24, 8):
                if Memory.load_i64(container + i) != Memory.load_i64(held + HeldElements.words + i):
                    self.fail_changed(held)
            held = Memory.load_i64(held + HeldElements.next)

    fail_changed(held=int):
        self.rt_fail("elements were added or removed while this call works on them", Memory.load_i64(held + HeldElements.location))

    # When the fiber is in outside code, that may be at work on the list and would go on in the old buffer, on
    # another thread and at this very moment.
    refuse_change(fiber=int, list=int):
        if Memory.load_i64(fiber + Fiber.state) != FiberState.running:
            return
        held = Memory.load_i64(fiber + Fiber.held_elements)
        while held != 0:
            if Memory.load_i64(held + HeldElements.container) == list + ListObject.count:
                self.fail_changed(held)
            held = Memory.load_i64(held + HeldElements.next)
