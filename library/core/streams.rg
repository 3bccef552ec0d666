when comptime.extra_pass_web

# Values on their way to another thread of the page, one behind the other. A writer is a text builder,
# a reader a pair of addresses: the next byte and the end.

StreamReader:
    next = 0
    end = 8
    size = 16

extend Runtime:
    rt_stream_write(writer=int, address=int, size=int):
        self.append_bytes(writer, address, size)

    rt_stream_write_word(writer=int, word=int):
        Memory.store_64(self.extend_builder(writer, 8), word)

    # A parallel object and its home. Whoever receives them holds the object once.
    rt_stream_write_pair(writer=int, object=int, home=int):
        thread = home & 255
        if thread == Workers.thread():
            self.rt_retain(object)
        else:
            receiver = Memory.load_i64(Machine.thread_block() + ThreadBlock.receiver)
            self.notify(thread, MessageKind.hold, object, 0)
            Memory.store_64(Machine.thread_block() + ThreadBlock.receiver, receiver)
        self.rt_stream_write_word(writer, object)
        self.rt_stream_write_word(writer, home)

    # Counts are one higher, so that 0 says null.
    rt_stream_write_string(writer=int, text=int):
        if text == 0:
            self.rt_stream_write_word(writer, 0)
        else:
            size = Memory.load_i64(text + TextObject.size)
            self.rt_stream_write_word(writer, size + 1)
            self.append_bytes(writer, Memory.load_i64(text + TextObject.data), size)

    rt_stream_write_list(writer=int, list=int):
        if list == 0:
            self.rt_stream_write_word(writer, 0)
            return
        count = Memory.load_i64(list + ListObject.count)
        element = Memory.load_i64(list + ListObject.element)
        self.rt_stream_write_word(writer, count + 1)
        self.write_values(writer, element, Memory.load_i64(list + ListObject.data), count)

    write_values(writer=int, type=int, first=int, count=int):
        write = Memory.load_i64(type + TypeDescription.write)
        if Memory.load_i64(type + TypeDescription.retain) == 0:
            write = 0
        self.rt_stream_write_array(writer, first, count, Memory.load_i64(type), write)

    # Without a function the bytes say all.
    rt_stream_write_array(writer=int, first=int, count=int, size=int, write=int):
        if write == 0:
            self.append_bytes(writer, first, count * size)
        else:
            for i in range(count):
                Machine.call_function_2(write, first + i * size, writer)

    rt_stream_write_map(writer=int, map=int):
        if map == 0:
            self.rt_stream_write_word(writer, 0)
            return
        self.rt_stream_write_word(writer, Memory.load_i64(map + MapObject.count) + 1)
        for position in range(Memory.load_i64(map + MapObject.bound)):
            if self.entry_used(map, position):
                self.write_values(writer, Memory.load_i64(map + MapObject.key), self.entry_key(map, position), 1)
                self.write_values(writer, Memory.load_i64(map + MapObject.value), self.entry_value(map, position), 1)

    rt_stream_read(stream=int, target=int, size=int):
        next = Memory.load_i64(stream)
        if size > Memory.load_i64(stream + StreamReader.end) - next:
            self.rt_fail("a message between threads is too short", 0)
        Memory.copy_memory(target, next, size)
        Memory.store_64(stream, next + size)

    rt_stream_read_word(stream=int) -> int:
        next = Memory.load_i64(stream)
        if next + 8 > Memory.load_i64(stream + StreamReader.end):
            self.rt_fail("a message between threads is too short", 0)
        Memory.store_64(stream, next + 8)
        return Memory.load_i64(next)

    rt_stream_read_string(stream=int) -> int:
        size = self.rt_stream_read_word(stream) - 1
        if size < 0:
            return 0
        text = self.new_text(size)
        self.rt_stream_read(stream, Memory.load_i64(text + TextObject.data), size)
        return self.finish_text(text)

    rt_stream_read_list(stream=int, element=int) -> int:
        count = self.rt_stream_read_word(stream) - 1
        if count < 0:
            return 0
        list = self.rt_list_new_sized(element, count)
        self.read_values(stream, element, Memory.load_i64(list + ListObject.data), count)
        return list

    read_values(stream=int, type=int, first=int, count=int):
        read = Memory.load_i64(type + TypeDescription.read)
        if Memory.load_i64(type + TypeDescription.retain) == 0:
            read = 0
        self.rt_stream_read_array(stream, first, count, Memory.load_i64(type), read)

    rt_stream_read_array(stream=int, first=int, count=int, size=int, read=int):
        if read == 0:
            self.rt_stream_read(stream, first, count * size)
        else:
            for i in range(count):
                Machine.call_function_2(read, stream, first + i * size)

    rt_stream_read_map(stream=int, key=int, value=int) -> int:
        count = self.rt_stream_read_word(stream) - 1
        if count < 0:
            return 0
        map = self.rt_map_new(key, value)
        key_place = self.rt_memory_alloc(Memory.load_i64(key))
        value_place = self.rt_memory_alloc(Memory.load_i64(value))
        for _ in range(count):
            self.read_values(stream, key, key_place, 1)
            self.read_values(stream, value, value_place, 1)
            self.rt_map_set(map, key_place, value_place)
        self.rt_memory_free(key_place)
        self.rt_memory_free(value_place)
        return map

    # Records that copy themselves have been written: nothing is left to do.
    rt_stream_sent(object=int):
        pass

# Shared cells. Their values never change, so each thread reads one only once. Before the value stand
# the cell's origin (-1 - its thread), its number, a stamp and the length of the value. The thread of
# origin knows who has the value, and tells them when the cell ends.
KnownCell:
    next = 0
    origin = 8
    number = 16
    stamp = 24
    holder = 32   # a record with the value; 0 in the thread of origin
    threads = 40  # there: a bit for each thread that has it
    size = 48

extend Runtime:
    # `offset` is the place of the first of the three marks in the cell. The result is the place of
    # the value, counted from the start of what was written.
    rt_stream_begin_cell(writer=int, cell=int, offset=int) -> int:
        if Memory.load_i64(cell + offset) == 0:
            # Numbered like a weak reference to it, which tells whether it still lives.
            number = Memory.load_u32(cell + Object.generation) << 45 | cell >> 3
            Memory.store_64(cell + offset, -1 - Workers.thread())
            Memory.store_64(cell + offset + 8, number)
            Memory.store_64(cell + offset + 16, number)
            self.add_known_cell(cell + offset, 0)
        self.rt_stream_write_word(writer, 1)
        self.append_bytes(writer, cell + offset, 24)
        self.rt_stream_write_word(writer, 0)
        return Memory.load_i64(writer + TextBuilder.length)

    rt_stream_cell_written(writer=int, cell=int, offset=int) -> bool:
        origin = Memory.load_i64(cell + offset)
        if origin != -1 - Workers.thread():
            return false
        known = self.find_known_cell(origin, Memory.load_i64(cell + offset + 8), Memory.load_i64(cell + offset + 16))
        threads = Memory.load_i64(known + KnownCell.threads)
        bit = 1 << Memory.load_i64(Machine.thread_block() + ThreadBlock.receiver)
        Memory.store_64(known + KnownCell.threads, threads | bit)
        return threads & bit != 0

    rt_stream_finish_cell(writer=int, token=int, cell=int, offset=int):
        pass

    rt_stream_end_cell(writer=int, token=int):
        size = Memory.load_i64(writer + TextBuilder.length) - token
        Memory.store_64(Memory.load_i64(writer) + token - 8, size)

    # `marks` are three words: origin, number, stamp.
    add_known_cell(marks=int, holder=int):
        cells = Machine.thread_block() + ThreadBlock.known_cells
        cell = self.rt_memory_alloc(KnownCell.size)
        Memory.store_64(cell, Memory.load_i64(cells))
        Memory.copy_memory(cell + KnownCell.origin, marks, 24)
        Memory.store_64(cell + KnownCell.holder, holder)
        Memory.store_64(cell + KnownCell.threads, 0)
        Memory.store_64(cells, cell)

    find_known_cell(origin=int, number=int, stamp=int) -> int:
        cell = Memory.load_i64(Machine.thread_block() + ThreadBlock.known_cells)
        while cell != 0:
            is_same = Memory.load_i64(cell + KnownCell.origin) == origin and Memory.load_i64(cell + KnownCell.number) == number
            if is_same and Memory.load_i64(cell + KnownCell.stamp) == stamp:
                return cell
            cell = Memory.load_i64(cell)
        return 0

    # In the thread of origin the cell itself, if it still lives, counted once more.
    rt_cell_find(origin=int, number=int, stream=int, size=int) -> int:
        cell = number << 3 & 0xffffffffffff
        if origin != -1 - Workers.thread() or Memory.load_u32(cell + Object.generation) != number >> 45:
            return 0
        if Memory.load_i64(cell) <= 0:
            return 0
        self.rt_retain(cell)
        Memory.store_64(stream, Memory.load_i64(stream) + size)
        return cell

    # Some record with this very value.
    rt_cell_find_value(origin=int, number=int, stamp=int, stream=int, size=int) -> int:
        cell = self.find_known_cell(origin, number, stamp)
        if cell == 0 or Memory.load_i64(cell + KnownCell.holder) == 0:
            return 0
        Memory.store_64(stream, Memory.load_i64(stream) + size)
        return Memory.load_i64(cell + KnownCell.holder)

    # Only the thread of origin tells when the cell ends, so only what came from there is kept.
    rt_cell_register(origin=int, number=int, stamp=int, holder=int):
        if origin != -1 - Memory.load_i64(Machine.thread_block() + ThreadBlock.sender):
            self.rt_release(holder)
            return
        marks = self.rt_memory_alloc(24)
        Memory.store_64(marks, origin)
        Memory.store_64(marks + 8, number)
        Memory.store_64(marks + 16, stamp)
        self.add_known_cell(marks, holder)
        self.rt_memory_free(marks)

    # A cell or a copy of one has ended in this thread.
    end_cell(number=int, origin=int):
        if origin == -1 - Workers.thread():
            threads = self.remove_known_cell(origin, number)
            for thread in range(64):
                if threads >> thread & 1 == 1:
                    self.notify(thread, MessageKind.end_cell, number, origin)

    forget_cell(number=int, origin=int):
        self.remove_known_cell(origin, number)

    # The threads that have its value.
    remove_known_cell(origin=int, number=int) -> int:
        place = Machine.thread_block() + ThreadBlock.known_cells
        while Memory.load_i64(place) != 0:
            cell = Memory.load_i64(place)
            if Memory.load_i64(cell + KnownCell.origin) == origin and Memory.load_i64(cell + KnownCell.number) == number:
                threads = Memory.load_i64(cell + KnownCell.threads)
                holder = Memory.load_i64(cell + KnownCell.holder)
                Memory.store_64(place, Memory.load_i64(cell))
                self.rt_memory_free(cell)
                self.rt_release(holder)
                return threads
            place = cell
        return 0

# What the passes `first` up to `end` of a parallel loop have made: their results, and the elements
# that they changed, `unit` of them for each pass. Code 0 writes the elements, 1 and 2 read them.
extend Runtime:
    rt_stream_write_results(stream=int, list=int, first=int, end=int):
        place = self.rt_list_element_address(list, first)
        self.write_values(stream, Memory.load_i64(list + ListObject.element), place, end - first)

    rt_stream_read_results(stream=int, list=int, first=int, end=int):
        element = Memory.load_i64(list + ListObject.element)
        for i in range(first, end):
            place = self.rt_list_element_address(list, i)
            self.release_value(element, place)
            self.read_values(stream, element, place, 1)

    rt_stream_elements(stream=int, list=int, first=int, end=int, unit=int, total=int, code=int):
        last = min(end * unit, total)
        if code == 0:
            self.rt_stream_write_results(stream, list, first * unit, last)
        else:
            self.rt_stream_read_results(stream, list, first * unit, last)
