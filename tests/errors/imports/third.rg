import first  # error: importing 'first' closes a ring of modules that import each other
