from document import Document

extend Document:  # error: 'Document' does not list the module 'unlisted'
    hide():
        pass
