when comptime.is_windows

# Blanks part the words, except between quotation marks. Backslashes count only before a quotation
# mark: two stand for one, and a single one makes the mark a part of the word.
CommandLineReader:
    public words = [string]
    word = ""
    has_word = false
    is_quoted = false
    was_closed = false  # by the mark just read
    backslashes = 0

    take(letter=char):
        if letter == char("\\"):
            self.backslashes += 1
            self.was_closed = false
        elif letter == char("\""):
            self.take_mark()
        else:
            self.add_backslashes(self.backslashes)
            self.was_closed = false
            if self.is_quoted or letter != char(" ") and letter != char("\t"):
                self.word += to_text(letter)
                self.has_word = true
            else:
                self.end_word()

    # The second of two marks behind a quoted part stands for itself, and the part goes on.
    take_mark():
        is_plain = self.backslashes % 2 == 1
        is_doubled = self.was_closed
        self.add_backslashes(self.backslashes / 2)
        self.has_word = true
        self.was_closed = self.is_quoted and not is_plain
        if is_plain or is_doubled:
            self.word += "\""
        if not is_plain:
            self.is_quoted = not self.is_quoted

    # As many of those that were read as belong to the word.
    add_backslashes(count=int):
        for _ in range(count):
            self.word += "\\"
        self.has_word = self.has_word or count > 0
        self.backslashes = 0

    end_word():
        self.add_backslashes(self.backslashes)
        if self.has_word:
            self.words.push(self.word)
        self.word = ""
        self.has_word = false

extend Runtime:
    # The shell takes the first and the last quotation mark off a command that begins with one, so that gets
    # a pair more. A single word is the whole command as it stands.
    program_line(words=[string]) -> string:
        count = length(words)
        first = self.shell_command_place(words)
        command = self.command_line(words, first, count)
        if first > 0 and first + 1 < count and command.starts_with("\""):
            command = f"\"{command}\""
        return f"{self.command_line(words, 0, first)} {command}" if first > 0 else command

    # Where the command begins when the program is the shell, which gets its own path without "/": it would
    # look for options there. 0 for other programs.
    shell_command_place(words=[string]) -> int:
        program = words[0]
        program.replace("/", "\\")
        name = "\\" + program.lower()
        if not name.ends_with("\\cmd") and not name.ends_with("\\cmd.exe"):
            return 0
        words[0] = program
        for i in range(1, length(words)):
            option = words[i].lower()
            if option == "/c" or option == "/k":
                return i + 1
        return 0
