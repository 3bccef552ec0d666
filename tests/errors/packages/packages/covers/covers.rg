package covers "1"
