# command: build
# options: --optimize
# What the whole library leaves out for other systems uses no import of this file.
from files import Files, Reason  # error: the import 'Reason' is never used

Main:
    init(args=[string]):
        when comptime.is_windows:
            print(Files.is_file(args[0]))
