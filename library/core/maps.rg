# A map keeps its entries in the order of insertion, one behind the other: the hash with the highest
# bit set, the key, the value. A key that takes a word stands in place of the hash. The first word of
# a removed entry is 0; `zero` is the position plus one of the entry with the key 0.
#
# A table of slots with 32 bits each leads from a hash to the entry: the lower bits of a slot, as many
# as the table's mask has, hold the position plus one, the others the bits of the hash above the mask.
# Searches end at a slot that is 0. They go on behind that of a removed entry, which a new one may
# take. A new map has one slot: the word `bound`, which is 0.
#
# Each new entry gets the next number, and loops count by these: an entry keeps its number when it
# moves. As long as the numbers follow one another, a number is the position plus `shift`.
# Otherwise they stand in `numbers`, with the next one behind the last, and `shift` is more than any.

MapShift:
    none = 0x4000000000000000

# Where keys and values stand when the hash comes first, and values behind a key in its place.
MapEntry:
    key = 8
    value = 16
    value_of_word = 8
    size_of_words = 16

# All bits: no position is as large as the mask.
MapSlot:
    removed = 0xffffffff

extend Runtime:
    rt_map_new(key=int, value=int) -> int:
        map = self.take_block(MapObject.size)
        Memory.store_64(map, 1)
        Memory.store_64(map + Object.description, Machine.static_name_address(BuiltinObject.map))
        Memory.store_64(map + MapObject.key, key)
        Memory.store_64(map + MapObject.value, value)
        self.clear_words(map + MapObject.count, map + MapObject.size)
        takes_word = Memory.load_u8(key + TypeDescription.key_kind) & 1
        start = MapEntry.key - takes_word * MapEntry.key
        Memory.store_64(map + MapObject.slots, map + MapObject.bound)
        offset = start + (Memory.load_i64(key + TypeDescription.size) + 7 & -8)
        size = offset + (Memory.load_i64(value + TypeDescription.size) + 7 & -8)
        Memory.store_32(map + MapObject.value_offset, offset)
        Memory.store_32(map + MapObject.entry_size, size)
        Memory.store_32(map + MapObject.key_offset, start)
        return map

    rt_map_destroy(map=int):
        entries = Memory.load_i64(map + MapObject.entries)
        self.drop_entries(map, entries, Memory.load_i64(map + MapObject.bound), Memory.load_u32(map + MapObject.zero))
        self.free_slots(map)
        self.rt_memory_free(Memory.load_i64(map + MapObject.numbers))
        self.give_block_back(map)

    # Entries may end in code of the program that uses the map, so they are out of it by then.
    rt_map_clear(map=int):
        entries = Memory.load_i64(map + MapObject.entries)
        bound = Memory.load_i64(map + MapObject.bound)
        zero = Memory.load_u32(map + MapObject.zero)
        end = self.rt_map_end(map)
        self.free_slots(map)
        self.rt_memory_free(Memory.load_i64(map + MapObject.numbers))
        self.clear_words(map + MapObject.count, map + MapObject.entry_size)
        self.clear_words(map + MapObject.mask, map + MapObject.key_offset)
        Memory.store_64(map + MapObject.slots, map + MapObject.bound)
        Memory.store_32(map + MapObject.zero, 0)
        Memory.store_32(map + MapObject.capacity, 0)
        Memory.store_64(map + MapObject.shift, end)
        self.drop_entries(map, entries, bound, zero)

    drop_entries(map=int, entries=int, bound=int, zero=int):
        key = Memory.load_i64(map + MapObject.key)
        value = Memory.load_i64(map + MapObject.value)
        if self.needs_release(key) or self.needs_release(value):
            size = self.entry_size(map)
            key_offset = self.key_offset(map)
            offset = self.value_offset(map)
            for i in range(bound):
                entry = entries + i * size
                if Memory.load_i64(entry) != 0 or i + 1 == zero:
                    self.release_value(key, entry + key_offset)
                    self.release_value(value, entry + offset)
        self.rt_memory_free(entries)

    free_slots(map=int):
        if Memory.load_u32(map + MapObject.mask) != 0:
            self.rt_memory_free(Memory.load_i64(map + MapObject.slots))

    entry_size(map=int) -> int:
        return Memory.load_u32(map + MapObject.entry_size)

    key_offset(map=int) -> int:
        return Memory.load_u32(map + MapObject.key_offset)

    value_offset(map=int) -> int:
        return Memory.load_u32(map + MapObject.value_offset)

    hash_key(map=int, key=int) -> int:
        description = Memory.load_i64(map + MapObject.key)
        kind = Memory.load_u8(description + TypeDescription.key_kind)
        if kind == KeyKind.other:
            return self.hash_word(Machine.call_function_1(Memory.load_i64(description + TypeDescription.hash), key))
        if kind == KeyKind.text:
            return self.hash_text(Memory.load_i64(key))
        if kind == KeyKind.words:
            return self.hash_words(key, Memory.load_i64(description + TypeDescription.size))
        return self.spread_word(self.key_word(description, key))

    # Multiples, dates and pointers differ in few bits; each of these shall count in the lowest.
    hash_word(value=int) -> int:
        return self.hash_step(value ^ (value >> 32 & 0xffffffff)) | -0x8000000000000000

    # Keys are often numbers that follow one another. The middle of a product keeps them and most of their
    # multiples apart, whatever the size of the table.
    spread_word(value=int) -> int:
        return self.fold_word(value) * -0x5be74ca6dd6cdd87 >> 32

    # Without the upper bits, some steps would lead to the same few places again and again. One bit stays
    # as it is, or -1 would be folded to 0.
    fold_word(value=int) -> int:
        return value ^ (value >> 18 & -0x100001)

    # The words are mixed in the end only, since each of them would wait for the one before.
    hash_words(start=int, size=int) -> int:
        if size == 16:
            return self.hash_pair(Memory.load_i64(start), Memory.load_i64(start + 8)) | -0x8000000000000000
        hash = 0
        at = start
        while at < start + size:
            word = Memory.load_i64(at)
            hash = (hash + (word ^ (word >> 32 & 0xffffffff))) * -0x61c8864680b583eb
            at += 8
        return hash ^ (hash >> 32 & 0xffffffff) | -0x8000000000000000

    # Places in a grid, mostly: both words are spread like one.
    hash_pair(first=int, second=int) -> int:
        return self.fold_word(first) * -0x746bfaa38d5bbbb5 + self.fold_word(second) * -0x5be74ca6dd6cdd87 >> 32

    # Shorter keys have a word of their own in the entry, filled up with zeros.
    key_word(description=int, key=int) -> int:
        size = Memory.load_i64(description + TypeDescription.size)
        if size == 8:
            return Memory.load_i64(key)
        if size == 4:
            return Memory.load_u32(key)
        return Memory.load_u8(key) if size == 1 else Memory.load_u16(key)

    # The entry of the key, or 0.
    find_entry(map=int, key=int, hash=int) -> int:
        description = Memory.load_i64(map + MapObject.key)
        kind = Memory.load_u8(description + TypeDescription.key_kind)
        if kind == KeyKind.other:
            return self.find_compared_entry(map, key, hash)
        if kind == KeyKind.text:
            return self.find_text_entry(map, Memory.load_i64(key), hash)
        if kind == KeyKind.words:
            return self.find_words_entry(map, key, hash)
        return self.find_word_entry(map, self.key_word(description, key), hash, self.entry_size(map))

    # The comparison may be the program's own and change the map; then the search begins anew.
    find_compared_entry(map=int, key=int, hash=int) -> int:
        slots = Memory.load_i64(map + MapObject.slots)
        equals = Memory.load_i64(Memory.load_i64(map + MapObject.key) + TypeDescription.equals)
        mask = Memory.load_u32(map + MapObject.mask)
        count = Memory.load_i64(map + MapObject.count)
        end = self.rt_map_end(map)
        at = hash & mask
        tag = (hash ^ at) & 0xffffffff
        slot = Memory.load_u32(slots + at * 4)
        while slot != 0:
            position = slot ^ tag
            if position < mask:
                entry = self.entry_at(map, position - 1)
                if Memory.load_i64(entry) == hash:
                    found = Machine.call_function_2(equals, entry + MapEntry.key, key) != 0
                    if Memory.load_i64(map + MapObject.count) != count or self.rt_map_end(map) != end:
                        return self.find_compared_entry(map, key, hash)
                    if found:
                        return entry
            at = at + 1 & mask
            slot = Memory.load_u32(slots + at * 4)
        return 0

    # The same where keys are texts. The hash of a short one says which it is.
    find_text_entry(map=int, text=int, hash=int) -> int:
        if hash < TextObject.hash_of_short_text:
            return self.find_long_text_entry(map, text, hash)
        slots = Memory.load_i64(map + MapObject.slots)
        mask = Memory.load_u32(map + MapObject.mask)
        at = hash & mask
        tag = (hash ^ at) & 0xffffffff
        slot = Memory.load_u32(slots + at * 4)
        while slot != 0:
            position = slot ^ tag
            if position < mask:
                entry = self.entry_at(map, position - 1)
                if Memory.load_i64(entry) == hash:
                    return entry
            at = at + 1 & mask
            slot = Memory.load_u32(slots + at * 4)
        return 0

    find_long_text_entry(map=int, text=int, hash=int) -> int:
        slots = Memory.load_i64(map + MapObject.slots)
        mask = Memory.load_u32(map + MapObject.mask)
        at = hash & mask
        tag = (hash ^ at) & 0xffffffff
        slot = Memory.load_u32(slots + at * 4)
        while slot != 0:
            position = slot ^ tag
            if position < mask:
                entry = self.entry_at(map, position - 1)
                if Memory.load_i64(entry) == hash:
                    own = Memory.load_i64(entry + MapEntry.key)
                    if own == text or self.rt_string_equals(own, text):
                        return entry
            at = at + 1 & mask
            slot = Memory.load_u32(slots + at * 4)
        return 0

    # The same where keys take a word. The highest bit of the hash does not matter.
    find_word_entry(map=int, key=int, hash=int, entry_size=int) -> int:
        slots = Memory.load_i64(map + MapObject.slots)
        mask = Memory.load_u32(map + MapObject.mask)
        at = hash & mask
        tag = (hash ^ at) & 0xffffffff
        slot = Memory.load_u32(slots + at * 4)
        while slot != 0:
            position = slot ^ tag
            if position < mask:
                entry = Memory.load_i64(map + MapObject.entries) + position * entry_size - entry_size
                if Memory.load_i64(entry) == key:
                    return entry
            at = at + 1 & mask
            slot = Memory.load_u32(slots + at * 4)
        return 0

    # The same where keys take two words, which need no place in memory.
    find_pair_entry(map=int, first=int, second=int, hash=int, entry_size=int) -> int:
        slots = Memory.load_i64(map + MapObject.slots)
        mask = Memory.load_u32(map + MapObject.mask)
        at = hash & mask
        tag = (hash ^ at) & 0xffffffff
        slot = Memory.load_u32(slots + at * 4)
        while slot != 0:
            position = slot ^ tag
            if position < mask:
                entry = Memory.load_i64(map + MapObject.entries) + position * entry_size - entry_size
                key = entry + MapEntry.key
                if Memory.load_i64(key) == first and Memory.load_i64(key + 8) == second:
                    return entry
            at = at + 1 & mask
            slot = Memory.load_u32(slots + at * 4)
        return 0

    # The same where keys are equal when all their words are.
    find_words_entry(map=int, key=int, hash=int) -> int:
        slots = Memory.load_i64(map + MapObject.slots)
        mask = Memory.load_u32(map + MapObject.mask)
        at = hash & mask
        tag = (hash ^ at) & 0xffffffff
        slot = Memory.load_u32(slots + at * 4)
        while slot != 0:
            position = slot ^ tag
            if position < mask:
                entry = self.entry_at(map, position - 1)
                if Memory.load_i64(entry) == hash and self.same_words(entry + MapEntry.key, key, entry + self.value_offset(map)):
                    return entry
            at = at + 1 & mask
            slot = Memory.load_u32(slots + at * 4)
        return 0

    same_words(left=int, right=int, left_end=int) -> bool:
        while left < left_end:
            if Memory.load_i64(left) != Memory.load_i64(right):
                return false
            left += 8
            right += 8
        return true

    # A new last entry with its first word, the hash or the key; the caller stores the rest.
    add_entry(map=int, start=int, hash=int) -> int:
        if self.is_full(map):
            self.make_room(map)
        return self.append_entry(map, start, hash)

    is_full(map=int) -> bool:
        return Memory.load_i64(map + MapObject.bound) == Memory.load_u32(map + MapObject.capacity)

    append_entry(map=int, start=int, hash=int) -> int:
        bound = Memory.load_i64(map + MapObject.bound)
        entry = Memory.load_i64(map + MapObject.entries) + bound * self.entry_size(map)
        self.begin_last(map, entry, start, bound)
        Memory.store_64(map + MapObject.count, Memory.load_i64(map + MapObject.count) + 1)
        self.enter_slot(Memory.load_i64(map + MapObject.slots), Memory.load_u32(map + MapObject.mask), hash, bound)
        return entry

    # The entry at the position `bound` begins with this word.
    begin_last(map=int, entry=int, start=int, bound=int):
        Memory.store_64(entry, start)
        if start == 0:
            Memory.store_32(map + MapObject.zero, bound + 1)
        numbers = Memory.load_i64(map + MapObject.numbers)
        if numbers != 0:
            Memory.store_64(numbers + bound * 8 + 8, Memory.load_i64(numbers + bound * 8) + 1)
        Memory.store_64(map + MapObject.bound, bound + 1)

    enter_slot(slots=int, mask=int, hash=int, position=int):
        at = hash & mask
        while Memory.load_u32(slots + at * 4) + 1 & mask > 1:  # neither 0 nor removed
            at = at + 1 & mask
        Memory.store_32(slots + at * 4, hash & ~mask | position + 1)

    # Closes the gaps of removed entries. The buffer grows unless half of it is free then, or two thirds
    # of a small one: fewer places would soon be used up where new entries take the place of old ones.
    # But loops go through the gaps, too.
    make_room(map=int):
        count = Memory.load_i64(map + MapObject.count)
        bound = Memory.load_i64(map + MapObject.bound)
        capacity = Memory.load_u32(map + MapObject.capacity)
        is_walked = Memory.load_u32(map + MapObject.walked) != 0
        Memory.store_32(map + MapObject.walked, 0)
        if count * (2 if is_walked or capacity > 0x1000 else 3) >= capacity:
            capacity = max(capacity * 2, 8)
            size = self.entry_size(map)
            if capacity > 0x40000000 or capacity * size > 0x3000000000:
                self.fail_without_memory()
            entries = self.resize_block(Memory.load_i64(map + MapObject.entries), bound * size, capacity * size)
            Memory.store_64(map + MapObject.entries, entries)
            Memory.store_32(map + MapObject.capacity, capacity)
            numbers = Memory.load_i64(map + MapObject.numbers)
            if numbers != 0:
                Memory.store_64(map + MapObject.numbers, self.resize_block(numbers, bound * 8 + 8, capacity * 8 + 8))
        if count < bound:
            self.keep_numbers(map, capacity)
            self.close_gaps(map)
        # The more slots are free, the more searches end at the first one. Where the table does not fit
        # into the caches, it had better be small, and tiny maps may be many.
        factor = 8 if capacity >= 0x40 and capacity <= 0x1000 else 4
        self.rebuild_slots(map, capacity * (2 if capacity > 0x8000 else factor))

    # Notes the numbers of the entries, which are about to move, unless they follow one another, or no
    # loop needs them: while a loop goes through a map to which it may add, it holds the map, too.
    keep_numbers(map=int, capacity=int):
        numbers = Memory.load_i64(map + MapObject.numbers)
        shift = self.rt_map_end(map) - Memory.load_i64(map + MapObject.count)
        is_walked = Memory.load_i64(map) != 1
        if not is_walked or self.rt_map_entry_number(map, Memory.load_u32(map + MapObject.first)) == shift:
            self.rt_memory_free(numbers)
            numbers = 0
        else:
            if numbers == 0:
                numbers = self.rt_memory_alloc(capacity * 8 + 8)
                for i in range(Memory.load_i64(map + MapObject.bound) + 1):
                    Memory.store_64(numbers + i * 8, i + Memory.load_i64(map + MapObject.shift))
            shift = MapShift.none
        Memory.store_64(map + MapObject.numbers, numbers)
        Memory.store_64(map + MapObject.shift, shift)

    close_gaps(map=int):
        bound = Memory.load_i64(map + MapObject.bound)
        zero = Memory.load_u32(map + MapObject.zero)
        to = self.move_down(map, Memory.load_u32(map + MapObject.first), zero - 1 if zero != 0 else bound, 0)
        if zero != 0:
            _ = self.move_down(map, zero - 1, zero, to)
            Memory.store_32(map + MapObject.zero, to + 1)
            to = self.move_down(map, zero, bound, to + 1)
        numbers = Memory.load_i64(map + MapObject.numbers)
        if numbers != 0:
            Memory.store_64(numbers + to * 8, Memory.load_i64(numbers + bound * 8))
        Memory.store_64(map + MapObject.bound, to)
        Memory.store_32(map + MapObject.first, 0)

    # Moves the entries from one position up to another to where `to` is, and gives the position behind
    # them. Gaps move, too, and the next entry overwrites them: that is faster than a jump for each.
    move_down(map=int, begin=int, end=int, to=int) -> int:
        size = self.entry_size(map)
        last = size - 8  # the offset of the last word, often the only one behind the first
        entries = Memory.load_i64(map + MapObject.entries)
        numbers = Memory.load_i64(map + MapObject.numbers)
        entry = entries + begin * size
        place = entries + to * size
        for i in range(begin, end):
            start = Memory.load_i64(entry)
            Memory.store_64(place + last, Memory.load_i64(entry + last))
            Memory.store_64(place, start)
            for offset in range(8, last, 8):
                Memory.store_64(place + offset, Memory.load_i64(entry + offset))
            if numbers != 0:
                Memory.store_64(numbers + to * 8, Memory.load_i64(numbers + i * 8))
            entry += size
            if start != 0:
                place += size
                to += 1
        return to

    rebuild_slots(map=int, slot_count=int):
        slots = Memory.load_i64(map + MapObject.slots)
        if Memory.load_u32(map + MapObject.mask) != slot_count - 1:
            self.free_slots(map)
            slots = self.rt_memory_alloc(slot_count * 4)
            Memory.store_64(map + MapObject.slots, slots)
            Memory.store_32(map + MapObject.mask, slot_count - 1)
        Memory.fill_memory(slots, 0, slot_count * 4)
        size = self.entry_size(map)
        takes_word = self.key_offset(map) == 0
        entry = Memory.load_i64(map + MapObject.entries)
        for i in range(Memory.load_i64(map + MapObject.bound)):
            start = Memory.load_i64(entry)
            self.enter_slot(slots, slot_count - 1, self.spread_word(start) if takes_word else start, i)
            entry += size

    entry_hash(map=int, entry=int) -> int:
        start = Memory.load_i64(entry)
        return self.spread_word(start) if self.key_offset(map) == 0 else start

    rt_map_set(map=int, key=int, value=int):
        hash = self.hash_key(map, key)
        entry = self.find_entry(map, key, hash)
        if entry != 0:
            self.release_value(Memory.load_i64(map + MapObject.key), key)
            self.replace_value(map, entry, value)
        else:
            self.fill_entry(map, self.add_entry(map, self.first_word(map, key, hash), hash), key, value)

    rt_map_set_borrowed_key(map=int, key=int, value=int):
        hash = self.hash_key(map, key)
        entry = self.find_entry(map, key, hash)
        if entry != 0:
            self.replace_value(map, entry, value)
        else:
            self.retain_value(Memory.load_i64(map + MapObject.key), key)
            self.fill_entry(map, self.add_entry(map, self.first_word(map, key, hash), hash), key, value)

    # What the entry of the key begins with.
    first_word(map=int, key=int, hash=int) -> int:
        return self.key_word(Memory.load_i64(map + MapObject.key), key) if self.key_offset(map) == 0 else hash

    fill_entry(map=int, entry=int, key=int, value=int):
        key_size = Memory.load_i64(Memory.load_i64(map + MapObject.key) + TypeDescription.size)
        value_size = Memory.load_i64(Memory.load_i64(map + MapObject.value) + TypeDescription.size)
        if self.key_offset(map) != 0:
            Memory.copy_memory(entry + MapEntry.key, key, key_size)
        Memory.copy_memory(entry + self.value_offset(map), value, value_size)

    # The old value ends last, since its own code may use the map.
    replace_value(map=int, entry=int, value=int):
        description = Memory.load_i64(map + MapObject.value)
        size = Memory.load_i64(description + TypeDescription.size)
        place = entry + self.value_offset(map)
        if not self.needs_release(description):
            Memory.copy_memory(place, value, size)
        else:
            old = self.rt_memory_alloc(size)
            Memory.copy_memory(old, place, size)
            Memory.copy_memory(place, value, size)
            self.release_value(description, old)
            self.rt_memory_free(old)

    # Each gives the entry of the key, or 0.
    rt_map_find(map=int, key=int) -> int:
        return self.find_entry(map, key, self.hash_key(map, key))

    rt_map_find_word(map=int, key=int, entry_size=int) -> int:
        return self.find_word_entry(map, key, self.spread_word(key), entry_size)

    rt_map_find_text(map=int, text=int) -> int:
        return self.find_text_entry(map, text, self.hash_text(text))

    # The same two where the entry probably stands at the position, which is one of the map.
    rt_map_find_word_at(map=int, key=int, position=int, entry_size=int) -> int:
        entry = self.rt_map_entry_at(map, position, entry_size)
        if Memory.load_i64(entry) == key and key != 0:
            return entry
        return self.rt_map_find_word(map, key, entry_size)

    rt_map_find_text_at(map=int, text=int, position=int, entry_size=int) -> int:
        entry = self.rt_map_entry_at(map, position, entry_size)
        if Memory.load_i64(entry + MapEntry.key) == text and Memory.load_i64(entry) != 0:
            return entry
        return self.rt_map_find_text(map, text)

    rt_map_find_pair(map=int, first=int, second=int, entry_size=int) -> int:
        return self.find_pair_entry(map, first, second, self.hash_pair(first, second), entry_size)

    rt_map_find_words(map=int, key=int) -> int:
        hash = self.hash_words(key, self.value_offset(map) - MapEntry.key)
        return self.find_words_entry(map, key, hash)

    # Gives the entry of the key, which is new when the key was not there.
    rt_map_entry(map=int, key=int, default=int, borrowed=int) -> int:
        hash = self.hash_key(map, key)
        entry = self.find_entry(map, key, hash)
        if entry == 0:
            return self.new_entry(map, key, default, borrowed, hash)
        if borrowed == 0:
            self.release_value(Memory.load_i64(map + MapObject.key), key)
        self.release_value(Memory.load_i64(map + MapObject.value), default)
        return entry

    new_entry(map=int, key=int, default=int, borrowed=int, hash=int) -> int:
        if borrowed != 0:
            self.retain_value(Memory.load_i64(map + MapObject.key), key)
        entry = self.add_entry(map, self.first_word(map, key, hash), hash)
        self.fill_entry(map, entry, key, default)
        return entry

    # The same where the value takes a word.
    rt_map_entry_word(map=int, key=int, default=int) -> int:
        entry = self.rt_map_find_word(map, key, MapEntry.size_of_words)
        if entry == 0:
            entry = self.rt_map_add_word(map, key)
            Memory.store_64(entry + MapEntry.value_of_word, default)
        return entry

    # The key is borrowed.
    rt_map_entry_text(map=int, text=int, default=int) -> int:
        hash = self.hash_text(text)
        entry = self.find_text_entry(map, text, hash)
        if entry == 0:
            self.rt_retain(text)
            entry = self.new_entry_of_text(map, hash, text)
            Memory.store_64(entry + MapEntry.value, default)
        return entry

    # The same, but the value is all zeros when the key was not there.
    rt_map_place_word(map=int, key=int) -> int:
        hash = self.spread_word(key)
        entry = self.find_word_entry(map, key, hash, self.entry_size(map))
        return entry if entry != 0 else self.new_cleared_entry(map, key, hash)

    # The key is borrowed.
    rt_map_place_text(map=int, text=int) -> int:
        hash = self.hash_text(text)
        entry = self.find_text_entry(map, text, hash)
        return entry if entry != 0 else self.new_cleared_entry_of_text(map, hash, text)

    new_cleared_entry_of_text(map=int, hash=int, text=int) -> int:
        self.rt_retain(text)
        entry = self.new_cleared_entry(map, hash, hash)
        Memory.store_64(entry + MapEntry.key, text)
        return entry

    # The same two for the entry that a search for the key has given, or 0. It becomes the last one, as
    # if it had left the map before.
    rt_map_renew_word(map=int, key=int, entry=int) -> int:
        hash = self.spread_word(key)
        if entry == 0:
            return self.new_cleared_entry(map, key, hash)
        if self.is_full(map):
            self.make_room(map)
            entry = self.find_word_entry(map, key, hash, self.entry_size(map))
        return self.move_to_end(map, entry, hash)

    rt_map_renew_text(map=int, text=int, entry=int) -> int:
        if entry == 0:
            return self.new_cleared_entry_of_text(map, self.hash_text(text), text)
        hash = Memory.load_i64(entry)
        if self.is_full(map):
            self.make_room(map)
            entry = self.find_text_entry(map, text, hash)
        return self.move_to_end(map, entry, hash)

    # There is room for a new entry, whose place and number this one takes.
    move_to_end(map=int, entry=int, hash=int) -> int:
        size = self.entry_size(map)
        entries = Memory.load_i64(map + MapObject.entries)
        bound = Memory.load_i64(map + MapObject.bound)
        last = entries + bound * size
        Memory.copy_memory(last, entry, size)
        self.begin_last(map, last, Memory.load_i64(entry), bound)
        Memory.store_64(entry, 0)
        at = self.slot_of_entry(map, entry, hash)
        mask = Memory.load_u32(map + MapObject.mask)
        Memory.store_32(Memory.load_i64(map + MapObject.slots) + at * 4, hash & ~mask | bound + 1)
        if entry == entries + Memory.load_u32(map + MapObject.first) * size:
            self.find_first(map)
        return last

    new_cleared_entry(map=int, start=int, hash=int) -> int:
        entry = self.add_entry(map, start, hash)
        for at in range(entry + self.value_offset(map), entry + self.entry_size(map), 8):  # a word or a few
            Memory.store_64(at, 0)
        return entry

    # The new entry of a key that the map lacks. The caller stores the value.
    rt_map_add_word(map=int, key=int) -> int:
        if self.is_full(map):
            return self.add_word_with_room(map, key)
        return self.append_entry(map, key, self.spread_word(key))

    add_word_with_room(map=int, key=int) -> int:
        self.make_room(map)
        return self.rt_map_add_word(map, key)

    # The key is borrowed. Who has searched for it has left its hash in the text.
    rt_map_add_text(map=int, text=int) -> int:
        hash = Memory.load_i64(text + TextObject.hash)
        if hash >= 0:
            return self.rt_map_place_text(map, text)
        self.rt_retain(text)
        return self.new_entry_of_text(map, hash, text)

    new_entry_of_text(map=int, hash=int, text=int) -> int:
        if self.is_full(map):
            return self.new_entry_of_text_with_room(map, hash, text)
        entry = self.append_entry(map, hash, hash)
        Memory.store_64(entry + MapEntry.key, text)
        return entry

    new_entry_of_text_with_room(map=int, hash=int, text=int) -> int:
        self.make_room(map)
        return self.new_entry_of_text(map, hash, text)

    rt_map_fail_word_key(map=int, key=int, location=int):
        place = self.rt_memory_alloc(8)
        Memory.store_64(place, key)
        self.rt_map_fail_key(map, place, location)

    rt_map_fail_key(map=int, key=int, location=int):
        builder = self.open_builder()
        self.append_text(builder, "the key ")
        text = Memory.load_i64(Memory.load_i64(map + MapObject.key) + TypeDescription.text)
        Machine.call_function_2(text, builder, key)
        self.append_text(builder, " is not in the map")
        self.rt_fail(self.take_text(builder), location)

    # The entry that has left the map, or 0. The caller has the reference of its value from now on.
    rt_map_remove_word(map=int, key=int) -> int:
        slots = Memory.load_i64(map + MapObject.slots)
        mask = Memory.load_u32(map + MapObject.mask)
        hash = self.spread_word(key)
        at = hash & mask
        tag = (hash ^ at) & 0xffffffff
        slot = Memory.load_u32(slots + at * 4)
        while slot != 0:
            position = slot ^ tag
            if position < mask:
                entry = self.entry_at(map, position - 1)
                if Memory.load_i64(entry) == key:
                    self.leave_slot(slots, mask, at)
                    self.leave_map(map, entry, position - 1)
                    return entry
            at = at + 1 & mask
            slot = Memory.load_u32(slots + at * 4)
        return 0

    # Key and value end when the entry has left the map.
    rt_map_remove(map=int, entry=int):
        size = self.entry_size(map)
        removed = self.rt_memory_alloc(size)
        Memory.copy_memory(removed, entry, size)
        self.rt_map_take_out(map, entry)
        self.release_value(Memory.load_i64(map + MapObject.key), removed + self.key_offset(map))
        self.release_value(Memory.load_i64(map + MapObject.value), removed + self.value_offset(map))
        self.rt_memory_free(removed)

    # The caller has the references of key and value from now on.
    rt_map_take_out(map=int, entry=int):
        slots = Memory.load_i64(map + MapObject.slots)
        mask = Memory.load_u32(map + MapObject.mask)
        at = self.slot_of_entry(map, entry, self.entry_hash(map, entry))
        position = (Memory.load_u32(slots + at * 4) & mask) - 1
        self.leave_slot(slots, mask, at)
        self.leave_map(map, entry, position)

    # The position is not used again, since a loop would take a new entry there for an old one.
    leave_map(map=int, entry=int, position=int):
        if Memory.load_i64(entry) == 0:
            Memory.store_32(map + MapObject.zero, 0)
        Memory.store_64(entry, 0)
        Memory.store_64(map + MapObject.count, Memory.load_i64(map + MapObject.count) - 1)
        if position == Memory.load_u32(map + MapObject.first):
            self.find_first(map)

    find_first(map=int):
        first = Memory.load_u32(map + MapObject.first)
        bound = Memory.load_i64(map + MapObject.bound)
        while first < bound and not self.entry_used(map, first):
            first += 1
        Memory.store_32(map + MapObject.first, first)

    # Searches need not go on behind the slot when they end there.
    leave_slot(slots=int, mask=int, at=int):
        is_last = Memory.load_u32(slots + (at + 1 & mask) * 4) == 0
        Memory.store_32(slots + at * 4, 0 if is_last else MapSlot.removed)

    slot_of_entry(map=int, entry=int, hash=int) -> int:
        slots = Memory.load_i64(map + MapObject.slots)
        mask = Memory.load_u32(map + MapObject.mask)
        size = self.entry_size(map)
        before = Memory.load_i64(map + MapObject.entries) - size  # slots hold the position plus one
        at = hash & mask
        while before + (Memory.load_u32(slots + at * 4) & mask) * size != entry:
            at = at + 1 & mask
        return at

    rt_map_keys(map=int) -> int:
        return self.collect_column(map, Memory.load_i64(map + MapObject.key), self.key_offset(map))

    rt_map_values(map=int) -> int:
        return self.collect_column(map, Memory.load_i64(map + MapObject.value), self.value_offset(map))

    collect_column(map=int, description=int, offset=int) -> int:
        list = self.rt_list_new(description)
        count = Memory.load_i64(map + MapObject.count)
        if count > 0:
            self.set_capacity(list, count)
            size = Memory.load_i64(description + TypeDescription.size)
            data = Memory.load_i64(list + ListObject.data)
            place = data
            entry_size = self.entry_size(map)
            entry = self.entry_at(map, self.rt_map_first(map))
            with_zero = self.entry_at(map, Memory.load_u32(map + MapObject.zero) - 1)
            while place < data + count * size:
                if Memory.load_i64(entry) != 0 or entry == with_zero:
                    if size == 8:
                        Memory.store_64(place, Memory.load_i64(entry + offset))
                    else:
                        Memory.copy_memory(place, entry + offset, size)
                    place += size
                entry += entry_size
            Memory.store_64(list + ListObject.count, count)
            self.rt_array_retain(description, data, count)
        return list

    entry_used(map=int, position=int) -> bool:
        return self.rt_map_entry_used(map, position, self.entry_size(map))

    entry_at(map=int, position=int) -> int:
        return self.rt_map_entry_at(map, position, self.entry_size(map))

    rt_map_entry_used(map=int, position=int, entry_size=int) -> bool:
        zero = Memory.load_u32(map + MapObject.zero) - 1  # in any case: loops then do it once
        if Memory.load_i64(self.rt_map_entry_at(map, position, entry_size)) != 0:
            return true
        return position == zero

    rt_map_entry_at(map=int, position=int, entry_size=int) -> int:
        return Memory.load_i64(map + MapObject.entries) + position * entry_size

    entry_key(map=int, position=int) -> int:
        return self.entry_at(map, position) + self.key_offset(map)

    entry_value(map=int, position=int) -> int:
        return self.entry_at(map, position) + self.value_offset(map)

    # The position of the first entry, for a loop during which no entry moves. Several threads may read a
    # map: it is written only when need be.
    rt_map_first(map=int) -> int:
        if Memory.load_u32(map + MapObject.walked) == 0:
            Memory.store_32(map + MapObject.walked, 1)
        return Memory.load_u32(map + MapObject.first)

    # The position of the entry that has this place in the order.
    rt_map_position(map=int, index=int, location=int) -> int:
        count = Memory.load_i64(map + MapObject.count)
        if index < 0 or index >= count:
            self.fail_index(index, count, location)
        first = Memory.load_u32(map + MapObject.first)
        if index == 0 or Memory.load_i64(map + MapObject.bound) - first == count:
            return first + index
        return self.position_behind(map, first, index)

    # That of the entry so many behind the one at `position`.
    position_behind(map=int, position=int, distance=int) -> int:
        while distance > 0:
            position += 1
            if self.entry_used(map, position):
                distance -= 1
        return position

    # The number of the first entry.
    rt_map_start(map=int) -> int:
        return self.rt_map_entry_number(map, Memory.load_u32(map + MapObject.first))

    # The number of the next new entry.
    rt_map_end(map=int) -> int:
        bound = Memory.load_i64(map + MapObject.bound)
        numbers = Memory.load_i64(map + MapObject.numbers)
        return Memory.load_i64(numbers + bound * 8) if numbers != 0 else bound + Memory.load_i64(map + MapObject.shift)

    rt_map_entry_number(map=int, position=int) -> int:
        numbers = Memory.load_i64(map + MapObject.numbers)
        return Memory.load_i64(numbers + position * 8) if numbers != 0 else position + Memory.load_i64(map + MapObject.shift)

    # The position of the first entry from this number on. `last` holds the answer before.
    rt_map_place(map=int, last=int, number=int) -> int:
        place = self.place_after(map, Memory.load_i64(last), number)
        Memory.store_64(last, place)
        return place

    # Mostly the place is the one behind the last; loops begin at the first.
    place_after(map=int, last=int, number=int) -> int:
        numbers = Memory.load_i64(map + MapObject.numbers)
        if numbers == 0:
            return max(number - Memory.load_i64(map + MapObject.shift), 0)
        high = Memory.load_i64(map + MapObject.bound)
        if last < high and Memory.load_i64(numbers + last * 8) == number - 1:
            return last + 1
        low = Memory.load_u32(map + MapObject.first)
        if Memory.load_i64(numbers + low * 8) == number:
            return low
        while low < high:
            middle = (low + high) / 2
            if Memory.load_i64(numbers + middle * 8) < number:
                low = middle + 1
            else:
                high = middle
        return low

    rt_map_copy(map=int) -> int:
        copy = self.copy_entries(map)
        entry = Memory.load_i64(copy + MapObject.entries)
        for _ in range(Memory.load_i64(copy + MapObject.count)):
            self.retain_value(Memory.load_i64(copy + MapObject.key), entry + self.key_offset(copy))
            self.retain_value(Memory.load_i64(copy + MapObject.value), entry + self.value_offset(copy))
            entry += self.entry_size(copy)
        return copy

    # A map with the same entries and without gaps. Its keys and values still have to be counted.
    copy_entries(map=int) -> int:
        copy = self.rt_map_new(Memory.load_i64(map + MapObject.key), Memory.load_i64(map + MapObject.value))
        size = self.entry_size(map)
        for i in range(Memory.load_i64(map + MapObject.bound)):
            if self.entry_used(map, i):
                entry = self.entry_at(map, i)
                Memory.copy_memory(self.add_entry(copy, Memory.load_i64(entry), self.entry_hash(map, entry)), entry, size)
        return copy

    # The order of the entries does not count. Values may compare by code of the program; when that adds
    # entries, all may have moved, and the comparison begins anew.
    rt_map_equals(left=int, right=int) -> bool:
        if left == right:
            return true
        if Memory.load_i64(left + MapObject.count) != Memory.load_i64(right + MapObject.count):
            return false
        key = Memory.load_i64(left + MapObject.key)
        if Memory.load_u8(key + TypeDescription.key_kind) != KeyKind.other:
            return self.has_same_entries(left, right)
        # Whoever compares the keys may change the map in which they stand.
        copy = self.rt_map_copy(left)
        result = self.has_same_entries(copy, right)
        self.rt_release(copy)
        return result

    has_same_entries(left=int, right=int) -> bool:
        value = Memory.load_i64(left + MapObject.value)
        equals = Memory.load_i64(value + TypeDescription.equals)
        end = self.rt_map_end(left)
        i = 0
        while i < Memory.load_i64(left + MapObject.bound):
            if self.entry_used(left, i):
                key = self.entry_key(left, i)
                entry = self.find_entry(right, key, self.hash_key(right, key))
                if entry == 0:
                    return false
                other = entry + self.value_offset(right)
                if Machine.call_function_2(equals, self.entry_value(left, i), other) == 0:
                    return false
                if self.rt_map_end(left) != end:
                    return self.rt_map_equals(left, right)
            i += 1
        return true
