# Counting references. With threads the count changes in one step.

when comptime.extra_pass:
    extend Runtime:
        rt_retain(object=int):
            if object != 0:
                Atomic.add(object, 1)

        rt_release(object=int):
            if object != 0 and Atomic.add(object, -1) == 1:
                self.end_object(object)
else:
    extend Runtime:
        rt_retain(object=int):
            if object != 0:
                Memory.store_64(object, Memory.load_i64(object) + 1)

        rt_release(object=int):
            if object != 0:
                count = Memory.load_i64(object) - 1
                Memory.store_64(object, count)
                if count == 0:
                    self.end_object(object)
