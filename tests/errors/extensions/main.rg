from document import Document

Main:
    init(args=[string]):
        document = Document()
        print(document.title, document.pages, document.count())
        print(document.render())
