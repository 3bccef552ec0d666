# What is often written by people who come from elsewhere, and what they are told.

import time
from time import Date

enum Color:
    red
    green

Node:
    public name = "a"

    less_than(other=Node) -> bool:
        return self.name < other.name

Tools:
    same(node=&Node) -> null(&Node):
        copy = *node
        return copy  # error: the returned value must be null(&Node), not Node # note: '&' in front of the value makes a reference to it

    make(x=int) -> outcome(Node):
        return success(Node()) if x == 1 else failure("no")

    place(items=[string], names=[string], thing=string):  # error: the required parameter 'thing' stands behind an optional one # note: 'items' may be left out: [string] is empty then
        print(items, names, thing)

Door:
    destroy():
        pass
    to_text() -> string:
        return "door"

foreign C("libc.so.6"):
    Pair:
        a = i32

Work:
    lines = [string]
    names() -> outcome([string]):
        return failure("no")
    count(start=int, end=int) -> int:
        self.lines = []  # error: an empty list needs the type of its elements # note: write the type in the brackets: [string]
        return end - start

enum Flag:
    high = 1 << 31  # error: the value of 'high' must be a constant whole number # note: it must fit into i32, also while it is worked out
    low = 2 ** 3  # error: the value of 'low' must be a constant whole number # note: '**' is worked out when the program runs

Main:
    clean(text=string) -> string:
        return text.replace("a", "b")  # error: this call returns nothing # note: 'replace' changes the value itself; call it on a line of its own

    init(args=[string]):
        self.library(Date(0), shared(3), args)
        ages = ["Ann": 31]
        list = [1, 2]
        print(ages.entries())  # error: [string: int] has no function 'entries' # note: it stands only behind 'in': 'for key, value in map.entries():'
        print(list.indexed())  # error: [int] has no function 'indexed' # note: it stands only behind 'in': 'for position, element in list.indexed():'
        print(list.chunks(2))  # error: [int] has no function 'chunks' # note: it stands only in parallel loops: [x.work(part) for part in list.chunks(10)]
        nodes = [&Node()]
        nodes.sort()  # error: &Node has no order to sort by # note: references cannot be sorted; sort a list of records that hold them, with a function 'less_than(other) -> bool'
        print(Tools.make(1).name)  # error: outcome(Node) has no field 'name' # note: an outcome may be a failure; 'if name := outcome.value():' gives its value a name when it is not
        print([1: &Door()], (1, Node()))  # error: [int: &Door] has no text # note: only a call shows an object of this kind: object.to_text() # error: (int, Node) has no text # note: a record has the text that its function 'to_text() -> string' returns
        word = "abc"
        print(word.contains("a"))  # error: string has no function 'contains' # note: write 'in': "part" in text, value in list, key in map
        print(word.toUpper())  # error: string has no function 'toUpper' # note: write upper(...)
        print(list.slice(0, 1))  # error: [int] has no function 'slice' # note: a loop over range(start, end) goes over a part of a list
        print(list.index_of(1), word.index_of("a"))  # error: [int] has no function 'index_of' # note: 'for position, element in list.indexed():' looks for an element # error: string has no function 'index_of' # note: write find(...)
        print(args.trim())  # error: [string] has no function 'trim' # note: its functions are push, pop, insert, remove_at, get, clear, sort, reverse, copy
        print(long(4))  # error: undeclared name 'long' # note: the type is 'int'; i32 i16 i8 and u64 u32 u16 u8 have other ranges
        print(Files.read_text("x"))  # error: undeclared name 'Files' # note: write 'from files import Files' at the beginning of the file
        print(open("x"))  # error: undeclared name 'open' # note: 'from files import Files' gives Files.read_text(path) and Files.write_text(path, text)
        print(char("a") + char("b"))  # error: the operator '+' does not take char and char # note: only strings are joined by '+'; to_text(character) makes one
        print("-" * 20)  # error: the operator '*' does not take string and int # note: 'from texts import Texts' gives Texts.repeat(text, count)
        print(word, end="")  # error: the arguments of print have no names # note: Console.write(text) writes without a new line: from console import Console
        print(list.last(), ages.last())  # error: [int] has no function 'last' # note: write value[length(value) - 1] # error: [string: int] has no function 'last' # note: its functions are get, remove, keys, values, clear, copy
        list.set(0, 1)  # error: [int] has no function 'set' # note: write list[position] = value or map[key] = value
        list += 3  # error: '+=' does not take [int] # note: push(...) adds an element to a list
        print(round(1.234, 2))  # error: round takes 1 argument, not 2 # note: Texts.fixed(value, 2) of the module texts gives decimals
        pair = (1, "a")
        pair.swap()  # error: (int, string) has no function 'swap' # note: an element of a tuple is read by its position: pair[0]
        number = null(int)
        print(number + 1, number * 2)  # error: the operator '+' does not take null(int) and int
        print(number - 1)
        match list[0]:
            case Color.red:  # error: the pattern must be int, not i32 # note: patterns do not convert; write 'match i32(...):'
                print(1)
            case Color.green:
                print(2)
        match pair:  # error: match takes whole numbers, char and string, not (int, string)
            case (1, "a"):
                print(3)
        for value in list:
            print(value)
        print(values)  # error: undeclared name 'values'

    library(date=Date, counter=shared(int), words=[string]):
        date.year = 1  # error: only functions of Date may write the field 'year' # note: Date belongs to the library; make a new one
        pair = C.Pair(1)
        pair.a = 2  # error: only functions of Pair may write the field 'a' # note: mark the field: public a
        doors = [Door, Door]  # error: 'Door' is a type, not a value # note: '&Door(...)' makes an object of it # error: 'Door' is a type, not a value # note: '&Door(...)' makes an object of it
        print(doors, time.Clock.now())  # error: the functions of Clock cannot be called through the name of its module # note: write: from time import Clock
        print(Calendar(2020))  # error: undeclared name 'Calendar'
        words.remove("a")  # error: [string] has no function 'remove' # note: remove_at(position) takes an element out by its position; 'in' and a loop find it
        print(words[0].rfind("/"), words.count("a"))  # error: string has no function 'rfind' # note: find(...) gives the first place; a loop that goes down finds the last # error: [string] has no function 'count' # note: length(value) counts all; a loop counts those that you look for
        print(["#"] * length(words))  # error: the operator '*' does not take [string] and int # note: [0; 10] is an array of 10 zeros; a loop with push(...) makes a list of any length
        word = "a"
        word = word.replace("a", "b")  # error: this call returns nothing # note: 'replace' changes the value itself; call it on a line of its own
        for x in words.sort():  # error: this call returns nothing # note: 'sort' changes the value itself; call it on a line of its own
            print(x)
        word.replace("a", "b").replace("c", "d")  # error: this call returns nothing
        word = word.append("b") if word == "a" else "c"  # error: this call returns nothing
        if text := word.clear():  # error: this call returns nothing
            print(text)
        print(parallel [Work.count(start, min(10, 95 - start)) for start in range(0, 95, 10)])  # error: an argument of a parallel loop must be simple, without a call # note: the called function can work it out
        if text := word.to_int().or_fail("no"):  # error: ':=' needs a value that may be missing, not int
            print(text)
        for name in Work.names():  # error: 'for' cannot go over outcome([string]) # note: an outcome may be a failure; 'if name := outcome.value():' gives its value a name when it is not
            print(name)
        if names := Work.names():  # error: ':=' needs a value that may be missing, not outcome([string]) # note: write value() behind it, which gives null after a failure
            print(names)
        print(counter + 1)  # error: the operator '+' does not take shared(int) and int # note: '*' in front of a shared value gives a copy of it
        print("%.2f" % 1.5)  # error: the operator '%' does not take string and float # note: 'from texts import Texts' gives Texts.fixed(value, 2), with decimals
