# A failure writes the pending output and one line about what went wrong, and ends the program.

extend Runtime:
    rt_fail(message=string, location=int):
        self.begin_failure()
        builder = self.output_builder()
        self.append_position(builder, location)
        self.end_failure(builder, message)

    # One thread reports its failure; others that fail meanwhile give it time. A second failure on the
    # way ends the program at once.
    begin_failure():
        thread = Machine.thread_block()
        failing = self.main_block() + ThreadBlock.failing
        if not self.claim_word(failing, thread):
            when comptime.extra_pass:
                if Memory.load_i64(failing) != thread:
                    self.sleep_thread(1000000)
            self.end_process(101)
        self.flush_at_end()

    end_failure(builder=int, message=string):
        self.append_text(builder, "failure: ")
        self.append_text(builder, message)
        self.append_letter(builder, char("\n"))
        self.write_error(builder)
        self.end_process(101)

    # The text stands where the output does, which is written once more at the end.
    write_error(builder=int):
        size = Memory.load_i64(builder + TextBuilder.length)
        Memory.store_64(builder + TextBuilder.length, 0)
        self.write_bytes(2, Memory.load_i64(builder), size)

    fail_index(index=int, count=int, location=int):
        self.rt_fail(f"index {index} is out of range, length {count}", location)

    rt_fail_index(index=int, count=int, location=int):
        self.fail_index(index, count, location)

    rt_fail_division(location=int):
        self.rt_fail("division by zero", location)

    rt_fail_library(library=int, file=int):
        fault = ""
        when not comptime.is_web and not comptime.virtual_machine:
            fault = self.library_fault(library, file)
        problem = "is missing" if fault == "" else "cannot be loaded: " + fault
        self.rt_fail(f"library {self.name_at(library)} {problem}", 0)

    rt_fail_library_function(library=int, function=int):
        self.rt_fail(f"function {self.name_at(function)} of library {self.name_at(library)} is missing", 0)

    name_at(address=int) -> string:
        return Machine.text_at(self.text_from_outside(address, self.c_length(address)))

    rt_fail_stack():
        self.rt_fail("stack overflow", 0)

    # For programs that do not know their positions.
    rt_fail_compact():
        self.begin_failure()
        self.end_failure(self.output_builder(), "the program did something invalid; run without --optimize to see where")
