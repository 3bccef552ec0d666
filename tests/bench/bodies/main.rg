# Floating-point work on the fields of records.

Body:
    x = float
    y = float
    z = float
    vx = float
    vy = float
    vz = float
    mass = float

    init(x=float, y=float, z=float, vx=float, vy=float, vz=float, mass=float):
        self.x = x
        self.y = y
        self.z = z
        self.vx = vx
        self.vy = vy
        self.vz = vz
        self.mass = mass

    attract(dx=float, dy=float, dz=float, pull=float):
        self.vx += dx * pull
        self.vy += dy * pull
        self.vz += dz * pull

    move(step=float):
        self.x += self.vx * step
        self.y += self.vy * step
        self.z += self.vz * step

    energy() -> float:
        return 0.5 * self.mass * (self.vx * self.vx + self.vy * self.vy + self.vz * self.vz)

Main:
    init(args=[string]):
        bodies = [Body(0.0, 0.0, 0.0, 0.0, 0.0, 0.0, 40.0)]
        for i in range(1, 5):
            place = float(i)
            bodies.push(Body(place, place * 0.5, 0.1, 0.3, 6.0 / place, 0.01 * place, 0.001 * place))
        for _ in range(12_000_000):
            self.advance(0.001, bodies)
        total = 0.0
        for body in bodies:
            total += body.energy()
        print(total)

    advance(step=float, bodies=[Body]):
        for i in range(length(bodies)):
            for j in range(i + 1, length(bodies)):
                dx = bodies[i].x - bodies[j].x
                dy = bodies[i].y - bodies[j].y
                dz = bodies[i].z - bodies[j].z
                square = dx * dx + dy * dy + dz * dz + 0.01
                pull = step / (square * sqrt(square))
                bodies[i].attract(dx, dy, dz, -bodies[j].mass * pull)
                bodies[j].attract(dx, dy, dz, bodies[i].mass * pull)
        for i in range(length(bodies)):
            bodies[i].move(step)
