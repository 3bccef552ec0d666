from document import Document
from style import Style

Main:
    init(args=[string]):
        document = Document()
        print(document.title, document.pages, document.count())  # error: the field 'pages' of Document is added by the module layout, which is not imported here # error: the function 'count' of Document is added by the module layout, which is not imported here
        print(document.render(Style()))
