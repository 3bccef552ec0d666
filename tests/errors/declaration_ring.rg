# Records may stand in any order, but not name each other in a ring.

Main:
    init(args=[string]):
        First().run()

First:  # error: 'First' and 'Third' depend on each other
    run():
        Second().run()

Second:
    run():
        Third().run()

Third:
    run():
        First().run()
