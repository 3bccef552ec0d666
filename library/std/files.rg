# Files and directories. A function that can fail gives an outcome with a text such as
# "cannot read notes.txt: not found".

from paths import Paths, _Separators

foreign Services("runtime"):
    file_open(path=string, mode=int) -> int
    file_close(handle=int) -> int
    file_read(handle=int, bytes=[u8], limit=int) -> int
    file_write(handle=int, bytes=[u8], start=int, end=int) -> int
    file_create(path=string) -> int
    file_delete(path=string) -> int
    path_information(path=string, what=int) -> int
    path_move(path=string, target=string, replace=bool) -> int
    directory_create(path=string) -> int
    directory_remove(path=string) -> int
    directory_delete_tree(path=string) -> int
    directory_list(path=string) -> null(string)

# The reasons behind the negative results of the services.
_Reason:
    missing = -1
    exists = -2
    refused = -3
    not_empty = -4
    invalid_name = -5
    unavailable = -8
    no_space = -9
    too_many_files = -10
    no_program = -11

    text(code=int) -> string:
        match code:
            case _Reason.missing:
                return "not found"
            case _Reason.exists:
                return "already exists"
            case _Reason.refused:
                return "access denied or in use"
            case _Reason.not_empty:
                return "directory not empty"
            case _Reason.invalid_name:
                return "invalid name"
            case _Reason.unavailable:
                return "not available on this platform"
            case _Reason.no_space:
                return "no space left"
            case _Reason.too_many_files:
                return "too many open files"
            case _:
                return "input or output error"

Files:
    read_text(path=string) -> outcome(string):
        bytes = [u8]
        code = _FileSteps.read_into(path, bytes)
        if code < 0:
            return failure(f"cannot read {path}: {_FileSteps.reason(path, code)}")
        if text := bytes.decode():
            return success(text)
        return failure(f"cannot read {path}: the text is not UTF-8")

    read_bytes(path=string) -> outcome([u8]):
        bytes = [u8]
        code = _FileSteps.read_into(path, bytes)
        if code < 0:
            return failure(f"cannot read {path}: {_FileSteps.reason(path, code)}")
        return success(bytes)

    write_text(path=string, text=string) -> outcome(int):
        return _FileSteps.write_all(path, text.bytes(), 1)

    write_bytes(path=string, bytes=[u8]) -> outcome(int):
        return _FileSteps.write_all(path, bytes, 1)

    append_text(path=string, text=string) -> outcome(int):
        return _FileSteps.write_all(path, text.bytes(), 2)

    create_new(path=string) -> outcome(bool):
        return _FileSteps.creation(path, Services.file_create(path))

    is_file(path=string) -> bool:
        return Services.path_information(path, 0) == 1

    is_directory(path=string) -> bool:
        return _FileSteps.is_directory(path)

    size(path=string) -> outcome(int):
        return _FileSteps.information(path, 1)

    changed(path=string) -> outcome(int):
        return _FileSteps.information(path, 2)

    list(path=string) -> outcome([string]):
        if text := Services.directory_list(path):
            names = text.split("\0")
            names.pop()
            names.sort()
            return success(names)
        if self.is_file(path):
            return failure(f"cannot list {path}: not a directory")
        code = Services.file_open(path, 0)  # says why the directory could not be read
        if code >= 0:
            Services.file_close(code)
        return failure(f"cannot list {path}: {_Reason.text(code)}")

    create_directory(path=string) -> outcome(bool):
        return _FileSteps.creation(path, Services.directory_create(path))

    # Not every system refuses to delete a directory as a file, so that comes second.
    delete(path=string) -> outcome(bool):
        name = _FileSteps.own_name(path)
        code = Services.directory_remove(name)
        if code == _Reason.missing:
            code = Services.file_delete(name)
        return _FileSteps.deletion(path, code)

    delete_tree(path=string) -> outcome(bool):
        return _FileSteps.deletion(path, Services.directory_delete_tree(_FileSteps.own_name(path)))

    move(path=string, target=string, replace=false) -> outcome(bool):
        is_directory = self.is_directory(path)
        name = _FileSteps.without_end(path) if is_directory else path
        place = _FileSteps.without_end(target) if is_directory else target
        code = Services.path_move(name, place, replace)
        if code < 0 and _FileSteps.are_unlike(name, place, code):
            code = _Reason.exists
        if code < 0:
            return failure(f"cannot move {path} to {target}: {_Reason.text(code)}")
        return success(true)

# What the functions of Files have in common.
_FileSteps:
    # The systems do not agree on why a directory cannot be read or written like a file.
    reason(path=string, code=int) -> string:
        return "a directory" if self.is_directory(path) else _Reason.text(code)

    is_directory(path=string) -> bool:
        return Services.path_information(path, 0) == 2

    # Files that the system makes up may claim to be empty, and give what they hold to the first call only.
    read_into(path=string, bytes=[u8]) -> int:
        handle = Services.file_open(path, 0)
        if handle < 0:
            return handle
        expected = max(Services.path_information(path, 1), 0)
        size = 1
        while size > 0:
            rest = expected - length(bytes) + 1  # one more, to see the end
            size = Services.file_read(handle, bytes, rest if expected > 0 and rest > 0 else 65536)
        Services.file_close(handle)
        return size

    # A file counts as written only when the system has also closed it without complaint.
    write_all(path=string, bytes=[u8], mode=0) -> outcome(int):
        handle = Services.file_open(path, mode)
        if handle < 0:
            return failure(f"cannot write {path}: {self.reason(path, handle)}")
        written = Services.file_write(handle, bytes, 0, length(bytes))
        closed = Services.file_close(handle)
        if written < 0 or closed < 0:
            return failure(f"cannot write {path}: {_Reason.text(min(written, closed))}")
        return success(written)

    creation(path=string, code=int) -> outcome(bool):
        if code == _Reason.exists:
            return success(false)
        if code < 0:
            return failure(f"cannot create {path}: {_Reason.text(code)}")
        return success(true)

    information(path=string, what=int) -> outcome(int):
        result = Services.path_information(path, what)
        if result < 0:
            return failure(f"cannot look up {path}: {_Reason.text(result)}")
        return success(result)

    # Deleting and moving concern what a path names, and never what a link there leads to.
    own_name(path=string) -> string:
        return self.without_end(path) if self.is_directory(path) else path

    # "link/" and "link/." are the directory behind the link, "link" is the link. A root, "." and ".." name
    # no entry.
    without_end(path=string) -> string:
        letters = _Separators.plain(path).characters()
        root_size = _Separators.root_size(path)
        end = length(letters)
        while end > root_size and self.adds_nothing(letters, end - 1):
            end -= 1
        name = Paths.name(path.slice(root_size, end))
        return "" if name in ["", ".", ".."] else path.slice(0, end)

    # A separator, or a full stop behind one.
    adds_nothing(letters=[char], place=0) -> bool:
        if letters[place] == char("/"):
            return true
        return letters[place] == char(".") and place > 0 and letters[place - 1] == char("/")

    deletion(path=string, code=int) -> outcome(bool):
        if code == _Reason.missing:
            return success(false)
        if code < 0:
            return failure(f"cannot delete {path}: {_Reason.text(code)}")
        return success(true)

    # Nothing but a directory can take the place of a directory. The systems have many names for that.
    are_unlike(path=string, target=string, code=int) -> bool:
        if Services.path_information(path, 0) < 0 or Services.path_information(target, 0) < 0:
            return false
        return code == _Reason.missing or self.is_directory(path) != self.is_directory(target)
