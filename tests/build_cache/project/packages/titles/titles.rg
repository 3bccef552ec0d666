from letters import Letters

Texts:
    title(text=string) -> string:
        return Letters.first(text).upper() + text.slice(1, length(text))

    pair(text=string):
        return (text, Letters.count(text))
