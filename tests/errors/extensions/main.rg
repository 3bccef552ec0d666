# Records that are spread over several files, and do not fit together.

from document import Document, Style
import unlisted

extend Main:  # error: 'Main' is declared in this module and cannot be extended here
    pass

extend Nobody:  # error: there is no record 'Nobody' to extend
    pass

extend string:  # error: there is no record 'string' to extend  # note: only records can be extended; write a record whose functions take a string
    pass

extend Style:  # error: 'Style' cannot be extended: only records can
    pass

Main:
    init(args=[string]):
        pass
