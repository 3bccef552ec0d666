# Maps with keys and values of every class, and the order in which they are walked.

from walks import Walks

Cell:
    public x = 0
    public name = ""
    init(x=int, name=string):
        self.x = x
        self.name = name

Word:
    text = ""
    init(text=string):
        self.text = text
    equals(other=Word) -> bool:
        return self.text.lower() == other.text.lower()

Nothing:
    is_key() -> bool:
        return true

Guest:
    name = ""
    init(name=string):
        self.name = name
    destroy():
        print(self.name, "leaves")

Team:
    public name = ""
    public size = 0
    public leader = &Guest("nobody")
    init(name=string, leader=&Guest):
        self.name = name
        self.leader = leader

Move:
    public state = 0
    public sign = i8(0)
    public letter = char("a")
    public last = false
    public steps = (u8(0), 0)

Maps:
    # Between the numbers of these keys lies memory that belongs to none of them.
    several_numbers():
        moves = [(int, char): int]
        for state in range(-3, 40):
            for letter in "ab✓":
                moves[(state, letter)] = length(moves)
        shorts = [(i32(-1), i32(2)): "x", (i32(0), i32(-1)): "y"]
        shorts[(i32(0), i32(-1))] = "z"
        print(moves[(39, char("✓"))], (40, char("a")) in moves, moves.remove((-1, char("b"))), length(moves), shorts)
        made = [Move: int]
        old = [Move()]
        for i in range(60):
            move = Move()
            move.state = i % 5
            move.sign = i8(i % 2 - 1)
            move.letter = char(97 + i % 3)
            move.last = i % 2 == 0
            move.steps = (u8(255), i % 2)
            old.push(move)
            key = old[i + 1]
            made[key] = made.get(key).or_default(0) + 1
            old[i / 2].state += 1
        other = made.copy()
        print(length(made), made[old[60]], other == made, made.remove(old[60]), other == made, other.keys()[29] in made)
        triples = [(i32(1), i32(2), char("x")): 1]
        triples[(i32(1), i32(2), char("x"))] += 1
        print(triples, (i32(1), i32(2), char("y")) in triples)

    words():
        squares = [int: int]
        for i in range(20):
            squares[i * i] = i
        squares[4] = 200
        squares[9] += 1
        squares[1000] = 0
        print(squares[4], squares[9], length(squares), 16 in squares, 17 in squares)
        print(squares.get(25), squares.get(26), squares.remove(0), squares.remove(0), length(squares))
        large = [u64(1): 2.5]
        large[0xffffffffffffffff] = 0.5
        print(large, [true: char("a")], [char("k"): i8(1)], [i16(3): "x"])

    texts():
        ages = ["Ann": 31, "Bob": 27]
        ages["Cid"] = 40
        ages["Bob"] += 1
        print(ages, ages["Ann"], ages.keys(), ages.values(), "Bob" in ages, "Dan" not in ages)
        ages.remove("Ann")
        ages["Ann"] = 5
        for name in ages:
            print(name, ages[name])
        for name, age in ages.entries():
            if age < 30:
                ages.remove(name)
        print(ages, ages == ["Cid": 40], [string: int], ages.copy() is ages)
        lists = [string: [int]]
        lists["a"] = [1]
        lists["a"].push(2)
        print(lists, lists.get("b").or_default([int]))
        ages.clear()
        print(length(ages), length([1: 2, 3: 4]))

    records():
        cells = [Cell(1, "a"): "first", Cell(1, "b"): "second"]
        cells[Cell(1, "a")] += "!"
        print(length(cells), cells[Cell(1, "a")], Cell(2, "a") in cells)
        pairs = [(1, "x"): 1.5, (2, "y"): 2.5]
        print(pairs[(2, "y")], pairs, (1, "y") in pairs)
        points = [(1, -2): "a", (-2, 1): "b"]
        points.remove((1, -2))
        points[(1, 1)] = "c"
        none = [Nothing(): 1]
        none[Nothing()] += 1
        print(points, (1, -2) in points, points[(-2, 1)], none[Nothing()])
        # Keys are found by the record's own `equals`, too.
        words = [Word("Red"): 1]
        words[Word("RED")] += 5
        print(length(words), words[Word("red")], Word("blue") in words)

    # A loop visits what was there when it began and still is.
    changing():
        stock = ["apple": 1, "pear": 2, "plum": 3, "fig": 4, "kiwi": 5, "lime": 6]
        for name in stock:
            if not name.starts_with("old "):
                count = stock[name]
                stock.remove(name)
                stock[f"old {name}"] = count
        print(stock)
        numbers = [1: 1, 2: 2, 3: 3, 4: 4]
        for key in numbers:
            print(key)
            if key == 1:
                numbers.clear()
                for i in range(10, 14):
                    numbers[i] = i

    # Those that are first leave, now and then one in the middle, and at times all of them.
    queue():
        waiting = [int: int]
        sum = 0
        for i in range(3000):
            waiting[i] = i
            if i % 3 != 0:
                for number in waiting:
                    sum += number
                    waiting.remove(number)
                    break
            waiting.remove(i - 7)
            if i % 900 == 899:
                waiting.clear()
            keys = [int]
            for number in waiting:
                keys.push(number)
            if keys != waiting.keys() or length(keys) != length(waiting):
                print("wrong with", i, keys, waiting)
        print(sum, length(waiting), waiting)

    # The same changes in a map and in a list that keeps the order of its keys.
    short_keys():
        places = [i16: u8]
        order = [i16]
        seed = 1
        for _ in range(4000):
            seed = (seed * 1103515245 + 12345) % 2147483648
            key = i16(seed / 65536 % 90 - 45)
            if key in places:
                places[key] += u8(1)
                if places[key] % 4 == 0:
                    places.remove(key)
                    for i in range(length(order)):
                        if order[i] == key:
                            order.remove_at(i)
                            break
            else:
                places[key] = u8(seed / 65536 % 3)
                order.push(key)
            if (key in places) != (key in order) or places.keys() != order:
                print("wrong with", key, places, order)
        print(length(places))

    # The list that belongs at the key comes from code that has changed the map.
    next_list(lists=[i16: [int]], key=i16(0), number=0) -> [int]:
        if number % 3 == 0:
            lists[key] = [-1]
        elif number % 3 == 1:
            lists.remove(key)
        else:
            lists[i16(number)] = [number]
        return [number, int(key)]

    changed_by_values():
        lists = [i16: [int]]
        sum = 0
        for i in range(2000):
            key = i16(i * 7 % 60 - 30)
            if key not in lists:
                lists[key] = self.next_list(lists, key, i)
            elif i % 4 < 3:
                lists[key] = [i]
            else:
                lists.remove(key)
            sum += length(lists) * i
            if i % 500 == 499:
                print(sum, lists.get(-30), lists.get(0), lists.get(29))

    note(age=int, ages=[int: int]):
        ages[age] = -age

    # The map lacks the key at first. What comes between may bring it, or change the key or the map.
    missing():
        ages = [3: 30]
        others = [int: int]
        same = ages
        words = [string: int]
        for i in range(8):
            key = i % 5
            if key not in ages:
                if i % 2 == 0:
                    same[i / 2] = -i
                ages[key] = i
            if key + 2 in others:
                others.remove(key)
            else:
                Maps.note(i, others)
                others[key + 2] = i
            if _ := others.get(key):
                key += 1
            else:
                key = 2
                others[key] = 100 * i
            others[key] = others.get(key).or_default(0) + 1
            if 7 not in same:
                for j in range(3):
                    same[7] = j
            if key not in others or key not in ages:
                others[key] = 5
                ages[key] = 6
            word = f"{key}"
            if word not in words:
                word += "x"
                words[word] = i
            if i == 5:
                ages = others
                if 7 not in ages:
                    ages = same
                    ages[7] = 8
        print(ages, others, same, words)

    # Zero is a key like the others, and what stands at it ends with the map.
    zero():
        guests = [int: &Guest]
        for i in range(3):
            guests[i] = &Guest(f"guest {i}")
        guests.remove(1)
        same = guests.copy()
        guests.remove(0)
        guests[0] = &Guest("another")
        print(guests.keys(), same.keys(), 0 in guests, [false: 1, true: 2])
        guests.clear()
        print(length(guests), 0 in guests, length(same))

    # Records come out as copies, change, and go back or elsewhere.
    put_back():
        teams = [1: Team("red", &Guest("Ann")), 2: Team("blue", &Guest("Bob"))]
        team = teams[1]
        team.size += 2
        teams[1] = team
        teams[2] = team
        teams[3] = team
        if second := teams.get(2):
            if third := teams.get(3):
                second.size += 1
                third.size += 10
                second.leader = &Guest("Cid")
                teams[3] = second
                teams[2] = third
                teams[2] = second
        for number, other in teams.entries():
            print(number, other.name, other.size)
        names = [string: Team]
        names["a"] = team
        names["b"] = team
        team.leader = &Guest("Dan")
        names["a"] = team
        teams.clear()
        print("cleared", length(names))

    # The record that goes back has the references that are in the map, unless something came between.
    only_number(cells=[int: Cell], key=0) -> string:
        cell = cells[key]
        cell.x += 1
        cells[key] = cell
        return cell.name
    other_key(cells=[int: Cell], key=0) -> string:
        cell = cells[key]
        cell.x += 1
        key += 1
        cells[key] = cell
        return cell.name
    removed(cells=[int: Cell], key=0) -> string:
        cell = cells[key]
        cells.remove(key)
        cell.x += length(f"text {key}")
        cells[key] = cell
        return cell.name
    renamed(cells=[int: Cell], key=0) -> string:
        cell = cells[key]
        cells[key].name = f"new {key}"
        cell.x += length(f"text {key}")
        cells[key] = cell
        return cell.name
    other_map(cells=[int: Cell], key=0) -> string:
        cell = cells[key]
        cells = [key: Cell(0, f"other {key}")]
        cell.x += length(f"text {key}")
        cells[key] = cell
        return cell.name
    exchanged(cells=[int: Cell], key=0) -> string:
        if cell := cells.get(key):
            if next := cells.get(key + 1):
                next.x += cell.x
                cells[key] = next
                cell.x = length(f"{next.name} {key}")
                cells[key + 1] = cell
                return cell.name + next.name
        return ""
    give_back():
        cells = [int: Cell]
        for i in range(9):
            cells[i] = Cell(i, f"cell {i}")
        names = ""
        for _ in range(3):
            names += self.only_number(cells, 0) + self.other_key(cells, 1) + self.removed(cells, 3)
            names += self.renamed(cells, 4) + self.other_map(cells, 5) + self.exchanged(cells, 6)
        print(names)
        for key, cell in cells.entries():
            print(key, cell.x, cell.name)

    # What is removed and comes back at once stands last, and a loop does not visit it again.
    make_last():
        numbers = [0: 10, 1: 11, 2: 12, 3: 13]
        for key, value in numbers.entries():
            print(key, value)
            numbers.remove(key)
            numbers[key] = value + 1
            if key == 1:
                numbers.remove(2)
        key = 0
        numbers.remove(key)
        key += 1
        numbers[key] = 5
        last = key
        key = 3
        numbers.remove(key)
        numbers[last] = key
        numbers.remove(key)
        numbers[key] = length(numbers)
        print(numbers, 0 in numbers)
        ages = ["Ann": "one", "a name that is long": "two", "Cid": "three"]
        others = ages.copy()
        for name in ["a name that is long", "Ann", "Dan"]:
            age = ages.get(name).or_default("none")
            ages.remove(name)
            ages[name] = age + "!"
            others.remove(name)
            ages[name] += "?"
        print(ages, others)
        guests = [1: &Guest("first"), 2: &Guest("second")]
        guests.remove(1)
        guests[1] = guests[2]
        print(guests.keys())
        # The one used longest ago is first.
        used = [int: Cell]
        times = [string: int]
        seed = 1
        sum = 0
        for i in range(5000):
            seed = (seed * 1103515245 + 12345) % 2147483648
            number = seed / 65536 % 40
            name = f"number {number % 9}"
            times.remove(name)
            times[name] = i
            if cell := used.get(number):
                used.remove(number)
                used[number] = cell
                sum += cell.x
            else:
                if length(used) == 25:
                    for oldest in used:
                        used.remove(oldest)
                        break
                used[number] = Cell(i, f"{number}")
        print(sum, used.keys(), times)

    # One search is enough, unless the map changes in between.
    repeated_searches(words=[string]) -> string:
        counts = [string: int]
        result = ""
        for word in words:
            if word in counts:
                counts[word] += 1
                result += f"{counts[word]}"
            else:
                counts[word] = 1
            if word in counts and counts[word] == 3:
                counts.remove(word)
                result += "!" if word in counts else "."
        return result

    # An entry stays where it is while its list grows, but not when others come or it leaves.
    grouped() -> int:
        groups = [int: [int]]
        sum = 0
        for i in range(60):
            key = i * 7 % 20
            if key not in groups:
                groups[key] = [int]
            groups[key].push(i)
            if i % 9 == 0:
                groups[i + 100] = [i]
            groups[key].push(i * i)
            if i % 11 == 0:
                groups.remove(key)
            if key in groups:
                sum += length(groups[key]) * groups[key][0] + groups[key][length(groups[key]) - 1]
        return sum + length(groups)

    counts(text=string) -> [char: int]:
        result = [char: int]
        for letter in text:
            result[letter] = result.get(letter).or_default(0) + 1
        return result

    # A new entry may make all others move.
    moving():
        counts = [0: 1]
        cells = [0: Cell(1, "first")]
        rows = [0: [1]]
        sum = 0
        for i in range(1, 70):
            sum += counts[0] + cells[0].x + rows[0][0] + length(rows[0]) + length(counts)
            counts[i] = sum % 7
            counts[0] += 1
            cells[i] = cells[0]
            cells[0].x += 1
            rows[i] = rows[0]
            rows[0][0] += 1
            rows[0].push(i)
            sum += counts[0] + cells[0].x + rows[0][0] + length(rows[0]) + length(counts)
        print(sum, counts[0], cells[0].x, cells[69].x, rows[0][0], length(rows[0]), length(rows[69]))

    # On both sides of 0, with steps that leave out the lower or the upper half of the key.
    multiples() -> int:
        found = 0
        for step in [1, 10, -987, 1024, 832040, 0x100000000, 0x100000000000000]:
            places = [int: int]
            spots = [(int, int): int]
            for i in range(-90, 90):
                places[i * step] = i
                spots[(i % 9, i / 9 * step)] = i
            for i in range(-90, 90, 3):
                if places.remove(i * step) and spots.remove((i % 9, i / 9 * step)):
                    found += 1
            for i in range(-120, 120):
                found += places.get(i * step).or_default(1000) + spots.get((i % 9, i / 9 * step)).or_default(7)
        return found

Main:
    init(args=[string]):
        Maps.words()
        Maps.several_numbers()
        Maps.texts()
        Maps.records()
        Maps.changing()
        Maps.queue()
        Maps.short_keys()
        Maps.changed_by_values()
        Maps.zero()
        Maps.put_back()
        Maps.give_back()
        Maps.make_last()
        Maps.moving()
        Maps.missing()
        Walks().run()
        print(Maps.repeated_searches("to be or not to be to or to to".split(" ")), Maps.grouped())
        print(Maps.counts("hello"), Maps.multiples())
        many = [string: int]
        for i in range(5000):
            many[f"key {i}"] = i
        for i in range(0, 5000, 2):
            many.remove(f"key {i}")
        sum = 0
        for key, value in many.entries():
            sum += value * length(key)
        print(length(many), sum, many["key 4999"])
