Assets:
    welcome() -> string:
        return comptime.read_text("welcome.txt").trim()

    pages() -> string:
        names = ""
        for name, text in comptime.embed_directory("pages", "*.txt"):
            names += f"{name}={text.trim()} "
        return names.trim()
