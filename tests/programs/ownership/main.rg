# Values and objects on all their ways: what is made ends once, and nothing stays behind. The
# argument says how often everything runs; more runs must not leave more behind.

from calls import Calls
from collections import Collections
from events import Events
from loops import Loops
from tasks import Tasks
from waits import Waits

Main:
    init(args=[string]):
        count = 1
        if length(args) > 0:
            count = args[0].to_int().or_default(1)
        for _ in range(count):
            Calls().run()
            Collections().run()
            Loops().run()
            Events().run()
            Tasks().run()
            Waits().run()
