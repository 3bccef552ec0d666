foreign A:  # error: expected '(', but found ':'
    pass
foreign B("b", text="ascii"):  # error: the option 'text' is "utf8" or "utf16"
    pass
foreign C("c", size="1"):  # error: this block has no option named 'size'
    pass
foreign D("d", optional=1):  # error: the option 'optional' is 'true' or 'false'
    pass
foreign E("e", prefix=true):  # error: the value of the option 'prefix' must be a string, but found 'true'
    pass
foreign F("f",):  # error: expected the name of an option, but found ')'
    pass

foreign G("g", case="camel", convention="system", thread_safe=true):
    f():  # error: a function of a foreign block has no body; leave out the ':'
        pass
    f() = 5  # error: behind the '=' stands the function's name in the library as a string, or slot(number)
    f() = slot(4096)  # error: 'slot' needs a number from 0 to 4095
    f() = slot(4095)
    handle H(text)  # error: only 'number' can stand between the parentheses of a handle
    callback I = f  # error: a callback is bound to a function of an interface: Interface.function
    J:
        a = int
        f() -> int  # error: a struct of a foreign block has fields only, no functions
    def f()  # error: leave out 'def': a function begins with its name, as in 'f(...):'
    5  # error: expected a function, a struct, an 'enum', a 'handle' or a 'callback', but found whole number

public K(5):  # error: a string must stand first between the parentheses of a 'public' block
    pass
public L("l", optional=true):  # error: the value of the option 'optional' must be a string, but found 'true'
    pass
public M("m"):
    f()  # error: expected ':', but found end of line
