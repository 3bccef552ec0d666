# The text of paths, without a look at the disk. Parts are separated by "/"; on Windows "\" is read
# as well.

when comptime.is_windows:
    _Separators:
        # The path with "/" for every separator.
        plain(path=string) -> string:
            plain = path
            plain.replace("\\", "/")
            return plain

        # A separator at the start, or a drive letter with one behind it. Two separators begin the names of
        # a computer and of what it shares.
        root_size(path=string) -> int:
            plain = self.plain(path)
            if plain.starts_with("//") and not plain.starts_with("///"):
                parts = plain.split("/")
                share = length(parts[3]) + 1 if length(parts) > 3 else 0
                return min(3 + length(parts[2]) + share, length(plain))
            if plain.starts_with("/"):
                return 1
            return 3 if plain.slice(1, 3) == ":/" else 0

        # The drive of "C:notes.txt", which lies in the current directory there.
        drive(path=string) -> string:
            return path.slice(0, 2) if path.slice(1, 2) == ":" and self.root_size(path) == 0 else ""

        # What the path has, so that a text does not mix them.
        of(path=string) -> string:
            return "\\" if "\\" in path and not ("/" in path) else "/"
else:
    _Separators:
        plain(path=string) -> string:
            return path

        root_size(path=string) -> int:
            return 1 if path.starts_with("/") else 0

        drive(_path=string) -> string:
            return ""

        of(path=string) -> string:
            return "/"

Paths:
    join(directory=string, name=string) -> string:
        if directory == "" or self.is_absolute(name):
            return name
        return directory + name if _Separators.plain(directory).ends_with("/") else directory + _Separators.of(directory) + name

    parent(path=string) -> string:
        return path.slice(0, max(_Places.last_separator(path), _Separators.root_size(path)))

    name(path=string) -> string:
        return path.slice(_Places.last_separator(path) + 1, length(path))

    stem(path=string) -> string:
        name = self.name(path)
        return name.slice(0, length(name) - length(self.suffix(path)))

    # A name that only begins with a full stop has no suffix, and neither has "..".
    suffix(path=string) -> string:
        name = self.name(path)
        start = _Places.last_place(name, char("."))
        return name.slice(start, length(name)) if start > 0 and name != ".." else ""

    is_absolute(path=string) -> bool:
        return _Separators.root_size(path) > 0

    # One text for all that name the same place, with "/" everywhere.
    normalise(path=string) -> string:
        plain = _Separators.plain(path)
        root = plain.slice(0, _Separators.root_size(path))
        drive = _Separators.drive(path)
        parts = [string]
        for part in plain.slice(length(root + drive), length(plain)).split("/"):
            if part == "..":
                if length(parts) > 0 and parts[length(parts) - 1] != "..":
                    parts.pop()
                elif root == "":
                    parts.push(part)
            elif part != "." and part != "":
                parts.push(part)
        text = root + drive + "/".join(parts)
        # What a computer shares is the same without a separator behind it; a drive is not.
        if text == root and root.starts_with("//") and root.ends_with("/") and not root.ends_with(":/"):
            text = text.slice(0, length(text) - 1)
        return "." if text == "" else text

# The positions of last letters, or -1.
_Places:
    last_separator(path=string) -> int:
        return self.last_place(_Separators.plain(path), char("/"))

    last_place(text=string, wanted=char) -> int:
        place = length(text) - 1
        while place >= 0 and text[place] != wanted:
            place -= 1
        return place
