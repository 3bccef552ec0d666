# options: --library  # error: a library needs a public block here
Tools:
    double(count=int) -> int:
        return count * 2
