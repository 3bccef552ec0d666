# A tab can stand for 8 blanks in an editor.

Main:
    init(args=[string]):
	x = 1  # error: this line is indented with a tab; indent with 4 spaces for each level
	print(x)
