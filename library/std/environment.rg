# What surrounds the running program.

foreign Services("runtime"):
    environment_variable(name=string) -> null(string)
    current_directory() -> null(string)
    program_path() -> null(string)

Environment:
    variable(name=string) -> null(string):
        return Services.environment_variable(name)

    directory() -> outcome(string):
        if path := Services.current_directory():
            return success(path)
        when comptime.is_web:
            return failure("cannot find the current directory: not available on this platform")
        else:
            return failure("cannot find the current directory")

    program_path() -> outcome(string):
        if path := Services.program_path():
            return success(path)
        when comptime.is_web:
            return failure("cannot find the path of the program: not available on this platform")
        else:
            return failure("cannot find the path of the program")
