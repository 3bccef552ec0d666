# Memory comes in blocks of fixed sizes, each with 8 bytes before it: the number of its size class
# and a generation that changes when an object in it ends. Weak references look at both after that
# end, so a block is never split, merged or given back; it waits in its thread's list for the next
# use of its class.

# Blocks from `large` on have pages of their own. Buffers from `huge` on, which have 32 MiB, go back to
# the system at their end.
BlockClass:
    large = 84
    huge = 124
    count = 177

extend Runtime:
    # With threads the count changes in one step. That of a constant stays as it is, so that threads
    # which use the same text do not wait for each other.
    rt_retain(object=int):
        when comptime.extra_pass:
            if object != 0 and Memory.load_i64(object) < Object.count_of_constants:
                Atomic.add(object, 1)
        else:
            if object != 0:
                Memory.store_64(object, Memory.load_i64(object) + 1)

    rt_release(object=int):
        if self.drop_reference(object):
            self.end_object(object)

    # Whether that was the last one.
    drop_reference(object=int) -> bool:
        if object == 0:
            return false
        when comptime.extra_pass:
            return Memory.load_i64(object) < Object.count_of_constants and Atomic.add(object, -1) == 1
        else:
            count = Memory.load_i64(object) - 1
            Memory.store_64(object, count)
            return count == 0

    # The negative count lets the object's own code hold and drop it once more while it ends.
    end_object(object=int):
        Memory.store_64(object, -0x4000000000000000)
        description = Memory.load_i64(object + Object.description)
        end_function = Memory.load_i64(description + RecordDescription.end_function)
        if end_function != 0:
            Machine.call_function_1(end_function, object)
        else:
            self.rt_object_free(object)

    rt_object_alloc(size=int, description=int) -> int:
        object = self.rt_object_take(size, description)
        self.clear_words(object + Object.first_field, object + size)
        return object

    # The same, but the caller writes all fields.
    rt_object_take(size=int, description=int) -> int:
        list = Machine.thread_block() + ThreadBlock.free_blocks + (size + 15 >> 4) * 8
        object = Memory.load_i64(list) if size <= 1024 else 0
        if object == 0:
            return self.take_new_object(size, description)
        Memory.store_64(list, Memory.load_i64(object))
        Memory.store_64(object, 1)
        Memory.store_64(object + Object.description, description)
        return object

    take_new_object(size=int, description=int) -> int:
        object = self.take_block(size)
        Memory.store_64(object, 1)
        Memory.store_64(object + Object.description, description)
        return object

    rt_object_free(object=int):
        if Memory.load_u32(object + Object.block_class) >= 0x80000000:
            self.free_pool_slot(object)
        elif self.next_generation(object):
            self.give_block_back(object)

    rt_memory_alloc(size=int) -> int:
        return self.take_block(size)

    rt_memory_free(address=int):
        if address != 0:
            number = Memory.load_u32(address + Object.block_class) & 255
            if number < BlockClass.huge or not self.release_pages(address - 8, self.class_size(number) + 8):
                self.give_block_back(address)

    # A block for `size` bytes with the first `used` of another one, which ends. What grows will often
    # grow on: a large block may come from a much larger one that is free. Without such a one its pages
    # only move to other addresses.
    resize_block(block=int, used=int, size=int) -> int:
        if block == 0:
            return self.take_block(size)
        old_class = Memory.load_u32(block + Object.block_class) & 255
        if size <= self.class_size(old_class):
            return block
        new_class = self.block_class(size)
        result = 0
        if new_class >= BlockClass.large:
            result = self.take_larger_block(new_class)
            if result == 0 and old_class >= BlockClass.large:
                result = self.move_large_block(block, old_class, new_class)
                if result != 0:
                    return result
        if result == 0:
            result = self.take_block(size)
        Memory.copy_memory(result, block, used)
        self.rt_memory_free(block)
        return result

    take_larger_block(number=int) -> int:
        for i in range(number, min(number + 16, BlockClass.count)):
            block = self.take_free_block(i)
            if block != 0:
                return block
        return 0

    # A free block of the class, or 0.
    take_free_block(number=int) -> int:
        list = Machine.thread_block() + ThreadBlock.free_blocks + number * 8
        block = Memory.load_i64(list)
        if block != 0:
            Memory.store_64(list, Memory.load_i64(block))
        return block

    move_large_block(block=int, old_class=int, new_class=int) -> int:
        header = Memory.load_u32(block + Object.block_class)
        start = self.resize_pages(block - 8, self.class_size(old_class) + 8, self.class_size(new_class) + 8)
        if start == 0:
            return 0
        Memory.store_32(start, header - old_class + new_class)
        return start + 8

    # False when the block has had all its generations: it is never used again.
    next_generation(object=int) -> bool:
        generation = Memory.load_u32(object + Object.generation) + 1
        Memory.store_32(object + Object.generation, generation)
        return generation < 0x7ffff

    # Writes zeros up to `end`, rounded up to a whole word, which the block always has.
    clear_words(start=int, end=int):
        if comptime.virtual_machine or end - start > 256:
            Memory.fill_memory(start, 0, end - start)
        else:
            at = start
            while at < end:
                Memory.store_64(at, 0)
                at += 8

    take_block(size=int) -> int:
        return self.take_block_of_class(max(size, 1) + 15 >> 4 if size <= 1024 else self.large_class(size))

    take_block_of_class(number=int) -> int:
        list = Machine.thread_block() + ThreadBlock.free_blocks + number * 8
        block = Memory.load_i64(list)
        if block == 0:
            return self.new_block(number)
        Memory.store_64(list, Memory.load_i64(block))
        return block

    give_block_back(block=int):
        thread = Machine.thread_block()
        number = Memory.load_u32(block + Object.block_class)
        when comptime.extra_pass:
            owner = number >> 8
            if owner != Memory.load_i64(thread + ThreadBlock.number):
                self.return_block(block, owner)
                return
            number = number & 255
        list = thread + ThreadBlock.free_blocks + number * 8
        Memory.store_64(block, Memory.load_i64(list))
        Memory.store_64(list, block)

    # Classes 0 to 64 hold 16 bytes more each.
    block_class(size=int) -> int:
        return max(size, 1) + 15 >> 4 if size <= 1024 else self.large_class(size)

    # Behind them four classes double the size. Exponent and leading bits of the size as a float
    # number those.
    large_class(size=int) -> int:
        if size > 0x3000000000:
            self.fail_without_memory()
        return (Machine.float_bits(float(size - 1)) >> 50) - 4067

    class_size(number=int) -> int:
        if number <= 64:
            return number << 4
        step = number - 65
        return (5 + (step & 3)) << (8 + (step >> 2))

    # Small blocks are cut from regions, the first of which has 256 KiB, the next ones twice as much.
    new_block(number=int) -> int:
        thread = Machine.thread_block()
        when comptime.extra_pass:
            returned = self.take_returned_block(thread, number)
            if returned != 0:
                return returned
        size = self.class_size(number) + 8
        start = Memory.load_i64(thread + ThreadBlock.fresh_next)
        if number >= BlockClass.large:
            start = self.new_region(size)
        else:
            if size > Memory.load_i64(thread + ThreadBlock.fresh_end) - start:
                self.end_spare_lists()
                block = self.take_free_block(number)
                if block != 0:
                    return block
                before = Memory.load_i64(thread + ThreadBlock.region_size)
                Memory.store_64(thread + ThreadBlock.spare_pause, before / 32)
                region = clamp(before * 2, 0x40000, 0x800000)
                start = self.new_region(region)
                Memory.store_64(thread + ThreadBlock.region_size, region)
                # Optimised loops may look at the word behind their elements, so the last one stays free.
                Memory.store_64(thread + ThreadBlock.fresh_end, start + region - 8)
            Memory.store_64(thread + ThreadBlock.fresh_next, start + size)
        when comptime.extra_pass:
            Memory.store_64(start, number | Memory.load_i64(thread + ThreadBlock.number) << 8)
        else:
            Memory.store_64(start, number)
        return start + 8

    new_region(size=int) -> int:
        start = self.allocate_pages(size)
        if start == 0:
            self.fail_without_memory()
        return start

    # The message itself needs a place.
    fail_without_memory():
        thread = Machine.thread_block()
        output = thread + ThreadBlock.output
        if Memory.load_i64(output + TextBuilder.capacity) == 0:
            Memory.store_64(output, thread + ThreadBlock.last_message)
            Memory.store_64(output + TextBuilder.capacity, 512)
        self.rt_fail("out of memory", 0)

# A block belongs to the thread that made it, whose number stands above its class. Other threads give
# it back into a list of that thread, which looks there before it asks for new memory.
when comptime.extra_pass:
    extend Runtime:
        return_block(block=int, owner=int):
            thread = Memory.load_i64(Memory.load_i64(self.main_block() + ThreadBlock.threads) + owner * 8)
            self.push_shared(thread + ThreadBlock.returned_blocks, block, block)

        # A block of the class, or 0.
        take_returned_block(thread=int, number=int) -> int:
            found = 0
            block = self.take_all_shared(thread + ThreadBlock.returned_blocks)
            while block != 0:
                next = Memory.load_i64(block)
                if found == 0 and Memory.load_u32(block + Object.block_class) & 255 == number:
                    found = block
                else:
                    self.give_block_back(block)
                block = next
            return found
