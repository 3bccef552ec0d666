from letters import Letters

Texts:
    title(text=string) -> string:
        return Letters.first(text).upper() + text.slice(1, length(text))

    pair(text=string):
        return (text, Letters.count(text))

    # Nothing calls this at first, nor what it calls.
    ends(texts=[string]) -> string:
        return Letters.ends(texts)
