Document in layout:
    title = ""
    render() -> string
