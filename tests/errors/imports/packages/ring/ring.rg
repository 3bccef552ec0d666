package ring "1.0"

import parts

Link:
    width = 1
