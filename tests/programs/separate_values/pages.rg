# Records that functions hand on and give back, while the places that they came from change.

Page:
    public lines = [0; 40]
    public title = ""
    public notes = [int]
    init(title=string):
        self.title = title
        for i in range(40):
            self.lines[i] = i
    weight() -> int:
        return self.lines[3] + length(self.notes) + length(self.title)
    # The same page may be both of them.
    joined(other=Page) -> Page:
        result = self
        result.lines[3] += other.lines[3] + other.weight()
        result.title += other.title
        result.notes.push(self.lines[3])
        return result
    take(other=Page):
        self.lines[3] += 100
        self.title += "<"
        self.lines[4] = other.lines[3] + other.weight()
        self.title += other.title
    to_text() -> string:
        return f"{self.title} {self.lines[3]} {self.lines[4]} {self.notes}"

Shelf:
    weight(page=Page, round=int) -> int:
        copy = page
        for _ in range(round):
            copy = copy.joined(page)
        return copy.weight()

Book:
    first = Page("first")
    pages = [Page("a"), Page("b"), Page("c")]
    turned = 0

    # Changes everything that a page may have come from.
    turn():
        self.turned += 1
        self.first.lines[3] += 1000
        self.first.title = f"turned {self.turned}"
        self.first.notes.push(self.turned)
        self.pages[1].lines[3] += 1000
        self.pages[1].notes.clear()
        for i in range(20):
            self.pages.push(Page(f"{i}"))
        self.pages[0] = self.pages[1]
        while length(self.pages) > 3:
            self.pages.remove_at(3)

    read(page=Page, depth=int) -> string:
        self.turn()
        if depth == 0:
            return page.to_text()
        return f"{self.read(page, depth - 1)} / {page.title} {page.lines[3]}"

    # Gives the pages on in turn.
    exchange(left=Page, right=Page, depth=int) -> string:
        if depth == 0:
            self.turn()
            return f"{left}, {right}"
        text = self.exchange(right, left, depth - 1)
        return f"{text}; {left.lines[3]} {right.lines[3]}"

    same(page=Page) -> Page:
        self.turn()
        return page

    # The caller may still hold what stood where the result goes.
    next(page=Page, depth=int) -> Page:
        result = Page(f"{depth}")
        self.turn()
        if depth > 0:
            result = self.next(result, depth - 1)
        result.lines[3] += page.lines[3]
        result.lines[4] += self.first.lines[3]
        result.title += page.title
        return result

    waited(page=Page) -> int:
        for _ in range(3):
            pause
            self.turn()
        return page.weight() + page.lines[39]

    show():
        page = Page("own")
        print(self.read(page, 2))
        print(self.read(self.first, 2))
        print(self.read(self.pages[1], 2))
        print(self.exchange(page, self.first, 3))
        print(self.exchange(self.pages[0], self.pages[1], 2))
        print(self.exchange(page, page, 1))
        self.first = self.same(self.first)
        self.pages[1] = self.same(self.pages[2])
        page = self.same(page)
        print(self.first, self.pages, page)
        page = self.next(page, 2)
        self.first = self.next(self.first, 1)
        self.pages[2] = self.next(self.pages[1], 0)
        print(page, self.first, self.pages)
        page = page.joined(page)
        self.first = self.first.joined(self.first)
        page.take(page)
        self.first.take(self.first)
        self.pages[0].take(self.pages[0])
        print(page, self.first, self.pages)
        before = page
        for i in range(3):
            page = self.next(page, i).joined(before)
            before.lines[3] -= i
        print(page, before)
        print(self.waited(page), self.waited(self.first), parallel Shelf.weight(page, 2))
