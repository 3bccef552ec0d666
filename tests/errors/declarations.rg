# Declarations as other languages write them, and slips.

import late as 5  # error: expected a new name behind 'as', but found whole number
class Foo:  # error: a record is written Foo: without 'class'
    pass
Foo  # error: a ':' must follow the name of a record: 'Foo:'
    pass
Foo {  # error: a ':' must follow the name of a record: 'Foo:'
    pass
}
Foo(
) extends Bar:  # error: expected ':', but found name 'extends'
    pass
struct Foo:  # error: leave out 'struct': a record begins with its name, 'Foo:'
    pass
def main():  # error: leave out 'def': a function begins with its name, as in 'main(...):'
    pass
main():  # error: 'main(...)' cannot stand alone: functions and statements belong in a record, such as 'Main:'
    pass
x = 5  # error: 'x = ...' cannot stand alone: values belong in a record, such as 'Main:'
if x:  # error: expected a declaration, but found 'if'; statements belong in the functions of a record
    pass
extend Foo  # error: expected ':', but found end of line  # error: 'Foo' is declared in this module and cannot be extended here
    pass
package a "1"  # error: the 'package' line must be the first line of its file
requires a "1"  # error: a 'requires' line must stand directly below the 'package' line
enum Color: red, green  # error: a new line must follow the ':'; the body stands below it, indented by 4 spaces
enum Color:
    red,  # error: each member of an enumeration stands on a line of its own
    green =  # error: expected an expression, but found end of line
    5  # error: expected the name of a member, but found whole number
interface Shape:
    area() -> float:  # error: the functions of an interface have no body; leave out the ':'
        return 0.0
    side = 1  # error: an interface has functions only, no fields
    pass
    event f()
import late  # error: imports must stand before all declarations  # error: there is no module named 'late'

Members:
    def f():  # error: leave out 'def': a function begins with its name, as in 'f(...):'
        pass
    f(a):  # error: the parameter 'a' needs a type or a default: 'a=int' or 'a=0'
        pass
    init(args):  # error: the parameter 'args' needs a type or a default: 'args=[string]'
        pass
    f(string a):  # error: write 'a=string' for 'string a'
        pass
    f(a: string):  # error: write 'a=string' for 'a: string'
        pass
    f(self, a=string):  # error: leave out 'self': every function of a record has it anyway
        pass
    f(a=string)  # error: a ':' is missing before the body of the function
        pass
    f()  # error: the function 'Members.f' has no body
    a: int  # error: write 'a = int' for 'a: int'
    int a = 0  # error: leave out 'int': a field begins with its name, 'a'
    a  # error: the field 'a' needs a type or a default: 'a = int' or 'a = 0'
    public f():  # error: 'public' marks fields only, as in 'public count = 0'; functions can be called from everywhere
        pass
    event f() -> int  # error: an event has no result; leave out the '->'
    event g():  # error: an event has no body; those who listen to it write 'on object.event(...):'
        pass
    event h(a=int)
    b = 0,  # error: found ',' where the statement should end with its line
    print("x")  # error: expected the name of a parameter, but found string; calls belong in the body of a function
    if a:  # error: expected a field 'name = value' or a function 'name():', but found 'if'
        pass
    else:
        pass
    init(a=int,):
        pass
    c = 1
  d = 1  # error: an indentation of 2 spaces fits no block above; use 0 or 4
    e = 1
        f = 1  # error: expected a field 'name = value' or a function 'name():', but found indentation
    g() -> :  # error: expected an expression, but found ':'
        pass
