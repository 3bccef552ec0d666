# An internal file of the package: what it declares can use everything.

foreign C("libc.so.6"):
    handle Window
    open_window(text=string) -> Window

Hinge:
    public size = 3
    window = C.Window

    init(window=C.Window):
        self.window = window

    same() -> C.Window:
        return self.window
