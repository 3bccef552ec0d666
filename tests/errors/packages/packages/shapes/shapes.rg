package shapes "1.1.9"

import corners
