# What `check`, `ir` and `query` need to know of the run-time library.

interface Any:
    pass

interface Portable:
    save() -> int
    load(handle=int)
