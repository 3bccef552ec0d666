Finder:
    mixed(flag=bool):
        if flag:
            return 1
        return "a"  # error: this returns string, an earlier return gives int

    partly(flag=bool):  # error: the function 'partly' returns a value in some places and none in others
        if flag:
            return
        return 1

    nothing():  # error: the function 'nothing' returns only null; write its result type
        return null

    broken():  # error: the function 'broken' returns only failures; write its result type
        return failure("a")

    joined(flag=bool):
        if flag:
            return 1
        return null

    open(flag=bool) -> int:  # error: the function 'open' can end without returning int
        if flag:
            return 1

    endless() -> int:
        while true:
            pass

    handed(path=string) -> outcome(int):
        text = self.read(path)
        return text  # error: the returned value must be outcome(int), not outcome(string) # note: failure(outcome.error()) hands a failure on

    missing() -> outcome(int):
        return null  # error: the returned value must be outcome(int), not null # note: an outcome is made with success(value) or failure("text")

    read(path=string) -> outcome(string):
        return success(path)

    pair() -> [0; 2]:
        return [1, 2]  # error: the returned value must be [int; 2], not [int] # note: an array names its length: [a, b; 2]

    left() -> int:  # error: the function 'left' can end without returning int
        while true:
            break

    ending() -> int:
        fail("never")

    chosen(code=int) -> int:
        match code:
            case 1:
                return 1
            case _:
                return 2

    partial(code=int) -> int:  # error: the function 'partial' can end without returning int
        match code:
            case 1:
                return 1

    again(code=int):
        if code > 0:
            return self.again(code - 1)  # error: the result of Finder.again is not known yet
        return 0

    walk(code=int):
        if code > 0:
            self.walk(code - 1)

Main:
    init(args=[string]):
        _spare = 1
        spare = 2  # error: the local 'spare' is never used
        finder = Finder()
        if value := finder.joined(true):
            print(value + 1)
        print(args)
