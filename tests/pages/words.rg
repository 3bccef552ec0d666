# Parameters whose names mean something else in the script of the page.
# shows: a-b c|d 3 7 e
# shows: exit code 0

foreign Page("host"):
    join(class=string, new=string, class_=string) -> string = "[class__, new_].join('-') + ' ' + class_"
    size(memory=[u8], read_text=string) -> int = "memory.length + read_text.length"
    last(memory=[int; 3]) -> int = "const all = memory; return Number(all[2])"
    escape(escape=string) -> string

Main:
    init(args=[string]):
        numbers = [int; 3]
        numbers[2] = 7
        print(Page.join("a", "b", "c|d"), Page.size([u8(1), u8(2)], "x"), Page.last(numbers), Page.escape("e"))
