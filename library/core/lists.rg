# A list owns a buffer of elements. What an element needs (copies, ends, comparisons) is found
# through the description of its type.

# Programs make and drop small lists in loops. Those that have ended wait with their buffers, in a few chains,
# for the next lists with such elements, until other memory runs out. While a program fills more and more memory,
# larger buffers do not wait: the next lists may have few elements and stay.
SpareLists:
    chains = 24  # bits of the address that describes the elements
    smallest_class = 2  # of the buffers, which have 32
    largest_class = 18  # to 288 bytes: 256 and room for one more element
    longest_chain = 3000  # the count of a list that waits is the length from there on

extend Runtime:
    rt_list_new(element=int) -> int:
        chain = self.spare_lists(element)
        list = Memory.load_i64(chain)
        if list != 0:
            Memory.store_64(chain, Memory.load_i64(list))
            if Memory.load_i64(list + ListObject.element) == element:
                Memory.store_64(list, 1)
                Memory.store_64(list + ListObject.count, 0)
                return list
            self.end_list(list)
        return self.new_list(element)

    # A list without a buffer.
    new_list(element=int) -> int:
        list = self.take_block(ListObject.size)
        Memory.store_64(list, 1)
        Memory.store_64(list + Object.description, Machine.static_name_address(BuiltinObject.list))
        Memory.store_64(list + ListObject.element, element)
        Memory.store_64(list + ListObject.count, 0)
        Memory.store_64(list + ListObject.capacity, 0)
        Memory.store_64(list + ListObject.data, 0)
        return list

    spare_lists(element=int) -> int:
        return Machine.thread_block() + ThreadBlock.spare_lists + (element & SpareLists.chains)

    rt_list_new_sized(element=int, count=int) -> int:
        list = self.rt_list_new(element)
        self.rt_list_set_count(list, count)
        return list

    rt_list_set_count(list=int, count=int):
        if count > 0:
            self.ensure_capacity(list, count)
            Memory.fill_memory(Memory.load_i64(list + ListObject.data), 0, count * self.element_size(list))
            Memory.store_64(list + ListObject.count, count)

    element_size(list=int) -> int:
        return Memory.load_i64(Memory.load_i64(list + ListObject.element) + TypeDescription.size)

    ensure_capacity(list=int, capacity=int):
        if capacity > Memory.load_i64(list + ListObject.capacity):
            self.set_capacity(list, capacity)

    # Moves the elements to a buffer for `capacity` of them, which holds them all.
    set_capacity(list=int, capacity=int):
        size = self.element_size(list)
        if capacity > 0x1000000000 or capacity * size > 0x3000000000:
            self.fail_without_memory()
        data = Memory.load_i64(list + ListObject.data)
        if data == 0:
            data = self.take_block(capacity * size)
        else:
            self.rt_keep_for_outside(list)
            data = self.resize_block(data, Memory.load_i64(list + ListObject.count) * size, capacity * size)
        Memory.store_64(list + ListObject.data, data)
        Memory.store_64(list + ListObject.capacity, capacity)

    rt_list_grow(list=int):
        capacity = Memory.load_i64(list + ListObject.capacity)
        self.set_capacity(list, capacity * 2 if capacity > 0 else 4)

    rt_list_push(list=int, element=int):
        count = Memory.load_i64(list + ListObject.count)
        if count == Memory.load_i64(list + ListObject.capacity):
            self.rt_list_grow(list)
        size = self.element_size(list)
        Memory.copy_memory(Memory.load_i64(list + ListObject.data) + count * size, element, size)
        Memory.store_64(list + ListObject.count, count + 1)

    rt_list_push1(list=int, element=u8):
        count = Memory.load_i64(list + ListObject.count)
        if count == Memory.load_i64(list + ListObject.capacity):
            self.rt_list_grow(list)
        Memory.store_8(Memory.load_i64(list + ListObject.data) + count, int(element))
        Memory.store_64(list + ListObject.count, count + 1)

    rt_list_push4(list=int, element=i32):
        count = Memory.load_i64(list + ListObject.count)
        if count == Memory.load_i64(list + ListObject.capacity):
            self.rt_list_grow(list)
        Memory.store_32(Memory.load_i64(list + ListObject.data) + count * 4, int(element))
        Memory.store_64(list + ListObject.count, count + 1)

    rt_list_push8(list=int, element=int):
        count = Memory.load_i64(list + ListObject.count)
        if count == Memory.load_i64(list + ListObject.capacity):
            self.rt_list_grow(list)
        Memory.store_64(Memory.load_i64(list + ListObject.data) + count * 8, element)
        Memory.store_64(list + ListObject.count, count + 1)

    # A loop that will push so many elements asks first, and may push none. Where these are very many, there is
    # only room for some more behind this.
    rt_list_reserve(list=int, capacity=int):
        old = Memory.load_i64(list + ListObject.capacity)
        if capacity > old:
            # Another one often follows the loop.
            wanted = capacity + 1 if capacity > 4 and capacity < 128 else capacity if capacity <= 0x1000000 else 64
            self.set_capacity(list, max(wanted, old * 2))

    # A loop that has gone from row to row so many times, by what stands in them, asks for a copy of all rows. These
    # stand in elements of the list of this size, so far behind the start of each. The loop ends the block that it
    # gets. A number below 0 says after how many more reads it asks again.
    rt_flatten_rows(list=int, size=int, field=int, written=int, also_written=int, reads=int) -> int:
        count = Memory.load_i64(list + ListObject.count)
        start = Memory.load_i64(list + ListObject.data) + field
        first = Memory.load_i64(start)
        # Others than single numbers only look the same where the column is fixed.
        width = 0 if first == 0 or self.element_size(first) != 8 else Memory.load_i64(first + ListObject.count)
        shift = 3
        while 1 << shift < width * 8:
            shift += 1
        if width == 0 or count > FlatRows.largest >> shift or list == written or list == also_written:
            return FlatRows.never
        # The rows stand in an array in one of the elements.
        if self.element_size(list) != size:
            return FlatRows.never
        wanted = count * (width / 8 + 8)
        if reads < wanted:
            return reads - wanted
        for i in range(count):
            row = Memory.load_i64(start + i * size)
            if row == 0 or row == written or row == also_written or Memory.load_i64(row + ListObject.count) != width:
                return FlatRows.never
        rows = self.take_block(FlatRows.elements + (count << shift))
        Memory.store_64(rows + FlatRows.shift, shift)
        Memory.store_64(rows + FlatRows.width, width)
        for i in range(count):
            row = Memory.load_i64(start + i * size)
            Memory.copy_memory(rows + FlatRows.elements + (i << shift), Memory.load_i64(row + ListObject.data), width * 8)
        return rows

    rt_list_destroy(list=int):
        self.drop_elements(list)
        chain = self.spare_lists(Memory.load_i64(list + ListObject.element))
        next = Memory.load_i64(chain)
        length = Memory.load_i64(next + ListObject.count) + 1 if next != 0 else 1
        if length <= SpareLists.longest_chain and self.may_wait(list):
            Memory.store_64(list, next)
            Memory.store_64(list + ListObject.count, length)
            Memory.store_64(chain, list)
        else:
            self.end_list(list)

    # Whether there is a small buffer. What another thread made goes back there, where the next list will need it.
    may_wait(list=int) -> bool:
        buffer = Memory.load_i64(list + ListObject.data)
        if buffer == 0:
            return false
        number = Memory.load_u32(buffer + Object.block_class)
        when comptime.extra_pass:
            owner = Memory.load_i64(Machine.thread_block() + ThreadBlock.number)
            if Memory.load_u32(list + Object.block_class) >> 8 != owner:
                return false
            number = number ^ owner << 8
        return number <= SpareLists.largest_class and (number <= SpareLists.smallest_class or not self.is_memory_growing())

    # After the end of a region, for about as many lists as the next one can hold.
    is_memory_growing() -> bool:
        place = Machine.thread_block() + ThreadBlock.spare_pause
        rest = Memory.load_i64(place)
        if rest == 0:
            return false
        Memory.store_64(place, rest - 1)
        return true

    end_list(list=int):
        self.rt_memory_free(Memory.load_i64(list + ListObject.data))
        self.give_block_back(list)

    end_spare_lists():
        chain = SpareLists.chains
        while chain >= 0:
            list = Memory.load_i64(self.spare_lists(chain))
            if list == 0:
                chain -= 8
            else:
                Memory.store_64(self.spare_lists(chain), Memory.load_i64(list))
                self.end_list(list)

    drop_elements(list=int):
        element = Memory.load_i64(list + ListObject.element)
        if self.needs_release(element):
            count = Memory.load_i64(list + ListObject.count)
            Memory.store_64(list + ListObject.count, 0)
            self.rt_array_release(element, Memory.load_i64(list + ListObject.data), count)

    # A small buffer stays, since what is cleared will often be filled again. An element's own code may use the
    # list while it ends, so such elements are taken out first.
    rt_list_clear(list=int):
        self.rt_keep_for_outside(list)
        data = Memory.load_i64(list + ListObject.data)
        count = Memory.load_i64(list + ListObject.count)
        element = Memory.load_i64(list + ListObject.element)
        if not self.needs_release(element) and Memory.load_i64(list + ListObject.capacity) * self.element_size(list) <= 1024:
            Memory.store_64(list + ListObject.count, 0)
            return
        Memory.store_64(list + ListObject.data, 0)
        Memory.store_64(list + ListObject.count, 0)
        Memory.store_64(list + ListObject.capacity, 0)
        self.rt_array_release(element, data, count)
        self.rt_memory_free(data)

    rt_list_element_address(list=int, index=int) -> int:
        return Memory.load_i64(list + ListObject.data) + index * self.element_size(list)

    rt_list_data(list=int) -> int:
        return Memory.load_i64(list + ListObject.data)

    # Only for an empty list: generated code takes the last element out by itself.
    rt_list_pop(location=int):
        self.rt_fail("the list is empty", location)

    rt_list_insert(list=int, index=int, element=int, location=int):
        count = Memory.load_i64(list + ListObject.count)
        if index < 0 or index > count:
            self.fail_index(index, count, location)
        if count == Memory.load_i64(list + ListObject.capacity):
            self.rt_list_grow(list)
        size = self.element_size(list)
        place = Memory.load_i64(list + ListObject.data) + index * size
        Memory.move_memory(place + size, place, (count - index) * size)
        Memory.copy_memory(place, element, size)
        Memory.store_64(list + ListObject.count, count + 1)

    rt_list_remove_at(list=int, index=int, result=int, location=int):
        count = Memory.load_i64(list + ListObject.count) - 1
        if index < 0 or index > count:
            self.fail_index(index, count + 1, location)
        size = self.element_size(list)
        place = Memory.load_i64(list + ListObject.data) + index * size
        Memory.copy_memory(result, place, size)
        Memory.move_memory(place, place + size, (count - index) * size)
        Memory.store_64(list + ListObject.count, count)

    # These two do what the two above do when an element comes in right behind one that leaves.
    rt_list_take_at(list=int, index=int, result=int, location=int):
        count = Memory.load_i64(list + ListObject.count)
        if index < 0 or index >= count:
            self.fail_index(index, count, location)
        size = self.element_size(list)
        Memory.copy_memory(result, Memory.load_i64(list + ListObject.data) + index * size, size)

    rt_list_close_gap(list=int, index=int, element=int, gap=int, location=int):
        last = Memory.load_i64(list + ListObject.count) - 1
        if index < 0 or index > last:
            self.fail_index(index, last, location)
        size = self.element_size(list)
        data = Memory.load_i64(list + ListObject.data)
        place = data + index * size
        hole = data + gap * size
        if place < hole:
            Memory.move_memory(place + size, place, hole - place)
        else:
            Memory.move_memory(hole, hole + size, place - hole)
        Memory.copy_memory(place, element, size)

    rt_list_get(list=int, index=int, result=int) -> bool:
        if not self.rt_list_get_borrowed(list, index, result):
            return false
        self.retain_value(Memory.load_i64(list + ListObject.element), result)
        return true

    rt_list_get_borrowed(list=int, index=int, result=int) -> bool:
        if index < 0 or index >= Memory.load_i64(list + ListObject.count):
            return false
        Memory.copy_memory(result, self.rt_list_element_address(list, index), self.element_size(list))
        return true

    rt_list_reverse(list=int):
        size = self.element_size(list)
        low = Memory.load_i64(list + ListObject.data)
        high = low + (Memory.load_i64(list + ListObject.count) - 1) * size
        spare = self.rt_memory_alloc(size)
        while low < high:
            Memory.copy_memory(spare, low, size)
            Memory.copy_memory(low, high, size)
            Memory.copy_memory(high, spare, size)
            low += size
            high -= size
        self.rt_memory_free(spare)

    rt_list_contains(list=int, value=int) -> bool:
        element = Memory.load_i64(list + ListObject.element)
        equals = Memory.load_i64(element + TypeDescription.equals)
        size = Memory.load_i64(element + TypeDescription.size)
        i = 0
        while i < Memory.load_i64(list + ListObject.count):
            if Machine.call_function_2(equals, Memory.load_i64(list + ListObject.data) + i * size, value) != 0:
                return true
            i += 1
        return false

    rt_list_extreme(list=int, maximum=bool, result=int, location=int):
        count = Memory.load_i64(list + ListObject.count)
        if count == 0:
            self.rt_fail("the list is empty", location)
        element = Memory.load_i64(list + ListObject.element)
        self.rt_array_extreme(element, Memory.load_i64(list + ListObject.data), count, maximum, result)
        self.retain_value(element, result)

    rt_list_copy(list=int) -> int:
        copy = self.copy_elements(list)
        element = Memory.load_i64(copy + ListObject.element)
        self.rt_array_retain(element, Memory.load_i64(copy + ListObject.data), Memory.load_i64(copy + ListObject.count))
        return copy

    # A list with the same elements, which still have to be counted.
    copy_elements(list=int) -> int:
        count = Memory.load_i64(list + ListObject.count)
        copy = self.rt_list_new(Memory.load_i64(list + ListObject.element))
        if count > 0:
            self.ensure_capacity(copy, count)
            data = Memory.load_i64(copy + ListObject.data)
            Memory.copy_memory(data, Memory.load_i64(list + ListObject.data), count * self.element_size(list))
            Memory.store_64(copy + ListObject.count, count)
        return copy

    rt_list_equals(left=int, right=int) -> bool:
        if left == right:
            return true
        element = Memory.load_i64(left + ListObject.element)
        size = Memory.load_i64(element + TypeDescription.size)
        count = Memory.load_i64(left + ListObject.count)
        if count != Memory.load_i64(right + ListObject.count):
            return false
        kind = Memory.load_u8(element + TypeDescription.row_kind)
        if kind != RowKind.other:
            return self.same_numbers(kind, Memory.load_i64(left + ListObject.data), Memory.load_i64(right + ListObject.data), count * size)
        equals = Memory.load_i64(element + TypeDescription.equals)
        i = 0
        while i < min(Memory.load_i64(left + ListObject.count), Memory.load_i64(right + ListObject.count)):
            a = Memory.load_i64(left + ListObject.data) + i * size
            b = Memory.load_i64(right + ListObject.data) + i * size
            if Machine.call_function_2(equals, a, b) == 0:
                return false
            i += 1
        return true

    rt_list_init_inline(list=int, element=int, capacity=int):
        Memory.store_64(list + ListObject.element, element)
        self.clear_words(list + ListObject.count, list + ListObject.size)

    # The list has no type of elements yet when the making of its object was given up before.
    rt_list_drop_inline(list=int):
        if Memory.load_i64(list + ListObject.element) != 0:
            self.drop_elements(list)
            self.rt_memory_free(Memory.load_i64(list + ListObject.data))
