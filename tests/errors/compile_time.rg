# Mistakes in compile-time code.

import comptime  # error: 'comptime' cannot be the name of an imported module

when comptime.is_linx:  # error: there is no property 'comptime.is_linx'
    A:
        pass
when comptime.platform == "lunix":  # error: 'lunix' is never the value of comptime.platform
    B:
        pass
when 5:  # error: the condition must be true or false
    C:
        pass
when comptime.platform:  # error: this 'when' has no case for comptime.platform 'windows', 'macos', 'android', 'web'
    case "linux":
        D:
            pass
when comptime.optimize  # error: expected ':', but found end of line
    E:
        pass

Main:
    init(args=[string]):
        when comptime.pointer_bits == "64":  # error: the two sides of this comparison have different types
            print(1)
        comptime = 1  # error: 'comptime' cannot be used by itself
        print(comptime)  # error: 'comptime' cannot be used by itself
        print(comptime.value("x"))  # error: comptime.value takes a name and a default value
        print(comptime.value("x", y))  # error: the default value must be a number, a string, true or false
        print(comptime.read_text("missing.txt"))  # error: comptime.read_text: 'missing.txt' cannot be read (looked for missing.txt)
        print(comptime.nothing())  # error: there is no function 'comptime.nothing'
        comptime.error("stop")  # error: comptime.error can only stand in the body of a 'when'
        when comptime.is_linux:
            comptime.error("stop")  # error: stop
        x = 1 + 2
        when x == 3:  # error: this expression cannot be evaluated at compile time
            print(2)
        print(comptime.platform.upper())  # error: there is no function 'comptime.platform.upper'
