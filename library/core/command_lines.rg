when comptime.virtual_machine or comptime.is_windows

# Where a program gets its words in one text, and not one by one.

extend Runtime:
    # Program and arguments from the first up to the end.
    command_line(words=[string], first=0, end=0) -> string:
        line = ""
        for i in range(first, end):
            line += " " if i > first else ""
            line += words[i] if self.is_plain_word(words[i]) else self.quoted_word(words[i])
        return line

    # Needs no quotation marks, which some programs take as a part of the word.
    is_plain_word(word=string) -> bool:
        for letter in word:
            if letter in " \t\n\r\"&|<>^%,;=()!@":
                return false
        return word != ""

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
