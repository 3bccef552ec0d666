# A pool keeps its objects in chunks, in the order of their creation. Before each object stand its
# chunk and, as before every object, a size class and a generation; two bits of the class say that
# the object lies in a chunk and that its pool still holds it. A slot is used once; a chunk without
# living objects serves again as a whole, in this pool or a later one with objects of this size, so
# that weak references to old objects always find a generation. An object has its place before its
# `init` runs, but the pool holds it only from the end of that on.

PoolSlot:
    chunk = -16
    in_chunk = 0x80000000
    held = 0x40000000
    one_generation = 0x100000000  # in the word of class and generation
    header_size = 16

PoolChunk:
    pool = 0
    next = 8
    living = 16  # slots that have not been used count, too
    limit = 24
    capacity = 32
    slot_size = 40
    previous = 48
    uses = 56
    first_object = 80

extend Runtime:
    rt_pool_new(description=int, record=int, size=int, plain=int) -> int:
        pool = self.take_block(PoolObject.size)
        self.clear_words(pool, pool + PoolObject.size)
        Memory.store_64(pool, 1)
        Memory.store_64(pool + Object.description, description)
        Memory.store_64(pool + PoolObject.description, description)
        Memory.store_64(pool + PoolObject.record, record)
        Memory.store_64(pool + PoolObject.element_size, size + 7 & -8)
        Memory.store_64(pool + PoolObject.plain, plain)
        return pool

    # `held` is 1 when nothing runs before the object is made, so that the pool can hold it at once, else 0.
    rt_pool_alloc(pool=int, held=int) -> int:
        object = Memory.load_i64(pool + PoolObject.next_object)
        if object == Memory.load_i64(pool + PoolObject.limit):
            object = self.add_chunk(pool)
        end = object + Memory.load_i64(pool + PoolObject.element_size)
        Memory.store_64(pool + PoolObject.next_object, end + PoolSlot.header_size)
        Memory.store_64(pool + PoolObject.count, Memory.load_i64(pool + PoolObject.count) + held)
        Memory.store_64(object + PoolSlot.chunk, Memory.load_i64(pool + PoolObject.last_chunk))
        Memory.store_32(object + Object.block_class, PoolSlot.in_chunk + held * PoolSlot.held)
        Memory.store_64(object, 1 + held)
        Memory.store_64(object + Object.description, Memory.load_i64(pool + PoolObject.record))
        self.clear_words(object + Object.first_field, end)
        return object

    # The pool may have ended while the `init` of the object waited.
    rt_pool_add(object=int):
        pool = Memory.load_i64(Memory.load_i64(object + PoolSlot.chunk) + PoolChunk.pool)
        if pool != 0:
            Memory.store_64(pool + PoolObject.count, Memory.load_i64(pool + PoolObject.count) + 1)
            Memory.store_32(object + Object.block_class, PoolSlot.in_chunk | PoolSlot.held)
            Memory.store_64(object, Memory.load_i64(object) + 1)

    # Gives the place for the first object of a new last chunk. The old one may have lost all its
    # objects and then serves again.
    add_chunk(pool=int) -> int:
        last = Memory.load_i64(pool + PoolObject.last_chunk)
        if last != 0 and Memory.load_i64(last + PoolChunk.living) == 0:
            previous = Memory.load_i64(last + PoolChunk.previous)
            Memory.store_64(previous + PoolChunk.next if previous != 0 else pool + PoolObject.first_chunk, 0)
            self.spare_chunk(last)
            last = previous
        slot_size = PoolSlot.header_size + Memory.load_i64(pool + PoolObject.element_size)
        chunk = self.take_spare_chunk(slot_size)
        if chunk == 0:
            chunk = self.new_chunk(slot_size, Memory.load_i64(pool + PoolObject.count))
        Memory.store_64(chunk + PoolChunk.pool, pool)
        Memory.store_64(chunk + PoolChunk.next, 0)
        Memory.store_64(chunk + PoolChunk.previous, last)
        Memory.store_64(chunk + PoolChunk.living, Memory.load_i64(chunk + PoolChunk.capacity))
        Memory.store_64(pool + PoolObject.last_chunk, chunk)
        Memory.store_64(pool + PoolObject.limit, Memory.load_i64(chunk + PoolChunk.limit))
        Memory.store_64(last + PoolChunk.next if last != 0 else pool + PoolObject.first_chunk, chunk)
        return chunk + PoolChunk.first_object

    # Chunks grow with their pool from 8 to 1024 objects, but stay small enough to share pages.
    new_chunk(slot_size=int, count=int) -> int:
        capacity = clamp(count, 8, clamp(28000 / slot_size, 8, 1024))
        chunk = self.take_block(PoolChunk.first_object + capacity * slot_size)
        limit = chunk + PoolChunk.first_object + capacity * slot_size
        Memory.store_64(chunk + PoolChunk.capacity, capacity)
        Memory.store_64(chunk + PoolChunk.limit, limit)
        Memory.store_64(chunk + PoolChunk.slot_size, slot_size)
        Memory.store_64(chunk + PoolChunk.uses, 0)
        object = chunk + PoolChunk.first_object
        while object < limit:
            Memory.store_64(object + Object.block_class, 0)
            object += slot_size
        return chunk

    take_spare_chunk(slot_size=int) -> int:
        place = Machine.thread_block() + ThreadBlock.spare_chunks
        chunk = Memory.load_i64(place)
        while chunk != 0:
            if Memory.load_i64(chunk + PoolChunk.slot_size) == slot_size:
                Memory.store_64(place, Memory.load_i64(chunk + PoolChunk.next))
                return chunk
            place = chunk + PoolChunk.next
            chunk = Memory.load_i64(place)
        return 0

    # Ends the storage of an object in a chunk, and the chunk's use after its last object.
    free_pool_slot(object=int):
        self.next_generation(object)
        chunk = Memory.load_i64(object + PoolSlot.chunk)
        living = Memory.load_i64(chunk + PoolChunk.living) - 1
        Memory.store_64(chunk + PoolChunk.living, living)
        if living == 0:
            pool = Memory.load_i64(chunk + PoolChunk.pool)
            if pool == 0:
                self.spare_chunk(chunk)
            elif chunk != Memory.load_i64(pool + PoolObject.last_chunk):
                self.unlink_chunk(pool, chunk)

    unlink_chunk(pool=int, chunk=int):
        next = Memory.load_i64(chunk + PoolChunk.next)
        previous = Memory.load_i64(chunk + PoolChunk.previous)
        Memory.store_64(next + PoolChunk.previous, previous)
        Memory.store_64(previous + PoolChunk.next if previous != 0 else pool + PoolObject.first_chunk, next)
        self.spare_chunk(chunk)

    # Each use of a chunk takes at most one generation of its slots. Near the last one it is given up.
    spare_chunk(chunk=int):
        uses = Memory.load_i64(chunk + PoolChunk.uses) + 1
        if uses < 0x7fffe:
            place = Machine.thread_block() + ThreadBlock.spare_chunks
            Memory.store_64(chunk + PoolChunk.uses, uses)
            Memory.store_64(chunk + PoolChunk.next, Memory.load_i64(place))
            Memory.store_64(place, chunk)

    is_held(pool=int, object=int) -> bool:
        class_bits = Memory.load_u32(object + Object.block_class)
        if class_bits & PoolSlot.in_chunk == 0 or class_bits & PoolSlot.held == 0:
            return false
        return Memory.load_i64(Memory.load_i64(object + PoolSlot.chunk) + PoolChunk.pool) == pool

    rt_pool_remove(pool=int, object=int, location=int):
        if object == 0 or not self.is_held(pool, object):
            self.rt_fail("the object is not in this pool", location)
        Memory.store_32(object + Object.block_class, PoolSlot.in_chunk)
        Memory.store_64(pool + PoolObject.count, Memory.load_i64(pool + PoolObject.count) - 1)
        self.rt_release(object)

    # The object behind the one at the cursor. A loop holds that one, and thereby the chunk, until it has
    # the next.
    rt_pool_next(pool=int, cursor=int) -> int:
        slot_size = PoolSlot.header_size + Memory.load_i64(pool + PoolObject.element_size)
        chunk = Memory.load_i64(pool + PoolObject.first_chunk)
        object = chunk + PoolChunk.first_object
        if cursor != 0:
            chunk = Memory.load_i64(cursor + PoolSlot.chunk)
            object = cursor + slot_size
        while chunk != 0:
            end = self.end_of_chunk(pool, chunk)
            while object != end:
                if Memory.load_u32(object + Object.block_class) & PoolSlot.held != 0:
                    self.rt_retain(object)
                    return object
                object += slot_size
            chunk = Memory.load_i64(chunk + PoolChunk.next)
            object = chunk + PoolChunk.first_object
        return 0

    # Behind the last slot that has been used.
    end_of_chunk(pool=int, chunk=int) -> int:
        if chunk == Memory.load_i64(pool + PoolObject.last_chunk):
            return Memory.load_i64(pool + PoolObject.next_object)
        return Memory.load_i64(chunk + PoolChunk.limit)

    # Objects that others still hold live on in their chunk.
    rt_pool_destroy(pool=int):
        chunk = Memory.load_i64(pool + PoolObject.first_chunk)
        while chunk != 0:
            next = Memory.load_i64(chunk + PoolChunk.next)
            self.leave_chunk(chunk, self.end_of_chunk(pool, chunk), Memory.load_i64(pool + PoolObject.plain) != 0)
            chunk = next
        self.rt_object_free(pool)

    # The chunk counts as one living object more until all of them are let go. Most objects that need
    # nothing done at their end are held by nobody else, and end here.
    leave_chunk(chunk=int, end=int, plain=bool):
        Memory.store_64(chunk + PoolChunk.pool, 0)
        Memory.store_64(chunk + PoolChunk.living, Memory.load_i64(chunk + PoolChunk.living) + 1)
        slot_size = Memory.load_i64(chunk + PoolChunk.slot_size)
        object = chunk + PoolChunk.first_object
        gone = 1 + (Memory.load_i64(chunk + PoolChunk.limit) - end) / slot_size
        while object != end:
            class_bits = Memory.load_i64(object + Object.block_class)
            if class_bits & PoolSlot.held != 0:
                if plain and Memory.load_i64(object) == 1:
                    Memory.store_64(object + Object.block_class, class_bits - PoolSlot.held + PoolSlot.one_generation)
                    gone += 1
                else:
                    Memory.store_32(object + Object.block_class, PoolSlot.in_chunk)
                    self.rt_release(object)
            object += slot_size
        living = Memory.load_i64(chunk + PoolChunk.living) - gone
        Memory.store_64(chunk + PoolChunk.living, living)
        if living == 0:
            self.spare_chunk(chunk)
