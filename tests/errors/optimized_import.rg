# command: build
# options: --optimize
# What the whole library leaves out for other systems uses no import of this file.
from files import Files  # error: the import 'Files' is never used
from paths import Paths

Main:
    init(args=[string]):
        when comptime.is_windows:
            print(Paths.name(args[0]))
