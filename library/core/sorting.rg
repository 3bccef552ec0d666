# A stable merge sort: runs of eight by insertion, then merges between the buffer and a second one.
# Many numbers are sorted by their digits instead.
# The order may come from the program's own code, which may do anything with the list; so the
# elements are sorted apart from it, and no order, however inconsistent, leads out of the buffers.

SortOrder:
    compare = 0
    size = 8
    kind = 16
    record_size = 24

extend Runtime:
    rt_list_sort(list=int):
        count = Memory.load_i64(list + ListObject.count)
        if count < 2:
            return
        data = Memory.load_i64(list + ListObject.data)
        self.clear_words(list + ListObject.count, list + ListObject.size)
        sorted = self.sort_values(Memory.load_i64(list + ListObject.element), data, count)

        # What the program's own code has added meanwhile comes behind.
        added = Memory.load_i64(list + ListObject.data)
        added_count = Memory.load_i64(list + ListObject.count)
        Memory.store_64(list + ListObject.data, sorted)
        Memory.store_64(list + ListObject.count, count)
        Memory.store_64(list + ListObject.capacity, count)
        for i in range(added_count):
            self.rt_list_push(list, added + i * self.element_size(list))
        self.rt_memory_free(added)

    # Gives the buffer in which the sorted values lie, and frees the other.
    sort_values(element=int, data=int, count=int) -> int:
        size = Memory.load_i64(element + TypeDescription.size)
        order = self.rt_memory_alloc(SortOrder.record_size)
        Memory.store_64(order, Memory.load_i64(element + TypeDescription.compare))
        Memory.store_64(order + SortOrder.size, size)
        Memory.store_64(order + SortOrder.kind, Memory.load_u8(element + TypeDescription.key_kind))
        source = data
        if not self.is_sorted(order, data, count):
            target = self.rt_memory_alloc(count * size)
            if count >= 2048 and Memory.load_i64(order + SortOrder.kind) == KeyKind.number:
                source = self.sort_by_digits(data, target, count)
            else:
                source = self.sort_by_merging(order, data, target, count)
            self.rt_memory_free(data + target - source)
        self.rt_memory_free(order)
        return source

    # Gives the one of the two buffers in which the sorted values lie; so does `sort_by_digits`.
    sort_by_merging(order=int, data=int, spare=int, count=int) -> int:
        self.sort_runs(order, data, count, spare)
        source = data
        target = spare
        width = 8
        while width < count:
            self.merge_all(order, source, target, count, width)
            source = target
            target = data + spare - source
            width *= 2
        return source

    value_is_less(order=int, left=int, right=int) -> bool:
        kind = Memory.load_i64(order + SortOrder.kind)
        if kind == KeyKind.number:
            return Memory.load_i64(left) < Memory.load_i64(right)
        if kind == KeyKind.text:
            return self.order_of_texts(Memory.load_i64(left), Memory.load_i64(right)) < 0
        return Machine.call_function_2(Memory.load_i64(order), left, right) < 0

    is_sorted(order=int, data=int, count=int) -> bool:
        size = Memory.load_i64(order + SortOrder.size)
        for i in range(1, count):
            if self.value_is_less(order, data + i * size, data + (i - 1) * size):
                return false
        return true

    sort_runs(order=int, data=int, count=int, spare=int):
        size = Memory.load_i64(order + SortOrder.size)
        for start in range(0, count, 8):
            self.sort_run(order, data + start * size, min(8, count - start), spare)

    sort_run(order=int, first=int, count=int, spare=int):
        if Memory.load_i64(order + SortOrder.kind) == KeyKind.number:
            self.sort_numbers(first, first + count * 8)
            return
        size = Memory.load_i64(order + SortOrder.size)
        for i in range(1, count):
            value = first + i * size
            place = value
            while place > first and self.value_is_less(order, value, place - size):
                place -= size
            if place != value:
                Memory.copy_memory(spare, value, size)
                Memory.move_memory(place + size, place, value - place)
                Memory.copy_memory(place, spare, size)

    # Merges each two neighbours of `width` sorted values.
    merge_all(order=int, source=int, target=int, count=int, width=int):
        size = Memory.load_i64(order + SortOrder.size)
        for start in range(0, count, width * 2):
            first = source + start * size
            middle = source + min(start + width, count) * size
            end = source + min(start + width * 2, count) * size
            self.merge_runs(order, first, middle, end, target + start * size)

    merge_runs(order=int, first=int, middle=int, end=int, target=int):
        if middle < end and Memory.load_i64(order + SortOrder.kind) == KeyKind.number:
            self.merge_numbers(first, middle, end, target)
            return
        size = Memory.load_i64(order + SortOrder.size)
        left = first
        right = middle
        to = target
        if middle < end and not self.value_is_less(order, middle, middle - size):
            right = end
            Memory.copy_memory(to, first, end - first)
            left = middle
            to += end - first
        while left < middle and right < end:
            next = left
            if self.value_is_less(order, right, left):
                next = right
                right += size
            else:
                left += size
            if size == 8:
                Memory.store_64(to, Memory.load_i64(next))
            else:
                Memory.copy_memory(to, next, size)
            to += size
        if left < middle:
            Memory.copy_memory(to, left, middle - left)
        elif right < end:
            Memory.copy_memory(to, right, end - right)

    # Numbers need no function to be compared.
    sort_numbers(first=int, end=int):
        for next in range(first + 8, end, 8):
            value = Memory.load_i64(next)
            place = next
            while place > first and value < Memory.load_i64(place - 8):
                Memory.store_64(place, Memory.load_i64(place - 8))
                place -= 8
            Memory.store_64(place, value)

    merge_numbers(first=int, middle=int, end=int, target=int):
        left = first
        right = middle
        to = target
        left_value = Memory.load_i64(left)
        right_value = Memory.load_i64(right)
        while left < middle and right < end:
            if right_value < left_value:
                Memory.store_64(to, right_value)
                right += 8
                if right < end:
                    right_value = Memory.load_i64(right)
            else:
                Memory.store_64(to, left_value)
                left += 8
                left_value = Memory.load_i64(left)
            to += 8
        Memory.copy_memory(to, left, middle - left)
        Memory.copy_memory(to + middle - left, right, end - right)

    # Many numbers: by digits of 11 bits, the lowest first. Each pass keeps the order of the one before
    # among equal digits, and a digit that all numbers share needs none.
    sort_by_digits(data=int, spare=int, count=int) -> int:
        differences = 0
        for i in range(1, count):
            differences = differences | Memory.load_i64(data + i * 8) ^ Memory.load_i64(data)
        places = self.rt_memory_alloc(2048 * 8)
        source = data
        for shift in range(0, 64, 11):
            if differences >> shift & 2047 != 0:
                target = data + spare - source
                self.sort_by_digit(source, target, count, shift, places)
                source = target
        self.rt_memory_free(places)
        return source

    # `places` has room for a word for each digit: how much space its numbers take, then where the
    # next one goes.
    sort_by_digit(source=int, target=int, count=int, shift=int, places=int):
        Memory.fill_memory(places, 0, 2048 * 8)
        for i in range(count):
            place = places + (Memory.load_i64(source + i * 8) >> shift & 2047) * 8
            Memory.store_64(place, Memory.load_i64(place) + 8)

        # The last digit holds the sign: its upper half belongs to the negative numbers.
        lowest = 0
        if shift == 55:
            lowest = 1024
        next = target
        for i in range(lowest, lowest + 2048):
            place = places + (i & 2047) * 8
            space = Memory.load_i64(place)
            Memory.store_64(place, next)
            next += space

        for i in range(count):
            value = Memory.load_i64(source + i * 8)
            place = places + (value >> shift & 2047) * 8
            to = Memory.load_i64(place)
            Memory.store_64(to, value)
            Memory.store_64(place, to + 8)
