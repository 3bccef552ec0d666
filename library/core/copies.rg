# Copies of their own for values that go to another thread. A clone leaves the original to its
# holder; a detached value takes the original's place, and its memory if nobody else holds it.

extend Runtime:
    # Constants never change, so everybody may have them.
    rt_string_clone(text=int) -> int:
        if text == 0 or self.is_constant(text):
            self.rt_retain(text)
            return text
        return self.counted_part(text, 0, Memory.load_i64(text + TextObject.size), Memory.load_i64(text + TextObject.count))

    is_constant(text=int) -> bool:
        return Memory.load_i64(text) >= Object.count_of_constants

    rt_string_detach(text=int) -> int:
        if text == 0 or Memory.load_i64(text) == 1 or self.is_constant(text):
            return text
        copy = self.rt_string_clone(text)
        self.rt_release(text)
        return copy

    rt_array_clone(helper=int, first=int, count=int, size=int):
        if helper != 0:
            for i in range(count):
                Machine.call_function_1(helper, first + i * size)

    rt_array_detach(helper=int, first=int, count=int, size=int):
        self.rt_array_clone(helper, first, count, size)

    # The copied elements still share what the helper then copies, too.
    rt_list_clone(list=int, helper=int) -> int:
        if list == 0:
            return 0
        copy = self.copy_elements(list)
        count = Memory.load_i64(copy + ListObject.count)
        self.rt_array_clone(helper, Memory.load_i64(copy + ListObject.data), count, self.element_size(copy))
        return copy

    rt_list_detach(list=int, detach=int, clone=int) -> int:
        if list == 0:
            return 0
        if Memory.load_i64(list) == 1:
            count = Memory.load_i64(list + ListObject.count)
            data = Memory.load_i64(list + ListObject.data)
            self.rt_array_detach(detach, data, count, self.element_size(list))
            return list
        copy = self.rt_list_clone(list, clone)
        self.rt_release(list)
        return copy

    rt_map_clone(map=int, key_helper=int, value_helper=int) -> int:
        if map == 0:
            return 0
        copy = self.copy_entries(map)
        entry = Memory.load_i64(copy + MapObject.entries)
        for _ in range(Memory.load_i64(copy + MapObject.count)):
            self.rt_array_clone(key_helper, entry + self.key_offset(copy), 1, 0)
            self.rt_array_clone(value_helper, entry + self.value_offset(copy), 1, 0)
            entry += self.entry_size(copy)
        return copy

    # The keys of a map that nobody else holds may stay: texts can be shared, since they never change.
    rt_map_detach(map=int, detach=int, key_clone=int, value_clone=int) -> int:
        if map == 0:
            return 0
        if Memory.load_i64(map) > 1:
            copy = self.rt_map_clone(map, key_clone, value_clone)
            self.rt_release(map)
            return copy
        if detach != 0:
            for i in range(Memory.load_i64(map + MapObject.bound)):
                if self.entry_used(map, i):
                    Machine.call_function_1(detach, self.entry_value(map, i))
        return map
