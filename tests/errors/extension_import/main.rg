import report

Main:
    init(args=[string]):
        print(report.Report().total())
