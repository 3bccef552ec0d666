# Strings from and to lists of bytes, units of UTF-16, and characters.

extend Runtime:
    rt_string_chars(text=string, description=int) -> int:
        count = length(text)
        list = self.rt_list_new(description)
        self.rt_list_reserve(list, count)
        at = Memory.load_i64(list + ListObject.data)
        if count == self.rt_string_byte_length(text):
            self.widen_bytes(self.rt_string_data(text), count, at)
        else:
            for character in text:
                Memory.store_32(at, int(character))
                at += 4
        Memory.store_64(list + ListObject.count, count)
        return list

    # Gives each byte 32 bits at `to`.
    widen_bytes(start=int, count=int, to=int):
        for i in range(count / 4):
            bytes = start + i * 4
            place = to + i * 16
            Memory.store_32(place, Memory.load_u8(bytes))
            Memory.store_32(place + 4, Memory.load_u8(bytes + 1))
            Memory.store_32(place + 8, Memory.load_u8(bytes + 2))
            Memory.store_32(place + 12, Memory.load_u8(bytes + 3))
        for i in range(count & -4, count):
            Memory.store_32(to + i * 4, Memory.load_u8(start + i))

    rt_string_bytes(text=string, description=int) -> int:
        size = self.rt_string_byte_length(text)
        list = self.rt_list_new_sized(description, size)
        Memory.copy_memory(Memory.load_i64(list + ListObject.data), self.rt_string_data(text), size)
        return list

    # There are never more units than bytes.
    rt_string_utf16(text=string, description=int) -> int:
        list = self.rt_list_new_sized(description, self.rt_string_byte_length(text))
        data = Memory.load_i64(list + ListObject.data)
        at = data
        for character in text:
            at = self.write_units(at, int(character))
        Memory.store_64(list + ListObject.count, (at - data) / 2)
        return list

    # Writes a character in one or two units of UTF-16 and gives the address behind it.
    write_units(place=int, character=int) -> int:
        if character < 0x10000:
            Memory.store_16(place, character)
            return place + 2
        Memory.store_16(place, 0xd7c0 + (character >> 10))
        Memory.store_16(place + 2, 0xdc00 + (character & 0x3ff))
        return place + 4

    # The character at `at`. A unit that belongs to a pair but stands alone is given as it is.
    character_of_units(at=int, end=int) -> int:
        unit = Memory.load_u16(at)
        if unit >> 10 == 54 and at + 2 < end:
            second = Memory.load_u16(at + 2)
            if second >> 10 == 55:
                return (unit - 0xd7c0 << 10) + second - 0xdc00
        return unit

    is_half_of_pair(unit=int) -> bool:
        return unit >> 11 == 27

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
            return 3 if character >= 0x800 and not self.is_half_of_pair(character) else 0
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
        first = clamp(start, 0, count)
        data = Memory.load_i64(units + ListObject.data)
        at = data + first * 2
        last = data + clamp(end, first, count) * 2
        builder = self.open_builder()
        while at < last:
            character = self.character_of_units(at, last)
            if self.is_half_of_pair(character):
                self.close_builder(builder)
                return false
            self.append_character(builder, character)
            at += 2 if character < 0x10000 else 4
        Memory.store_64(result, self.take_text_object(builder))
        return true
