Letters:
    first(text=string) -> string:
        return text.slice(0, 1)

    count(text=string):
        return length(text)
