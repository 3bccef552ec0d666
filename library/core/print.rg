# Standard output is collected in a text builder of the thread and written when it has grown, when
# the program waits or ends, and after each line where somebody reads along.

extend Runtime:
    output_builder() -> int:
        return Machine.thread_block() + ThreadBlock.output

    rt_print_separator():
        self.append_letter(self.output_builder(), char(" "))

    rt_print_line_end():
        output = self.output_builder()
        self.append_letter(output, char("\n"))
        self.end_piece(output, self.lines_are_awaited())

    rt_print_string(text=string):
        self.append_text(self.output_builder(), text)

    rt_print_nullable_string(text=null(string)):
        if value := text:
            self.rt_print_string(value)
        else:
            self.rt_print_string("null")

    rt_print_int(value=int):
        self.append_number(self.output_builder(), value)

    rt_print_uint(value=int):
        self.append_unsigned(self.output_builder(), value)

    rt_print_float(value=float):
        self.append_float(self.output_builder(), value)

    rt_print_char(character=char):
        self.append_character(self.output_builder(), int(character))

    rt_print_bool(value=bool):
        self.rt_print_string("true" if value else "false")

    # The text is made apart, since the value's own code may print, too.
    rt_print_value(description=int, value=int):
        output = self.output_builder()
        thread = Machine.thread_block()
        held = Memory.load_i64(thread + ThreadBlock.line_held)
        line_start = Memory.load_i64(thread + ThreadBlock.line_start)
        Memory.store_64(thread + ThreadBlock.line_held, Memory.load_i64(output + TextBuilder.length) - line_start)
        builder = self.open_builder()
        Machine.call_function_2(Memory.load_i64(description + TypeDescription.text), builder, value)
        Memory.store_64(thread + ThreadBlock.line_held, held)
        self.append_bytes(output, Memory.load_i64(builder), Memory.load_i64(builder + TextBuilder.length))
        self.close_builder(builder)

    # Hands on what is complete. The part of a line that waits for a value stays behind it.
    end_piece(output=int, write=bool):
        thread = Machine.thread_block()
        held = Memory.load_i64(thread + ThreadBlock.line_held)
        if held == 0:
            self.pass_on(output, write)
            Memory.store_64(thread + ThreadBlock.line_start, Memory.load_i64(output + TextBuilder.length))
            return
        line = self.rt_memory_alloc(held)
        start = Memory.load_i64(output) + Memory.load_i64(thread + ThreadBlock.line_start)
        size = Memory.load_i64(output + TextBuilder.length) - held
        Memory.copy_memory(line, start, held)
        Memory.move_memory(start, start + held, Memory.load_i64(output) + size - start)
        Memory.store_64(output + TextBuilder.length, size)
        self.pass_on(output, write)
        Memory.store_64(thread + ThreadBlock.line_start, Memory.load_i64(output + TextBuilder.length))
        self.append_bytes(output, line, held)
        self.rt_memory_free(line)

    flush_output():
        self.end_piece(self.output_builder(), true)

    # The program ends: no line goes on any more.
    flush_at_end():
        Memory.store_64(Machine.thread_block() + ThreadBlock.line_held, 0)
        self.flush_output()

    # Asked once: 0 not yet known, 1 no, 2 yes.
    lines_are_awaited() -> bool:
        known = Machine.thread_block() + ThreadBlock.line_output
        if Memory.load_i64(known) == 0:
            Memory.store_64(known, 2 if self.flush_each_line() else 1)
        return Memory.load_i64(known) == 2

when comptime.extra_pass:
    # The lines of all threads come together in one text, each in one piece.
    extend Runtime:
        pass_on(output=int, write=bool):
            first = self.main_block()
            shared = first + ThreadBlock.shared_output
            self.lock(first + ThreadBlock.output_lock)
            self.append_bytes(shared, Memory.load_i64(output), Memory.load_i64(output + TextBuilder.length))
            Memory.store_64(output + TextBuilder.length, 0)
            if write or Memory.load_i64(shared + TextBuilder.length) > 0x8000:
                self.write_output(shared)
            self.unlock(first + ThreadBlock.output_lock)
else:
    extend Runtime:
        pass_on(output=int, write=bool):
            if write or Memory.load_i64(output + TextBuilder.length) > 0x8000:
                self.write_output(output)

extend Runtime:
    # Nobody reads any more what the program prints. It ends as others do, also when whoever started it ignores
    # the signal for that; for a library the host decides. What libraries still do at the end may print.
    end_without_reader():
        first = self.main_block()
        is_lost = Memory.load_i64(first + ThreadBlock.output_lost) != 0
        if not is_lost and Memory.load_i64(first + ThreadBlock.library_depth) == 0:
            Memory.store_64(first + ThreadBlock.output_lost, 1)
            self.unlock(first + ThreadBlock.output_lock)
            self.end_process(141)

    write_output(output=int):
        size = Memory.load_i64(output + TextBuilder.length)
        if size > 0:
            Memory.store_64(output + TextBuilder.length, 0)
            if not self.write_bytes(1, Memory.load_i64(output), size):
                Memory.store_64(self.main_block() + ThreadBlock.output_lost, 1)
