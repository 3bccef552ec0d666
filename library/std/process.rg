# Other programs.

from files import _Reason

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
        if code < 0:
            return failure(f"cannot start {program}: {_StartReason.text(code)}")
        return success(code)

_StartReason:
    text(code=int) -> string:
        match code:
            case _Reason.refused:
                return "no right to run it"
            case _Reason.invalid_name:
                return "its name or the arguments are too long"
            case _Reason.no_program:
                return "no program for this system"
            case _:
                return _Reason.text(code)
