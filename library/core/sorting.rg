# A stable merge sort: runs of eight by insertion, then merges between the buffer and a second one.
# Many numbers are sorted by their digits instead.
# The order may come from the program's own code, which may do anything with the list; so the
# elements are sorted apart from it, and no order, however inconsistent, leads out of the buffers.

SortOrder:
    compare = 0
    size = 8
    kind = 16
    next_text = 24  # from a value to the text that another one, some values further on, is ordered by
    fetched = 32
    record_size = 40

extend Runtime:
    rt_list_sort(list=int):
        count = Memory.load_i64(list + ListObject.count)
        if count < 2:
            return
        data = Memory.load_i64(list + ListObject.data)
        capacity = Memory.load_i64(list + ListObject.capacity)
        element = Memory.load_i64(list + ListObject.element)
        if Memory.load_u8(element + TypeDescription.key_kind) == KeyKind.number:
            self.rt_keep_for_outside(list)
        self.clear_words(list + ListObject.count, list + ListObject.size)
        sorted = self.sort_values(element, data, count, capacity)

        # What the program's own code has added meanwhile comes behind.
        added = Memory.load_i64(list + ListObject.data)
        added_count = Memory.load_i64(list + ListObject.count)
        Memory.store_64(list + ListObject.data, sorted)
        Memory.store_64(list + ListObject.count, count)
        Memory.store_64(list + ListObject.capacity, capacity if sorted == data else count)
        for i in range(added_count):
            self.rt_list_push(list, added + i * self.element_size(list))
        self.rt_memory_free(added)

    # Gives the buffer in which the sorted values lie, and frees the other. Only numbers may change theirs: a
    # function may be at work on a record where it stands.
    sort_values(element=int, data=int, count=int, capacity=int) -> int:
        order = self.new_order(element)
        source = data
        if not self.is_sorted(order, data, count):
            size = count * Memory.load_i64(order + SortOrder.size)
            target = self.rt_memory_alloc(size)
            source = self.sort_either_way(order, data, target, count)
            can_move = Memory.load_i64(order + SortOrder.kind) == KeyKind.number and capacity > 0
            source = self.keep_one_buffer(data, source, target, size, can_move)
        self.rt_memory_free(order)
        return source

    # The sorted values lie in `data` or in `spare`.
    keep_one_buffer(data=int, sorted=int, spare=int, size=int, can_move=bool) -> int:
        kept = sorted
        if sorted != data and not can_move:
            Memory.copy_memory(data, sorted, size)
            kept = data
        self.rt_memory_free(data + spare - kept)
        return kept

    new_order(element=int) -> int:
        order = self.rt_memory_alloc(SortOrder.record_size)
        Memory.store_64(order, Memory.load_i64(element + TypeDescription.compare))
        Memory.store_64(order + SortOrder.size, Memory.load_i64(element + TypeDescription.size))
        Memory.store_64(order + SortOrder.kind, Memory.load_u8(element + TypeDescription.key_kind))
        text = Memory.load_i32(element + TypeDescription.order_text)
        next_text = Memory.load_i64(element + TypeDescription.size) * 6 + text if text >= 0 else 0x10000000000
        Memory.store_64(order + SortOrder.next_text, next_text)
        return order

    # Gives the one of the two buffers in which the sorted values lie; so do the ways themselves.
    sort_either_way(order=int, data=int, spare=int, count=int) -> int:
        if count >= 2048 and Memory.load_i64(order + SortOrder.kind) == KeyKind.number:
            return self.sort_by_digits(data, spare, count, 8)
        return self.sort_by_merging(order, data, spare, count)

    # Merges two parts as soon as both are sorted: what their values refer to is then still in the caches
    # of the processor.
    sort_by_merging(order=int, data=int, spare=int, count=int) -> int:
        size = Memory.load_i64(order + SortOrder.size)
        source = data
        for start in range(0, count, 8):
            end = min(start + 8, count)
            self.sort_run(order, data + start * size, end - start, spare + start * size)
            source = data
            width = 8
            while width < count and (end == count or end & width * 2 - 1 == 0):
                target = data + spare - source
                first = (end - 1 & -width * 2) * size
                middle = min(first + width * size, end * size)
                self.merge_runs(order, source + first, source + middle, source + end * size, target + first)
                source = target
                width *= 2
        return source

    value_is_less(order=int, left=int, right=int) -> bool:
        if Memory.load_i64(order + SortOrder.kind) == KeyKind.number:
            return Memory.load_i64(left) < Memory.load_i64(right)
        return Machine.call_function_2(Memory.load_i64(order), left, right) < 0

    is_sorted(order=int, data=int, count=int) -> bool:
        size = Memory.load_i64(order + SortOrder.size)
        for i in range(1, count):
            if self.value_is_less(order, data + i * size, data + (i - 1) * size):
                return false
        return true

    sort_run(order=int, first=int, count=int, spare=int):
        if Memory.load_i64(order + SortOrder.kind) == KeyKind.number:
            self.sort_numbers(first, first + count * 8)
            return
        compare = Memory.load_i64(order)
        size = Memory.load_i64(order + SortOrder.size)
        for i in range(1, count):
            value = first + i * size
            place = value
            while place > first and Machine.call_function_2(compare, value, place - size) < 0:
                place -= size
            if place != value:
                self.copy_value(spare, value, size)
                Memory.move_memory(place + size, place, value - place)
                self.copy_value(place, spare, size)

    copy_value(to=int, value=int, size=int):
        if size & 7 != 0:
            Memory.copy_memory(to, value, size)
            return
        at = 0
        while at < size:
            Memory.store_64(to + at, Memory.load_i64(value + at))
            at += 8

    # Reads from a text that is compared soon, so that its memory is there by then.
    fetch_text(place=int) -> int:
        text = self.load_pointer(place)
        return Memory.load_i64(text + TextObject.size) | Memory.load_i64(text + TextObject.frozen) if text != 0 else 0

    merge_runs(order=int, first=int, middle=int, end=int, target=int):
        if middle < end and Memory.load_i64(order + SortOrder.kind) == KeyKind.number:
            self.merge_numbers(first, middle, end, target)
            return
        compare = Memory.load_i64(order)
        size = Memory.load_i64(order + SortOrder.size)
        left = first
        right = middle
        to = target
        if middle < end and Machine.call_function_2(compare, middle, middle - size) >= 0:
            right = end
            Memory.copy_memory(to, first, end - first)
            left = middle
            to += end - first
        next_text = Memory.load_i64(order + SortOrder.next_text)
        fetched = 0
        while left < middle and right < end:
            # All bits when the next one comes from the right, which nobody could guess: so there is no jump.
            from_right = Machine.call_function_2(compare, right, left) >> 63
            value = left ^ (left ^ right) & from_right
            right += size & from_right
            left += size & ~from_right
            self.copy_value(to, value, size)
            ahead = value + size + next_text
            if ahead < middle ^ (middle ^ end) & from_right:
                fetched = fetched | self.fetch_text(ahead)
            to += size
        Memory.store_64(order + SortOrder.fetched, fetched)  # or nothing would be read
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
    # among equal digits, and a digit that all numbers share needs none. With `size` 16 a second word
    # goes with each number.
    sort_by_digits(data=int, spare=int, count=int, size=int) -> int:
        differences = 0
        for i in range(1, count):
            differences = differences | Memory.load_i64(data + i * size) ^ Memory.load_i64(data)
        places = self.rt_memory_alloc(2048 * 8)
        source = data
        for shift in range(0, 64, 11):
            if differences >> shift & 2047 != 0:
                target = data + spare - source
                self.sort_by_digit(source, target, count * size, size, shift, places)
                source = target
        self.rt_memory_free(places)
        return source

    # `places` has room for a word for each digit: how much space its numbers take, then where the
    # next one goes.
    sort_by_digit(source=int, target=int, space=int, size=int, shift=int, places=int):
        Memory.fill_memory(places, 0, 2048 * 8)
        next = source
        while next < source + space:
            place = places + (Memory.load_i64(next) >> shift & 2047) * 8
            Memory.store_64(place, Memory.load_i64(place) + size)
            next += size

        # The last digit holds the sign: its upper half belongs to the negative numbers.
        lowest = 0
        if shift == 55:
            lowest = 1024
        to = target
        for i in range(lowest, lowest + 2048):
            place = places + (i & 2047) * 8
            taken = Memory.load_i64(place)
            Memory.store_64(place, to)
            to += taken

        next = source
        while next < source + space:
            value = Memory.load_i64(next)
            place = places + (value >> shift & 2047) * 8
            to = Memory.load_i64(place)
            Memory.store_64(to, value)
            if size == 16:
                Memory.store_64(to + 8, Memory.load_i64(next + 8))
            Memory.store_64(place, to + size)
            next += size

    # What is no number goes to the end.
    rt_list_sort_floats(list=int):
        self.rt_keep_for_outside(list)
        count = Memory.load_i64(list + ListObject.count)
        data = Memory.load_i64(list + ListObject.data)
        numbers = self.put_numbers_first(data, count)
        order = self.new_order(Memory.load_i64(list + ListObject.element))
        if not self.is_sorted(order, data, numbers):
            spare = self.rt_memory_alloc(count * 8)
            Memory.copy_memory(spare + numbers * 8, data + numbers * 8, (count - numbers) * 8)
            sorted = self.sort_floats(order, data, spare, numbers)
            capacity = Memory.load_i64(list + ListObject.capacity)
            sorted = self.keep_one_buffer(data, sorted, spare, count * 8, capacity > 0)
            Memory.store_64(list + ListObject.data, sorted)
            Memory.store_64(list + ListObject.capacity, min(capacity, count))
        self.rt_memory_free(order)

    # By their bits, turned so that they have the order of whole numbers.
    sort_floats(order=int, data=int, spare=int, count=int) -> int:
        if self.has_negative_zero(data, count):
            return self.sort_by_merging(order, data, spare, count)
        self.turn_floats(data, count)
        Memory.store_64(order + SortOrder.kind, KeyKind.number)
        sorted = self.sort_either_way(order, data, spare, count)
        self.turn_floats(sorted, count)
        return sorted

    # The numbers keep their order.
    put_numbers_first(data=int, count=int) -> int:
        numbers = 0
        for i in range(count):
            value = Memory.load_f64(data + i * 8)
            if value == value:
                if numbers < i:
                    Memory.store_64(data + i * 8, Memory.load_i64(data + numbers * 8))
                    Memory.store_f64(data + numbers * 8, value)
                numbers += 1
        return numbers

    # It equals the other zero, so the two keep their order.
    has_negative_zero(data=int, count=int) -> bool:
        for i in range(count):
            if Memory.load_i64(data + i * 8) == 1 << 63:
                return true
        return false

    turn_floats(data=int, count=int):
        for i in range(count):
            bits = Memory.load_i64(data + i * 8)
            Memory.store_64(data + i * 8, bits ^ (bits >> 63 & 0x7fffffffffffffff))

    # Texts: by numbers, each made of eight bytes behind those that all texts begin with. Texts with the
    # same number are then sorted by merging.
    rt_list_sort_texts(list=int):
        count = Memory.load_i64(list + ListObject.count)
        data = Memory.load_i64(list + ListObject.data)
        if count < 1000:
            self.rt_list_sort(list)
            return
        order = self.new_order(Memory.load_i64(list + ListObject.element))
        if not self.is_sorted(order, data, count):
            numbered = self.rt_memory_alloc(count * 16)
            spare = self.rt_memory_alloc(count * 16)
            start = self.shared_start(data, count)
            for i in range(count):
                text = Memory.load_i64(data + i * 8)
                Memory.store_64(numbered + i * 16, self.number_in_text(text, start))
                Memory.store_64(numbered + i * 16 + 8, text)
            sorted = self.sort_by_digits(numbered, spare, count, 16)
            first = 0
            for i in range(count):
                Memory.store_64(data + i * 8, Memory.load_i64(sorted + i * 16 + 8))
                if i + 1 == count or Memory.load_i64(sorted + i * 16) != Memory.load_i64(sorted + i * 16 + 16):
                    self.sort_part(order, data + first * 8, numbered + spare - sorted, i + 1 - first)
                    first = i + 1
            self.rt_memory_free(numbered)
            self.rt_memory_free(spare)
        self.rt_memory_free(order)

    sort_part(order=int, data=int, spare=int, count=int):
        if count > 1 and not self.is_sorted(order, data, count):
            if self.sort_by_merging(order, data, spare, count) == spare:
                Memory.copy_memory(data, spare, count * 8)

    # How many bytes all texts have in common at their start.
    shared_start(data=int, count=int) -> int:
        first = Memory.load_i64(data)
        shared = Memory.load_i64(first + TextObject.size)
        for i in range(1, count):
            text = Memory.load_i64(data + i * 8)
            shared = min(shared, Memory.load_i64(text + TextObject.size))
            at = 0
            while at < shared and self.byte_of_text(text, at) == self.byte_of_text(first, at):
                at += 1
            shared = at
        return shared

    byte_of_text(text=int, place=int) -> int:
        return Memory.load_u8(Memory.load_i64(text + TextObject.data) + place)

    # The first byte counts most. Numbers have signs, so the upper half of its values comes first.
    number_in_text(text=int, start=int) -> int:
        number = 0
        size = Memory.load_i64(text + TextObject.size)
        for i in range(start, start + 8):
            number = number << 8
            if i < size:
                number = number | self.byte_of_text(text, i)
        return number ^ 1 << 63
