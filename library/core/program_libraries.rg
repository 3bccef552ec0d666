when not comptime.is_web and not comptime.virtual_machine

# Libraries that foreign blocks name, opened when the program starts.

extend Runtime:
    # 0 when there is none.
    rt_library_open(declaration=int, library=int, file=int, optional=bool) -> int:
        for place in self.library_places(library, file):
            handle = self.open_library(place)
            if handle != 0:
                return handle
        return 0

    # A library file is looked for beside the file that has this code first, and beside the program, since
    # all may have moved since the build; then where it was at the build. A bare name may also be known to
    # the system.
    library_places(library=int, file=int) -> [string]:
        name = self.name_at(library)
        if file == 0:
            return [name]
        path = self.name_at(file)
        parts = length(name.split("/"))
        places = [string]
        if not name.starts_with("/") and not (":" in name):
            for folder in self.own_folders():
                places.push(folder + self.last_parts(path, parts))
        places.push(path)
        if parts == 1:
            places.push(self.last_parts(path, 1))
        return places

    # What the system says against the library; "" when there is none. A path without a file says
    # nothing, but the system may know a bare name.
    library_fault(library=int, file=int) -> string:
        for place in self.library_places(library, file):
            if self.open_library(place) == 0:
                fault = self.loader_fault()
                if not ("/" in place) or RuntimeServices.path_information(place, 0) > 0:
                    return fault
        return ""

    # The path ends with the name as this system spells it.
    last_parts(path=string, count=int) -> string:
        result = ""
        parts = path.split("/")
        for i in range(max(length(parts) - count, 0), length(parts)):
            result += parts[i] if result == "" else "/" + parts[i]
        return result

    # That of a library, whose user may stand elsewhere, and that of the program.
    own_folders() -> [string]:
        folders = [string]
        if Memory.load_i64(self.main_block() + ThreadBlock.library_user) != 0:
            self.add_folder(folders, self.own_library_path())
        self.add_folder(folders, RuntimeServices.program_path())
        return folders

    add_folder(folders=[string], path=null(string)):
        if file := path:
            folder = RuntimeServices.folder_of(file)
            if folder != "":
                folders.push(folder)
