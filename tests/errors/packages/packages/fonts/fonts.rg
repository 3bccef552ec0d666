package fonts "2"
