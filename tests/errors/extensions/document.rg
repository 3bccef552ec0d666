enum Style:
    plain

Document in layout, layout, document, idle:  # error: 'Document' lists the module 'layout' twice  # error: 'Document' stands in this module already; leave 'document' out  # error: 'Document' lists the module 'idle', which does not extend 'Document'
    render(width=int) -> string
    print(copies=1)
    save()  # error: the function 'Document.save' has no body

Sheet in missing:  # error: 'Sheet' lists the module 'missing', which is missing
    turn()
