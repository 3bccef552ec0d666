# Optimised programs carry most of their data packed. It is unpacked before anything else runs, so
# this file must do without texts, lists and everything else that lies in that data.

DataImage:
    packed = 0
    packed_size = 8
    region = 16
    size = 24
    seed = 32
    relocations = 40
    sections = 48
    variables = 72      # the last of the sections, which the region is part of

# The state of unpacking: where bits come from and where bytes go, and three codes. A code is the
# number of its words of each length, a table that tells for the next eight bits which word they begin
# with, and what its words mean in their order. Longer words are looked for bit by bit. All that stands
# behind the unpacked data, and is small, since each page that a program touches takes its time.
Inflater:
    input = 0
    bits = 8
    bit_count = 16
    output = 24
    mask = 32
    mask_factor = 77
    lengths = 296
    steps = 616         # the meanings of symbols from 256 on, and of those for distances
    distance_steps = 744
    symbol_code = 872
    distance_code = 3304
    length_code = 3304      # read before the code for distances is known
    size = 4708
    starts = 128
    table = 256
    table_bits = 8
    table_mask = 255
    symbols = 1280
    margin = 32         # behind the data, for words that reach beyond its end

# A meaning is the number of bits that the word takes with those behind it that belong to it, the number
# of its own bits, and a value: a byte, a length, or a distance. Length 0 is the end.
Meaning:
    all_bits = 31
    own_bits = 5    # from this bit on, four bits wide
    value = 9       # from this bit on
    byte = 0x1000000
    one_bit = 33

extend Runtime:
    rt_unpack_data():
        image = Machine.data_image_header()
        size = Memory.load_i64(image + DataImage.size)
        if size == 0:
            return
        packed = Memory.load_i64(image + DataImage.packed)
        region = Memory.load_i64(image + DataImage.region)
        work = region + size + Inflater.margin + 7 & -8
        when not comptime.virtual_machine and (comptime.is_linux or comptime.is_android):
            variables = Memory.load_i64(image + DataImage.variables)
            self.fill_pages(variables, work + Inflater.size - variables)
        Memory.store_64(work + Inflater.input, packed)
        Memory.store_64(work + Inflater.output, region)
        self.set_mask(work + Inflater.mask, Memory.load_i64(image + DataImage.seed) - packed)
        self.set_meanings(work + Inflater.steps)
        self.inflate(work)
        self.relocate_data(image, region, work)

    # The slots that hold addresses: each says how far behind the last one it lies, and in which
    # section its target does.
    relocate_data(image=int, region=int, reader=int):
        offset = Memory.load_i64(image + DataImage.relocations)
        if offset == 0:
            return
        Memory.store_64(reader, region + offset)
        count = self.read_packed(reader)
        slot = region
        while count > 0:
            step = self.read_packed(reader)
            slot += step >> 2
            base = Memory.load_i64(image + DataImage.sections + (step & 3) * 8)
            Memory.store_64(slot, Memory.load_i64(slot) + base)
            count -= 1

    inflate(work=int):
        last = 0
        while last == 0:
            last = self.take_bits(work, 1)
            kind = self.take_bits(work, 2)
            if kind == 0:
                self.copy_stored(work)
            else:
                if kind == 1:
                    self.set_fixed_codes(work)
                else:
                    self.read_codes(work)
                self.inflate_block(work)

    # Each byte wears a mask that depends on its address and repeats after 256 of them. The words that
    # begin at the last of these need seven more.
    set_mask(mask=int, seed=int):
        i = 0
        while i < 264:
            Memory.store_8(mask + i, (seed + i) * Inflater.mask_factor)
            i += 1

    # The next bits behind the `available` ones.
    next_bits(input=int, mask=int, available=int) -> int:
        return (Memory.load_i64(input) ^ Memory.load_i64(mask + (input & 255))) << available & 0x7fffffffffffffff

    # Always keeps 56 bits or more, which the longest words for a length and a distance and what belongs
    # to them fit into. Those beyond the full bytes are there, too, and come again with the next ones.
    take_bits(work=int, count=int) -> int:
        input = Memory.load_i64(work)
        available = Memory.load_i64(work + Inflater.bit_count)
        bits = Memory.load_i64(work + Inflater.bits) | self.next_bits(input, work + Inflater.mask, available)
        Memory.store_64(work, input + (63 - available >> 3))
        Memory.store_64(work + Inflater.bits, bits >> count)
        Memory.store_64(work + Inflater.bit_count, (available | 56) - count)
        return bits & (1 << count) - 1

    # Begins at a full byte.
    copy_stored(work=int):
        self.take_bits(work, Memory.load_i64(work + Inflater.bit_count) & 7)
        size = self.take_bits(work, 16)
        self.take_bits(work, 16)
        input = Memory.load_i64(work) - (Memory.load_i64(work + Inflater.bit_count) >> 3)
        output = Memory.load_i64(work + Inflater.output)
        end = output + size
        Memory.store_64(work, input + size)
        Memory.store_64(work + Inflater.bits, 0)
        Memory.store_64(work + Inflater.bit_count, 0)
        Memory.store_64(work + Inflater.output, end)
        while output < end:
            Memory.store_64(output, Memory.load_i64(input) ^ Memory.load_i64(work + Inflater.mask + (input & 255)))
            input += 8
            output += 8

    set_fixed_codes(work=int):
        lengths = work + Inflater.lengths
        Memory.fill_memory(lengths, 8, 144)
        Memory.fill_memory(lengths + 144, 9, 112)
        Memory.fill_memory(lengths + 256, 7, 24)
        Memory.fill_memory(lengths + 280, 8, 8)
        self.build_code(work + Inflater.symbol_code, lengths, 288, 256, work + Inflater.steps)
        Memory.fill_memory(lengths, 5, 30)
        self.build_code(work + Inflater.distance_code, lengths, 30, 0, work + Inflater.distance_steps)

    read_codes(work=int):
        symbols = self.take_bits(work, 5) + 257
        distances = self.take_bits(work, 5) + 1
        count = self.take_bits(work, 4) + 4
        lengths = work + Inflater.lengths
        Memory.fill_memory(lengths, 0, 19)
        i = 0
        while i < count:
            Memory.store_8(lengths + self.length_place(i), self.take_bits(work, 3))
            i += 1
        self.build_code(work + Inflater.length_code, lengths, 19, 19, 0)
        i = 0
        while i < symbols + distances:
            word = self.find_word(work + Inflater.length_code, self.peek_bits(work))
            self.take_bits(work, word & Meaning.all_bits)
            symbol = word >> Meaning.value & 255
            value = symbol
            repeat = 1
            if symbol >= 16:
                value = 0
                if symbol == 16:
                    value = Memory.load_u8(lengths + i - 1)
                    repeat = 3 + self.take_bits(work, 2)
                elif symbol == 17:
                    repeat = 3 + self.take_bits(work, 3)
                else:
                    repeat = 11 + self.take_bits(work, 7)
            Memory.fill_memory(lengths + i, value, repeat)
            i += repeat
        self.build_code(work + Inflater.symbol_code, lengths, symbols, 256, work + Inflater.steps)
        self.build_code(work + Inflater.distance_code, lengths + symbols, distances, 0, work + Inflater.distance_steps)

    # The lengths of the length code stand in an order of their own: 16, 17, 18, 0, 8, 7, 9, 6, ...
    length_place(index=int) -> int:
        if index < 3:
            return 16 + index
        if index == 3:
            return 0
        step = index - 4
        return 8 + (step >> 1) if step & 1 == 0 else 7 - (step >> 1)

    peek_bits(work=int) -> int:
        self.take_bits(work, 0)
        return Memory.load_i64(work + Inflater.bits)

    # Words of one length are consecutive numbers; the next length goes on behind their double. The first
    # `bytes` symbols stand for themselves, the others have their meanings in a list.
    build_code(code=int, lengths=int, count=int, bytes=int, meanings=int):
        starts = code + Inflater.starts
        Memory.fill_memory(code, 0, Inflater.starts)
        i = 0
        while i < count:
            place = code + Memory.load_u8(lengths + i) * 8
            Memory.store_64(place, Memory.load_i64(place) + 1)
            i += 1
        Memory.store_64(code, 0)
        start = 0
        i = 1
        while i < 16:
            Memory.store_64(starts + i * 8, start)
            start += Memory.load_i64(code + i * 8)
            i += 1
        i = 0
        while i < count:
            size = Memory.load_u8(lengths + i)
            if size != 0:
                place = Memory.load_i64(starts + size * 8)
                meaning = Meaning.byte | i << Meaning.value if i < bytes else Memory.load_u32(meanings + (i - bytes) * 4)
                Memory.store_32(code + Inflater.symbols + place * 4, meaning)
                Memory.store_64(starts + size * 8, place + 1)
            i += 1
        self.fill_table(code)

    # Bits arrive with the first one of a word lowest, so words are counted with their bits reversed.
    fill_table(code=int):
        table = code + Inflater.table
        Memory.fill_memory(table, 0, 1024)
        symbol = code + Inflater.symbols
        word = 0
        size = 1
        while size <= Inflater.table_bits:
            count = Memory.load_i64(code + size * 8)
            while count > 0:
                entry = Memory.load_u32(symbol) + size * Meaning.one_bit
                place = word
                while place <= Inflater.table_mask:
                    Memory.store_32(table + place * 4, entry)
                    place += 1 << size
                bit = 1 << size - 1
                while word & bit != 0:
                    word = word - bit
                    bit = bit >> 1
                word = word | bit
                symbol += 4
                count -= 1
            size += 1

    # The meaning of the word that the bits begin with.
    find_word(code=int, bits=int) -> int:
        entry = Memory.load_u32(code + Inflater.table + (bits & Inflater.table_mask) * 4)
        if entry != 0:
            return entry
        word = 0
        first = 0
        index = 0
        size = 1
        while size < 16:
            word = word | bits & 1
            bits = bits >> 1
            count = Memory.load_i64(code + size * 8)
            if word - first < count:
                return Memory.load_u32(code + Inflater.symbols + (index + word - first) * 4) + size * Meaning.one_bit
            index += count
            first = first + count << 1
            word = word << 1
            size += 1
        Machine.trap()
        return 0

    inflate_block(work=int):
        symbol_code = work + Inflater.symbol_code
        distance_code = work + Inflater.distance_code
        mask = work + Inflater.mask
        input = Memory.load_i64(work)
        bits = Memory.load_i64(work + Inflater.bits)
        available = Memory.load_i64(work + Inflater.bit_count)
        output = Memory.load_i64(work + Inflater.output)
        while true:
            # What came before has left 15 bits or more.
            word = Memory.load_u32(symbol_code + Inflater.table + (bits & Inflater.table_mask) * 4)
            bits = bits | self.next_bits(input, mask, available)
            input += 63 - available >> 3
            available = available | 56
            if word == 0:
                word = self.find_word(symbol_code, bits)
            size = word & Meaning.all_bits
            available -= size
            if word >= Meaning.byte:
                bits = bits >> size
                Memory.store_8(output, word >> Meaning.value)
                output += 1
            else:
                length = (word >> Meaning.value) + ((bits & (1 << size) - 1) >> (word >> Meaning.own_bits & 15))
                bits = bits >> size
                if length == 0:
                    break
                word = Memory.load_u32(distance_code + Inflater.table + (bits & Inflater.table_mask) * 4)
                if word == 0:
                    word = self.find_word(distance_code, bits)
                size = word & Meaning.all_bits
                distance = (word >> Meaning.value) + ((bits & (1 << size) - 1) >> (word >> Meaning.own_bits & 15))
                bits = bits >> size
                available -= size
                end = output + length
                source = output - distance
                # What repeats after less than a word is there twice as long after each step.
                while distance < 8:
                    Memory.store_64(output, Memory.load_i64(source))
                    output += distance
                    distance += distance
                # The last words may reach beyond the end. What comes next overwrites that.
                Memory.store_64(output, Memory.load_i64(source))
                Memory.store_64(output + 8, Memory.load_i64(source + 8))
                while output + 16 < end:
                    output += 16
                    source += 16
                    Memory.store_64(output, Memory.load_i64(source))
                    Memory.store_64(output + 8, Memory.load_i64(source + 8))
                output = end
        Memory.store_64(work, input)
        Memory.store_64(work + Inflater.bits, bits)
        Memory.store_64(work + Inflater.bit_count, available)
        Memory.store_64(work + Inflater.output, output)

    set_meanings(steps=int):
        Memory.store_32(steps, 0)
        self.set_steps(steps + 4, 2, 3)
        Memory.store_32(steps + 29 * 4, 258 << Meaning.value)
        self.set_steps(steps - Inflater.steps + Inflater.distance_steps, 1, 1)

    # The first symbols stand for one number each; then always `1 << group` symbols have one more bit.
    set_steps(steps=int, group=int, first=int):
        symbol = 0
        while symbol < 31:
            extra = max((symbol >> group) - 1, 0)
            Memory.store_32(steps + symbol * 4, first << Meaning.value | extra)
            first += 1 << extra
            symbol += 1
