# Strings from and to lists of bytes, units of UTF-16, and characters.

extend Runtime:
    rt_string_chars(text=string, description=int) -> int:
        list = self.rt_list_new(description)
        self.rt_list_reserve(list, length(text))
        for character in text:
            self.rt_list_push4(list, i32(int(character)))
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
            while at + 8 <= end and Memory.load_i64(at) & -0x7f7f7f7f7f7f7f80 == 0:
                at += 8
            if at == end:
                return true
            step = self.valid_size(at, end)
            if step == 0:
                return false
            at += step
        return true

    # A text that comes from outside. Each byte that belongs to no character becomes U+FFFD.
    text_from_outside(start=int, size=int) -> int:
        if self.is_utf8(start, size):
            return self.text_from_bytes(start, size)
        builder = self.open_builder()
        at = start
        end = start + size
        while at < end:
            step = self.valid_size(at, end)
            if step == 0:
                self.append_character(builder, 0xfffd)
                at += 1
            else:
                self.append_bytes(builder, at, step)
                at += step
        return self.take_text_object(builder)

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
