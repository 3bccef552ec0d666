# A pool keeps its objects in chunks, in the order of their creation. Before each object stand its
# chunk and, as before every object, a size class and a generation; two bits of the class say that
# the object lies in a chunk and that its pool still holds it. A slot is used once; a chunk without
# living objects serves again as a whole, in this pool or a later one with objects of this size, so
# that weak references to old objects always find a generation.

PoolSlot:
    chunk = -16
    in_chunk = 0x80000000
    held = 0x40000000
    header_size = 16

PoolChunk:
    pool = 0
    next = 8
    living = 16
    used = 24
    capacity = 32
    slot_size = 40
    previous = 48
    first_slot = 64

extend Runtime:
    rt_pool_new(description=int, record=int, size=int, plain=int) -> int:
        pool = self.take_block(PoolObject.size)
        self.clear_words(pool, pool + PoolObject.size)
        Memory.store_64(pool, 1)
        Memory.store_64(pool + Object.description, description)
        Memory.store_64(pool + PoolObject.description, description)
        Memory.store_64(pool + PoolObject.record, record)
        Memory.store_64(pool + PoolObject.element_size, size)
        Memory.store_64(pool + PoolObject.plain, plain)
        return pool

    rt_pool_alloc(pool=int) -> int:
        chunk = Memory.load_i64(pool + PoolObject.last_chunk)
        if chunk == 0 or Memory.load_i64(chunk + PoolChunk.used) == Memory.load_i64(chunk + PoolChunk.capacity):
            chunk = self.add_chunk(pool)
        used = Memory.load_i64(chunk + PoolChunk.used)
        Memory.store_64(chunk + PoolChunk.used, used + 1)
        Memory.store_64(chunk + PoolChunk.living, Memory.load_i64(chunk + PoolChunk.living) + 1)
        Memory.store_64(pool + PoolObject.count, Memory.load_i64(pool + PoolObject.count) + 1)
        object = self.slot_of_chunk(chunk, used)
        Memory.store_64(object + PoolSlot.chunk, chunk)
        Memory.store_32(object + Object.block_class, PoolSlot.in_chunk | PoolSlot.held)
        Memory.store_64(object, 2)
        Memory.store_64(object + Object.description, Memory.load_i64(pool + PoolObject.record))
        self.clear_words(object + Object.first_field, object + Memory.load_i64(pool + PoolObject.element_size))
        return object

    slot_of_chunk(chunk=int, index=int) -> int:
        size = Memory.load_i64(chunk + PoolChunk.slot_size)
        return chunk + PoolChunk.first_slot + PoolSlot.header_size + index * size

    # A new last chunk. The chunks of a pool grow from 8 to 1024 objects.
    add_chunk(pool=int) -> int:
        slot_size = PoolSlot.header_size + (Memory.load_i64(pool + PoolObject.element_size) + 7 & -8)
        last = Memory.load_i64(pool + PoolObject.last_chunk)
        chunk = self.take_spare_chunk(slot_size)
        if chunk == 0:
            capacity = clamp(Memory.load_i64(pool + PoolObject.count), 8, 1024)
            size = PoolChunk.first_slot + capacity * slot_size
            chunk = self.take_block(size)
            self.clear_words(chunk, chunk + size)
            Memory.store_64(chunk + PoolChunk.capacity, capacity)
            Memory.store_64(chunk + PoolChunk.slot_size, slot_size)
        Memory.store_64(chunk + PoolChunk.pool, pool)
        Memory.store_64(chunk + PoolChunk.next, 0)
        Memory.store_64(chunk + PoolChunk.previous, last)
        Memory.store_64(chunk + PoolChunk.used, 0)
        Memory.store_64(pool + PoolObject.last_chunk, chunk)
        if last == 0:
            Memory.store_64(pool + PoolObject.first_chunk, chunk)
        else:
            Memory.store_64(last + PoolChunk.next, chunk)
        return chunk

    take_spare_chunk(slot_size=int) -> int:
        place = Machine.runtime_block() + ThreadBlock.spare_chunks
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
        chunk = Memory.load_i64(object + PoolSlot.chunk)
        self.next_generation(object)
        living = Memory.load_i64(chunk + PoolChunk.living) - 1
        Memory.store_64(chunk + PoolChunk.living, living)
        pool = Memory.load_i64(chunk + PoolChunk.pool)
        if living == 0 and pool == 0:
            self.spare_chunk(chunk)
        elif living == 0 and chunk != Memory.load_i64(pool + PoolObject.last_chunk):
            self.unlink_chunk(pool, chunk)

    unlink_chunk(pool=int, chunk=int):
        next = Memory.load_i64(chunk + PoolChunk.next)
        previous = Memory.load_i64(chunk + PoolChunk.previous)
        Memory.store_64(next + PoolChunk.previous, previous)
        Memory.store_64(previous + PoolChunk.next if previous != 0 else pool + PoolObject.first_chunk, next)
        self.spare_chunk(chunk)

    # A chunk whose slots come near their last generation is given up.
    spare_chunk(chunk=int):
        for i in range(Memory.load_i64(chunk + PoolChunk.used)):
            if Memory.load_u32(self.slot_of_chunk(chunk, i) + Object.generation) >= 0x7ffe:
                return
        place = Machine.runtime_block() + ThreadBlock.spare_chunks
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
        chunk = Memory.load_i64(pool + PoolObject.first_chunk)
        index = 0
        if cursor != 0:
            chunk = Memory.load_i64(cursor + PoolSlot.chunk)
            size = Memory.load_i64(chunk + PoolChunk.slot_size)
            index = (cursor - self.slot_of_chunk(chunk, 0)) / size + 1
        while chunk != 0:
            while index < Memory.load_i64(chunk + PoolChunk.used):
                object = self.slot_of_chunk(chunk, index)
                if Memory.load_u32(object + Object.block_class) & PoolSlot.held != 0:
                    self.rt_retain(object)
                    return object
                index += 1
            chunk = Memory.load_i64(chunk + PoolChunk.next)
            index = 0
        return 0

    # Objects that others still hold live on in their chunk.
    rt_pool_destroy(pool=int):
        object = self.rt_pool_next(pool, 0)
        while object != 0:
            self.rt_pool_remove(pool, object, 0)
            next = self.rt_pool_next(pool, object)
            self.rt_release(object)
            object = next
        chunk = Memory.load_i64(pool + PoolObject.first_chunk)
        while chunk != 0:
            next = Memory.load_i64(chunk + PoolChunk.next)
            Memory.store_64(chunk + PoolChunk.pool, 0)
            if Memory.load_i64(chunk + PoolChunk.living) == 0:
                self.spare_chunk(chunk)
            chunk = next
        self.rt_object_free(pool)
