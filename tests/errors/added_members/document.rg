from style import Style

Document in layout:
    title = ""
    render(style=Style) -> string
