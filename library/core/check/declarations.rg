# What `check`, `ir` and `query` need to know of the run-time library.

interface Any:
    pass

interface Portable:
    save() -> int
    load(handle=int)

# The services that wait: parallel loops, for example, cannot call them.
interface WaitingServices:
    socket_connect()
    socket_accept()
    socket_receive()
    socket_send()
