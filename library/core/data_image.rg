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

# The state of unpacking: where bits come from and where bytes go, and three codes. A code is the
# number of its words of each length, what its words mean in the order of the words, and a table that
# tells for the next ten bits which word they begin with. Longer words are looked for bit by bit.
Inflater:
    input = 0
    bits = 8
    bit_count = 16
    output = 24
    origin = 32         # what the mask of each byte counts from
    lengths = 64
    steps = 512         # the meaning of each symbol, and of those for distances
    distance_steps = 1664
    symbol_code = 2048
    distance_code = 7680
    length_code = 7680      # read before the code for distances is known
    size = 13312
    starts = 128
    symbols = 256
    table = 1536
    table_bits = 10
    table_mask = 1023

# A meaning is the number of bits that the word takes with those behind it that belong to it, the number
# of its own bits, and a value. Values below 256 are bytes, 256 is the end, higher ones are lengths.
Meaning:
    all_bits = 31
    own_bits = 5    # from this bit on, four bits wide
    value = 9       # from this bit on
    one_bit = 33
    first_length = 256

extend Runtime:
    unpack_data():
        image = Machine.data_image_header()
        if Memory.load_i64(image + DataImage.size) == 0:
            return
        packed = Memory.load_i64(image + DataImage.packed)
        region = Memory.load_i64(image + DataImage.region)
        when not comptime.virtual_machine and (comptime.is_linux or comptime.is_android):
            self.fill_pages(region, Memory.load_i64(image + DataImage.size))
        work = self.allocate_pages(Inflater.size)
        Memory.store_64(work + Inflater.input, packed)
        Memory.store_64(work + Inflater.origin, packed - Memory.load_i64(image + DataImage.seed))
        Memory.store_64(work + Inflater.output, region)
        self.set_meanings(work + Inflater.steps)
        self.inflate(work)
        self.relocate_data(image, region, work)
        _ = self.release_pages(work, Inflater.size)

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

    # The next four bytes, without the mask that each of them wears.
    unmasked_word(input=int, origin=int) -> int:
        mask = (input - origin) * 69069069
        low = mask >> 24 & 0xff | mask + 69069069 >> 16 & 0xff00
        high = mask + 138138138 >> 8 & 0xff0000 | mask + 207207207 & 0xff000000
        return Memory.load_u32(input) ^ (low | high)

    # Always keeps 32 bits or more, which the longest word and what belongs to it fit into.
    take_bits(work=int, count=int) -> int:
        bits = Memory.load_i64(work + Inflater.bits)
        available = Memory.load_i64(work + Inflater.bit_count)
        if available < 32:
            input = Memory.load_i64(work)
            bits = bits | self.unmasked_word(input, Memory.load_i64(work + Inflater.origin)) << available
            available += 32
            Memory.store_64(work, input + 4)
        Memory.store_64(work + Inflater.bits, bits >> count)
        Memory.store_64(work + Inflater.bit_count, available - count)
        return bits & (1 << count) - 1

    # Begins at a full byte.
    copy_stored(work=int):
        self.take_bits(work, Memory.load_i64(work + Inflater.bit_count) & 7)
        size = self.take_bits(work, 16)
        self.take_bits(work, 16)
        output = Memory.load_i64(work + Inflater.output)
        end = output + size
        while output < end:
            Memory.store_8(output, self.take_bits(work, 8))
            output += 1
        Memory.store_64(work + Inflater.output, output)

    set_fixed_codes(work=int):
        lengths = work + Inflater.lengths
        Memory.fill_memory(lengths, 8, 144)
        Memory.fill_memory(lengths + 144, 9, 112)
        Memory.fill_memory(lengths + 256, 7, 24)
        Memory.fill_memory(lengths + 280, 8, 8)
        self.build_code(work + Inflater.symbol_code, lengths, 288, work + Inflater.steps)
        Memory.fill_memory(lengths, 5, 30)
        self.build_code(work + Inflater.distance_code, lengths, 30, work + Inflater.distance_steps)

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
        self.build_code(work + Inflater.length_code, lengths, 19, work + Inflater.steps)
        i = 0
        while i < symbols + distances:
            word = self.find_word(work + Inflater.length_code, self.peek_bits(work))
            self.take_bits(work, word & Meaning.all_bits)
            symbol = word >> Meaning.value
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
        self.build_code(work + Inflater.symbol_code, lengths, symbols, work + Inflater.steps)
        self.build_code(work + Inflater.distance_code, lengths + symbols, distances, work + Inflater.distance_steps)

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

    # Words of one length are consecutive numbers; the next length goes on behind their double.
    build_code(code=int, lengths=int, count=int, meanings=int):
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
                Memory.store_32(code + Inflater.symbols + place * 4, Memory.load_u32(meanings + i * 4))
                Memory.store_64(starts + size * 8, place + 1)
            i += 1
        self.fill_table(code)

    # Bits arrive with the first one of a word lowest, so words are counted with their bits reversed.
    fill_table(code=int):
        table = code + Inflater.table
        Memory.fill_memory(table, 0, 4096)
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
        input = Memory.load_i64(work)
        origin = Memory.load_i64(work + Inflater.origin)
        bits = Memory.load_i64(work + Inflater.bits)
        available = Memory.load_i64(work + Inflater.bit_count)
        output = Memory.load_i64(work + Inflater.output)
        while true:
            if available < 32:
                bits = bits | self.unmasked_word(input, origin) << available
                available += 32
                input += 4
            word = Memory.load_u32(symbol_code + Inflater.table + (bits & Inflater.table_mask) * 4)
            if word == 0:
                word = self.find_word(symbol_code, bits)
            size = word & Meaning.all_bits
            value = word >> Meaning.value
            available -= size
            if value < Meaning.first_length:
                bits = bits >> size
                Memory.store_8(output, value)
                output += 1
            elif value == Meaning.first_length:
                bits = bits >> size
                break
            else:
                end = output + value - Meaning.first_length + ((bits & (1 << size) - 1) >> (word >> Meaning.own_bits & 15))
                bits = bits >> size
                if available < 32:
                    bits = bits | self.unmasked_word(input, origin) << available
                    available += 32
                    input += 4
                word = Memory.load_u32(distance_code + Inflater.table + (bits & Inflater.table_mask) * 4)
                if word == 0:
                    word = self.find_word(distance_code, bits)
                size = word & Meaning.all_bits
                source = output - (word >> Meaning.value) - ((bits & (1 << size) - 1) >> (word >> Meaning.own_bits & 15))
                bits = bits >> size
                available -= size
                if output - source >= 8:
                    # The last words may reach beyond the end. What comes next overwrites that.
                    Memory.store_64(output, Memory.load_i64(source))
                    Memory.store_64(output + 8, Memory.load_i64(source + 8))
                    while output + 16 < end:
                        output += 16
                        source += 16
                        Memory.store_64(output, Memory.load_i64(source))
                        Memory.store_64(output + 8, Memory.load_i64(source + 8))
                    output = end
                while output < end:
                    Memory.store_8(output, Memory.load_u8(source))
                    output += 1
                    source += 1
        Memory.store_64(work, input)
        Memory.store_64(work + Inflater.bits, bits)
        Memory.store_64(work + Inflater.bit_count, available)
        Memory.store_64(work + Inflater.output, output)

    # Those of the symbols, and behind them those for distances.
    set_meanings(steps=int):
        symbol = 0
        while symbol <= Meaning.first_length:
            Memory.store_32(steps + symbol * 4, symbol << Meaning.value)
            symbol += 1
        self.set_steps(steps + symbol * 4, 4, Meaning.first_length + 3)
        Memory.store_32(steps + 285 * 4, Meaning.first_length + 258 << Meaning.value)
        self.set_steps(steps - Inflater.steps + Inflater.distance_steps, 2, 1)

    # The first symbols stand for one number each; then always `group` symbols have one more bit.
    set_steps(steps=int, group=int, first=int):
        symbol = 0
        while symbol < 31:
            extra = 0 if symbol < group * 2 else symbol / group - 1
            Memory.store_32(steps + symbol * 4, first << Meaning.value | extra)
            first += 1 << extra
            symbol += 1
