# Events with arguments, handlers that share variables, and handlers that go with their object.

Sensor:
    event changed(value=int, unit=string)
    event done()
    set(value=int):
        if on changed:
            emit changed(value, "mm")
    finish():
        emit done()

Display:
    total = 0
    texts = [string]
    attach(sensor=&Sensor):
        factor = 2
        seen = 0
        on sensor.changed(value=int, unit=string):
            seen += 1
            self.total += value * factor
            self.texts.push(f"{value}{unit} #{seen}")
        on sensor.done():
            print("done", seen)
    detach(sensor=&Sensor):
        off sensor.changed
    report():
        print(self.total, self.texts)

Main:
    init(args=[string]):
        sensor = &Sensor()
        sensor.set(1)
        display = &Display()
        display.attach(sensor)
        sensor.set(5)
        sensor.set(7)
        sensor.finish()
        display.report()
        display.detach(sensor)
        sensor.set(100)
        display.report()
        if length(args) == 0:
            second = &Display()
            second.attach(sensor)
            sensor.set(3)
            second.report()
        sensor.set(4)
        sensor.finish()
        print("end")
