# Expressions as other languages write them, and slips.

Main:
    init(args=[string]):
        x = +1  # error: there is no '+' before a single value; leave it out
        x = 1 +  # error: expected an expression, but found end of line
        x = a && b  # error: write 'and' for '&&'
        x = a || b  # error: write 'or' for '||'
        x = !a  # error: '!' has no meaning alone; write 'not'
        x = 1 < a < 5  # error: comparisons cannot be chained; join two of them with 'and'
        x = a if b  # error: a value with 'if' needs an 'else' too: a if condition else b
        x = a ? 1 : 2  # error: '?' has no meaning here; a choice is written 'a if condition else b'
        x = 'hello world'  # error: a string stands between double quotes: "text"
        x = {"a": 1}  # error: '{' begins no value; a map is written [key: value]
        x = [1 2 3]  # error: expected ',' or ']', but found whole number
        x = [a: 1, b]  # error: expected ':', but found ']'
        x = [0; 3, 4]  # error: expected ']', but found ','
        x = ()  # error: an expression is missing between '(' and ')'
        x = (a b)  # error: expected ')', but found name 'b'
        f(1 2)  # error: expected ',' or ')', but found whole number
        f(a=1, 2)  # error: arguments without a name must stand before those with a name (name=value)
        f(a.b=1)  # error: expected ',' or ')', but found '='
        x = a.1  # error: an element is read by its number in brackets: value[0]
        x = a."b"  # error: expected the name of a member behind the '.', but found string
        x = pause  # error: 'pause' is a statement of its own and has no value; write it on a line of its own
        x = a..b  # error: found '..' where the statement should end with its line
        x = a[1, 2]  # error: brackets hold one position; a list in a list is read by [1][2]
        x = f"{a b}{}{a +}{"  # error: found name 'b' where the expression should end with '}'  # error: an expression is missing between '{' and '}'  # error: expected an expression, but found '}'  # error: the '{' is not closed in this line; write '{{' for the brace itself
        x = f"a}b"  # error: this '}' closes nothing; write '}}' for the brace itself
        x = parallel [a for in b]  # error: expected the name of a variable behind 'for', but found 'in'
        x = a + not b  # error: expected an expression, but found 'not'
        x = a[]  # error: expected an expression, but found ']'
        f(,)  # error: expected an expression, but found ','
        f())  # error: this ')' closes nothing: there is no open '('
        f(]  # error: this ']' does not fit the open '(' of line 35  # error: this '(' is never closed
        x = a -> b
        x = return
