# Strings made of others, and of values.

FormatPart:
    text = 0
    signed = 1
    unsigned = 2
    letters = 3  # of a short number, see `short_number`

extend Runtime:
    rt_string_concat(left=string, right=string) -> string:
        a = Machine.text_address(left)
        b = Machine.text_address(right)
        left_size = Memory.load_i64(a + TextObject.size)
        right_size = Memory.load_i64(b + TextObject.size)
        text = self.new_text(left_size + right_size)
        data = Memory.load_i64(text + TextObject.data)
        Memory.copy_memory(data, Memory.load_i64(a + TextObject.data), left_size)
        Memory.copy_memory(data + left_size, Memory.load_i64(b + TextObject.data), right_size)
        return Machine.text_at(self.close_text(text, Memory.load_i64(a + TextObject.count) + Memory.load_i64(b + TextObject.count)))

    # The text may be the very string in the place.
    rt_string_append(place=int, text=string):
        added = Machine.text_address(text)
        added_size = Memory.load_i64(added + TextObject.size)
        object = Memory.load_i64(place)
        size = Memory.load_i64(object + TextObject.size)
        if added_size < 8 and self.has_room(object, size + 6):
            # Texts begin at whole words, which can always be read.
            bytes = Memory.load_i64(Memory.load_i64(added + TextObject.data)) & ~(-1 << added_size * 8)
            Memory.store_64(Memory.load_i64(object + TextObject.data) + size, bytes)
            Memory.store_64(object + TextObject.hash, 0)
            Memory.store_64(object + TextObject.size, size + added_size)
            count = Memory.load_i64(object + TextObject.count) + Memory.load_i64(added + TextObject.count)
            Memory.store_64(object + TextObject.count, count)
        else:
            self.append_long_text(place, object, added)

    append_long_text(place=int, object=int, added=int):
        added_size = Memory.load_i64(added + TextObject.size)
        size = Memory.load_i64(object + TextObject.size)
        if not self.has_room(object, size + added_size - 1):
            self.append_and_grow(place, object, added)
            return
        end = Memory.load_i64(object + TextObject.data) + size
        Memory.copy_memory(end, Memory.load_i64(added + TextObject.data), added_size)
        Memory.store_8(end + added_size, 0)
        Memory.store_64(object + TextObject.hash, 0)
        count = Memory.load_i64(object + TextObject.count) + Memory.load_i64(added + TextObject.count)
        Memory.store_64(object + TextObject.count, count)
        Memory.store_64(object + TextObject.size, size + added_size)

    append_and_grow(place=int, object=int, added=int):
        added_size = Memory.load_i64(added + TextObject.size)
        added_count = Memory.load_i64(added + TextObject.count)
        size = Memory.load_i64(object + TextObject.size)
        data = self.room_behind(place, object, size + added_size)
        text = Memory.load_i64(place)
        Memory.copy_memory(data + size, Memory.load_i64(added + TextObject.data), added_size)
        Memory.store_8(data + size + added_size, 0)
        Memory.store_64(text + TextObject.size, size + added_size)
        Memory.store_64(text + TextObject.count, Memory.load_i64(text + TextObject.count) + added_count)

    # The letters lie behind each other, one byte each, at a whole word.
    rt_string_put_behind(place=int, letters=int, added=int):
        if added == 0:
            return
        object = Memory.load_i64(place)
        size = Memory.load_i64(object + TextObject.size)
        if added < 8 and self.has_room(object, size + 6):
            Memory.store_64(Memory.load_i64(object + TextObject.data) + size, Memory.load_i64(letters) & ~(-1 << added * 8))
            Memory.store_64(object + TextObject.hash, 0)
            Memory.store_64(object + TextObject.size, size + added)
            Memory.store_64(object + TextObject.count, Memory.load_i64(object + TextObject.count) + added)
        else:
            data = self.room_behind(place, object, size + added)
            text = Memory.load_i64(place)
            Memory.copy_memory(data + size, letters, added)
            Memory.store_8(data + size + added, 0)
            Memory.store_64(text + TextObject.size, size + added)
            Memory.store_64(text + TextObject.count, Memory.load_i64(text + TextObject.count) + added)

    # Appends what `rt_string_slice` would give. The text may be the very string in the place.
    rt_string_append_part(place=int, text=string, start=int, end=int):
        source = Machine.text_address(text)
        count = Memory.load_i64(source + TextObject.count)
        first = clamp(start, 0, count)
        added = clamp(end, first, count) - first
        object = Memory.load_i64(place)
        size = Memory.load_i64(object + TextObject.size)
        if added < 8 and Memory.load_i64(source + TextObject.size) == count and self.has_room(object, size + 6):
            Memory.store_64(Memory.load_i64(object + TextObject.data) + size, self.short_word(source, first, added))
            Memory.store_64(object + TextObject.hash, 0)
            Memory.store_64(object + TextObject.size, size + added)
            Memory.store_64(object + TextObject.count, Memory.load_i64(object + TextObject.count) + added)
        else:
            self.append_long_part(place, source, first, added)

    append_long_part(place=int, source=int, first=int, added=int):
        from_byte = self.byte_offset(source, first)
        added_size = self.byte_offset(source, first + added) - from_byte
        object = Memory.load_i64(place)
        size = Memory.load_i64(object + TextObject.size)
        data = self.room_behind(place, object, size + added_size)
        text = Memory.load_i64(place)
        Memory.copy_memory(data + size, Memory.load_i64(source + TextObject.data) + from_byte, added_size)
        Memory.store_8(data + size + added_size, 0)
        Memory.store_64(text + TextObject.size, size + added_size)
        Memory.store_64(text + TextObject.count, Memory.load_i64(text + TextObject.count) + added)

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
        if self.has_text_inside(object):
            data = self.new_text_buffer(capacity)
            Memory.copy_memory(data, old, used + 1)
        else:
            buffer = Memory.load_i64(object + TextObject.buffer)
            if buffer != old:
                Memory.move_memory(buffer, old, used + 1)
            data = self.resize_block(buffer - 8, used + 9, capacity + 9) + 8
            Memory.store_64(data - 8, capacity)
        self.set_buffer(object, data)
        Memory.store_64(object + TextObject.hash, 0)
        return data

    copy_to_buffer(place=int, object=int, size=int) -> int:
        old = Memory.load_i64(object + TextObject.data)
        used = Memory.load_i64(object + TextObject.size)
        text = self.new_growing_text(size)
        data = Memory.load_i64(text + TextObject.data)
        Memory.copy_memory(data, old, min(used, size))
        Memory.store_64(text + TextObject.size, used)
        Memory.store_64(text + TextObject.count, Memory.load_i64(object + TextObject.count))
        Memory.store_64(place, text)
        self.rt_release(object)
        return data

    rt_string_append_char(place=int, character=char):
        code = int(character)
        object = Memory.load_i64(place)
        size = Memory.load_i64(object + TextObject.size)
        if code < 0x80 and self.has_room(object, size):
            self.append_letter_to(object, size, code)
        elif code < 0x80 and size == 0:
            self.begin_text(place, object, 1, code)
        else:
            self.append_character_to(place, object, code)

    # Puts a text of up to seven ASCII characters where an empty one cannot grow.
    begin_text(place=int, old=int, size=int, bytes=int):
        Memory.store_64(place, self.new_open_text(size, bytes))
        self.rt_release(old)

    # Whether one byte more can be written in place.
    has_room(object=int, size=int) -> bool:
        if Memory.load_i64(object) != 1 or Memory.load_i64(object + TextObject.frozen) != 0:
            return false
        return size < Memory.load_i64(Memory.load_i64(object + TextObject.data) - 8)

    # The first ones share a store with zeros behind them, so that a load of them all need not wait.
    append_letter_to(object=int, size=int, code=int):
        data = Memory.load_i64(object + TextObject.data)
        if size < 7:
            Memory.store_64(data, Memory.load_i64(data) & ~(-1 << size * 8) | code << size * 8)
        else:
            Memory.store_16(data + size, code)
        Memory.store_64(object + TextObject.hash, 0)
        Memory.store_64(object + TextObject.size, size + 1)
        Memory.store_64(object + TextObject.count, Memory.load_i64(object + TextObject.count) + 1)

    append_character_to(place=int, object=int, code=int):
        size = Memory.load_i64(object + TextObject.size)
        added = self.encoded_size(code)
        data = self.room_behind(place, object, size + added)
        text = Memory.load_i64(place)
        Memory.store_8(self.write_character(data + size, code), 0)
        Memory.store_64(text + TextObject.size, size + added)
        Memory.store_64(text + TextObject.count, Memory.load_i64(text + TextObject.count) + 1)

    # Puts an empty text into the place, where texts grow. Nobody else may hold the old one: then it stays with
    # its room, unless it has grown large.
    rt_string_renew(place=int):
        text = Memory.load_i64(place)
        data = Memory.load_i64(text + TextObject.data)
        capacity = Memory.load_i64(data - 8)
        if Memory.load_i64(text) == 1 and Memory.load_i64(text + TextObject.frozen) == 0 and capacity > 0 and capacity < 0x1000:
            Memory.store_64(data, 0)
            Memory.store_64(text + TextObject.size, 0)
            Memory.store_64(text + TextObject.count, 0)
            Memory.store_64(text + TextObject.hash, 0)
        else:
            Memory.store_64(place, Machine.text_address(""))
            self.rt_release(text)

    # An empty text that will surely grow.
    rt_string_new() -> string:
        return Machine.text_at(self.new_open_text(0, 0))

    # For a text that has grown and is kept from now on. Gives it back, or a copy that takes less memory.
    rt_string_fit(text=int) -> string:
        size = Memory.load_i64(text + TextObject.size)
        if size >= TextObject.first_capacity - 24 and size <= TextObject.first_capacity:
            return Machine.text_at(text)
        fitted = self.counted_part(text, 0, size, Memory.load_i64(text + TextObject.count))
        self.rt_release(text)
        return Machine.text_at(fitted)

    rt_string_append_int(place=int, value=int):
        self.append_digits(place, value, value < 0)

    rt_string_append_uint(place=int, value=int):
        self.append_digits(place, value, false)

    append_digits(place=int, value=int, negative=bool):
        letters = self.rt_number_letters(value, negative)
        object = Memory.load_i64(place)
        size = Memory.load_i64(object + TextObject.size)
        if letters != 0 and self.has_room(object, size + 6):
            Memory.store_64(Memory.load_i64(object + TextObject.data) + size, letters & 0xffffffffffffff)
            Memory.store_64(object + TextObject.hash, 0)
            Memory.store_64(object + TextObject.size, size + (letters >> 56))
            Memory.store_64(object + TextObject.count, Memory.load_i64(object + TextObject.count) + (letters >> 56))
        elif letters != 0 and size == 0:
            self.begin_text(place, object, letters >> 56, letters & 0xffffffffffffff)
        else:
            self.append_long_number(place, object, size, value, negative)

    append_long_number(place=int, object=int, size=int, value=int, negative=bool):
        added = self.number_size(value, negative)
        data = self.room_behind(place, object, size + added)
        text = Memory.load_i64(place)
        self.write_number(data + size, value, negative, added)
        Memory.store_8(data + size + added, 0)
        Memory.store_64(text + TextObject.size, size + added)
        Memory.store_64(text + TextObject.count, Memory.load_i64(text + TextObject.count) + added)

    rt_string_join_parts(count=int, parts=int) -> string:
        size = 0
        for i in range(count):
            size += Memory.load_i64(Memory.load_i64(parts + i * 8) + TextObject.size)
        text = self.new_text(size)
        at = Memory.load_i64(text + TextObject.data)
        last = self.last_word(text, size)
        characters = 0
        for i in range(count):
            part = Memory.load_i64(parts + i * 8)
            at = self.write_part(at, last, part)
            characters += Memory.load_i64(part + TextObject.count)
        Memory.store_8(at, 0)
        Memory.store_64(text + TextObject.count, characters)
        return Machine.text_at(text)

    # The place of the last word in the text's block, which is a multiple of 16 bytes long.
    last_word(text=int, size=int) -> int:
        return Memory.load_i64(text + TextObject.data) + (size + 8 & ~15)

    # Gives the address behind the part. What a short one has behind it is written, too.
    write_part(place=int, last=int, part=int) -> int:
        size = Memory.load_i64(part + TextObject.size)
        data = Memory.load_i64(part + TextObject.data)
        if size <= 8:
            self.write_word(place, last, Memory.load_i64(data))  # texts begin at whole words
        else:
            Memory.copy_memory(place, data, size)
        return place + size

    # Writes the characters of a word, but for those behind the last word of the block.
    write_word(place=int, last=int, word=int):
        if place <= last:
            Memory.store_64(place, word)
        else:
            shift = (place - last) * 8
            Memory.store_64(last, Memory.load_i64(last) & ~(-1 << shift) | word << shift)

    # Parts are texts, signed numbers and unsigned numbers, each a tag and a value. Short numbers become
    # their characters when they are measured.
    rt_string_format_parts(count=int, parts=int) -> string:
        size = 0
        inner = 0
        for part in range(parts, parts + count * 16, 16):
            value = Memory.load_i64(part + 8)
            if Memory.load_i64(part) == FormatPart.text:
                size += Memory.load_i64(value + TextObject.size)
                inner += Memory.load_i64(value + TextObject.size) - Memory.load_i64(value + TextObject.count)
            else:
                negative = Memory.load_i64(part) == FormatPart.signed and value < 0
                letters = self.rt_number_letters(value, negative)
                if letters != 0:
                    Memory.store_64(part, FormatPart.letters)
                    Memory.store_64(part + 8, letters)
                    size += letters >> 56
                else:
                    size += self.number_size(value, negative)
        text = self.new_text(size)
        at = Memory.load_i64(text + TextObject.data)
        last = self.last_word(text, size)
        for part in range(parts, parts + count * 16, 16):
            value = Memory.load_i64(part + 8)
            if Memory.load_i64(part) == FormatPart.text:
                at = self.write_part(at, last, value)
            elif Memory.load_i64(part) == FormatPart.letters:
                self.write_word(at, last, value)
                at += value >> 56
            else:
                negative = Memory.load_i64(part) == FormatPart.signed and value < 0
                at = self.write_number(at, value, negative, self.number_size(value, negative))
        return Machine.text_at(self.close_text(text, size - inner))

    rt_string_join(separator=string, parts=int) -> string:
        between = Machine.text_address(separator)
        count = Memory.load_i64(parts + ListObject.count)
        if count == 0:
            return ""
        first = Memory.load_i64(parts + ListObject.data)
        size = Memory.load_i64(between + TextObject.size) * (count - 1)
        characters = Memory.load_i64(between + TextObject.count) * (count - 1)
        for place in range(first, first + count * 8, 8):
            part = Memory.load_i64(place)
            size += Memory.load_i64(part + TextObject.size)
            characters += Memory.load_i64(part + TextObject.count)
        text = self.new_text(size)
        at = Memory.load_i64(text + TextObject.data)
        last = self.last_word(text, size)
        for place in range(first, first + count * 8, 8):
            if place > first:
                at = self.write_part(at, last, between)
            at = self.write_part(at, last, Memory.load_i64(place))
        return Machine.text_at(self.close_text(text, characters))

    rt_string_from_int(value=int) -> string:
        return self.text_of_number(value, value < 0)

    rt_string_from_uint(value=int) -> string:
        return self.text_of_number(value, false)

    text_of_number(value=int, negative=bool) -> string:
        letters = self.rt_number_letters(value, negative)
        if letters != 0:
            return Machine.text_at(self.new_short_text(letters >> 56, letters & 0xffffffffffffff))
        size = self.number_size(value, negative)
        text = self.new_text(size)
        self.write_number(Memory.load_i64(text + TextObject.data), value, negative, size)
        return Machine.text_at(self.close_text(text, size))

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
        if int(character) >= 0x80:
            return self.long_character(character)
        return Machine.text_at(self.new_short_text(1, int(character)))

    long_character(character=char) -> string:
        text = self.new_text(self.encoded_size(int(character)))
        self.write_character(Memory.load_i64(text + TextObject.data), int(character))
        return Machine.text_at(self.close_text(text, 1))
