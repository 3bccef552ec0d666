# Other programs.

foreign Services("runtime"):
    process_run(words=string) -> int

Process:
    # Starts the program without a shell, waits for its end and gives its exit code.
    run(program=string, arguments=[string]) -> outcome(int):
        words = program + "\0"
        for argument in arguments:
            if "\0" in argument:
                return failure(f"cannot start {program}: an argument holds a zero byte")
            words += argument
            words += "\0"
        if "\0" in program:
            return failure("cannot start a program whose name holds a zero byte")
        code = Services.process_run(words)
        if code == -1:
            when comptime.is_web:
                return failure(f"cannot start {program}: not available on this platform")
            else:
                return failure(f"cannot start {program}")
        return success(code)
