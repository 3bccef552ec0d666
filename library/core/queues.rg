# Queues whose items lead to the next one. A word leads to the first item, and the word behind it to the last;
# `link` is the place in the items.

extend Runtime:
    add_to_queue(queue=int, item=int, link=int):
        Memory.store_64(item + link, 0)
        last = Memory.load_i64(queue + 8)
        if last == 0:
            Memory.store_64(queue, item)
        else:
            Memory.store_64(last + link, item)
        Memory.store_64(queue + 8, item)

    # Takes out the first item; 0 when there is none.
    take_from_queue(queue=int, link=int) -> int:
        item = Memory.load_i64(queue)
        if item != 0:
            self.remove_from_queue(queue, 0, item, link)
        return item

    # `before` stands before the item, or is 0.
    remove_from_queue(queue=int, before=int, item=int, link=int):
        next = Memory.load_i64(item + link)
        Memory.store_64(before + link if before != 0 else queue, next)
        if next == 0:
            Memory.store_64(queue + 8, before)
