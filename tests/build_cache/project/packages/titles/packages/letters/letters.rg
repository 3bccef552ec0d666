from counters import Counter

Letters:
    first(text=string) -> string:
        return text.slice(0, 1)

    count(text=string):
        return length(text)

    ends(texts=[string]) -> string:
        return Counter.ends([length(texts[0]), length(texts[1]), length(texts[2])])
