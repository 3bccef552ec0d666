# Random numbers: a fast generator for games and tests, and the system's source for secrets.

foreign Services("runtime"):
    random_bytes(bytes=[u8]) -> bool
    wall_clock() -> float
    monotonic_clock() -> int

_Bits:
    public state = 0

    # A sum that runs through all 64-bit numbers, with its bits mixed.
    next() -> int:
        self.state += -0x61c8864680b583eb
        bits = self.state
        bits = (bits ^ (bits >> 30 & 0x3ffffffff)) * -0x40a7b892e31b1a47
        bits = (bits ^ (bits >> 27 & 0x1fffffffff)) * -0x6b2fb644ecceee15
        return bits ^ (bits >> 31 & 0x1ffffffff)

# The same seed gives the same numbers on every machine.
Random:
    bits = _Bits()

    init(seed=0):
        self.bits.state = seed if seed != 0 else _Seeds.from_clocks()

    # Numbers from 0 up to, not including, the limit. Those that would make some results likelier than
    # others are drawn again.
    below(limit=int) -> int:
        if limit < 1:
            fail("the limit of a random number must be at least 1")
        largest = 9223372036854775807 - 9223372036854775807 % limit
        bits = self.bits.next() & 0x7fffffffffffffff
        while bits >= largest:
            bits = self.bits.next() & 0x7fffffffffffffff
        return bits % limit

    fraction() -> float:
        return float(self.bits.next() >> 11 & 0x1fffffffffffff) / 9007199254740992.0

_Seeds:
    # Waits for the next microsecond, so that two generators made in a row differ.
    from_clocks() -> int:
        ticks = Services.monotonic_clock()
        while Services.monotonic_clock() == ticks:
            pass
        return ticks * 1000003 ^ int(Services.wall_clock() * 1000000.0)

SecureRandom:
    # For keys and tokens.
    bytes(count=int) -> outcome([u8]):
        bytes = [u8]
        for _ in range(count):
            bytes.push(0)
        if not Services.random_bytes(bytes):
            return failure("the system has no source of random bytes")
        return success(bytes)
