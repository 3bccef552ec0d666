from document import Document

extend Document:
    title = ""
    render(size=int) -> string:  # error: this header of 'render' differs from the one in the record
        return self.title
    print(copies=1):
        pass
    open()  # error: the function 'open' of 'Document' needs a body here
    event closed()  # error: an event must stand in the record itself, not in an extension
