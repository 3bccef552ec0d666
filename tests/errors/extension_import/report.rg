import totals

Report in totals:
    public lines = [int]

    total() -> int
