# Values that lie one behind the other: arrays, and the elements of lists.

extend Runtime:
    retain_value(description=int, value=int):
        retain = Memory.load_i64(description + TypeDescription.retain)
        if retain != 0:
            Machine.call_function_1(retain, value)

    release_value(description=int, value=int):
        release = Memory.load_i64(description + TypeDescription.release)
        if release != 0:
            Machine.call_function_1(release, value)

    # Whether values of the type hold something that has to end with them.
    needs_release(description=int) -> bool:
        return Memory.load_i64(description + TypeDescription.release) != 0

    rt_array_retain(description=int, first=int, count=int):
        retain = Memory.load_i64(description + TypeDescription.retain)
        if retain != 0:
            words = Memory.load_i64(description + TypeDescription.counted_words)
            value = first
            for _ in range(count):
                if words == 0:
                    Machine.call_function_1(retain, value)
                rest = words
                while rest != 0:
                    self.rt_retain(Memory.load_i64(value - 8 + (rest & 255) * 8))
                    rest = rest >> 8 & 0xffffffffffffff
                value += Memory.load_i64(description + TypeDescription.size)

    # An object that others hold, too, needs no call.
    rt_array_release(description=int, first=int, count=int):
        release = Memory.load_i64(description + TypeDescription.release)
        if release != 0:
            words = Memory.load_i64(description + TypeDescription.counted_words)
            size = Memory.load_i64(description + TypeDescription.size)
            value = first
            end = first + count * size
            if words == 0:
                while value != end:
                    Machine.call_function_1(release, value)
                    value += size
            while value != end:
                rest = words
                while rest != 0:
                    object = Memory.load_i64(value - 8 + (rest & 255) * 8)
                    if self.drop_reference(object):
                        self.end_object(object)
                    rest = rest >> 8 & 0xffffffffffffff
                value += size

    rt_array_fill(description=int, first=int, count=int, value=int):
        size = Memory.load_i64(description + TypeDescription.size)
        if not self.needs_release(description):
            self.repeat_memory(first, count * size, value, size)
            return
        for i in range(count):
            self.retain_value(description, value)
            self.release_value(description, first + i * size)
            Memory.copy_memory(first + i * size, value, size)
        self.release_value(description, value)

    # Fills memory with copies of the value, in pieces that double.
    repeat_memory(first=int, size=int, value=int, value_size=int):
        filled = min(value_size, size)
        Memory.copy_memory(first, value, filled)
        while filled < size:
            next = min(filled, size - filled)
            Memory.copy_memory(first + filled, first, next)
            filled += next

    rt_array_contains(description=int, first=int, count=int, value=int) -> bool:
        equals = Memory.load_i64(description + TypeDescription.equals)
        size = Memory.load_i64(description + TypeDescription.size)
        for i in range(count):
            if Machine.call_function_2(equals, first + i * size, value) != 0:
                return true
        return false

    # Copies the smallest or largest number, character or text, the first of equal ones.
    rt_array_extreme(description=int, first=int, count=int, maximum=bool, result=int):
        compare = Memory.load_i64(description + TypeDescription.compare)
        size = Memory.load_i64(description + TypeDescription.size)
        best = first
        for i in range(1, count):
            value = first + i * size
            order = Machine.call_function_2(compare, value, best)
            if order > 0 if maximum else order < 0:
                best = value
        Memory.copy_memory(result, best, size)

    rt_array_equals(description=int, left=int, right=int, count=int) -> bool:
        size = Memory.load_i64(description + TypeDescription.size)
        kind = Memory.load_u8(description + TypeDescription.row_kind)
        if kind != RowKind.other:
            return self.same_numbers(kind, left, right, count * size)
        equals = Memory.load_i64(description + TypeDescription.equals)
        for i in range(count):
            if Machine.call_function_2(equals, left + i * size, right + i * size) == 0:
                return false
        return true

    same_numbers(kind=int, left=int, right=int, size=int) -> bool:
        if kind == RowKind.plain:
            return self.same_bytes(left, right, size)
        i = 0
        if kind == RowKind.floats:
            while i < size and Memory.load_f64(left + i) == Memory.load_f64(right + i):
                i += 8
        else:
            while i < size and self.short_float(left + i) == self.short_float(right + i):
                i += 4
        return i >= size

    short_float(address=int) -> f32:
        return f32.from_bits(u32(Memory.load_u32(address)))

    rt_array_hash(description=int, first=int, count=int) -> int:
        hash = Memory.load_i64(description + TypeDescription.hash)
        size = Memory.load_i64(description + TypeDescription.size)
        result = count
        for i in range(count):
            result = self.mix(result ^ Machine.call_function_1(hash, first + i * size))
        return result
