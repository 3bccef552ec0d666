# The text of paths, without a look at the disk. Parts are separated by "/"; on Windows "\" is read
# as well.

when comptime.is_windows:
    Separators:
        is_separator(letter=char) -> bool:
            return letter == char("/") or letter == char("\\")

        # "/" at the start, or a drive letter with a separator behind it.
        root_size(path=string) -> int:
            if length(path) > 0 and self.is_separator(path[0]):
                return 1
            if length(path) > 2 and path[1] == char(":") and self.is_separator(path[2]):
                return 3
            return 0
else:
    Separators:
        is_separator(letter=char) -> bool:
            return letter == char("/")

        root_size(path=string) -> int:
            return 1 if path.starts_with("/") else 0

Paths:
    join(directory=string, name=string) -> string:
        if directory == "" or self.is_absolute(name):
            return name
        if Separators.is_separator(directory[length(directory) - 1]):
            return directory + name
        return f"{directory}/{name}"

    parent(path=string) -> string:
        end = self.last_separator(path)
        root = Separators.root_size(path)
        if end < root:
            return path.slice(0, root)
        return path.slice(0, end)

    name(path=string) -> string:
        return path.slice(self.last_separator(path) + 1, length(path))

    # The position of the last separator, or -1.
    last_separator(path=string) -> int:
        last = -1
        position = 0
        for letter in path:
            if Separators.is_separator(letter):
                last = position
            position += 1
        return last

    stem(path=string) -> string:
        name = self.name(path)
        return name.slice(0, length(name) - length(self.suffix(path)))

    # A name that only begins with a full stop has no suffix, and neither has "..".
    suffix(path=string) -> string:
        name = self.name(path)
        if name == "..":
            return ""
        start = 0
        position = 0
        for letter in name:
            if letter == char("."):
                start = position
            position += 1
        return name.slice(start, length(name)) if start > 0 else ""

    is_absolute(path=string) -> bool:
        return Separators.root_size(path) > 0

    normalise(path=string) -> string:
        root = path.slice(0, Separators.root_size(path))
        parts = [string]
        for part in self.parts(path.slice(length(root), length(path))):
            if part == "..":
                if length(parts) > 0 and parts[length(parts) - 1] != "..":
                    parts.pop()
                elif root == "":
                    parts.push(part)
            elif part != "." and part != "":
                parts.push(part)
        text = "/".join(parts)
        return "." if root == "" and text == "" else root + text

    parts(path=string) -> [string]:
        parts = [string]
        part = ""
        for letter in path:
            if Separators.is_separator(letter):
                parts.push(part)
                part = ""
            else:
                part += to_text(letter)
        parts.push(part)
        return parts
