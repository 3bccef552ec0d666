from report import Report  # error: importing 'report' closes a ring of modules that import each other  # note: a record needs no import for the modules behind its 'in'; leave out that of 'totals'

extend Report:
    total() -> int:
        return length(self.lines)
