# A script has a list only until its function returns. The failure is seen although the page is not.
# shows: failure: Chart.draw: a list ends for the script when its function returns; keep list.slice()
# shows: console: failure: Chart.draw: a list ends for the script when its function returns; keep list.slice()
# shows: exit code 101

foreign Chart("host", module="const rows = []; document.body.style.visibility = 'hidden'"):
    add(row=[float]) = "rows.push(row)"
    draw() -> float = "rows.reduce((sum, row) => sum + row.reduce((a, b) => a + b), 0)"

Main:
    init(args=[string]):
        Chart.add([1.0, 2.0])
        print(Chart.draw())
