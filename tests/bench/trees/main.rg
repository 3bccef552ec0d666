# Many small objects and calls through an interface: sums of expressions that are built anew.

interface Expression:
    value(x=int) -> int

Constant(Expression):
    number = 0

    init(number=int):
        self.number = number

    value(x=int) -> int:
        return self.number

Variable(Expression):
    factor = 1

    value(x=int) -> int:
        return x * self.factor

Sum(Expression):
    terms = [Expression]

    value(x=int) -> int:
        sum = 0
        for term in self.terms:
            sum += term.value(x)
        return sum

    add_term(term=Expression):
        self.terms.push(term)

Main:
    init(args=[string]):
        total = 0
        for round in range(200_000):
            sum = Sum()
            for i in range(10):
                if i % 2 == 0:
                    sum.add_term(Constant(i))
                else:
                    sum.add_term(Variable())
            total += sum.value(round)
        print(total)
