enum Color:
    red
    green
    blue

Main:
    init(args=[string]):
        match 1.5:  # error: match takes whole numbers, char and string, not float
            case 1.5:
                pass
        match args.get(0):  # error: match takes whole numbers, char and string, not null(string) # note: the value may be null; 'if name := value:' gives it a name when it is not
            case _:
                pass
        match length(args):
            case 1:
                pass
            case _:
                pass
            case 2:  # warning: no value reaches this case, 'case _' takes them all
                pass
            case 3:
                pass
        color = Color.red
        match color:  # warning: not every member of Color has a case
            case Color.red:
                pass
            case Color.blue:
                pass
        match color:
            case Color.red, Color.green, Color.blue:
                pass
        match color:
            case Color.red:
                pass
            case 1:
                pass
