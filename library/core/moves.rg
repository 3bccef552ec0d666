when not comptime.is_web and not comptime.virtual_machine

extend RuntimeServices:
    # What goes to another volume is copied beside the target, then takes its place, and only then is
    # deleted.
    path_move(path=string, target=string, replace=bool) -> int:
        if not self.is_path(path) or not self.is_path(target):
            return Reason.invalid_name
        result = self.rename_path(path, target, replace)
        if result != Reason.other_volume:
            return result
        if not replace and self.has_entry(path) and self.has_entry(target):
            return Reason.exists
        copy = f"{self.folder_of(target)}{Runtime.monotonic_time()}.tmp"  # the target's own name may be a long one
        result = self.copy_tree(path, copy)
        if result == 0:
            result = self.rename_path(copy, target, replace)
        if result != 0:
            self.delete_tree(copy)
            return result
        return self.delete_tree(path)

    # With the separator at its end, or "".
    folder_of(path=string) -> string:
        separators = "/\\:" if comptime.is_windows else "/"
        end = length(path)
        while end > 0 and not (path[end - 1] in separators):
            end -= 1
        return path.slice(0, end)
