extend Runtime:
    # The table of names, for units that are loaded later.
    rt_main_hook() -> int:
        return Machine.name_table()
