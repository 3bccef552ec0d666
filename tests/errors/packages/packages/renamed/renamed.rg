package other "1"  # error: the package calls itself 'other', but stands in the directory renamed/
