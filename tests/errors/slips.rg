# Slips of the pen, with one message for each.

enum Empty:

Tools:  # error: expected the members of the enumeration, at least one, each on a line indented by 4 spaces
    first() -> int:
        x = 1
      y = 2  # error: an indentation of 6 spaces fits no block above; use 4 or 8
        return x

    second() -> int:
        return 2

Main:
    init(args=[string]):
        count = 1
        count =+ 1  # error: there is no '=+'; write '+=' to add to the variable
        print("a,b".split('"'))  # error: a character is written char("a"), and a string "text"
        if a := "1".to_int() and b := "2".to_int():  # error: ':=' takes the whole condition; put a second 'if' inside
            print(a + b)
        if (first := args.get(0)):  # error: ':=' takes no parentheses: if name := value:
            print(first)
        from files import Files  # error: imports stand at the beginning of the file
        print(args[1..])  # error: brackets hold one position; text.slice(start, end) gives a part of a string, a loop over range(start, end) the elements of a list
        print(args[1:])  # error: brackets hold one position; text.slice(start, end) gives a part of a string, a loop over range(start, end) the elements of a list
