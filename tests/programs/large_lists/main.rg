# Lists of just over 2 MiB take the memory that they need, not whole large pages.

from files import Files

Main:
    # In pages of the machine.
    memory() -> int:
        text = Files.read_text("/proc/self/statm").value().or_fail("the system does not say")
        return text.split(" ")[1].to_int().or_default(0)

    init(args=[string]):
        base = [int]
        for i in range(262144):
            base.push(i)
        before = self.memory()
        all = [[int]]
        for _ in range(30):
            all.push(base.copy())
        print((self.memory() - before) / 256 < 30 * 3, length(all))
