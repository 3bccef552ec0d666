# Short lists that are turned over: the most turns that any order of ten cards takes.

Main:
    init(args=[string]):
        size = 10
        order = [int]
        cards = [int]
        counts = [int]
        for i in range(size):
            order.push(i)
            cards.push(0)
            counts.push(0)
        most = 0
        sum = 0
        number = 0
        left = size
        while true:
            while left != 1:
                counts[left - 1] = left
                left -= 1
            for i in range(size):
                cards[i] = order[i]
            turns = self.count_turns(cards)
            most = max(most, turns)
            sum += turns if number % 2 == 0 else -turns
            while true:
                if left == size:
                    print(sum, most)
                    return
                first = order[0]
                for i in range(left):
                    order[i] = order[i + 1]
                order[left] = first
                counts[left] -= 1
                if counts[left] > 0:
                    break
                left += 1
            number += 1

    count_turns(cards=[int]) -> int:
        turns = 0
        first = cards[0]
        while first != 0:
            low = 0
            high = first
            while low < high:
                card = cards[low]
                cards[low] = cards[high]
                cards[high] = card
                low += 1
                high -= 1
            turns += 1
            first = cards[0]
        return turns
