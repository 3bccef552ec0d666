# Input and output of the program as text. Bytes of the input that are not UTF-8 are read as U+FFFD.

foreign Services("runtime"):
    file_read(handle=int, bytes=[u8], limit=int) -> int
    input_line(bytes=[u8]) -> int
    text_of_bytes(bytes=[u8]) -> string
    file_write_text(handle=int, text=string) -> int
    output_flush()
    output_is_terminal() -> bool

Console:
    # The next line without its end, or null at the end of the input.
    read_line() -> null(string):
        bytes = [u8]
        if Services.input_line(bytes) == 0:
            return null
        if bytes[length(bytes) - 1] == 10:
            bytes.pop()
            if length(bytes) > 0 and bytes[length(bytes) - 1] == 13:
                bytes.pop()
        return Services.text_of_bytes(bytes)

    read_all() -> string:
        bytes = [u8]
        while Services.file_read(0, bytes, 65536) > 0:
            pass
        return Services.text_of_bytes(bytes)

    write(text=string):
        Services.file_write_text(1, text)

    write_error(text=string):
        Services.file_write_text(2, text)

    flush():
        Services.output_flush()

    is_terminal() -> bool:
        return Services.output_is_terminal()
