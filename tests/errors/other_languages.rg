# What people write who know another language.

include files  # error: unknown word 'include': write 'import'
import tools/files  # error: write '.' for '/' in the name of a module
import "files"  # error: the name of a module is written without quotes
foreign C("libc.so.6"):
    int abs(int x)  # error: write 'abs(...) -> i32' for 'int abs(...)'
    struct Size:  # error: leave out 'struct': it begins with its name, 'Size:'
        width = i32
    free(data=void*)  # error: '*' makes no type of a pointer; one that C fills is out(T), one that only C understands a 'handle'
    puts(const char *text)  # error: write 'text=string' for 'const char *text', and 'values=[i32]' for 'int *values'
    sum(int count, double *values)  # error: write 'count=i32' for 'int count'
    fill(int *values)  # error: write 'text=string' for 'const char *text', and 'values=[i32]' for 'int *values'
    getenv(name=const char *)  # error: write 'text=string' for 'const char *text', and 'values=[i32]' for 'int *values'
    printf(format=string, ...)  # error: '...' stands for no parameters; C functions with a variable list of arguments cannot be called
    strlen(text=string): uword  # error: write '-> uword' for ': uword'
Cat: Animal  # error: the interfaces of a record stand in parentheses: 'Cat(Animal):'
    x = 0
Dog extends Animal:  # error: the interfaces of a record stand in parentheses: 'Dog(Animal):'
    x = 0
Stack<T>:  # error: a record has no types as parameters
    x = 0
interface Queue[T]:  # error: an interface has no types as parameters
    size() -> int
Stack[T]:  # error: a record has no types as parameters
    x = 0
Main:
    def init(self):  # error: leave out 'def': a function begins with its name, as in 'init(...):'
        pass
    case = 1  # error: the keyword 'case' cannot name a field
    int count  # error: write 'count = int' for 'int count'
    k(x int):  # error: write 'x=int' for 'x int'
        pass
    l() -> void:  # error: leave out '-> void': a function without a result has none
        pass
    m() -> int, int:  # error: several results are one tuple, in parentheses: '-> (int, string)'
        pass
    n(a=list<int>):  # error: types stand in brackets: [int] is a list, [string: int] a map
        pass
    o(a=int?):  # error: '?' has no meaning here; a value that may be missing is written null(int)
        pass
    next() -> int?:  # error: '?' has no meaning here; a value that may be missing is written null(int)
        print(self.save()?)  # error: '?' has no meaning here; write 'if not result.succeeded():' and 'return failure(result.error())' below it
    names: list[string] = []  # error: types stand in brackets: [int] is a list, [string: int] a map
    ratio: float = 0  # error: leave out ': float': the default gives the field its type; a float is written 1.0
    private float share = 0  # error: leave out 'private float': a field begins with its name, 'share'; a float is written 1.0
    public items: [int]  # error: write '=' for the ':' behind 'items'
    p(a: float = 1):  # error: leave out ': float': the default gives the parameter its type; a float is written 1.0
        pass
    q(a: string[]):  # error: a list is written with its type in brackets: 'a=[string]'
        pass
    average(a: list[int]):  # error: types stand in brackets: [int] is a list, [string: int] a map
        pass
    r(a: list):  # error: write '=' for the ':' behind 'a'; a list is written [int], with the type of its elements
        pass
    s(a=dict[string, int]):  # error: unknown word 'dict': a map is written [string: int], with the types of its parts
        pass
    t(*args):  # error: the number of parameters is fixed; a list holds any number of values: 'values=[string]', called as f([a, b])
        pass
    sum(string[] values):  # error: write 'values=[string]' for 'string[] values'
        pass
    first<T>(value=T):  # error: a function has no types as parameters
        pass
    u() throws Error:  # error: unknown word 'throws': there are no exceptions; a function that can fail returns an outcome(T)
        pass
    v() => int:  # error: write '->' for '=>'
        pass
    w() -> int { return 1 }  # error: a block begins with ':', not with '{', and stands on indented lines
    @property  # error: there are no decorators; leave the line out
    f(from=int):  # error: the keyword 'from' cannot be the name of a parameter
        pass
    g(): int:  # error: write '-> int:' for ': int:'
        pass
    h():
        // a comment  # error: a comment begins with '#', not with '//'
        x = 1 // a comment  # error: found name 'comment' where the statement should end with its line; a comment begins with '#'
        /* a comment */  # error: a comment begins with '#' and ends with its line
        x = 1 /* a comment */  # error: found name 'comment' where the statement should end with its line; a comment begins with '#'
        x = 1 /* comment */  # error: a comment begins with '#' and ends with its line
        y = args.map(a => a)  # error: '=>' has no meaning here: functions stand in records and begin with their name
        while line = self.next():  # error: '=' assigns a value; write '==' to compare, or ':=' to name what may be null
            pass
        import files  # error: imports stand at the beginning of the file
        def inner(a):  # error: a function cannot stand inside another one; write it beside it
            pass
        class Inner:  # error: a record cannot stand inside a function; write it at the beginning of a line
            pass
        Inner:  # error: a record cannot stand inside a function; write it at the beginning of a line
            pass
        enum Kind:  # error: 'enum' begins a declaration, which stands outside of records
            pass
        x: int = 1  # error: leave out ': int': the first assignment 'x = ...' declares a variable
        match = 1  # error: the keyword 'match' cannot name a variable
        x = new Point(1, 2)  # error: unknown word 'new': leave it out; the name of a record makes an object, as in Point(1, 2)
        x = lambda a: a  # error: unknown word 'lambda': functions stand in records and begin with their name, as in 'area() -> float:'
        x = (a) => a  # error: '=>' has no meaning here: functions stand in records and begin with their name
        If true:  # error: unknown word 'If': did you mean 'if'?
            pass
        whlie true:  # error: unknown word 'whlie': did you mean 'while'?
            pass
        while true then:  # error: unknown word 'then': leave it out
            pass
        if x <> 1:  # error: write '!=' for '<>'
            pass
        if x === 1:  # error: write '==' for '==='
            pass
        if x => 1:  # error: write '>=' for '=>'
            pass
        for (i = 0):  # error: a loop is written 'for name in values:', without parentheses
            pass
        for i in 0..10:  # error: '..' stands in 'case' lines only; a loop goes over range(first, end)
            pass
        x = [i for i in y]  # error: fill a list in a loop with push(...); a 'for' stands in brackets only behind 'parallel'
        x = y[1:2]  # error: brackets hold one position; text.slice(start, end) gives a part of a string, a loop over range(start, end) the elements of a list
        x = {}  # error: '{' begins no value; an empty map is written with its types, [string: int]
        x = [:]  # error: an empty map needs the types of its keys and values: [string: int]
        x = 5.  # error: a digit must follow the '.' of a number, as in 5.0
        x = f(a: 1)  # error: the value of a named argument follows a '=': name=value
        x = f"{a:.2f}"  # error: between '{' and '}' stands an expression only, no format; Texts.fixed(value, 2) of the module texts gives decimals, Texts.right(text, 8) a column
        x = 1 +  # error: expected an expression, but found end of line; an expression goes on in the next line inside '(' and ')' only
            2
        x = 1
            + 2  # error: this line is indented, but no block begins here; an expression goes on in the next line inside '(' and ')' only
        match x:
            default:  # error: the branch for all other values is written 'case _:'
                pass
        print("a  # error: this string is not closed in its line; one over several lines needs triple quotes
        do:  # error: unknown word 'do': write 'while true:', and 'break' where it ends
            pass
        while true
        try:  # error: unknown word 'try': there are no exceptions; a function that can fail returns an outcome(T)
            pass
        except:
            pass
        int a[10]  # error: leave out 'int': the first assignment 'a = ...' declares a variable
        x = await f()  # error: unknown word 'await': leave it out; a call waits for its result by itself
        x = f(() => 1)  # error: '=>' has no meaning here: functions stand in records and begin with their name
        x = ["a" = 1]  # error: a ':' stands between a key and its value: [key: value]
        x = 1,000  # error: a number holds no ','; write '_' between its thousands: 1_000
        x = 5 − 3  # error: unknown word '−': write a plain '-'
        ...  # error: '...' has no meaning here; a block that does nothing holds 'pass'
        x = y!  # error: '!' has no meaning here; or_fail("text") takes a value that may be null
        x = "several  # error: this string is not closed in its line; one over several lines needs triple quotes
        lines"
        inner(a=1):  # error: a function cannot stand inside another one; write it beside it
            pass
        match x:
            case 1 or 2:  # error: the values of one 'case' stand between commas: case 1, 2:
                pass
        x = f(f"{a", 1)  # error: the '{' is not closed in this line; write '{{' for the brace itself
        print(“a” b)  # error: unknown word '“a”': a string stands between plain double quotes: "text"
        x = 1 2  # error: this line is indented with no-break spaces; write plain ones, which look the same  # error: found whole number where the statement should end with its line
        let mut x = 1  # error: leave out 'let mut': the first assignment 'x = ...' declares a variable
        double x = 1  # error: leave out 'double': the first assignment 'x = ...' declares a variable; a float is written 1.0
        x: float = 1  # error: leave out ': float': the first assignment 'x = ...' declares a variable; a float is written 1.0
        for name, count, share in y:  # error: a loop takes 2 names at most; write 'for row in rows:', and below it 'name, count, ... = row'
            pass
        for i, (a, b) in y:  # error: no '(' stands here; write 'for i, row in rows:', and below it 'a, b = row'
            pass
        x = parallel [f(a) for a, b, c in y]  # error: a loop takes 2 names at most; write 'for row in rows', and in the function 'a, b, ... = row'
        for each a in y:  # error: leave out 'each': a loop is written 'for name in values:'
            pass
        until x == 1:  # error: unknown word 'until': write 'while not ...:'
            pass
        unless x == 1:  # error: unknown word 'unless': write 'if not ...:'
            pass
        go self.run()  # error: unknown word 'go': write 'start'
        x = (int) y  # error: a value is converted by a call: int(value)
        x = y instanceof Main  # error: unknown word 'instanceof': 'if name := value as Name:' runs when the value of an interface is a Name
        x = r"a\\d"  # error: only an 'f' can stand before a string; a '\' inside is written '\\'
        x = if y then 1 else 2  # error: a choice is written 'a if condition else b'
        x = (y) -> y + 1  # error: '->' stands only before the result of a function, which belongs in a record
        ++x  # error: there is no '++'; write '+= 1'
        emit self.done()  # error: 'emit' needs the name of an event of this record and its arguments: emit name(...)
        x = 1
	x = 1 3  # error: this line is indented with a tab; indent with 4 spaces for each level  # error: found whole number where the statement should end with its line
	x = 1 4  # error: found whole number where the statement should end with its line
