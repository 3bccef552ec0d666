# Numbers, strings and characters that no token can hold.

Main:
    init(args=[string]):
        x = .5  # error: a number must not begin with '.'; write '0' before it
        x = 007  # error: a whole number must not begin with '0'; one of base 8 begins with '0o'
        x = 1__0 + 1_  # error: a '_' in a number must stand between two digits  # error: a number must not end with '_'
        x = 0x  # error: digits are missing behind '0x'
        x = 0b102  # error: '2' is not a digit of a number in base 2
        x = 12abc  # error: 'a' must not follow a number directly
        x = 1e  # error: 'e' must not follow a number directly
        x = "a\qb"  # error: 'q' has no meaning behind a '\'; write '\\' for the backslash itself
        x = "\x1b"  # error: a character is written by its number of base 16, as in \u{1b}
        x = "\u41 \u{110000}"  # error: a character number is written \u{1F600}, with 1 to 6 digits of base 16  # error: there is no character with this number
        x = "never closed  # error: this string is not closed in its line; one over several lines needs triple quotes
        x = `a`  # error: '`' has no meaning here; f"{value}" puts a value into a text
        x = $a + $b  # error: '$' has no meaning here; f"{value}" puts a value into a text
        x = a;  # error: a ';' is not needed: every statement stands on a line of its own
        x = a \  # error: a '\' belongs in strings only; a line goes on inside '(' and ')'
        x =	a  # error: a tab is not allowed here; write spaces
        	x = 0  # error: this line is indented with a tab; indent with 4 spaces for each level
