from document import Document

extend Document:
    pages = 3
    render() -> string:
        return self.title
    count() -> int:
        return self.pages
