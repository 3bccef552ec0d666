extend Runtime:
    # The table of names, for units that are loaded later.
    rt_main_hook() -> int:
        return Machine.name_table()

    # Library builds: true for the first caller, who runs the initialiser.
    rt_library_enter() -> bool:
        block = Machine.runtime_block()
        if Memory.load_i64(block + ThreadBlock.current_fiber) != 0:
            return false
        self.start_scheduler()
        return true

    rt_library_leave():
        self.flush_output()
