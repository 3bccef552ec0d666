# Strings are UTF-8 with both lengths beside them, and a zero byte behind them. A short text lies in
# its object; one that has grown lies in a buffer with its capacity in the 8 bytes before it. The
# first buffer lies in the object, too. A string is changed in place only while nobody else holds it.
# One that loses characters in front may begin later in its buffer.

extend Runtime:
    # A string of `size` bytes that the caller fills in and finishes.
    new_text(size=int) -> int:
        text = 0
        if size <= 0x8000:
            text = self.take_block(TextObject.inline_text + 1 + size)
            Memory.store_64(text + TextObject.data, text + TextObject.inline_text)
        else:
            text = self.take_block(TextObject.inline_text)
            self.set_buffer(text, self.new_text_buffer(size))
        Memory.store_64(text, 1)
        Memory.store_64(text + Object.description, Machine.static_name_address(BuiltinObject.text))
        Memory.store_64(text + TextObject.size, size)
        Memory.store_64(text + TextObject.hash, 0)
        Memory.store_64(text + TextObject.frozen, 0)
        return text

    # Up to seven ASCII characters with zeros behind them. Processors hand on what one store wrote to the
    # load that soon follows, but not what several did.
    new_short_text(size=int, bytes=int) -> int:
        text = self.take_block_of_class(TextObject.inline_text + 8 + 15 >> 4)
        Memory.store_64(text, 1)
        Memory.store_64(text + Object.description, Machine.static_name_address(BuiltinObject.text))
        Memory.store_64(text + TextObject.size, size)
        Memory.store_64(text + TextObject.count, size)
        Memory.store_64(text + TextObject.hash, 0)
        Memory.store_64(text + TextObject.data, text + TextObject.inline_text)
        Memory.store_64(text + TextObject.frozen, 0)
        Memory.store_64(text + TextObject.inline_text, bytes)
        return text

    # The same with room to grow.
    new_open_text(size=int, bytes=int) -> int:
        text = self.take_block_of_class(TextObject.first_buffer + 1 + TextObject.first_capacity + 15 >> 4)
        Memory.store_64(text, 1)
        Memory.store_64(text + Object.description, Machine.static_name_address(BuiltinObject.text))
        Memory.store_64(text + TextObject.size, size)
        Memory.store_64(text + TextObject.count, size)
        Memory.store_64(text + TextObject.hash, 0)
        Memory.store_64(text + TextObject.data, text + TextObject.first_buffer)
        Memory.store_64(text + TextObject.frozen, 0)
        Memory.store_64(text + TextObject.first_buffer - 8, TextObject.first_capacity)
        Memory.store_64(text + TextObject.first_buffer, bytes)
        return text

    # A string with room to grow, which the caller fills in.
    new_growing_text(capacity=int) -> int:
        text = 0
        if capacity <= TextObject.first_capacity:
            text = self.take_block(TextObject.first_buffer + 1 + TextObject.first_capacity)
            Memory.store_64(text + TextObject.data, text + TextObject.first_buffer)
            Memory.store_64(text + TextObject.first_buffer - 8, TextObject.first_capacity)
        else:
            text = self.take_block(TextObject.inline_text)
            self.set_buffer(text, self.new_text_buffer(capacity + (capacity >> 1)))
        Memory.store_64(text, 1)
        Memory.store_64(text + Object.description, Machine.static_name_address(BuiltinObject.text))
        Memory.store_64(text + TextObject.hash, 0)
        Memory.store_64(text + TextObject.frozen, 0)
        return text

    has_text_inside(text=int) -> bool:
        data = Memory.load_i64(text + TextObject.data)
        return data == text + TextObject.inline_text or data == text + TextObject.first_buffer

    set_buffer(text=int, buffer=int):
        Memory.store_64(text + TextObject.data, buffer)
        Memory.store_64(text + TextObject.buffer, buffer)

    new_text_buffer(capacity=int) -> int:
        buffer = self.rt_memory_alloc(capacity + 9) + 8
        Memory.store_64(buffer - 8, capacity)
        return buffer

    # For a text whose bytes are in place: counts the characters and ends it with a zero byte.
    finish_text(text=int) -> int:
        data = Memory.load_i64(text + TextObject.data)
        return self.close_text(text, self.count_characters(data, Memory.load_i64(text + TextObject.size)))

    close_text(text=int, count=int) -> int:
        Memory.store_8(Memory.load_i64(text + TextObject.data) + Memory.load_i64(text + TextObject.size), 0)
        Memory.store_64(text + TextObject.count, count)
        return text

    # The bytes are known to be UTF-8.
    text_from_bytes(start=int, size=int) -> int:
        text = self.new_text(size)
        Memory.copy_memory(Memory.load_i64(text + TextObject.data), start, size)
        return self.finish_text(text)

    # Every byte begins a character that does not begin with the bits 10. Eight at a time: the
    # lowest bit of each byte says whether it does, and the product adds them up.
    count_characters(start=int, size=int) -> int:
        inner = 0
        at = start
        end = start + size
        while at + 8 <= end:
            word = Memory.load_i64(at)
            ones = word >> 7 & ~(word >> 6) & 0x0101010101010101
            inner += ones * 0x0101010101010101 >> 56 & 0xff
            at += 8
        while at < end:
            if Memory.load_u8(at) & 0xc0 == 0x80:
                inner += 1
            at += 1
        return size - inner

    c_length(start=int) -> int:
        at = start
        while Memory.load_u8(at) != 0:
            at += 1
        return at - start

    rt_string_destroy(text=int):
        if not self.has_text_inside(text):
            self.rt_memory_free(Memory.load_i64(text + TextObject.buffer) - 8)
        self.give_block_back(text)

    rt_string_empty() -> string:
        return ""

    rt_string_data(text=string) -> int:
        return Memory.load_i64(Machine.text_address(text) + TextObject.data)

    rt_string_byte_length(text=string) -> int:
        return Memory.load_i64(Machine.text_address(text) + TextObject.size)

    rt_string_equals(left=int, right=int) -> bool:
        if left == right:
            return true
        size = Memory.load_i64(left + TextObject.size)
        if size != Memory.load_i64(right + TextObject.size):
            return false
        return self.same_bytes(Memory.load_i64(left + TextObject.data), Memory.load_i64(right + TextObject.data), size)

    # The last eight bytes may reach back over some that were compared before.
    same_bytes(first=int, second=int, count=int) -> bool:
        if count < 8:
            return self.few_bytes(first, count) == self.few_bytes(second, count)
        i = 0
        last = count - 8
        while i < last:
            if Memory.load_i64(first + i) != Memory.load_i64(second + i):
                return false
            i += 8
        return Memory.load_i64(first + last) == Memory.load_i64(second + last)

    # Up to seven bytes as a number; some may stand in it twice.
    few_bytes(start=int, count=int) -> int:
        if count >= 4:
            return Memory.load_u32(start) | Memory.load_u32(start + count - 4) << 32
        if count >= 2:
            return Memory.load_u16(start) | Memory.load_u16(start + count - 2) << 16
        return Memory.load_u8(start) if count == 1 else 0

    rt_string_compare(left=string, right=string) -> int:
        return self.order_of_texts(Machine.text_address(left), Machine.text_address(right))

    # Negative, 0 or positive. The order of bytes is that of the characters.
    order_of_texts(left=int, right=int) -> int:
        a = Memory.load_i64(left + TextObject.data)
        b = Memory.load_i64(right + TextObject.data)
        difference = Memory.load_i64(left + TextObject.size) - Memory.load_i64(right + TextObject.size)
        common = Memory.load_i64(left + TextObject.size) - max(difference, 0)
        first = 0
        second = 0
        if common < 8:
            # Texts begin at whole words, which can always be read.
            first = Memory.load_i64(a) & ~(-1 << common * 8)
            second = Memory.load_i64(b) & ~(-1 << common * 8)
        else:
            i = 0
            last = common - 8
            while i < last and Memory.load_i64(a + i) == Memory.load_i64(b + i):
                i += 8
            first = Memory.load_i64(a + min(i, last))
            second = Memory.load_i64(b + min(i, last))
        return difference if first == second else self.order_of_words(first, second)

    # The order of the first bytes that differ in two words of memory, the lowest being the first.
    order_of_words(left=int, right=int) -> int:
        difference = left ^ right
        ends = (difference | -difference) & -0x7f7f7f7f7f7f7f80  # of that byte and those above
        known = ends ^ ends - 1
        return 1 if u64(left & known) > u64(right & known) else -1

    rt_string_hash(text=string) -> int:
        return self.hash_text(Machine.text_address(text))

    # Kept in the object until the text changes. Hashes are negative: the same word may hold the place
    # of a character.
    hash_text(text=int) -> int:
        hash = Memory.load_i64(text + TextObject.hash)
        if hash >= 0:
            hash = self.hash_bytes(Memory.load_i64(text + TextObject.data), Memory.load_i64(text + TextObject.size))
            Memory.store_64(text + TextObject.hash, hash)
        return hash

    # Texts below eight bytes have the second bit set, and each has a hash of its own: no step loses
    # anything. Others take eight bytes at a time; the last ones may reach back over some before.
    hash_bytes(start=int, size=int) -> int:
        if size < 8:
            # Texts begin at whole words, which can always be read.
            bytes = Memory.load_i64(start) & ~(-1 << size * 8)
            product = (size << 56 | bytes) * 0x78dde6e5fd29f054
            product = (product ^ (product >> 32 & 0xffffffff) & -4) * 0x2545f4914f6cdd1d
            return (product ^ (product >> 32 & 0xffffffff)) >> 2 | TextObject.hash_of_short_text
        hash = size
        at = start
        last = start + size - 8
        while at < last:
            hash = self.hash_step(hash ^ Memory.load_i64(at))
            at += 8
        return self.mix(self.hash_step(hash ^ Memory.load_i64(last))) & 0x3fffffffffffffff | -0x8000000000000000

    hash_step(value=int) -> int:
        product = value * -0x61c8864680b583eb
        return product ^ (product >> 32 & 0xffffffff)

    mix(value=int) -> int:
        product = value * 0x2545f4914f6cdd1d
        return product ^ (product >> 32 & 0xffffffff)
