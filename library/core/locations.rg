# Where in the program a failure happened: from the location that the code passed, or from the
# return addresses on the stack and the table of call sites.

CodeTable:
    code = 0
    functions = 8
    sites = 12
    code_size = 16
    blocks = 20
    header_size = 24

extend Runtime:
    # A failure in the library counts as one of the code that called it.
    append_position(builder=int, location=int):
        file = location >> 53 & 0x7ff
        if location == 0 or self.is_library_file(file):
            self.rt_append_caller_position(builder)
        else:
            self.append_place(builder, file, location >> 29 & 0xffffff, location >> 12 & 0x1ffff)

    append_place(builder=int, file=int, line=int, column=int):
        name = self.file_name(file)
        if name != 0:
            self.append_bytes(builder, name, self.c_length(name))
            self.append_letter(builder, char(":"))
            self.append_unsigned(builder, line)
            self.append_letter(builder, char(":"))
            self.append_unsigned(builder, column)
            self.append_text(builder, ": ")

    # The name of a source file, or 0.
    file_name(file=int) -> int:
        table = Machine.source_file_table()
        if file < 0 or file >= Memory.load_i64(table):
            return 0
        return Memory.load_i64(table + 8 + file * 8)

    # On a page the script knows the calls.
    when not comptime.is_web:
        # Walks up to the first call in a file that is not part of the library. A program without call sites
        # stays where it is: the frames of foreign code could lead anywhere.
        rt_append_caller_position(builder=int):
            if Memory.load_u32(Machine.location_table() + CodeTable.sites) == 0:
                return
            thread = Machine.thread_block()
            frame = Machine.frame_pointer()
            last = Memory.load_i64(thread + ThreadBlock.first_frame)
            segment = Memory.load_i64(thread + ThreadBlock.segment)
            site = thread + ThreadBlock.call_site
            steps = 0
            while frame != 0 and frame != last and steps < 1000000:
                address = self.load_pointer(frame + self.pointer_size())
                # A function that began a new piece of stack returns through the growth routine. The piece
                # knows where to.
                while segment != 0 and address == Memory.load_i64(thread + ThreadBlock.grow_return):
                    address = Memory.load_i64(segment + StackSegment.caller)
                    segment = Memory.load_i64(segment + StackSegment.previous)
                if self.find_call_site(address, site) and self.leave_library(site):
                    line = Memory.load_i64(site + CallSite.line)
                    column = Memory.load_i64(site + CallSite.column)
                    self.append_place(builder, Memory.load_i64(site + CallSite.file), line, column)
                    return
                frame = self.load_pointer(frame)
                steps += 1

    # Where library code was put into the code of its caller, the caller's place counts. False when
    # the call stands in the library itself.
    leave_library(site=int) -> bool:
        while self.is_library_file(Memory.load_i64(site + CallSite.file)):
            if Memory.load_i64(site + CallSite.callers) == 0:
                return false
            self.read_caller(site)
        return true

    # Their names begin with "<lib>".
    is_library_file(file=int) -> bool:
        name = self.file_name(file)
        return name == 0 or Memory.load_u8(name) == int(char("<"))

    # Finds the call site that returns to `address`; false when the table has none.
    find_call_site(address=int, site=int) -> bool:
        table = Machine.location_table()
        offset = address - Memory.load_i64(table)
        sites = Memory.load_u32(table + CodeTable.sites)
        if offset < 0 or offset > Memory.load_u32(table + CodeTable.code_size) or sites == 0:
            return false
        blocks = table + CodeTable.header_size + Memory.load_u32(table + CodeTable.functions) * 8
        low = 0
        high = Memory.load_u32(table + CodeTable.blocks)
        while high - low > 1:
            middle = low + high >> 1
            if Memory.load_u32(blocks + middle * 8) <= offset:
                low = middle
            else:
                high = middle
        block = blocks + low * 8
        Memory.store_64(site + CallSite.at, table + Memory.load_u32(block + 4))
        self.clear_words(site + CallSite.line, site + CallSite.size)
        found = Memory.load_u32(block)
        for _ in range(min(64, sites - low * 64)):
            self.skip_callers(site)
            found += self.read_packed(site)
            self.read_call_site(site)
            if found == offset:
                return true
        return false

    read_call_site(site=int):
        change = self.read_packed(site)
        delta = change >> 1
        line = delta >> 1 ^ -(delta & 1)
        Memory.store_64(site + CallSite.line, Memory.load_i64(site + CallSite.line) + line)
        if change & 1 == 1:
            Memory.store_64(site + CallSite.file, self.read_packed(site))
        Memory.store_64(site + CallSite.column, self.read_packed(site))
        Memory.store_64(site + CallSite.callers, self.read_packed(site))

    # The callers of functions that were put into other code: each is a name of four bytes and a
    # place.
    read_caller(site=int):
        Memory.store_64(site + CallSite.at, Memory.load_i64(site + CallSite.at) + 4)
        for place in range(site + CallSite.line, site + CallSite.callers, 8):
            Memory.store_64(place, self.read_packed(site))
        Memory.store_64(site + CallSite.callers, Memory.load_i64(site + CallSite.callers) - 1)

    skip_callers(site=int):
        for _ in range(Memory.load_i64(site + CallSite.callers)):
            Memory.store_64(site + CallSite.at, Memory.load_i64(site + CallSite.at) + 4)
            for _ in range(3):
                self.read_packed(site)

    # A number in groups of seven bits, the lowest first.
    read_packed(site=int) -> int:
        at = Memory.load_i64(site + CallSite.at)
        result = 0
        shift = 0
        byte = 0x80
        while byte >= 0x80:
            byte = Memory.load_u8(at)
            result = result | (byte & 0x7f) << shift
            shift += 7
            at += 1
        Memory.store_64(site + CallSite.at, at)
        return result

CallSite:
    at = 0
    line = 8
    file = 16
    column = 24
    callers = 32
    size = 40
