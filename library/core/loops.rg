# Loops whose passes may run side by side, over elements, chunks or groups of a list.

extend Runtime:
    rt_loop_open(list=int, writes=bool) -> int:
        self.rt_retain(list)
        return Memory.load_i64(list + ListObject.count)

    rt_loop_close(list=int, count=int, writes=bool):
        if Memory.load_i64(list + ListObject.count) != count:
            self.rt_fail("the length of the list changed in a parallel loop", 0)
        self.rt_release(list)

    # The elements that a loop has changed in a copy of the list take the place of the old ones. These end
    # with the copy. The buffer stays: a function may be at work on an element there.
    rt_loop_take_elements(list=int, copy=int):
        count = Memory.load_i64(list + ListObject.count)
        if count == Memory.load_i64(copy + ListObject.count):  # else the loop is about to fail
            size = count * self.element_size(list)
            data = Memory.load_i64(list + ListObject.data)
            changed = Memory.load_i64(copy + ListObject.data)
            if self.needs_release(Memory.load_i64(list + ListObject.element)):
                self.exchange(data, changed, size)
            else:
                Memory.copy_memory(data, changed, size)
        self.rt_release(copy)

    exchange(left=int, right=int, size=int):
        length = min(size, 4096)
        piece = self.rt_memory_alloc(length)
        for at in range(0, size, 4096):
            length = min(size - at, 4096)
            Memory.copy_memory(piece, left + at, length)
            Memory.copy_memory(left + at, right + at, length)
            Memory.copy_memory(right + at, piece, length)
        self.rt_memory_free(piece)

    rt_loop_chunk_count(count=int, size=int, location=int) -> int:
        if size < 1:
            self.rt_fail("the chunk size must be at least 1", location)
        return (count - 1) / size + 1 if count > 0 else 0

    # A list that lies in the buffer of the other one. It has no room of its own, which tells others to leave the
    # elements where they are.
    rt_loop_chunk(list=int, index=int, size=int, count=int) -> int:
        chunk = self.new_list(Memory.load_i64(list + ListObject.element))
        start = index * size
        chunk_count = min(size, count - start)
        data = Memory.load_i64(list + ListObject.data) + start * self.element_size(list)
        Memory.store_64(chunk + ListObject.data, data)
        Memory.store_64(chunk + ListObject.count, chunk_count)
        return chunk

    # Who still holds the chunk keeps a copy.
    rt_loop_end_chunk(chunk=int, location=int):
        data = Memory.load_i64(chunk + ListObject.data)
        count = Memory.load_i64(chunk + ListObject.count)
        Memory.store_64(chunk + ListObject.data, 0)
        Memory.store_64(chunk + ListObject.count, 0)
        if Memory.load_i64(chunk) > 1 and count > 0:
            self.set_capacity(chunk, count)
            copy = Memory.load_i64(chunk + ListObject.data)
            Memory.copy_memory(copy, data, count * self.element_size(chunk))
            Memory.store_64(chunk + ListObject.count, count)
            self.rt_array_retain(Memory.load_i64(chunk + ListObject.element), copy, count)
        self.rt_release(chunk)

    rt_loop_check_groups(groups=int, count=int, location=int):
        used = self.rt_memory_alloc(count)
        Memory.fill_memory(used, 0, count)
        for i in range(Memory.load_i64(groups + ListObject.count)):
            group = Memory.load_i64(Memory.load_i64(groups + ListObject.data) + i * 8)
            for j in range(Memory.load_i64(group + ListObject.count)):
                index = Memory.load_i64(Memory.load_i64(group + ListObject.data) + j * 8)
                if index < 0 or index >= count or Memory.load_u8(used + index) != 0:
                    self.rt_fail(f"index {index} of the groups is out of range or used twice", location)
                Memory.store_8(used + index, 1)
        self.rt_memory_free(used)

    rt_loop_group(list=int, groups=int, index=int) -> int:
        element = Memory.load_i64(list + ListObject.element)
        group = Memory.load_i64(Memory.load_i64(groups + ListObject.data) + index * 8)
        result = self.rt_list_new(element)
        for i in range(Memory.load_i64(group + ListObject.count)):
            place = Memory.load_i64(Memory.load_i64(group + ListObject.data) + i * 8)
            value = self.rt_list_element_address(list, place)
            self.retain_value(element, value)
            self.rt_list_push(result, value)
        return result

    rt_loop_end_group(result=int, list=int, groups=int, index=int, writes=bool, location=int):
        if writes:
            group = Memory.load_i64(Memory.load_i64(groups + ListObject.data) + index * 8)
            count = Memory.load_i64(group + ListObject.count)
            if Memory.load_i64(result + ListObject.count) != count:
                self.rt_fail("the length of the list changed in a parallel loop", location)
            element = Memory.load_i64(list + ListObject.element)
            size = self.element_size(list)
            for i in range(count):
                place = Memory.load_i64(Memory.load_i64(group + ListObject.data) + i * 8)
                value = self.rt_list_element_address(result, i)
                self.retain_value(element, value)
                self.release_value(element, self.rt_list_element_address(list, place))
                Memory.copy_memory(self.rt_list_element_address(list, place), value, size)
        self.rt_release(result)

    rt_loop_range_count(start=int, end=int, step=int, location=int) -> int:
        if step == 0:
            self.rt_fail("the step must not be 0", location)
        if step > 0:
            return int(u64(end - start - 1) / u64(step)) + 1 if end > start else 0
        return int(u64(start - end - 1) / u64(-step)) + 1 if end < start else 0

    rt_loop_frame_new(words=int) -> int:
        return self.rt_memory_alloc(words * 8)
