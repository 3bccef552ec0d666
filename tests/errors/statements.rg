# Statements as other languages write them, and slips.

Main:
    init(args=[string]):
        print "hello"  # error: found string behind 'print'; a call needs parentheses: print(...)
        if x = 5:  # error: '=' assigns a value; write '==' to compare
            pass
        if x == 5  # error: expected ':', but found end of line
            pass
        if x == 5: print(x)  # error: a new line must follow the ':'; the block stands below it, indented by 4 spaces
        if x == 5:
        print(x)  # error: expected a block here, 4 spaces deeper; write 'pass' when there is nothing to do
        if x == 5:
            pass
        else if x == 6:  # error: write 'elif' for 'else if'
            pass
        else:
            pass
        while true {  # error: a block begins with ':', not with '{', and stands on indented lines
            pass
        }
        for i = 0; i < 10; i += 1:  # error: a loop over numbers is written 'for i in range(first, end):'  # error: a ';' is not needed: every statement stands on a line of its own
            pass
        for i, in range(10):  # error: expected the name of a second variable, but found 'in'
            pass
        for self in x:  # error: the keyword 'self' cannot be the name of a variable behind 'for'
            pass
        x++  # error: there is no '++'; write '+= 1'
        x--  # error: there is no '--'; write '-= 1'
        let x = 5  # error: leave out 'let': the first assignment 'x = ...' declares a variable
        x := 5  # error: ':=' belongs in 'if' and 'while' only; write '='
        a = b = 5  # error: one statement assigns once; write the second '=' on a line of its own
        a, b  # error: values between commas are the targets of an assignment here; an '=' must follow them
        x += 1, 2  # error: found ',' where the statement should end with its line
        if a.b := 5:  # error: only a new name can stand before ':='
            pass
        pause now  # error: nothing may follow 'pause' on its line
        return return  # error: the keyword 'return' cannot name a variable
        try:  # error: unknown word 'try': there are no exceptions; a function that can fail returns an outcome(T)
            pass
        switch x:  # error: unknown word 'switch': write 'match' with 'case' lines
            pass
        elif x:  # error: this 'elif' follows no 'if'; both must be indented alike
            pass
        else:
            pass
        case 1:  # error: a 'case' must stand below a 'match', indented by 4 spaces
            pass
            pass
                pass
        match x  # error: expected ':', but found end of line
            case 1:
                pass
        match x:
            1:  # error: expected 'case', but found whole number
                pass
            case 1 2:  # error: expected ':', but found whole number
                pass
            case 3: pass  # error: a new line must follow the ':'; the block stands below it, indented by 4 spaces
            case 4:
                )  # error: this ')' closes nothing: there is no open '('
        match x:
        pass  # error: the 'case' lines of a 'match' must be indented by 4 spaces
        emit a.b()  # error: 'emit' needs the name of an event of this record and its arguments: emit name(...)
        on a.b:  # error: 'on' needs an object, its event and the parameters: on object.event(...):
            pass
        off a  # error: 'off' needs an object and its event: off object.event
        start = 1
        pass pass  # error: found 'pass' where the statement should end with its line
        when x:
            y =  # error: expected an expression, but found end of line
        elif:  # error: expected an expression, but found ':'
            pass
        else:
            pass
        x = 1
