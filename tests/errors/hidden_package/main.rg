from main import Money  # error: 'main' is the main file here, not the package  # note: main.rg hides packages/main/; rename the file to import the package

Main:
    init(args=[string]):
        print(Money().cents)
