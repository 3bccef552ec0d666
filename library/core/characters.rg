# Characters and where they lie. Positions count characters; where all are ASCII, they are byte offsets
# as well.

extend Runtime:
    # The byte offset of a character, or of the end, counted from the nearest place that is known: the
    # start, the end, or the last answer, which is kept in the text.
    byte_offset(text=int, index=int) -> int:
        if Memory.load_i64(text + TextObject.size) == Memory.load_i64(text + TextObject.count):
            return index
        return self.find_offset(text, index)

    find_offset(text=int, index=int) -> int:
        size = Memory.load_i64(text + TextObject.size)
        count = Memory.load_i64(text + TextObject.count)
        if index >= count:
            return size
        data = Memory.load_i64(text + TextObject.data)
        known = max(Memory.load_i64(text + TextObject.hash), 0)
        from_index = known >> 32
        at = data + (known & 0xffffffff)
        if size >= 0x7fffffff:
            from_index = known >> 25
            at = data + ((known & 0x1ffffff) << 13)
        if index < from_index / 2:
            from_index = 0
            at = data
        elif count - index < index - from_index:
            from_index = count
            at = data + size
        at = self.walk_back(at, from_index - index) if index < from_index else self.walk_on(at, index - from_index)
        offset = at - data
        known = index << 32 | offset
        if size >= 0x7fffffff:
            # Both numbers need more than a word. What is kept is the last multiple of 8 KiB before the place,
            # and how many characters begin before that.
            behind = self.count_characters(data + (offset & -8192), offset & 8191)
            known = index - behind << 25 | offset >> 13
        Memory.store_64(text + TextObject.hash, known)
        return offset

    # The address of the character so many characters further on; eight bytes at a time while that is
    # safe.
    walk_on(start=int, count=int) -> int:
        at = start
        left = count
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
        return at

    walk_back(start=int, count=int) -> int:
        at = start
        left = count
        while left >= 8:
            at -= 8
            word = Memory.load_i64(at)
            inner = word >> 7 & ~(word >> 6) & 0x0101010101010101
            left -= 8 - (inner * 0x0101010101010101 >> 56 & 0xff)
        for _ in range(left):
            at -= 1
            while Memory.load_u8(at) & 0xc0 == 0x80:
                at -= 1
        return at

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

    # The size in bytes of a character by its number.
    encoded_size(character=int) -> int:
        if character < 0x80:
            return 1
        if character < 0x800:
            return 2
        return 3 if character < 0x10000 else 4

    # Writes a character and gives the address behind it.
    write_character(place=int, character=int) -> int:
        if character < 0x80:
            Memory.store_8(place, character)
            return place + 1
        if character < 0x800:
            Memory.store_8(place, 0xc0 | character >> 6)
            Memory.store_8(place + 1, 0x80 | character & 63)
            return place + 2
        if character < 0x10000:
            Memory.store_8(place, 0xe0 | character >> 12)
            Memory.store_8(place + 1, 0x80 | character >> 6 & 63)
            Memory.store_8(place + 2, 0x80 | character & 63)
            return place + 3
        Memory.store_8(place, 0xf0 | character >> 18)
        Memory.store_8(place + 1, 0x80 | character >> 12 & 63)
        Memory.store_8(place + 2, 0x80 | character >> 6 & 63)
        Memory.store_8(place + 3, 0x80 | character & 63)
        return place + 4

    # The optimiser copies this into loops: it holds the common case only.
    rt_string_at(text=string, index=int, location=int) -> i32:
        count = Machine.text_word(text, TextObject.count)
        plain = count if Machine.text_word(text, TextObject.size) == count else 0
        if u64(index) < u64(plain):
            return i32(Memory.load_u8(Machine.text_word(text, TextObject.data) + index))
        return self.rt_string_find_char(Machine.text_address(text), index, location)

    # For the optimiser this changes nothing: the place that `find_offset` keeps in the text may be any.
    rt_string_find_char(text=int, index=int, location=int) -> i32:
        if index < 0 or index >= Memory.load_i64(text + TextObject.count):
            self.fail_index(index, Memory.load_i64(text + TextObject.count), location)
        return i32(self.character_at(Memory.load_i64(text + TextObject.data) + self.find_offset(text, index)))

    # For what begins behind the start of a text.
    rt_string_fail_index(index=int, count=int, location=int):
        self.fail_index(index, count, location)

    # The size in bytes and the character, in the upper and the lower half.
    rt_string_decode(text=string, offset=int) -> int:
        at = self.rt_string_data(text) + offset
        return self.character_size(Memory.load_u8(at)) << 32 | self.character_at(at)

    rt_char_from_string(text=string, location=int) -> i32:
        if length(text) != 1:
            self.rt_fail("the text is not one character", location)
        return i32(self.character_at(self.rt_string_data(text)))

    rt_char_from_int(value=int, location=int) -> i32:
        if value < 0 or value > 0x10ffff or self.is_half_of_pair(value):
            self.rt_fail(f"{value} is not a character", location)
        return i32(value)
