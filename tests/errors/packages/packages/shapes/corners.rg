package corners "1"  # error: the line 'package corners' does not belong in this file
