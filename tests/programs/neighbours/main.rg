# Numbers that lie side by side and are computed alike, some of them from each other.

Matrix:
    a = [f32(0.0); 16]

    init(step=f32):
        for i in range(16):
            self.a[i] = f32(i % 5) * step - 1.0

    times(other=Matrix) -> Matrix:
        result = Matrix(0.0)
        for i in range(4):
            for j in range(4):
                sum = f32(0.0)
                for k in range(4):
                    sum += self.a[i * 4 + k] * other.a[k * 4 + j]
                result.a[i * 4 + j] = sum
        return result

    row(i=int) -> string:
        return f"{self.a[i * 4]} {self.a[i * 4 + 1]} {self.a[i * 4 + 2]} {self.a[i * 4 + 3]}"

Mix:
    public a = u32(0)
    public b = u32(0)
    public c = u32(0)
    public d = u32(0)

    init(a=u32, b=u32, c=u32, d=u32):
        self.a = a
        self.b = b
        self.c = c
        self.d = d

    stirred(other=Mix) -> Mix:
        return Mix((self.a * other.a ^ 7) + (other.a >> 3), (self.b * other.b ^ 7) + (other.b >> 3),
            (self.c * other.c ^ 7) + (other.c >> 3), (self.d * other.d ^ 7) + (other.d >> 3))

    # Both may be the same object: then each number sees what the last one has become.
    pour(other=&Mix):
        self.a = other.a * 3 + 1
        self.b = other.a * 3 + 1
        self.c = other.b * 3 + 1
        self.d = other.c * 3 + 1

    to_text() -> string:
        return f"{self.a} {self.b} {self.c} {self.d}"

Signed:
    public a = i32(0)
    public b = i32(0)
    public c = i32(0)
    public d = i32(0)

    # The last number is needed before the others are stored.
    shift(by=i32) -> i32:
        a = (self.a >> 2) - by
        b = (self.b >> 2) - by
        c = (self.c >> 2) - by
        d = (self.d >> 2) - by
        result = a
        if d < 0:
            result = d
        self.a = a
        self.b = b
        self.c = c
        self.d = d
        return result

Spot:
    public x = f32(0.0)
    public y = f32(0.0)
    public z = f32(0.0)

    init(x=f32, y=f32, z=f32):
        self.x = x
        self.y = y
        self.z = z

    scaled(by=f32) -> Spot:
        return Spot(self.x * by, self.y * by, self.z * by)

    turned() -> Spot:
        return Spot(-self.x, -self.y, -self.z)

    over(other=Spot) -> Spot:
        return Spot(self.x / other.x, self.y / other.y, self.z / other.z)

    to_text() -> string:
        return f"{self.x.bits()} {self.y.bits()} {self.z.bits()}"

Main:
    # One number goes to all places first, and is then needed as often again.
    fill(first=&Mix, second=&Mix, number=u32):
        sum = number + 1
        first.a, first.b, first.c, first.d = sum, sum, sum, sum
        second.a += sum
        second.b += sum
        second.c += sum
        second.d += sum

    init(args=[string]):
        matrix = Matrix(0.5)
        other = Matrix(0.25)
        for _ in range(3):
            matrix = matrix.times(other)
            other = other.times(other)
        for i in range(4):
            print(matrix.row(i), "|", other.row(i))

        mix = Mix(1, 4294967295, 2147483648, 65537)
        for _ in range(4):
            mix = mix.stirred(mix)
            print(mix)
        object = &Mix(1, 2, 3, u32(length(args)))
        object.pour(&Mix(5, 6, 7, 8))
        print(object.to_text())
        object.pour(object)
        print(object.to_text())

        signed = Signed()
        signed.a = i32(length(args))
        signed.b = 2147483647
        signed.c = -2147483647
        print(signed.shift(-5), signed.shift(100), signed.a, signed.b, signed.c, signed.d)

        zero = f32(length(args))
        spot = Spot(zero, -zero, 1.5)
        print(spot.turned())
        print(spot.scaled(-1.0))
        print(spot.scaled(0.0).turned().scaled(3.0))
        print(Spot(1.0, -1.0, 3.0).over(spot))
        print(Spot(1e-38, 3e38, 0.1).scaled(0.01).scaled(1000.0))

        first = &Mix(0, 0, 0, 0)
        second = &Mix(1, 2, 3, 4)
        for i in range(3):
            self.fill(first, second, u32(i + length(args)))
            print(first.to_text(), "|", second.to_text())
