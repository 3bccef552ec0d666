when not comptime.is_web and not comptime.virtual_machine

# Libraries that foreign blocks name, opened when the program starts.

extend Runtime:
    # A library file is looked for beside the program first, since both may have moved since the build;
    # then where it was at the build. A bare name may also be known to the system. 0 when there is none.
    rt_library_open(declaration=int, library=int, file=int, optional=bool) -> int:
        name = self.name_at(library)
        if file == 0:
            return self.open_library(name)
        path = self.name_at(file)
        parts = length(name.split("/"))
        handle = 0
        if not name.starts_with("/") and not (":" in name):
            handle = self.open_beside_program(self.last_parts(path, parts))
        if handle == 0:
            handle = self.open_library(path)
        if handle == 0 and parts == 1:
            handle = self.open_library(self.last_parts(path, 1))
        return handle

    # The path ends with the name as this system spells it.
    last_parts(path=string, count=int) -> string:
        result = ""
        parts = path.split("/")
        for i in range(max(length(parts) - count, 0), length(parts)):
            result += parts[i] if result == "" else "/" + parts[i]
        return result

    open_beside_program(name=string) -> int:
        if program := RuntimeServices.program_path():
            end = length(program)
            while end > 0 and program[end - 1] != char("/") and program[end - 1] != char("\\"):
                end -= 1
            return self.open_library(program.slice(0, end) + name)
        return 0
