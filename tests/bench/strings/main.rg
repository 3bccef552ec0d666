# Texts that grow piece by piece.

Main:
    init(args=[string]):
        total = 0
        for round in range(60):
            text = ""
            for i in range(100000):
                text += "item "
                text += to_text(i + round)
                text += ","
            total += length(text)
            total += length(text.split(","))
        print(total)
