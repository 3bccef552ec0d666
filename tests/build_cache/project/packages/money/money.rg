Money:
    currency = "EUR"

    sum(values=[int], start=0) -> int:
        for value in values:
            start += value
        return start

    price(count=int) -> string:
        return f"{count * 2}.50"

    ends(amounts=[int]) -> string:
        amounts.sort()
        return f"{amounts[0]} to {amounts[length(amounts) - 1]}"
