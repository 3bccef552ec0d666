Money:
    public cents = 5
