Words:
    join(words=[string]) -> string:
        line = ""
        for word in words:
            line += word + " "
        return line.trim()
