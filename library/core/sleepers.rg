# A binary heap of those who sleep: wake time, fiber, and a ticket that the fiber holds as long as it
# sleeps. Who was woken early has no such ticket any more; the entry then counts for nothing, and goes at
# the latest when most of them do.

Sleeper:
    time = 0
    fiber = 8
    ticket = 16
    size = 24

extend Runtime:
    add_sleeper(fiber=int, time=int):
        thread = Machine.thread_block()
        ticket = Memory.load_i64(thread + ThreadBlock.next_ticket) + 1
        Memory.store_64(thread + ThreadBlock.next_ticket, ticket)
        Memory.store_64(fiber + Fiber.waits_for, ticket)
        count = Memory.load_i64(thread + ThreadBlock.sleeper_count)
        self.reserve_sleepers(thread, count)
        heap = Memory.load_i64(thread + ThreadBlock.sleepers)
        place = count
        while place > 0 and time < Memory.load_i64(heap + (place - 1 >> 1) * Sleeper.size):
            parent = place - 1 >> 1
            Memory.copy_memory(heap + place * Sleeper.size, heap + parent * Sleeper.size, Sleeper.size)
            place = parent
        entry = heap + place * Sleeper.size
        Memory.store_64(entry, time)
        Memory.store_64(entry + Sleeper.fiber, fiber)
        Memory.store_64(entry + Sleeper.ticket, ticket)
        Memory.store_64(thread + ThreadBlock.sleeper_count, count + 1)

    # Doubles the heap whenever its count reaches a power of two from 16 on.
    reserve_sleepers(thread=int, count=int):
        if count == 0 or count >= 16 and count & count - 1 == 0:
            old = Memory.load_i64(thread + ThreadBlock.sleepers)
            heap = self.resize_block(old, count * Sleeper.size, max(count * 2, 16) * Sleeper.size)
            Memory.store_64(thread + ThreadBlock.sleepers, heap)

    wake_sleepers():
        thread = Machine.thread_block()
        if Memory.load_i64(thread + ThreadBlock.sleeper_count) == 0:
            return
        now = self.monotonic_time()
        first = self.first_sleeper(thread)
        while first != 0 and Memory.load_i64(first) <= now:
            fiber = Memory.load_i64(first + Sleeper.fiber)
            self.remove_first_sleeper(thread, first)
            Memory.store_64(fiber + Fiber.waits_for, 0)
            self.make_ready(fiber)
            first = self.first_sleeper(thread)

    # The entry of the one who wakes first, or 0 when nobody sleeps.
    first_sleeper(thread=int) -> int:
        heap = Memory.load_i64(thread + ThreadBlock.sleepers)
        while Memory.load_i64(thread + ThreadBlock.sleeper_count) > 0:
            if self.still_sleeps(heap):
                return heap
            self.remove_first_sleeper(thread, heap)
            Memory.store_64(thread + ThreadBlock.ended_sleeps, Memory.load_i64(thread + ThreadBlock.ended_sleeps) - 1)
        return 0

    still_sleeps(entry=int) -> bool:
        return Memory.load_i64(Memory.load_i64(entry + Sleeper.fiber) + Fiber.waits_for) == Memory.load_i64(entry + Sleeper.ticket)

    remove_first_sleeper(thread=int, heap=int):
        count = Memory.load_i64(thread + ThreadBlock.sleeper_count) - 1
        Memory.store_64(thread + ThreadBlock.sleeper_count, count)
        self.sink_sleeper(heap, count, 0, heap + count * Sleeper.size)

    # Puts an entry at the place, or below it when others there wake first. Those who wake at the same time
    # keep the order in which they fell asleep.
    sink_sleeper(heap=int, count=int, start=int, entry=int):
        place = start
        child = place * 2 + 1
        while child < count:
            if child + 1 < count and self.wakes_first(heap + (child + 1) * Sleeper.size, heap + child * Sleeper.size):
                child += 1
            if not self.wakes_first(heap + child * Sleeper.size, entry):
                break
            Memory.copy_memory(heap + place * Sleeper.size, heap + child * Sleeper.size, Sleeper.size)
            place = child
            child = place * 2 + 1
        Memory.move_memory(heap + place * Sleeper.size, entry, Sleeper.size)

    # For a fiber that is woken early.
    end_sleep(fiber=int):
        thread = Machine.thread_block()
        Memory.store_64(fiber + Fiber.waits_for, 0)
        ended = Memory.load_i64(thread + ThreadBlock.ended_sleeps) + 1
        Memory.store_64(thread + ThreadBlock.ended_sleeps, ended)
        if ended * 2 > Memory.load_i64(thread + ThreadBlock.sleeper_count):
            self.drop_ended_sleeps(thread)

    # The place behind the entries that stay is free, and holds each one while it finds its place.
    drop_ended_sleeps(thread=int):
        heap = Memory.load_i64(thread + ThreadBlock.sleepers)
        end = heap
        for i in range(Memory.load_i64(thread + ThreadBlock.sleeper_count)):
            entry = heap + i * Sleeper.size
            if self.still_sleeps(entry):
                Memory.move_memory(end, entry, Sleeper.size)
                end += Sleeper.size
        count = (end - heap) / Sleeper.size
        for i in range(count / 2 - 1, -1, -1):
            Memory.copy_memory(end, heap + i * Sleeper.size, Sleeper.size)
            self.sink_sleeper(heap, count, i, end)
        Memory.store_64(thread + ThreadBlock.sleeper_count, count)
        Memory.store_64(thread + ThreadBlock.ended_sleeps, 0)

    wakes_first(left=int, right=int) -> bool:
        difference = Memory.load_i64(left) - Memory.load_i64(right)
        if difference == 0:
            difference = Memory.load_i64(left + Sleeper.ticket) - Memory.load_i64(right + Sleeper.ticket)
        return difference < 0
