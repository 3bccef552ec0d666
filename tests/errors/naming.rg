point:  # error: declaration 'point' must be written UpperCamelCase
    X = 0  # error: field 'X' must be written snake_case

_Hidden:
    x = 0

_hidden:  # error: declaration '_hidden' must be written UpperCamelCase
    x = 0

Two_Words:  # error: declaration 'Two_Words' must be written UpperCamelCase
    x = 0

enum Color:
    Red  # error: enumeration member 'Red' must be written snake_case

Main:
    doWork(firstValue=int):  # error: function 'doWork' must be written snake_case  # error: parameter 'firstValue' must be written snake_case
        secondValue = firstValue  # error: local 'secondValue' must be written snake_case
        print(secondValue)

    init(args=[string]):
        größe = 1  # error: local 'größe' must be written snake_case # note: names have the letters A to Z without accents
        print(args, größe)
