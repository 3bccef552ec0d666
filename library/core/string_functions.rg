# What programs do with strings.

extend Runtime:
    # Part of a text by byte offsets.
    part_of_text(text=int, start=int, end=int) -> int:
        size = end - start
        if size <= 16 and Memory.load_i64(text + TextObject.size) == Memory.load_i64(text + TextObject.count):
            return self.short_plain_part(text, start, size) if size < 8 else self.plain_part(text, start, size)
        return self.long_part(text, start, size)

    # The same when it is known how many characters that are: counting takes longer than copying.
    counted_part(text=int, start=int, size=int, count=int) -> int:
        if size <= 16 and size == count:
            return self.short_plain_part(text, start, size) if size < 8 else self.plain_part(text, start, size)
        part = self.new_text(size)
        Memory.copy_memory(Memory.load_i64(part + TextObject.data), Memory.load_i64(text + TextObject.data) + start, size)
        return self.close_text(part, count)

    short_plain_part(text=int, start=int, size=int) -> int:
        return self.new_short_text(size, self.short_word(text, start, size))

    # Eight to sixteen ASCII characters.
    plain_part(text=int, start=int, size=int) -> int:
        first = Memory.load_i64(text + TextObject.data) + start
        part = self.take_block_of_class(TextObject.inline_text + 17 + 15 >> 4)
        Memory.store_64(part, 1)
        Memory.store_64(part + Object.description, Machine.static_name_address(BuiltinObject.text))
        Memory.store_64(part + TextObject.size, size)
        Memory.store_64(part + TextObject.count, size)
        Memory.store_64(part + TextObject.hash, 0)
        Memory.store_64(part + TextObject.data, part + TextObject.inline_text)
        Memory.store_64(part + TextObject.frozen, 0)
        Memory.store_64(part + TextObject.inline_text, Memory.load_i64(first))
        Memory.store_64(part + TextObject.inline_text + size - 8, Memory.load_i64(first + size - 8))
        Memory.store_8(part + TextObject.inline_text + size, 0)
        return part

    # Up to seven ASCII characters with zeros behind them, from the eight bytes that begin with them; at
    # the end of the text from its last eight, and from the first word of a text that has fewer.
    short_word(text=int, start=int, size=int) -> int:
        first = max(min(start, Memory.load_i64(text + TextObject.size) - 8), 0)
        bytes = Memory.load_i64(Memory.load_i64(text + TextObject.data) + first) >> (start - first) * 8
        return bytes & ~(-1 << size * 8)

    long_part(text=int, start=int, size=int) -> int:
        part = self.new_text(size)
        Memory.copy_memory(Memory.load_i64(part + TextObject.data), Memory.load_i64(text + TextObject.data) + start, size)
        if Memory.load_i64(text + TextObject.size) == Memory.load_i64(text + TextObject.count):
            return self.close_text(part, size)
        return self.finish_text(part)

    rt_string_contains(text=string, part=string) -> bool:
        if self.rt_string_byte_length(part) != 1:
            return self.has_long_part(text, part)
        return self.has_byte(text, Memory.load_u8(self.rt_string_data(part)))

    rt_string_contains_char(text=string, character=char) -> bool:
        number = int(character)
        if number >= 0x80:
            return self.rt_string_contains(text, self.rt_string_from_char(character))
        return self.has_byte(text, number)

    has_long_part(text=string, part=string) -> bool:
        return self.find_long_part(text, part, 0) >= 0

    has_byte(text=string, byte=int) -> bool:
        data = self.rt_string_data(text)
        size = self.rt_string_byte_length(text)
        if size < 8:
            # Texts begin at whole words, which can always be read.
            return self.find_in_word(Memory.load_i64(data), byte) & ~(-1 << size * 8) != 0
        last = data + size - 8
        at = data
        while at < last:
            if self.find_in_word(Memory.load_i64(at), byte) != 0:
                return true
            at += 8
        return self.find_in_word(Memory.load_i64(last), byte) != 0

    # Where one of the eight bytes is found, the highest bit of the first such is the lowest in the result.
    find_in_word(bytes=int, byte=int) -> int:
        return self.find_zero(bytes ^ byte * 0x0101010101010101)

    find_zero(bytes=int) -> int:
        return bytes - 0x0101010101010101 & ~bytes & -0x7f7f7f7f7f7f7f80

    # The highest bit of each of the eight bytes that is the same.
    find_all_in_word(bytes=int, byte=int) -> int:
        others = bytes ^ byte * 0x0101010101010101
        return ~((others & 0x7f7f7f7f7f7f7f7f) + 0x7f7f7f7f7f7f7f7f | others) & -0x7f7f7f7f7f7f7f80

    # How often the byte stands in a text.
    count_byte(data=int, size=int, byte=int) -> int:
        count = 0
        at = 0
        while at + 8 <= size:
            count += (self.find_all_in_word(Memory.load_i64(data + at), byte) >> 7 & 0x0101010101010101) * 0x0101010101010101 >> 56
            at += 8
        # Texts begin at whole words, which can always be read.
        last = self.find_all_in_word(Memory.load_i64(data + at), byte) & ~(-1 << (size - at) * 8)
        return count + ((last >> 7 & 0x0101010101010101) * 0x0101010101010101 >> 56)

    # How many bytes of the word stand before the one that was found.
    bytes_before(found=int) -> int:
        return (((found ^ found - 1) & 0x0101010101010101) * 0x0101010101010101 >> 56 & 0xff) - 1

    # The first place from `start` on where two bytes of a text stand behind each other. When there is none,
    # it may be any that has less than two before the end.
    find_pair(data=int, start=int, size=int, bytes=int) -> int:
        first = (bytes & 255) * 0x0101010101010101
        second = (bytes >> 8) * 0x0101010101010101
        at = start
        while at + 8 < size:
            found = self.find_zero(Memory.load_i64(data + at) ^ first | Memory.load_i64(data + at + 1) ^ second)
            if found != 0:
                return at + self.bytes_before(found)
            at += 8
        # Texts begin at whole words, which can always be read.
        from_byte = max(size - 8, 0)
        word = Memory.load_i64(data + from_byte)
        following = word >> 8 if size < 8 else Memory.load_i64(data + from_byte + 1)
        found = self.find_zero((word ^ first | following ^ second) >> (at - from_byte) * 8)
        return at + self.bytes_before(found) if found != 0 else size

    # The first place of the byte from `start` on in the `size` bytes of a text, or `size`.
    find_byte(data=int, start=int, size=int, byte=int) -> int:
        at = start
        while at + 8 <= size:
            found = self.find_in_word(Memory.load_i64(data + at), byte)
            if found != 0:
                return at + self.bytes_before(found)
            at += 8
        if at == size:
            return size
        # The last eight bytes, or the first word of a text that has fewer, which can always be read.
        from_byte = max(size - 8, 0)
        found = self.find_in_word(Memory.load_i64(data + from_byte) >> (at - from_byte) * 8, byte)
        return min(at + self.bytes_before(found), size) if found != 0 else size

    # The byte offset of the first occurrence from `start` on, or -1.
    find_bytes(text=string, part=string, start=int) -> int:
        if self.rt_string_byte_length(part) != 1:
            return self.find_long_part(text, part, start)
        size = self.rt_string_byte_length(text)
        at = self.find_byte(self.rt_string_data(text), start, size, Memory.load_u8(self.rt_string_data(part)))
        return at if at < size else -1

    find_long_part(text=string, part=string, start=int) -> int:
        data = self.rt_string_data(text)
        wanted = self.rt_string_data(part)
        size = self.rt_string_byte_length(part)
        last = self.rt_string_byte_length(text) - size
        if size == 0:
            return start if start <= last else -1
        pair = Memory.load_u16(wanted)
        at = start
        misses = 0
        while at <= last:
            at = self.find_pair(data, at, last + size, pair)
            if at > last:
                return -1
            if size == 2 or self.same_bytes(data + at, wanted, size):
                return at
            misses += 1
            if misses * size > (at - start) * 16 + 4096:
                place = self.find_by_sum(data + at, data + last, wanted, size)
                return place - data if place != 0 else -1
            at += 1
        return -1

    # For texts that resemble a long part in many places. The sum of the bytes, each times another power
    # of a factor, follows from that of the place before, and only where it is right are the bytes
    # compared. Gives the first place from `start` to `last`, or 0.
    find_by_sum(start=int, last=int, wanted=int, size=int) -> int:
        factor = 0x5851f42d4c957f2d
        power = 1
        sum = 0
        wanted_sum = 0
        for i in range(size):
            power *= factor
            sum = sum * factor + Memory.load_u8(start + i)
            wanted_sum = wanted_sum * factor + Memory.load_u8(wanted + i)
        at = start
        while at < last and (sum != wanted_sum or not self.same_bytes(at, wanted, size)):
            sum = sum * factor + Memory.load_u8(at + size) - Memory.load_u8(at) * power
            at += 1
        return at if self.same_bytes(at, wanted, size) else 0

    rt_string_split(text=string, separator=string, description=int, location=int) -> int:
        list = self.rt_list_new(description)
        step = self.rt_string_byte_length(separator)
        if step == 0:
            self.rt_fail("the separator is empty", location)
        object = Machine.text_address(text)
        if step == 1:
            return self.split_at_byte(object, Memory.load_u8(self.rt_string_data(separator)), list)
        start = 0
        end = self.find_long_part(text, separator, 0)
        while end >= 0:
            self.rt_list_push8(list, self.part_of_text(object, start, end))
            start = end + step
            end = self.find_long_part(text, separator, start)
        self.rt_list_push8(list, self.part_of_text(object, start, self.rt_string_byte_length(text)))
        return list

    # Puts the parts into the list, which it gives back.
    split_at_byte(text=int, byte=int, list=int) -> int:
        data = Memory.load_i64(text + TextObject.data)
        size = Memory.load_i64(text + TextObject.size)
        start = 0
        at = 0
        while at < size:
            found = self.find_all_in_word(Memory.load_i64(data + at), byte)
            if at + 8 > size:
                found = found & ~(-1 << (size - at) * 8)
            while found != 0:
                end = at + self.bytes_before(found)
                self.add_part(list, self.part_of_text(text, start, end))
                start = end + 1
                found = found & found - 1
            at += 8
        self.add_part(list, self.part_of_text(text, start, size))
        return list

    add_part(list=int, part=int):
        count = Memory.load_i64(list + ListObject.count)
        if count == Memory.load_i64(list + ListObject.capacity):
            self.rt_list_grow(list)
        Memory.store_64(Memory.load_i64(list + ListObject.data) + count * 8, part)
        Memory.store_64(list + ListObject.count, count + 1)

    # The part of a text that begins at the byte whose number stands at `place`. The number of the next
    # one takes its place, -1 behind the last.
    rt_string_next_part(text=string, separator=string, place=int, location=int) -> string:
        if self.rt_string_byte_length(separator) != 1:
            return self.part_before_long(text, separator, place, location)
        object = Machine.text_address(text)
        size = Memory.load_i64(object + TextObject.size)
        start = Memory.load_i64(place)
        byte = Memory.load_u8(self.rt_string_data(separator))
        if size == Memory.load_i64(object + TextObject.count):
            if start + 8 > size:
                return self.part_near_end(text, byte, place)
            bytes = Memory.load_i64(Memory.load_i64(object + TextObject.data) + start)
            found = self.find_in_word(bytes, byte)
            if found != 0:
                return self.part_of_word(bytes, found, place)
        return self.part_before_byte(text, byte, place)

    # The same for a text object of the caller, whose letters stay where they are.
    rt_string_lend_next_part(text=string, separator=string, place=int, part=int, location=int):
        step = self.rt_string_byte_length(separator)
        if step == 0:
            self.rt_fail("the separator is empty", location)
        start = Memory.load_i64(place)
        end = self.find_bytes(text, separator, start)
        Memory.store_64(place, end + step if end >= 0 else -1)
        size = (end if end >= 0 else self.rt_string_byte_length(text)) - start
        data = self.rt_string_data(text) + start
        is_plain = self.rt_string_byte_length(text) == length(text)
        Memory.store_64(part + TextObject.size, size)
        Memory.store_64(part + TextObject.count, size if is_plain else self.count_characters(data, size))
        Memory.store_64(part + TextObject.hash, 0)
        Memory.store_64(part + TextObject.data, data)

    # The part of up to seven ASCII characters before the byte that `find_in_word` found.
    part_of_word(bytes=int, found=int, place=int) -> string:
        before = (found ^ found - 1) >> 8 & 0xffffffffffffff
        length = (before & 0x0101010101010101) * 0x0101010101010101 >> 56
        Memory.store_64(place, Memory.load_i64(place) + length + 1)
        return Machine.text_at(self.new_short_text(length, bytes & before))

    # Of an ASCII text that ends less than eight bytes behind the place.
    part_near_end(text=string, byte=int, place=int) -> string:
        object = Machine.text_address(text)
        start = Memory.load_i64(place)
        size = Memory.load_i64(object + TextObject.size) - start
        bytes = self.short_word(object, start, size)
        found = self.find_in_word(bytes | -1 << size * 8, byte)  # what lies behind the end is no ASCII
        if found != 0:
            return self.part_of_word(bytes, found, place)
        Memory.store_64(place, -1)
        return Machine.text_at(self.new_short_text(size, bytes))

    part_before_byte(text=string, byte=int, place=int) -> string:
        start = Memory.load_i64(place)
        size = self.rt_string_byte_length(text)
        end = self.find_byte(self.rt_string_data(text), start, size, byte)
        Memory.store_64(place, end + 1 if end < size else -1)
        return Machine.text_at(self.part_of_text(Machine.text_address(text), start, end))

    part_before_long(text=string, separator=string, place=int, location=int) -> string:
        step = self.rt_string_byte_length(separator)
        if step == 0:
            self.rt_fail("the separator is empty", location)
        start = Memory.load_i64(place)
        end = self.find_bytes(text, separator, start)
        Memory.store_64(place, end + step if end >= 0 else -1)
        if end < 0:
            end = self.rt_string_byte_length(text)
        return Machine.text_at(self.part_of_text(Machine.text_address(text), start, end))

    rt_string_find(text=string, part=string, result=int) -> bool:
        offset = self.find_bytes(text, part, 0)
        if offset < 0:
            return false
        if self.rt_string_byte_length(text) != length(text):
            offset = self.count_characters(self.rt_string_data(text), offset)
        Memory.store_64(result, offset)
        return true

    # The same in what begins at the character `start`, which is not behind the end.
    rt_string_find_behind(text=string, part=string, start=int, result=int) -> bool:
        first = self.byte_offset(Machine.text_address(text), start)
        offset = self.find_bytes(text, part, first)
        if offset < 0:
            return false
        count = offset - first
        if self.rt_string_byte_length(text) != length(text):
            count = self.count_characters(self.rt_string_data(text) + first, count)
        Memory.store_64(result, count)
        return true

    rt_string_slice(text=string, start=int, end=int) -> string:
        object = Machine.text_address(text)
        count = Memory.load_i64(object + TextObject.count)
        first = clamp(start, 0, count)
        last = clamp(end, first, count)
        from_byte = self.byte_offset(object, first)
        to_byte = self.byte_offset(object, last)
        return Machine.text_at(self.counted_part(object, from_byte, to_byte - from_byte, last - first))

    # Where the character begins, or the text ends. For texts that are not all ASCII.
    rt_string_byte_offset(text=string, index=int) -> int:
        return self.find_offset(Machine.text_address(text), index)

    # Whether the slice would be the other text.
    rt_string_part_equals(text=string, start=int, end=int, other=string) -> bool:
        object = Machine.text_address(text)
        count = Memory.load_i64(object + TextObject.count)
        first = clamp(start, 0, count)
        last = clamp(end, first, count)
        if Memory.load_i64(object + TextObject.size) != count:
            first = self.byte_offset(object, first)
            last = self.byte_offset(object, last)
        size = self.rt_string_byte_length(other)
        return last - first == size and self.same_bytes(self.rt_string_data(text) + first, self.rt_string_data(other), size)

    # The blank, and the characters from the tab to the return.
    is_space(byte=int) -> bool:
        return byte == int(char(" ")) or byte >= int(char("\t")) and byte <= int(char("\r"))

    rt_string_trim(text=string) -> string:
        data = self.rt_string_data(text)
        size = self.rt_string_byte_length(text)
        start = 0
        end = size
        while start < end and self.is_space(Memory.load_u8(data + start)):
            start += 1
        while start < end and self.is_space(Memory.load_u8(data + end - 1)):
            end -= 1
        count = length(text) - (size - (end - start))  # white space is ASCII
        return Machine.text_at(self.counted_part(Machine.text_address(text), start, end - start, count))

    rt_string_to_upper(text=string) -> string:
        return self.change_case(text, int(char("a")))

    rt_string_to_lower(text=string) -> string:
        return self.change_case(text, int(char("A")))

    # Changes the case of the 26 letters from `first` on, eight bytes at a time.
    change_case(text=string, first=int) -> string:
        size = self.rt_string_byte_length(text)
        result = self.counted_part(Machine.text_address(text), 0, size, length(text))
        at = Memory.load_i64(result + TextObject.data)
        end = at + size
        # Added to seven bits, these reach the eighth from the first letter on, and behind the last one.
        from_first = (0x80 - first) * 0x0101010101010101
        behind_last = from_first - 26 * 0x0101010101010101
        while at + 8 <= end:
            word = Memory.load_i64(at)
            low = word & 0x7f7f7f7f7f7f7f7f
            letters = (low + from_first ^ low + behind_last) & ~word
            Memory.store_64(at, word ^ letters >> 2 & 0x2020202020202020)
            at += 8
        while at < end:
            byte = Memory.load_u8(at)
            if byte >= first and byte < first + 26:
                Memory.store_8(at, byte ^ 32)
            at += 1
        return Machine.text_at(result)

    # Stores a new string in the place.
    replace_text(place=int, text=int):
        old = Memory.load_i64(place)
        Memory.store_64(place, text)
        self.rt_release(old)

    # The text may be the very string in the place.
    rt_string_insert(place=int, index=int, text=string, location=int):
        added = Machine.text_address(text)
        self.rt_retain(added)
        size = Memory.load_i64(added + TextObject.size)
        gap = self.open_gap(place, index, size, Memory.load_i64(added + TextObject.count), location)
        Memory.copy_memory(gap, Memory.load_i64(added + TextObject.data), size)
        self.rt_release(added)

    rt_string_insert_char(place=int, index=int, character=char, location=int):
        code = int(character)
        object = Memory.load_i64(place)
        size = Memory.load_i64(object + TextObject.size)
        if index == 0 and code < 0x80 and self.has_room(object, size):
            self.put_letter_in_front(object, size, code)
        else:
            self.insert_character(place, index, code, location)

    # The letters lie behind each other, one byte each.
    rt_string_put_in_front(place=int, letters=int, size=int):
        if size == 0:
            return
        old = Memory.load_i64(place)
        if Memory.load_i64(old + TextObject.size) > 0:
            self.put_before(place, old, letters, size)
            return
        text = self.new_growing_text(size)
        data = Memory.load_i64(text + TextObject.data)
        Memory.copy_memory(data, letters, size)
        Memory.store_8(data + size, 0)
        Memory.store_64(text + TextObject.size, size)
        Memory.store_64(text + TextObject.count, size)
        Memory.store_64(place, text)
        self.rt_release(old)

    # Where the old text has no room, a new one takes a single block for both.
    put_before(place=int, old=int, letters=int, size=int):
        old_size = Memory.load_i64(old + TextObject.size)
        new_size = old_size + size
        if self.has_room(old, new_size - 1):
            Memory.copy_memory(self.open_gap(place, 0, size, size, 0), letters, size)
            return
        text = self.new_growing_text(new_size)
        data = Memory.load_i64(text + TextObject.data)
        Memory.copy_memory(data, letters, size)
        Memory.copy_memory(data + size, Memory.load_i64(old + TextObject.data), old_size)
        Memory.store_8(data + new_size, 0)
        Memory.store_64(text + TextObject.size, new_size)
        Memory.store_64(text + TextObject.count, Memory.load_i64(old + TextObject.count) + size)
        Memory.store_64(place, text)
        self.rt_release(old)

    # Buffers with room have some for a whole word, which the next letter finds in one piece.
    put_letter_in_front(object=int, size=int, code=int):
        data = Memory.load_i64(object + TextObject.data)
        if size < 8:
            letters = Memory.load_i64(data)
            Memory.store_8(data + 8, letters >> 56)
            Memory.store_64(data, letters << 8 | code)
        else:
            Memory.move_memory(data + 1, data, size + 1)
            Memory.store_8(data, code)
        Memory.store_64(object + TextObject.hash, 0)
        Memory.store_64(object + TextObject.size, size + 1)
        Memory.store_64(object + TextObject.count, Memory.load_i64(object + TextObject.count) + 1)

    insert_character(place=int, index=int, code=int, location=int):
        gap = self.open_gap(place, index, self.encoded_size(code), 1, location)
        self.write_character(gap, code)

    # Moves what begins at the index on by so many bytes, which get so many characters. Gives their address.
    open_gap(place=int, index=int, added=int, characters=int, location=int) -> int:
        object = Memory.load_i64(place)
        count = Memory.load_i64(object + TextObject.count)
        if index < 0 or index > count:
            self.fail_index(index, count, location)
        offset = self.byte_offset(object, index)
        size = Memory.load_i64(object + TextObject.size)
        data = self.room_behind(place, object, size + added)
        object = Memory.load_i64(place)
        Memory.move_memory(data + offset + added, data + offset, size - offset)
        Memory.store_8(data + size + added, 0)
        Memory.store_64(object + TextObject.size, size + added)
        Memory.store_64(object + TextObject.count, count + characters)
        return data + offset

    rt_string_replace(place=int, old=string, new=string):
        if self.rt_string_byte_length(old) != 1:
            self.replace_long_part(place, old, new)
            return
        text = Memory.load_i64(place)
        byte = Memory.load_u8(self.rt_string_data(old))
        count = self.count_byte(Memory.load_i64(text + TextObject.data), Memory.load_i64(text + TextObject.size), byte)
        if count > 0:
            self.replace_byte(place, byte, count, Machine.text_address(new))

    # Puts the other text where the byte stands, so many times.
    replace_byte(place=int, byte=int, count=int, new=int):
        text = Memory.load_i64(place)
        data = Memory.load_i64(text + TextObject.data)
        size = Memory.load_i64(text + TextObject.size)
        result_size = size + count * (Memory.load_i64(new + TextObject.size) - 1)
        result = self.new_text(result_size)
        last = self.last_word(result, result_size)
        at = Memory.load_i64(result + TextObject.data)
        start = 0
        for _ in range(count):
            end = self.find_byte(data, start, size, byte)
            Memory.copy_memory(at, data + start, end - start)
            at = self.write_part(at + end - start, last, new)
            start = end + 1
        Memory.copy_memory(at, data + start, size - start)
        characters = Memory.load_i64(text + TextObject.count) + count * (Memory.load_i64(new + TextObject.count) - 1)
        self.replace_text(place, self.close_text(result, characters))

    replace_long_part(place=int, old=string, new=string):
        self.rt_retain(Memory.load_i64(place))
        text = Machine.text_at(Memory.load_i64(place))
        step = self.rt_string_byte_length(old)
        end = self.find_long_part(text, old, 0)
        if step == 0 or end < 0:
            return
        data = self.rt_string_data(text)
        builder = self.open_builder()
        start = 0
        while end >= 0:
            self.append_bytes(builder, data + start, end - start)
            self.append_text(builder, new)
            start = end + step
            end = self.find_long_part(text, old, start)
        self.append_bytes(builder, data + start, self.rt_string_byte_length(text) - start)
        self.replace_text(place, self.take_text_object(builder))

    # The caller's own text becomes shorter where it is.
    rt_string_truncate(place=int, count=int, location=int):
        text = Memory.load_i64(place)
        available = Memory.load_i64(text + TextObject.count)
        if count < 0 or count > available:
            self.fail_index(count, available, location)
        size = self.byte_offset(text, count)
        if Memory.load_i64(text) == 1 and Memory.load_i64(text + TextObject.frozen) == 0:
            Memory.store_64(text + TextObject.size, size)
            Memory.store_64(text + TextObject.hash, 0)
            self.close_text(text, count)
        elif count < available:
            self.replace_text(place, self.counted_part(text, 0, size, count))

    # Puts what `rt_string_slice` would give into the place. A short ASCII text that is the caller's own always
    # changes where it is, others when they may.
    rt_string_keep_part(place=int, start=int, end=int):
        text = Memory.load_i64(place)
        size = Memory.load_i64(text + TextObject.size)
        count = Memory.load_i64(text + TextObject.count)
        first = clamp(start, 0, count)
        last = clamp(end, first, count)
        if last - first == count:
            return
        if size != count or Memory.load_i64(text) != 1 or Memory.load_i64(text + TextObject.frozen) != 0:
            self.keep_long_part(place, text, first, last)
        elif size <= 128:
            self.keep_letters(text, first, last - first)
        elif last == count and self.fills_buffer(text, last - first):
            self.begin_later(text, first)
            Memory.store_64(text + TextObject.size, last - first)
            Memory.store_64(text + TextObject.count, last - first)
            Memory.store_64(text + TextObject.hash, 0)
        else:
            self.keep_long_part(place, text, first, last)

    # Whether a text that loses letters in front fills enough of its buffer, which may have been much longer.
    fills_buffer(text=int, size=int) -> bool:
        if size < TextObject.first_buffer or self.has_text_inside(text):
            return false
        data = Memory.load_i64(text + TextObject.data)
        return data + Memory.load_i64(data - 8) - Memory.load_i64(text + TextObject.buffer) <= size * 4

    # Of a short ASCII text that is the caller's own.
    keep_letters(text=int, start=int, size=int):
        data = Memory.load_i64(text + TextObject.data)
        if size < 8:
            Memory.store_64(data, self.short_word(text, start, size))
        else:
            end = data + size - 8
            last = Memory.load_i64(end + start)
            at = data
            while at < end:
                Memory.store_64(at, Memory.load_i64(at + start))
                at += 8
            Memory.store_64(end, last)
            Memory.store_8(end + 8, 0)
        Memory.store_64(text + TextObject.size, size)
        Memory.store_64(text + TextObject.count, size)
        Memory.store_64(text + TextObject.hash, 0)

    # A text of the caller's own that loses many letters one after the other gets a buffer, in which it can begin
    # later.
    keep_long_part(place=int, text=int, first=int, last=int):
        start = self.byte_offset(text, first)
        size = self.byte_offset(text, last) - start
        is_inside = self.has_text_inside(text)
        begins_later = start > 0 and size >= TextObject.first_buffer and not is_inside
        moved = size if start > 0 and not begins_later else 0
        if not self.can_change(text, size, moved):
            part = 0
            if start > 0 and size > (700 if is_inside else 128) and Memory.load_i64(text) == 1:
                part = self.new_growing_text(size)
                Memory.copy_memory(Memory.load_i64(part + TextObject.data), Memory.load_i64(text + TextObject.data) + start, size)
                Memory.store_64(part + TextObject.size, size)
                self.close_text(part, last - first)
            else:
                part = self.counted_part(text, start, size, last - first)
            self.replace_text(place, part)
            return
        if begins_later:
            self.begin_later(text, start)
        elif moved > 0:
            data = Memory.load_i64(text + TextObject.data)
            Memory.move_memory(data, data + start, size)
        Memory.store_64(text + TextObject.size, size)
        Memory.store_64(text + TextObject.hash, 0)
        self.close_text(text, last - first)

    # The capacity takes the place of bytes that are lost. What remains is long enough that its first word can
    # always be read, and written.
    begin_later(text=int, start=int):
        data = Memory.load_i64(text + TextObject.data)
        capacity = Memory.load_i64(data - 8)
        Memory.store_64(data + start - 8, capacity - start)
        Memory.store_64(text + TextObject.data, data + start)

    # Whether a text changes to `size` bytes where it is, which moves so many of them: nobody else may hold it,
    # nor may it have much more memory than it needs then. Many bytes go faster to another place.
    can_change(text=int, size=int, moved=int) -> bool:
        if moved > 700 or Memory.load_i64(text) != 1 or Memory.load_i64(text + TextObject.frozen) != 0:
            return false
        block = text if self.has_text_inside(text) else Memory.load_i64(text + TextObject.buffer) - 8
        return self.class_size(Memory.load_u32(block + Object.block_class) & 255) <= (TextObject.inline_text + size) * 4

    # Puts into the place what it holds up to `start`, the text, and what it holds from `end` on. The text may
    # be the very string in the place.
    rt_string_replace_part(place=int, start=int, end=int, text=string):
        added = Machine.text_address(text)
        self.rt_retain(added)
        added_size = Memory.load_i64(added + TextObject.size)
        old = Memory.load_i64(place)
        old_size = Memory.load_i64(old + TextObject.size)
        old_count = Memory.load_i64(old + TextObject.count)
        first = clamp(start, 0, old_count)
        last = clamp(end, 0, old_count)
        before = self.byte_offset(old, first)
        behind = self.byte_offset(old, last)
        size = before + added_size + old_size - behind
        old_data = Memory.load_i64(old + TextObject.data)
        changed = old
        moved = old_size - behind if size != old_size else 0
        if self.can_change(old, size, moved) and size <= max(old_size, Memory.load_i64(old_data - 8)):
            Memory.store_64(old + TextObject.size, size)
            Memory.store_64(old + TextObject.hash, 0)
        else:
            changed = self.new_text(size)
            Memory.copy_memory(Memory.load_i64(changed + TextObject.data), old_data, before)
        gap = Memory.load_i64(changed + TextObject.data) + before
        if changed != old or moved > 0:
            Memory.move_memory(gap + added_size, old_data + behind, old_size - behind)
        Memory.copy_memory(gap, Memory.load_i64(added + TextObject.data), added_size)
        self.close_text(changed, first + Memory.load_i64(added + TextObject.count) + old_count - last)
        if changed != old:
            self.replace_text(place, changed)
        self.rt_release(added)

    rt_string_clear(place=int):
        self.rt_string_truncate(place, 0, 0)

    rt_string_starts_with(text=string, part=string) -> bool:
        size = self.rt_string_byte_length(part)
        if size > self.rt_string_byte_length(text):
            return false
        if size < 8:
            # Texts begin at whole words, which can always be read.
            difference = Memory.load_i64(self.rt_string_data(text)) ^ Memory.load_i64(self.rt_string_data(part))
            return difference & ~(-1 << size * 8) == 0
        return self.same_bytes(self.rt_string_data(text), self.rt_string_data(part), size)

    # The same for what begins at the character `start`, which is not behind the end.
    rt_string_rest_starts_with(text=string, start=int, part=string) -> bool:
        object = Machine.text_address(text)
        size = self.rt_string_byte_length(part)
        first = self.byte_offset(object, start)
        if size > self.rt_string_byte_length(text) - first:
            return false
        if size < 8:
            # Texts begin at whole words, which can always be read.
            return self.short_word(object, first, size) == Memory.load_i64(self.rt_string_data(part)) & ~(-1 << size * 8)
        return self.same_bytes(self.rt_string_data(text) + first, self.rt_string_data(part), size)

    rt_string_ends_with(text=string, part=string) -> bool:
        size = self.rt_string_byte_length(part)
        start = self.rt_string_byte_length(text) - size
        if start < 0:
            return false
        return self.same_bytes(self.rt_string_data(text) + start, self.rt_string_data(part), size)
