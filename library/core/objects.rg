# Weak references, interfaces, and objects that were never made.

extend Runtime:
    # The task that ran the `init` of the object ended in it. A bit of the block's class says so until the
    # object ends.
    rt_init_cut_short(object=int):
        Memory.store_32(object + Object.block_class, Memory.load_u32(object + Object.block_class) | Object.cut_short)

    rt_was_init_cut_short(object=int) -> bool:
        class_bits = Memory.load_u32(object + Object.block_class)
        Memory.store_32(object + Object.block_class, class_bits & ~Object.cut_short)
        return class_bits & Object.cut_short != 0

    # Does the weak reference stand for this object?
    rt_handle_is(handle=int, object=int) -> bool:
        if handle == 0 or object == 0:
            return handle == 0 and object == 0
        return handle == (Memory.load_u32(object + Object.generation) << 45 | object >> 3)

    rt_handle_is_value(handle=int, value=int) -> bool:
        return handle != 0 and self.rt_handle_is(handle, value - Object.first_field)

    rt_handle_equals(left=int, right=int) -> bool:
        return left == right

    # The functions of the interface for the object behind a dispatch table, or 0.
    rt_interface_table(table=int, identity=int) -> int:
        if table == 0:
            return 0
        description = Memory.load_i64(table)
        if description == 0:
            return 0
        list = Memory.load_i64(description + RecordDescription.interfaces)
        if list == 0:
            return 0
        for i in range(Memory.load_i64(list)):
            if Memory.load_i64(list + 8 + i * 16) == identity:
                return Memory.load_i64(list + 16 + i * 16)
        return 0

    rt_same_record(left=int, right=int, first=int, second=int, shared=int) -> bool:
        if left == right or left == 0 or right == 0:
            return left == right
        same = Memory.load_i64(left + first) == Memory.load_i64(right + first)
        same = same and Memory.load_i64(left + second) == Memory.load_i64(right + second)
        return same and (shared == 0 or Memory.load_i64(left + second + 8) == Memory.load_i64(right + second + 8))
