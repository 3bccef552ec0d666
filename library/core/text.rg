# Texts under construction. The text functions that the compiler makes for each type append to such
# a builder: where it holds something already, strings and characters are quoted.

TextBuilder:
    start = 0
    length = 8
    capacity = 16
    size = 24

extend Runtime:
    # An empty builder. The thread keeps one for the next use.
    open_builder() -> int:
        spare = Machine.thread_block() + ThreadBlock.spare_builder
        builder = Memory.load_i64(spare)
        if builder != 0:
            Memory.store_64(spare, 0)
        else:
            builder = self.rt_memory_alloc(TextBuilder.size)
            self.clear_words(builder, builder + TextBuilder.size)
        return builder

    close_builder(builder=int):
        spare = Machine.thread_block() + ThreadBlock.spare_builder
        if Memory.load_i64(spare) == 0 and Memory.load_i64(builder + TextBuilder.capacity) < 0x10000:
            Memory.store_64(builder + TextBuilder.length, 0)
            Memory.store_64(spare, builder)
        else:
            self.rt_memory_free(Memory.load_i64(builder))
            self.rt_memory_free(builder)

    # The builder's text as a string; ends the builder.
    take_text(builder=int) -> string:
        return Machine.text_at(self.take_text_object(builder))

    take_text_object(builder=int) -> int:
        size = Memory.load_i64(builder + TextBuilder.length)
        text = self.text_from_bytes(Memory.load_i64(builder), size)
        self.close_builder(builder)
        return text

    # Where the next `count` bytes go; they count as written.
    extend_builder(builder=int, count=int) -> int:
        length = Memory.load_i64(builder + TextBuilder.length)
        if length + count > Memory.load_i64(builder + TextBuilder.capacity):
            self.grow_builder(builder, length + count)
        Memory.store_64(builder + TextBuilder.length, length + count)
        return Memory.load_i64(builder) + length

    grow_builder(builder=int, needed=int):
        capacity = max(needed, Memory.load_i64(builder + TextBuilder.capacity) * 2, 240)
        length = Memory.load_i64(builder + TextBuilder.length)
        Memory.store_64(builder, self.resize_block(Memory.load_i64(builder), length, capacity))
        Memory.store_64(builder + TextBuilder.capacity, capacity)

    # For ASCII, where the byte is the character.
    append_letter(builder=int, letter=char):
        Memory.store_8(self.extend_builder(builder, 1), int(letter))

    append_bytes(builder=int, start=int, count=int):
        Memory.copy_memory(self.extend_builder(builder, count), start, count)

    append_text(builder=int, text=string):
        object = Machine.text_address(text)
        size = Memory.load_i64(object + TextObject.size)
        self.append_bytes(builder, Memory.load_i64(object + TextObject.data), size)

    append_character(builder=int, character=int):
        self.write_character(self.extend_builder(builder, self.encoded_size(character)), character)

    # One character of a quoted text: what cannot be seen is written as an escape.
    append_quoted(builder=int, character=char):
        match character:
            case char("\""), char("\\"):
                self.append_letter(builder, char("\\"))
                self.append_letter(builder, character)
            case char("\n"):
                self.append_text(builder, "\\n")
            case char("\r"):
                self.append_text(builder, "\\r")
            case char("\t"):
                self.append_text(builder, "\\t")
            case char("\0"):
                self.append_text(builder, "\\0")
            case _:
                number = int(character)
                if number < 32 or number == 127:
                    self.append_text(builder, "\\u{")
                    if number > 15:
                        self.append_hexadecimal(builder, number >> 4)
                    self.append_hexadecimal(builder, number & 15)
                    self.append_letter(builder, char("}"))
                else:
                    self.append_character(builder, number)

    append_hexadecimal(builder=int, digit=int):
        Memory.store_8(self.extend_builder(builder, 1), digit + (48 if digit < 10 else 55))

    holds_text(builder=int) -> bool:
        return Memory.load_i64(builder + TextBuilder.length) > 0

    rt_text_bytes(builder=int, start=int, count=int):
        self.append_bytes(builder, start, count)

    rt_text_append(builder=int, text=string):
        self.append_text(builder, text)

    rt_text_string(builder=int, text=string):
        if not self.holds_text(builder):
            self.append_text(builder, text)
        else:
            self.append_letter(builder, char("\""))
            for character in text:
                self.append_quoted(builder, character)
            self.append_letter(builder, char("\""))

    rt_text_char(builder=int, character=char):
        if not self.holds_text(builder):
            self.append_character(builder, int(character))
        else:
            self.append_letter(builder, char("\""))
            self.append_quoted(builder, character)
            self.append_letter(builder, char("\""))

    rt_text_int(builder=int, value=int):
        self.append_number(builder, value)

    rt_text_uint(builder=int, value=int):
        self.append_unsigned(builder, value)

    rt_text_bool(builder=int, value=bool):
        self.append_text(builder, "true" if value else "false")

    rt_text_float(builder=int, value=float):
        self.append_float(builder, value)

    rt_text_float32(builder=int, value=f32):
        self.append_float32(builder, value)

    rt_text_word(builder=int, value=int):
        self.append_number(builder, value)

    rt_text_reference(builder=int, object=int):
        if object == 0:
            self.append_text(builder, "null")
        else:
            description = Memory.load_i64(object + Object.description)
            name = Memory.load_i64(description + RecordDescription.name)
            self.append_letter(builder, char("&"))
            self.append_bytes(builder, name, self.c_length(name))

    # The program's own code that makes an element's text may change the list.
    rt_text_list(builder=int, list=int):
        element = Memory.load_i64(list + ListObject.element)
        text = Memory.load_i64(element + TypeDescription.text)
        size = Memory.load_i64(element + TypeDescription.size)
        self.append_letter(builder, char("["))
        i = 0
        while i < Memory.load_i64(list + ListObject.count):
            if i > 0:
                self.append_text(builder, ", ")
            Machine.call_function_2(text, builder, Memory.load_i64(list + ListObject.data) + i * size)
            i += 1
        self.append_letter(builder, char("]"))

    rt_text_array(builder=int, element=int, first=int, count=int):
        text = Memory.load_i64(element + TypeDescription.text)
        size = Memory.load_i64(element + TypeDescription.size)
        self.append_letter(builder, char("["))
        for i in range(count):
            if i > 0:
                self.append_text(builder, ", ")
            Machine.call_function_2(text, builder, first + i * size)
        self.append_letter(builder, char("]"))

    rt_text_map(builder=int, map=int):
        key_text = Memory.load_i64(Memory.load_i64(map + MapObject.key) + TypeDescription.text)
        value_text = Memory.load_i64(Memory.load_i64(map + MapObject.value) + TypeDescription.text)
        self.append_letter(builder, char("["))
        written = false
        end = self.rt_map_end(map)
        position = Memory.load_u32(map + MapObject.first)
        number = self.rt_map_start(map)
        while number < end:
            if self.entry_used(map, position):
                if written:
                    self.append_text(builder, ", ")
                written = true
                Machine.call_function_2(key_text, builder, self.entry_key(map, position))
                self.append_text(builder, ": ")
                Machine.call_function_2(value_text, builder, self.entry_value(map, position))
            position = self.place_after(map, position, number + 1)
            number = self.rt_map_entry_number(map, position)
        if not written:
            self.append_letter(builder, char(":"))
        self.append_letter(builder, char("]"))

    rt_string_from_value(description=int, value=int) -> string:
        builder = self.open_builder()
        Machine.call_function_2(Memory.load_i64(description + TypeDescription.text), builder, value)
        return self.take_text(builder)
