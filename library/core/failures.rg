# A failure writes the pending output and one line about what went wrong, and ends the program.

extend Runtime:
    rt_fail(message=string, location=int):
        self.begin_failure()
        builder = self.output_builder()
        self.append_position(builder, location)
        self.append_text(builder, "failure: ")
        self.append_text(builder, message)
        self.end_failure(builder)

    # One thread reports its failure; others that fail meanwhile give it time. A second failure on the
    # way ends the program at once.
    begin_failure():
        thread = Machine.runtime_block()
        failing = self.main_block() + ThreadBlock.failing
        if not self.claim_word(failing, thread):
            when comptime.extra_pass:
                if Memory.load_i64(failing) != thread:
                    self.sleep_thread(1000000)
            self.end_process(101)
        self.flush_output()

    end_failure(builder=int):
        self.append_letter(builder, char("\n"))
        self.write_bytes(2, Memory.load_i64(builder), Memory.load_i64(builder + TextBuilder.length))
        self.end_process(101)

    rt_fail_index(index=int, count=int, location=int):
        self.fail_index(index, count, location)

    fail_index(index=int, count=int, location=int):
        self.begin_failure()
        builder = self.output_builder()
        self.append_position(builder, location)
        self.append_text(builder, "failure: index ")
        self.append_number(builder, index)
        self.append_text(builder, " is out of range, length ")
        self.append_number(builder, count)
        self.end_failure(builder)

    rt_fail_division(location=int):
        self.rt_fail("division by zero", location)

    rt_fail_library(library=int):
        self.begin_failure()
        builder = self.output_builder()
        self.append_position(builder, 0)
        self.append_text(builder, "failure: library ")
        self.append_bytes(builder, library, self.c_length(library))
        self.append_text(builder, " is missing")
        self.end_failure(builder)

    rt_fail_library_function(library=int, function=int):
        self.begin_failure()
        builder = self.output_builder()
        self.append_position(builder, 0)
        self.append_text(builder, "failure: function ")
        self.append_bytes(builder, function, self.c_length(function))
        self.append_text(builder, " of library ")
        self.append_bytes(builder, library, self.c_length(library))
        self.append_text(builder, " is missing")
        self.end_failure(builder)

    rt_fail_stack():
        self.rt_fail("stack overflow", 0)

    rt_fail_compact():
        self.begin_failure()
        builder = self.output_builder()
        self.append_text(builder, "failure: the program did something invalid")
        self.end_failure(builder)
