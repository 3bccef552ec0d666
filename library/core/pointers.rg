# What depends on the size of an address. Objects hold addresses in words of 8 bytes everywhere;
# only the system and the processor know shorter ones.

when comptime.pointer_bits == 64:
    extend Runtime:
        pointer_size() -> int:
            return 8

        load_pointer(address=int) -> int:
            return Memory.load_i64(address)

        store_pointer(address=int, value=int):
            Memory.store_64(address, value)

        # An address that the kernel gave as the result of a call.
        address_from_result(result=int) -> int:
            return result
else:
    extend Runtime:
        pointer_size() -> int:
            return 4

        load_pointer(address=int) -> int:
            return Memory.load_u32(address)

        store_pointer(address=int, value=int):
            Memory.store_32(address, value)

        address_from_result(result=int) -> int:
            return result & 0xffffffff

StackSegment:
    previous = 0
    next = 8
    size = 16
    saved_frame = 24
    saved_limit = 32
    saved_end = 40
    caller = 48
    depth = 56  # bytes of this segment and those before it
    header_size = 64

# How far the frames of a segment may come down towards its start.
when comptime.architecture == "x86":
    StackLimit:
        offset = 320
else:
    StackLimit:
        offset = 576
