when comptime.virtual_machine or comptime.is_windows

# Where a program gets its words in one text, and not one by one.

extend Runtime:
    # Of program and arguments, each with a zero byte behind it.
    command_line(words=string) -> string:
        line = ""
        parts = words.split("\0")
        for i in range(length(parts) - 1):
            line += " " if i > 0 else ""
            line += self.quoted_word(parts[i])
        return line

    # A quotation mark inside the word gets a backslash, and so do the backslashes before it.
    quoted_word(word=string) -> string:
        result = "\""
        backslashes = 0
        for letter in word:
            if letter == char("\\"):
                backslashes += 1
            else:
                if letter == char("\""):
                    result += self.repeated_backslash(backslashes + 1)
                backslashes = 0
            result += to_text(letter)
        return result + self.repeated_backslash(backslashes) + "\""

    repeated_backslash(count=int) -> string:
        result = ""
        for _ in range(count):
            result += "\\"
        return result
