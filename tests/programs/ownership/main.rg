# Values and objects on all their ways: what is made ends once, and nothing stays behind.

from calls import Calls
from collections import Collections
from events import Events
from filtered import Filtered
from loops import Loops
from put_back import Items, Table
from tasks import Tasks
from waits import Waits

Main:
    init(args=[string]):
        Calls().run()
        Collections().run()
        Loops().run()
        Events().run()
        Tasks().run()
        Waits().run()
        Table().run()
        Items().run()
        Filtered().run()
