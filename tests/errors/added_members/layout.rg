from document import Document
from style import Style

Page:
    document = Document()  # error: the field Page.document cannot have this type: Page would hold itself through Document

extend Document:
    pages = 3
    parts = [Page]
    copies = [Document]  # error: the field Document.copies cannot have this type: Document would hold itself
    original = @Document
    render(style=Style) -> string:
        return self.title + style.end
    count() -> int:
        return self.pages
