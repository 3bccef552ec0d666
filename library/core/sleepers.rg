# A binary heap of those who sleep: wake time, fiber, and a ticket that the fiber holds as long as it
# sleeps. Who was woken early has no such ticket any more; the entry then counts for nothing.

Sleeper:
    time = 0
    fiber = 8
    ticket = 16
    size = 24

extend Runtime:
    add_sleeper(fiber=int, time=int):
        thread = Machine.runtime_block()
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
        thread = Machine.runtime_block()
        if Memory.load_i64(thread + ThreadBlock.sleeper_count) == 0:
            return
        now = self.monotonic_time()
        while Memory.load_i64(thread + ThreadBlock.sleeper_count) > 0:
            heap = Memory.load_i64(thread + ThreadBlock.sleepers)
            if Memory.load_i64(heap) > now:
                return
            fiber = Memory.load_i64(heap + Sleeper.fiber)
            ticket = Memory.load_i64(heap + Sleeper.ticket)
            self.remove_first_sleeper(thread, heap)
            if Memory.load_i64(fiber + Fiber.waits_for) == ticket:
                Memory.store_64(fiber + Fiber.waits_for, 0)
                self.make_ready(fiber)

    # Those who wake at the same time keep the order in which they fell asleep.
    remove_first_sleeper(thread=int, heap=int):
        count = Memory.load_i64(thread + ThreadBlock.sleeper_count) - 1
        Memory.store_64(thread + ThreadBlock.sleeper_count, count)
        last = heap + count * Sleeper.size
        place = 0
        child = 1
        while child < count:
            if child + 1 < count and self.wakes_first(heap + (child + 1) * Sleeper.size, heap + child * Sleeper.size):
                child += 1
            if not self.wakes_first(heap + child * Sleeper.size, last):
                break
            Memory.copy_memory(heap + place * Sleeper.size, heap + child * Sleeper.size, Sleeper.size)
            place = child
            child = place * 2 + 1
        Memory.move_memory(heap + place * Sleeper.size, last, Sleeper.size)

    wakes_first(left=int, right=int) -> bool:
        difference = Memory.load_i64(left) - Memory.load_i64(right)
        if difference == 0:
            difference = Memory.load_i64(left + Sleeper.ticket) - Memory.load_i64(right + Sleeper.ticket)
        return difference < 0
