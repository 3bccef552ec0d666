# One failure for each argument from 1 on, in the order of the lines that say what is reported.

from random import Random

Item:
    value = 0

Thing:
    public name = ""
    destroy():
        print("never printed")

Work:
    count(items=[int]) -> int:
        return length(items)

    fail_later(words=[string]) -> string:
        return words[5]  # failure: index 5 is out of range, length 2

Lists:
    run(number=int, zero=int):
        items = [4, 5]
        empty = [string]
        array = [1, 2, 3; 3]
        match number:
            case 1:
                print(items[2 + zero])  # failure: index 2 is out of range, length 2
            case 2:
                items[zero - 1] = 3  # failure: index -1 is out of range, length 2
            case 3:
                print(array[zero + 3])  # failure: index 3 is out of range, length 3
            case 4:
                items.insert(3, 1)  # failure: index 3 is out of range, length 2
            case 5:
                items.remove_at(2)  # failure: index 2 is out of range, length 2
            case 6:
                print(empty.pop())  # failure: the list is empty
            case 7:
                print(max(empty))  # failure: the list is empty

Texts:
    run(number=int, zero=int):
        text = "é✓"
        match number:
            case 8:
                print(text[2 + zero])  # failure: index 2 is out of range, length 2
            case 9:
                text.insert(-1, "x")  # failure: index -1 is out of range, length 2
            case 10:
                text.truncate(3)  # failure: index 3 is out of range, length 2
            case 11:
                print(text.split(""))  # failure: the separator is empty
            case 12:
                print(char(text))  # failure: the text is not one character
            case 13:
                print(char(0xd800 + zero))  # failure: 55296 is not a character

Others:
    run(number=int, zero=int):
        ages = ["Ann": 31]
        items = pool(Item)
        match number:
            case 14:
                print(ages["Bob"])  # failure: the key "Bob" is not in the map
            case 15:
                print([1: 2][zero])  # failure: the key 0 is not in the map
            case 16:
                print(5 / zero)  # failure: division by zero
            case 17:
                print(5 // zero)  # failure: division by zero
            case 18:
                print(5 % zero)  # failure: division by zero
            case 19:
                print(zero ** -1)  # failure: division by zero
            case 20:
                for i in range(0, 5, zero):  # failure: the step must not be 0
                    print(i)
            case 21:
                items.discard(&Item())  # failure: the object is not in this pool
            case 22:
                fail("given up: ü")  # failure: given up: ü
            case 23:
                print(ages.get("Bob").or_fail("who?"))  # failure: who?

Session:
    begin():
        start:
            sleep(600.0)

Waits:
    run(number=int, zero=int):
        numbers = channel(int)
        match number:
            case 24:
                numbers.send(1)  # failure: every task is waiting
            case 25:
                print(parallel [Work.count(part) for part in [1, 2].chunks(zero)])  # failure: the chunk size must be at least 1
            case 26:
                print(parallel [Work.count(part) for part in [1, 2].groups([[0], [1, 0]])])  # failure: index 0 of the groups is out of range or used twice
            case 27:
                print(length(channel(int, (1 << 50) + zero)))  # failure: out of memory
            case 28:
                print(Random(1).below(zero))  # failure: the limit of a random number must be at least 1
            case 29:
                if zero == 0:
                    session = &Session()
                    session.begin()
                    pause
                print(numbers.receive())  # failure: every task is waiting
            case 30:
                print([1: 2].keys()[1 + zero])  # failure: index 1 is out of range, length 1
            case 31:
                items = [4, 5]
                item = items.remove_at(zero)
                items.insert(2, item)  # failure: index 2 is out of range, length 1

Depths:
    fill(n=int) -> int:
        many = [n; 7500]
        many[n % 7500] = 0
        return many[n % 50]

    descend(n=int) -> int:
        few = [n; 1000]
        few[n % 1000] = self.fill(n)  # failure: stack overflow
        return self.descend(n + 1) + few[n % 50]

    sink(n=int) -> int:
        few = [n; 1000]
        few[n % 1000] = self.fill(n)  # failure: stack overflow
        return self.sink(n + 1) + few[n % 50]

    sink_as_task(n=int, done=channel(int)):
        done.send(self.sink(n))

Main:
    init(args=[string]):
        number = args[0].to_int().or_default(0)
        things = [&Thing()]
        print("case", number, length(things))
        if number == 0:
            print(Work.fail_later(["a", "b"]))
        zero = length(args) - 1
        Lists.run(number, zero)
        Texts.run(number, zero)
        Others.run(number, zero)
        Waits.run(number, zero)
        if number == 32:
            print(Depths.descend(zero))
        if number == 33:
            done = channel(int)
            start Depths.sink_as_task(zero, done)
            print(done.receive())
        if number == 34:
            words = ["a"]
            last = length(words) + zero
            words[last] = words[last] + to_text(1 / zero)  # failure: index 1 is out of range, length 1
