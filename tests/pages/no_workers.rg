# The rules of the page forbid workers, so the program does its parallel work alone.
# shows: 144 [1, 4, 9, 16]
# shows: 15 17
# shows: exit code 0

foreign Page("host", module="document.head.insertAdjacentHTML('beforeend', `<meta http-equiv='Content-Security-Policy' content=\"worker-src 'none'\">`)"):
    title(text=string) = "document.title = text"

Work:
    square(n=int) -> int:
        return n * n

Tally:
    count = 0
    init(start=int):
        self.count = start
    add(by=int) -> int:
        self.count += by
        return self.count

Main:
    init(args=[string]):
        Page.title("alone")
        numbers = [1, 2, 3, 4]
        print(parallel Work.square(12), parallel [Work.square(n) for n in numbers])
        tally = parallel Tally(10)
        print(tally.add(5), tally.add(2))
