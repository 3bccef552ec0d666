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

# The state of unpacking: where bits come from and where bytes go, and two codes. A code is the
# number of its words of each length, and the symbols in the order of their words.
Inflater:
    input = 0
    bits = 8
    bit_count = 16
    output = 24
    symbol_code = 64
    distance_code = 4096
    length_code = 8192
    lengths = 12288
    size = 16384
    symbols = 128

extend Runtime:
    unpack_data():
        image = Machine.data_image_header()
        size = Memory.load_i64(image + DataImage.size)
        if size == 0:
            return
        packed = Memory.load_i64(image + DataImage.packed)
        packed_size = Memory.load_i64(image + DataImage.packed_size)
        region = Memory.load_i64(image + DataImage.region)
        work = self.allocate_pages((packed_size + 7 & -8) + Inflater.size)
        input = work + Inflater.size
        seed = Memory.load_i64(image + DataImage.seed)
        i = 0
        while i < packed_size:
            Memory.store_8(input + i, Memory.load_u8(packed + i) ^ ((seed + i) * 69069069 >> 24 & 255))
            i += 1
        Memory.store_64(work + Inflater.input, input)
        Memory.store_64(work + Inflater.output, region)
        self.inflate(work)
        self.relocate_data(image, region)

    # The slots that hold addresses: each says how far behind the last one it lies, and in which
    # section its target does.
    relocate_data(image=int, region=int):
        offset = Memory.load_i64(image + DataImage.relocations)
        if offset == 0:
            return
        reader = self.allocate_pages(4096)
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

    take_bits(work=int, count=int) -> int:
        bits = Memory.load_i64(work + Inflater.bits)
        available = Memory.load_i64(work + Inflater.bit_count)
        while available < count:
            input = Memory.load_i64(work)
            bits = bits | Memory.load_u8(input) << available
            available += 8
            Memory.store_64(work, input + 1)
        Memory.store_64(work + Inflater.bits, bits >> count)
        Memory.store_64(work + Inflater.bit_count, available - count)
        return bits & (1 << count) - 1

    copy_stored(work=int):
        Memory.store_64(work + Inflater.bits, 0)
        Memory.store_64(work + Inflater.bit_count, 0)
        input = Memory.load_i64(work)
        size = Memory.load_u16(input)
        output = Memory.load_i64(work + Inflater.output)
        Memory.copy_memory(output, input + 4, size)
        Memory.store_64(work, input + 4 + size)
        Memory.store_64(work + Inflater.output, output + size)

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
            symbol = self.take_symbol(work, work + Inflater.length_code)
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

    build_code(code=int, lengths=int, count=int):
        starts = code + 2048
        Memory.fill_memory(code, 0, Inflater.symbols)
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

    # Words of one length are consecutive numbers; the next length goes on behind their double.
    take_symbol(work=int, code=int) -> int:
        word = 0
        first = 0
        index = 0
        size = 1
        while size < 16:
            word = word | self.take_bits(work, 1)
            count = Memory.load_i64(code + size * 8)
            if word - first < count:
                return Memory.load_u16(code + Inflater.symbols + (index + word - first) * 2)
            index += count
            first = first + count << 1
            word = word << 1
            size += 1
        Machine.trap()
        return 0

    inflate_block(work=int):
        output = Memory.load_i64(work + Inflater.output)
        symbol = self.take_symbol(work, work + Inflater.symbol_code)
        while symbol != 256:
            if symbol < 256:
                Memory.store_8(output, symbol)
                output += 1
            else:
                size = self.take_length(work, symbol - 257)
                distance = self.take_distance(work, self.take_symbol(work, work + Inflater.distance_code))
                end = output + size
                while output < end:
                    Memory.store_8(output, Memory.load_u8(output - distance))
                    output += 1
            symbol = self.take_symbol(work, work + Inflater.symbol_code)
        Memory.store_64(work + Inflater.output, output)

    take_length(work=int, symbol=int) -> int:
        if symbol < 8:
            return symbol + 3
        if symbol == 28:
            return 258
        extra = (symbol >> 2) - 1
        return (4 + (symbol & 3) << extra) + 3 + self.take_bits(work, extra)

    take_distance(work=int, symbol=int) -> int:
        if symbol < 4:
            return symbol + 1
        extra = (symbol >> 1) - 1
        return (2 + (symbol & 1) << extra) + 1 + self.take_bits(work, extra)
