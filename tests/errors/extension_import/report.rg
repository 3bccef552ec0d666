import totals

Report in totals:  # error: 'Report' lists the module 'totals', which does not extend 'Report'
    public lines = [int]

    total() -> int  # error: the function 'Report.total' has no body
