package loader "1.0"

# A program that imports this record gets a table of its names, with which units can be found while
# it runs.
UnitLoader:
    pass
