# What programs do with strings. Positions count characters.

extend Runtime:
    # The byte offset of a character, or of the end.
    byte_offset(text=int, index=int) -> int:
        size = Memory.load_i64(text + TextObject.size)
        count = Memory.load_i64(text + TextObject.count)
        if size == count:
            return index
        if index >= count:
            return size
        data = Memory.load_i64(text + TextObject.data)
        at = data
        left = index
        while left >= 8:
            word = Memory.load_i64(at)
            inner = word >> 7 & ~(word >> 6) & 0x0101010101010101
            left -= 8 - (inner * 0x0101010101010101 >> 56 & 0xff)
            at += 8
        while Memory.load_u8(at) & 0xc0 == 0x80:
            at += 1
        while left > 0:
            at += self.character_size(Memory.load_u8(at))
            left -= 1
        return at - data

    character_size(first=int) -> int:
        if first < 0x80:
            return 1
        if first < 0xe0:
            return 2
        return 3 if first < 0xf0 else 4

    character_at(address=int) -> int:
        first = Memory.load_u8(address)
        if first < 0x80:
            return first
        second = Memory.load_u8(address + 1) & 63
        if first < 0xe0:
            return (first & 31) << 6 | second
        third = Memory.load_u8(address + 2) & 63
        if first < 0xf0:
            return (first & 15) << 12 | second << 6 | third
        return (first & 7) << 18 | second << 12 | third << 6 | Memory.load_u8(address + 3) & 63

    rt_string_at(text=string, index=int, location=int) -> i32:
        object = Machine.text_address(text)
        if index < 0 or index >= Memory.load_i64(object + TextObject.count):
            self.fail_index(index, Memory.load_i64(object + TextObject.count), location)
        at = Memory.load_i64(object + TextObject.data) + self.byte_offset(object, index)
        return i32(self.character_at(at))

    # The size in bytes and the character, in the upper and the lower half.
    rt_string_decode(text=string, offset=int) -> int:
        at = self.rt_string_data(text) + offset
        return self.character_size(Memory.load_u8(at)) << 32 | self.character_at(at)

    # Part of a text by byte offsets.
    part_of_text(text=int, start=int, end=int) -> int:
        return self.text_from_bytes(Memory.load_i64(text + TextObject.data) + start, end - start)

    rt_string_concat(left=string, right=string) -> string:
        a = Machine.text_address(left)
        b = Machine.text_address(right)
        left_size = Memory.load_i64(a + TextObject.size)
        right_size = Memory.load_i64(b + TextObject.size)
        text = self.new_text(left_size + right_size)
        data = Memory.load_i64(text + TextObject.data)
        Memory.copy_memory(data, Memory.load_i64(a + TextObject.data), left_size)
        Memory.copy_memory(data + left_size, Memory.load_i64(b + TextObject.data), right_size)
        Memory.store_8(data + left_size + right_size, 0)
        count = Memory.load_i64(a + TextObject.count) + Memory.load_i64(b + TextObject.count)
        Memory.store_64(text + TextObject.count, count)
        return Machine.text_at(text)

    # The text may be the very string in the place.
    rt_string_append(place=int, text=string):
        added = Machine.text_address(text)
        added_size = Memory.load_i64(added + TextObject.size)
        added_count = Memory.load_i64(added + TextObject.count)
        object = Memory.load_i64(place)
        size = Memory.load_i64(object + TextObject.size)
        data = self.room_behind(place, object, size + added_size)
        object = Memory.load_i64(place)
        Memory.copy_memory(data + size, Memory.load_i64(added + TextObject.data), added_size)
        Memory.store_8(data + size + added_size, 0)
        Memory.store_64(object + TextObject.size, size + added_size)
        count = Memory.load_i64(object + TextObject.count) + added_count
        Memory.store_64(object + TextObject.count, count)

    # Makes the string in the place the caller's own, with a buffer for so many bytes, and gives the
    # address of its text.
    room_behind(place=int, object=int, size=int) -> int:
        data = Memory.load_i64(object + TextObject.data)
        if Memory.load_i64(object) == 1 and Memory.load_i64(object + TextObject.frozen) == 0:
            if size <= Memory.load_i64(data - 8):
                Memory.store_64(object + TextObject.hash, 0)
                return data
            return self.move_to_buffer(object, size)
        return self.copy_to_buffer(place, object, size)

    move_to_buffer(object=int, size=int) -> int:
        old = Memory.load_i64(object + TextObject.data)
        used = Memory.load_i64(object + TextObject.size)
        capacity = max(size + (size >> 1), 55)
        data = 0
        if old == object + TextObject.inline_text:
            data = self.new_text_buffer(capacity)
            Memory.copy_memory(data, old, used + 1)
        else:
            data = self.resize_block(old - 8, used + 9, capacity + 9) + 8
            Memory.store_64(data - 8, capacity)
        Memory.store_64(object + TextObject.data, data)
        Memory.store_64(object + TextObject.hash, 0)
        return data

    copy_to_buffer(place=int, object=int, size=int) -> int:
        old = Memory.load_i64(object + TextObject.data)
        used = Memory.load_i64(object + TextObject.size)
        text = self.new_text(0)
        data = self.new_text_buffer(max(size + (size >> 1), 55))
        Memory.copy_memory(data, old, min(used, size))
        Memory.store_64(text + TextObject.data, data)
        Memory.store_64(text + TextObject.size, used)
        Memory.store_64(text + TextObject.count, Memory.load_i64(object + TextObject.count))
        Memory.store_64(place, text)
        self.rt_release(object)
        return data

    rt_string_append_int(place=int, value=int):
        builder = self.open_builder()
        self.append_number(builder, value)
        self.rt_string_append(place, self.take_text(builder))

    rt_string_append_uint(place=int, value=int):
        builder = self.open_builder()
        self.append_unsigned(builder, value)
        self.rt_string_append(place, self.take_text(builder))

    rt_string_join_parts(count=int, parts=int) -> string:
        size = 0
        for i in range(count):
            size += Memory.load_i64(Memory.load_i64(parts + i * 8) + TextObject.size)
        text = self.new_text(size)
        at = Memory.load_i64(text + TextObject.data)
        characters = 0
        for i in range(count):
            part = Memory.load_i64(parts + i * 8)
            part_size = Memory.load_i64(part + TextObject.size)
            Memory.copy_memory(at, Memory.load_i64(part + TextObject.data), part_size)
            at += part_size
            characters += Memory.load_i64(part + TextObject.count)
        Memory.store_8(at, 0)
        Memory.store_64(text + TextObject.count, characters)
        return Machine.text_at(text)

    rt_string_format_parts(count=int, parts=int) -> string:
        builder = self.open_builder()
        for i in range(count):
            kind = Memory.load_i64(parts + i * 16)
            value = Memory.load_i64(parts + i * 16 + 8)
            if kind == 0:
                size = Memory.load_i64(value + TextObject.size)
                self.append_bytes(builder, Memory.load_i64(value + TextObject.data), size)
            elif kind == 1:
                self.append_number(builder, value)
            else:
                self.append_unsigned(builder, value)
        return self.take_text(builder)

    rt_string_contains(text=string, part=string) -> bool:
        return self.find_bytes(text, part, 0) >= 0

    rt_string_contains_char(text=string, character=char) -> bool:
        return self.rt_string_contains(text, self.rt_string_from_char(character))

    # The byte offset of the first occurrence from `start` on, or -1.
    find_bytes(text=string, part=string, start=int) -> int:
        data = self.rt_string_data(text)
        wanted = self.rt_string_data(part)
        size = self.rt_string_byte_length(part)
        last = self.rt_string_byte_length(text) - size
        if size == 0:
            return start if start <= last else -1
        first = Memory.load_u8(wanted)
        at = start
        while at <= last:
            if Memory.load_u8(data + at) == first and self.same_bytes(data + at, wanted, size):
                return at
            at += 1
        return -1

    rt_string_chars(text=string, description=int) -> int:
        list = self.rt_list_new(description)
        self.rt_list_reserve(list, length(text))
        for character in text:
            self.rt_list_push4(list, i32(int(character)))
        return list

    rt_string_split(text=string, separator=string, description=int, location=int) -> int:
        list = self.rt_list_new(description)
        step = self.rt_string_byte_length(separator)
        if step == 0:
            self.rt_fail("the separator is empty", location)
        object = Machine.text_address(text)
        start = 0
        end = self.find_bytes(text, separator, 0)
        while end >= 0:
            self.rt_list_push8(list, self.part_of_text(object, start, end))
            start = end + step
            end = self.find_bytes(text, separator, start)
        self.rt_list_push8(list, self.part_of_text(object, start, self.rt_string_byte_length(text)))
        return list

    rt_string_bytes(text=string, description=int) -> int:
        size = self.rt_string_byte_length(text)
        list = self.rt_list_new_sized(description, size)
        Memory.copy_memory(Memory.load_i64(list + ListObject.data), self.rt_string_data(text), size)
        return list

    rt_string_utf16(text=string, description=int) -> int:
        list = self.rt_list_new(description)
        for letter in text:
            character = int(letter)
            if character < 0x10000:
                self.push_unit(list, character)
            else:
                self.push_unit(list, 0xd7c0 + (character >> 10))
                self.push_unit(list, 0xdc00 + (character & 0x3ff))
        return list

    push_unit(list=int, unit=int):
        Memory.store_16(self.add_element(list), unit)

    rt_string_find(text=string, part=string, result=int) -> bool:
        offset = self.find_bytes(text, part, 0)
        if offset < 0:
            return false
        Memory.store_64(result, self.count_characters(self.rt_string_data(text), offset))
        return true

    rt_string_slice(text=string, start=int, end=int) -> string:
        object = Machine.text_address(text)
        count = Memory.load_i64(object + TextObject.count)
        first = clamp(start, 0, count)
        last = clamp(end, first, count)
        from_byte = self.byte_offset(object, first)
        to_byte = self.byte_offset(object, last)
        return Machine.text_at(self.part_of_text(object, from_byte, to_byte))

    is_space(byte=int) -> bool:
        return byte == 32 or byte >= 9 and byte <= 13

    rt_string_trim(text=string) -> string:
        data = self.rt_string_data(text)
        start = 0
        end = self.rt_string_byte_length(text)
        while start < end and self.is_space(Memory.load_u8(data + start)):
            start += 1
        while start < end and self.is_space(Memory.load_u8(data + end - 1)):
            end -= 1
        return Machine.text_at(self.part_of_text(Machine.text_address(text), start, end))

    rt_string_to_upper(text=string) -> string:
        return self.change_case(text, 97)

    rt_string_to_lower(text=string) -> string:
        return self.change_case(text, 65)

    # Changes the case of the 26 letters from `first` on.
    change_case(text=string, first=int) -> string:
        size = self.rt_string_byte_length(text)
        result = self.part_of_text(Machine.text_address(text), 0, size)
        at = Memory.load_i64(result + TextObject.data)
        for i in range(size):
            byte = Memory.load_u8(at + i)
            if byte >= first and byte < first + 26:
                Memory.store_8(at + i, byte ^ 32)
        return Machine.text_at(result)

    # Stores a new string in the place.
    replace_text(place=int, text=int):
        old = Memory.load_i64(place)
        Memory.store_64(place, text)
        self.rt_release(old)

    rt_string_insert(place=int, index=int, text=string, location=int):
        old = Memory.load_i64(place)
        count = Memory.load_i64(old + TextObject.count)
        if index < 0 or index > count:
            self.fail_index(index, count, location)
        offset = self.byte_offset(old, index)
        data = Memory.load_i64(old + TextObject.data)
        builder = self.open_builder()
        self.append_bytes(builder, data, offset)
        self.append_text(builder, text)
        size = Memory.load_i64(old + TextObject.size)
        self.append_bytes(builder, data + offset, size - offset)
        self.replace_text(place, self.take_text_object(builder))

    take_text_object(builder=int) -> int:
        size = Memory.load_i64(builder + TextBuilder.length)
        text = self.text_from_bytes(Memory.load_i64(builder), size)
        self.close_builder(builder)
        return text

    rt_string_replace(place=int, old=string, new=string):
        self.rt_retain(Memory.load_i64(place))
        text = Machine.text_at(Memory.load_i64(place))
        step = self.rt_string_byte_length(old)
        end = self.find_bytes(text, old, 0)
        if step == 0 or end < 0:
            return
        data = self.rt_string_data(text)
        builder = self.open_builder()
        start = 0
        while end >= 0:
            self.append_bytes(builder, data + start, end - start)
            self.append_text(builder, new)
            start = end + step
            end = self.find_bytes(text, old, start)
        self.append_bytes(builder, data + start, self.rt_string_byte_length(text) - start)
        self.replace_text(place, self.take_text_object(builder))

    rt_string_truncate(place=int, count=int, location=int):
        text = Memory.load_i64(place)
        available = Memory.load_i64(text + TextObject.count)
        if count < 0 or count > available:
            self.fail_index(count, available, location)
        if count < available:
            self.replace_text(place, self.part_of_text(text, 0, self.byte_offset(text, count)))

    rt_string_clear(place=int):
        self.replace_text(place, self.finish_text(self.new_text(0)))

    rt_string_starts_with(text=string, part=string) -> bool:
        size = self.rt_string_byte_length(part)
        if size > self.rt_string_byte_length(text):
            return false
        return self.same_bytes(self.rt_string_data(text), self.rt_string_data(part), size)

    rt_string_ends_with(text=string, part=string) -> bool:
        size = self.rt_string_byte_length(part)
        start = self.rt_string_byte_length(text) - size
        if start < 0:
            return false
        return self.same_bytes(self.rt_string_data(text) + start, self.rt_string_data(part), size)

    rt_string_join(separator=string, parts=int) -> string:
        builder = self.open_builder()
        data = Memory.load_i64(parts + ListObject.data)
        for i in range(Memory.load_i64(parts + ListObject.count)):
            if i > 0:
                self.append_text(builder, separator)
            part = Memory.load_i64(data + i * 8)
            size = Memory.load_i64(part + TextObject.size)
            self.append_bytes(builder, Memory.load_i64(part + TextObject.data), size)
        return self.take_text(builder)

    rt_string_from_utf8(bytes=int, start=int, end=int, result=int) -> bool:
        count = Memory.load_i64(bytes + ListObject.count)
        first = clamp(start, 0, count)
        last = clamp(end, first, count)
        data = Memory.load_i64(bytes + ListObject.data) + first
        if not self.is_utf8(data, last - first):
            return false
        Memory.store_64(result, self.text_from_bytes(data, last - first))
        return true

    # The size of the well-formed character at `at`, or 0.
    valid_size(at=int, end=int) -> int:
        first = Memory.load_u8(at)
        if first < 0x80:
            return 1
        size = self.character_size(first)
        if first < 0xc2 or first > 0xf4 or at + size > end:
            return 0
        for i in range(1, size):
            if Memory.load_u8(at + i) & 0xc0 != 0x80:
                return 0
        character = self.character_at(at)
        if size == 3:
            return 3 if character >= 0x800 and character >> 11 != 27 else 0
        if size == 4:
            return 4 if character >= 0x10000 and character <= 0x10ffff else 0
        return 2

    is_utf8(start=int, size=int) -> bool:
        at = start
        end = start + size
        while at < end:
            step = self.valid_size(at, end)
            if step == 0:
                return false
            at += step
        return true

    rt_string_from_utf16(units=int, start=int, end=int, result=int) -> bool:
        count = Memory.load_i64(units + ListObject.count)
        at = clamp(start, 0, count)
        last = clamp(end, at, count)
        data = Memory.load_i64(units + ListObject.data)
        builder = self.open_builder()
        while at < last:
            unit = Memory.load_u16(data + at * 2)
            at += 1
            if unit >> 10 == 54 and at < last and Memory.load_u16(data + at * 2) >> 10 == 55:
                unit = (unit - 0xd7c0 << 10) + Memory.load_u16(data + at * 2) - 0xdc00
                at += 1
            if unit >> 11 == 27:
                self.close_builder(builder)
                return false
            self.append_character(builder, unit)
        Memory.store_64(result, self.take_text_object(builder))
        return true

    rt_string_from_int(value=int) -> string:
        builder = self.open_builder()
        self.append_number(builder, value)
        return self.take_text(builder)

    rt_string_from_uint(value=int) -> string:
        builder = self.open_builder()
        self.append_unsigned(builder, value)
        return self.take_text(builder)

    rt_string_from_float(value=float) -> string:
        builder = self.open_builder()
        self.append_float(builder, value)
        return self.take_text(builder)

    rt_string_from_float32(value=f32) -> string:
        builder = self.open_builder()
        self.append_float32(builder, value)
        return self.take_text(builder)

    rt_string_from_bool(value=bool) -> string:
        return "true" if value else "false"

    rt_string_from_char(character=char) -> string:
        builder = self.open_builder()
        self.append_character(builder, int(character))
        return self.take_text(builder)

    rt_char_from_string(text=string, location=int) -> i32:
        if length(text) != 1:
            self.rt_fail("the text is not one character", location)
        return i32(self.character_at(self.rt_string_data(text)))

    rt_char_from_int(value=int, location=int) -> i32:
        if value < 0 or value > 0x10ffff or value >> 11 == 27:
            self.rt_fail(f"{value} is not a character", location)
        return i32(value)
