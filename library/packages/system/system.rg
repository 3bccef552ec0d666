package system "1.0"

# Modules that need more of the machine than programs may use.
System:
    pass
