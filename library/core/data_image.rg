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
# number of its words of each length, the symbols in the order of their words, and a table that
# tells for the next ten bits which symbol they begin with and how long its word is. Longer words
# are looked for bit by bit.
Inflater:
    input = 0
    bits = 8
    bit_count = 16
    output = 24
    lengths = 64
    steps = 512         # what symbols for lengths and distances add to: the sum times 16, and how
    distance_steps = 1024   # many bits follow
    symbol_code = 4096
    distance_code = 8192
    length_code = 8192      # read before the code for distances is known
    size = 12288
    starts = 128
    symbols = 256
    table = 2048
    table_bits = 10
    table_mask = 1023

extend Runtime:
    unpack_data():
        image = Machine.data_image_header()
        if Memory.load_i64(image + DataImage.size) == 0:
            return
        packed = Memory.load_i64(image + DataImage.packed)
        packed_size = Memory.load_i64(image + DataImage.packed_size)
        region = Memory.load_i64(image + DataImage.region)
        work_size = Inflater.size + packed_size + 8
        work = self.allocate_pages(work_size)
        input = work + Inflater.size
        mask = Memory.load_i64(image + DataImage.seed) * 69069069
        i = 0
        while i < packed_size:
            Memory.store_8(input + i, Memory.load_u8(packed + i) ^ mask >> 24)
            mask += 69069069
            i += 1
        Memory.store_64(work + Inflater.input, input)
        Memory.store_64(work + Inflater.output, region)
        self.set_steps(work + Inflater.steps, 4, 3)
        Memory.store_64(work + Inflater.steps + 28 * 8, 258 << 4)
        self.set_steps(work + Inflater.distance_steps, 2, 1)
        self.inflate(work)
        self.relocate_data(image, region, work)
        _ = self.release_pages(work, work_size)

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

    # Always keeps 32 bits or more, which the longest word and what belongs to it fit into.
    take_bits(work=int, count=int) -> int:
        bits = Memory.load_i64(work + Inflater.bits)
        available = Memory.load_i64(work + Inflater.bit_count)
        if available < 32:
            input = Memory.load_i64(work)
            bits = bits | Memory.load_u32(input) << available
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
        self.build_code(work + Inflater.symbol_code, lengths, 288)
        Memory.fill_memory(lengths, 5, 30)
        self.build_code(work + Inflater.distance_code, lengths, 30)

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
        self.build_code(work + Inflater.length_code, lengths, 19)
        i = 0
        while i < symbols + distances:
            word = self.find_word(work + Inflater.length_code, self.peek_bits(work))
            self.take_bits(work, word & 15)
            symbol = word >> 4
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
        self.build_code(work + Inflater.symbol_code, lengths, symbols)
        self.build_code(work + Inflater.distance_code, lengths + symbols, distances)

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
    build_code(code=int, lengths=int, count=int):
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
                Memory.store_16(code + Inflater.symbols + place * 2, i)
                Memory.store_64(starts + size * 8, place + 1)
            i += 1
        self.fill_table(code)

    # Bits arrive with the first one of a word lowest, so words are counted with their bits reversed.
    fill_table(code=int):
        table = code + Inflater.table
        Memory.fill_memory(table, 0, 2048)
        symbol = code + Inflater.symbols
        word = 0
        size = 1
        while size <= Inflater.table_bits:
            count = Memory.load_i64(code + size * 8)
            while count > 0:
                entry = Memory.load_u16(symbol) << 4 | size
                place = word
                while place <= Inflater.table_mask:
                    Memory.store_16(table + place * 2, entry)
                    place += 1 << size
                bit = 1 << size - 1
                while word & bit != 0:
                    word = word - bit
                    bit = bit >> 1
                word = word | bit
                symbol += 2
                count -= 1
            size += 1

    # The symbol that the bits begin with, times 16, and the length of its word.
    find_word(code=int, bits=int) -> int:
        entry = Memory.load_u16(code + Inflater.table + (bits & Inflater.table_mask) * 2)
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
                return Memory.load_u16(code + Inflater.symbols + (index + word - first) * 2) << 4 | size
            index += count
            first = first + count << 1
            word = word << 1
            size += 1
        Machine.trap()
        return 0

    inflate_block(work=int):
        symbol_code = work + Inflater.symbol_code
        distance_code = work + Inflater.distance_code
        steps = work + Inflater.steps - 257 * 8
        distance_steps = work + Inflater.distance_steps
        input = Memory.load_i64(work)
        bits = Memory.load_i64(work + Inflater.bits)
        available = Memory.load_i64(work + Inflater.bit_count)
        output = Memory.load_i64(work + Inflater.output)
        symbol = 0
        while symbol != 256:
            if available < 32:
                bits = bits | Memory.load_u32(input) << available
                available += 32
                input += 4
            word = Memory.load_u16(symbol_code + Inflater.table + (bits & Inflater.table_mask) * 2)
            if word == 0:
                word = self.find_word(symbol_code, bits)
            bits = bits >> (word & 15)
            available -= word & 15
            symbol = word >> 4
            if symbol < 256:
                Memory.store_8(output, symbol)
                output += 1
            elif symbol > 256:
                step = Memory.load_i64(steps + symbol * 8)
                extra = step & 15
                end = output + (step >> 4) + (bits & (1 << extra) - 1)
                bits = bits >> extra
                available -= extra
                if available < 32:
                    bits = bits | Memory.load_u32(input) << available
                    available += 32
                    input += 4
                word = Memory.load_u16(distance_code + Inflater.table + (bits & Inflater.table_mask) * 2)
                if word == 0:
                    word = self.find_word(distance_code, bits)
                bits = bits >> (word & 15)
                step = Memory.load_i64(distance_steps + (word >> 4) * 8)
                extra = step & 15
                source = output - (step >> 4) - (bits & (1 << extra) - 1)
                bits = bits >> extra
                available = available - extra - (word & 15)
                if output - source >= 8:
                    # The last word may reach beyond the end. What comes next overwrites that.
                    while output < end:
                        Memory.store_64(output, Memory.load_i64(source))
                        output += 8
                        source += 8
                    output = end
                while output < end:
                    Memory.store_8(output, Memory.load_u8(source))
                    output += 1
                    source += 1
        Memory.store_64(work, input)
        Memory.store_64(work + Inflater.bits, bits)
        Memory.store_64(work + Inflater.bit_count, available)
        Memory.store_64(work + Inflater.output, output)

    # The first symbols stand for one number each; then always `group` symbols have one more bit.
    set_steps(steps=int, group=int, first=int):
        symbol = 0
        while symbol < 32:
            extra = 0 if symbol < group * 2 else symbol / group - 1
            Memory.store_64(steps + symbol * 8, first << 4 | extra)
            first += 1 << extra
            symbol += 1
